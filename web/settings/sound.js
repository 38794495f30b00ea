import { element, line, saveAndTell, withBit } from "/form.js";
import { change, has, membersOf, read, variables, watch } from "/unit.js";

const OWN_INPUTS = 4; // of "aud_rec_mask"; what follows are cameras elsewhere
const LOUDNESS = { 64: "Full", 56: "Half as loud", 48: "A quarter as loud", 40: "Quiet", 0: "Off" };
const file = number => `messages/message${String(number - 1).padStart(2, "0")}.wav`;

async function play(number, outcome) {
    outcome.className = "quiet";
    outcome.textContent = "…";
    const fail = message => {
        outcome.className = "bad";
        outcome.textContent = message;
    };
    try {
        await change("message_radio", number);
        for (const end = Date.now() + 5000; Date.now() < end;) {
            if ((await variables(["img_status_msg"])).get("img_status_msg").includes(file(number))) {
                outcome.className = "good";
                outcome.textContent = "It plays";
                return;
            }
            await new Promise(resolve => setTimeout(resolve, 300));
        }
        fail("It doesn't play, or others come first: the page Logs tells why.");
    } catch ({ message }) {
        fail(message);
    }
}

function messageRow(number) {
    const outcome = element("output");
    return line({ name: `Message ${number}` }, element("span", { className: "value" },
        element("button", { type: "button", className: "plain", textContent: "Play", onclick: () => play(number, outcome) })), outcome);
}

// Beside the tick box of the first setting
function tellTrouble(main) {
    const value = main.querySelector(".setting .value");
    const box = value.firstChild;
    watch(["microphone_trouble"], values => {
        const why = values.get("microphone_trouble");
        value.replaceChildren(box, ...why ? [element("output", { className: "bad", textContent: `Nothing is heard: ${why}.` })] : []);
    });
}

function cameraRow(camera, name, recorded) {
    const number = OWN_INPUTS + camera;
    const box = element("input", { type: "checkbox", checked: has(recorded, number) });
    const outcome = element("output");
    const variable = `aud_rec_mask[${number - 1 >> 5}]`;
    box.addEventListener("change", () => saveAndTell(variable, withBit(variable, 1 << (number - 1 & 31), box.checked), outcome));
    return line({ name }, element("span", { className: "value" }, box), outcome);
}

async function showCameras(main) {
    const values = await variables(["aud_rec_mask", "c_title", "aud_assoc_map", "live_cam"]);
    const cameras = membersOf(values.get("live_cam"))
        .filter(camera => Number(values.get("aud_assoc_map")[camera - 1]) === OWN_INPUTS + camera - 1);
    if (cameras.length) {
        main.append(element("div", { className: "card settings" },
            element("h2", { textContent: "Record the sound of cameras on the network and of other units" }),
            ...cameras.map(camera => cameraRow(camera, values.get("c_title")[camera - 1], values.get("aud_rec_mask")))));
    }
}

async function show(main) {
    tellTrouble(main);
    await showCameras(main);
    const there = (await read("/messages.cgi")).split("\n").filter(Boolean).map(Number);
    main.append(element("div", { className: "card settings" }, element("h2", { textContent: "Messages" }),
        element("p", { className: "quiet" }, "They come from the loudspeaker when an alarm or motion says so on its page. " +
            "Put them into the unit's folder ", element("code", { textContent: "messages" }), " by FTP, as WAV files of one " +
            "channel: ", element("code", { textContent: "message00.wav" }), " is message 1."),
        ...there.map(messageRow)));
}

export default {
    name: "Sound",
    sentence: "What microphones hear, and what the loudspeaker says.",
    part: "cameras",
    words: "audio microphone loudspeaker speaker volume loud quiet voice speech speak talk hear listen message gain",
    fields: [
        { variable: "aud_rec_mask[0]", bit: 1, name: "Record sound",
            sentence: "With the pictures of camera 1, and of camera 2 if there is one. In many places people must be told." },
        { variable: "aud_title[1]", name: "Name of the microphone" },
        { variable: "aud_record_agc", name: "Make quiet and loud voices alike", choices: { 0: "Off", 1: "On" } },
        { variable: "aud_record_gain", name: "Sensitivity", least: 0, most: 15, sentence: "Where that is off." },
        { variable: "aud_record_fs", name: "Quality", sentence: "A better one takes more of the disk.",
            choices: { 8000: "Telephone", 16000: "Clear speech", 32000: "Music" } },
        { variable: "aud_play_volume", name: "Loudspeaker", choices: LOUDNESS },
        { variable: "audio_out_ip[0]", name: "Speak to the unit at",
            sentence: "Its address, until that one hangs up or this one starts again. 0.0.0.0: nobody hears the microphone." },
        { variable: "audio_in_ip", name: "May speak here",
            sentence: "Addresses of units, beside the one above and the one that uses these cameras. All may while the pages are open." },
    ],
    show,
};
