import { element, line, saveAndTell, withBit } from "/form.js";
import { save, variables } from "/unit.js";
import { prepareAreas } from "./areas.js";

const TEXTS = 8; // channels of tills and other devices that are offered

// Bits of "alarm_mode"
const RECORDS = 0x4;
const REPORTS = 0x8;
const TAKES_PICTURES = 0x20;
const PROTECTS = 0x40;
const TURNS = 0x80;
const SWITCHES = 0x100;
const SPEAKS = 0x200;
const SHOWS = 0x1000;
const ALWAYS = 0x10;
const WHILE_SET = 0x600000;
const WHILE_UNSET = 0x100000;
const COUNTS = { 0: "Never", [ALWAYS]: "Always", [WHILE_SET]: "While the site is set", [WHILE_UNSET]: "While the site is not set" };
const ARMED = ALWAYS | WHILE_SET | WHILE_UNSET;

// Bits of "vmd_mode", those that say when motion counts by those of "alarm_mode"
const MOTION_ARMED = 0x1C010;
const MOTION_COUNTS = [[ALWAYS, 0x10], [WHILE_SET, 0x18000], [WHILE_UNSET, 0x4000]];
const MOTION_SETS_OFF = 0x400;

const NAMES = ["alarm_title", "alarm_mode", "zone_base", "zone_cams_lo", "alarm_relay", "alarm_relay_duration", "alarm_audio",
    "alm_rec_duration", "alm_contacts", "alm_sense", "communicator", "c_title", "sys_cam_mask",
    "alarm_camera", "acam_bitmask", "telm_cam_protocol", "alarm_ptz_cam", "alarm_preset", "alarm_ptz_delay"];

const numbered = (first, count, name) =>
    Array.from({ length: count }, (_, index) => [first + index, `${name} ${index + 1}`]);

// Motion at a camera, from 0, and the camera of such a cause
const motionAt = camera => camera < 16 ? 33 + camera : 65 + camera;
const cameraOf = cause => cause >= 33 && cause <= 48 ? cause - 33 : cause >= 81 && cause <= 96 ? cause - 65 : -1;

// A camera, from 0, is watched while one of the alarms counts that its motion sets off. Motion that is an alarm by itself,
// as the page Motion has it, stays so.
async function armMotion(camera) {
    const sources = ["zone_base", "zone_or", "zone_or_2", "zone_and", "zone_not"];
    const values = await variables([...sources, "alarm_mode", "vmd_enable", "vmd_mode"]);
    const numbers = name => [values.get(name)].flat().map(Number);
    const [low, high] = numbers("vmd_enable");
    const before = low >>> camera & 1 ? numbers("vmd_mode")[camera] : 0;
    const own = before & ~(MOTION_ARMED | MOTION_SETS_OFF);
    const alarms = numbers("alarm_mode")
        .filter((_, alarm) => sources.some(name => cameraOf(numbers(name)[alarm]) === camera))
        .flatMap(mode => MOTION_COUNTS.filter(([bits]) => mode & bits).map(([, motion]) => motion));
    const armed = own && before & MOTION_ARMED || alarms.reduce((all, bits) => all | bits, 0);
    if (armed) {
        await prepareAreas(camera + 1);
    }
    await save(`vmd_mode[${camera}]`, String((own | armed | (alarms.length && MOTION_SETS_OFF)) >>> 0));
    await save("vmd_enable", `${(armed ? low | 1 << camera : low & ~(1 << camera)) >>> 0},${high}`);
}

async function armCameras(cameras, outcome) {
    try {
        for (const camera of new Set(cameras.filter(each => each >= 0))) {
            await armMotion(camera);
        }
    } catch ({ message }) {
        outcome.className = "bad";
        outcome.textContent = `Motion isn't looked for: ${message}`;
    }
}

const causes = (contacts, hasBoard, cameras) => [[0, "Nothing"], ...numbered(1, contacts, "Contact"),
    ...hasBoard ? numbered(9, 24, "I/O board, contact") : [],
    ...cameras.map(({ camera, title }) => [motionAt(camera), `Motion at ${title}`]),
    ...numbered(129, TEXTS, "A text of channel"), [71, "Too many protected recordings"], [72, "A security event"]];

function choice(options, value) {
    const known = options.some(([number]) => Number(number) === value);
    const select = element("select", {}, ...[...options, ...known ? [] : [[value, "Something else"]]]
        .map(([number, text]) => new Option(text, number)));
    select.value = value;
    return select;
}

const tick = checked => element("input", { type: "checkbox", checked });
const number = (value, most) => element("input", { type: "number", min: 0, max: most, value });

// The settings of one alarm. Several of them share a number, of which each changes its own bits.
function alarmRows(values, index) {
    const of = name => Number(values.get(name)[index]);
    const mode = of("alarm_mode");
    const setting = (name, sentence, input, change) => {
        const outcome = element("output");
        input.addEventListener("change", () => change(outcome));
        return line({ name, sentence }, element("span", { className: "value" }, input), outcome);
    };
    // A function is asked for the value: another page may have changed the rest of it.
    const put = (name, value, outcome) => saveAndTell(`${name}[${index}]`, async () => {
        (await variables([name, "alarm_mode"])).forEach((list, each) => values.set(each, list));
        return values.get(name)[index] = String(typeof value === "function" ? value(of(name)) : value);
    }, outcome);
    const putBits = (bits, wanted, outcome) => put("alarm_mode", mode => ((mode & ~bits) | wanted) >>> 0, outcome);
    const simple = (name, sentence, variable, input) =>
        setting(name, sentence, input, outcome => put(variable, input.value, outcome));

    const cameras = values.get("c_title").map((title, camera) => ({ camera, title: title || `Camera ${camera + 1}` }))
        .filter(({ camera }) => camera < 32 && values.get("sys_cam_mask")[0] >>> camera & 1);
    const cause = choice(causes(Number(values.get("alm_contacts")),
        values.get("communicator") !== "Not enabled", cameras), of("zone_base"));
    const counts = choice(Object.entries(COUNTS), mode & ARMED);
    const seenBy = choice(cameras.map(({ camera, title }) => [camera + 1, title]), of("alarm_camera"));
    const showCamera = async outcome => await put("acam_bitmask", (1 << seenBy.value - 1) >>> 0, outcome) &&
        put("alarm_camera", seenBy.value, outcome);
    const relay = number(of("alarm_relay"), 64);
    const message = number(mode & SPEAKS ? of("alarm_audio") : 0, 100);
    const bitRow = (name, sentence, bit) => {
        const box = tick(Boolean(mode & bit));
        return setting(name, sentence, box, outcome => putBits(bit, box.checked ? bit : 0, outcome));
    };
    const movable = cameras.filter(({ camera }) => Number(values.get("telm_cam_protocol")?.[camera]));
    const turned = choice([[0, "None"], ...movable.map(({ camera, title }) => [camera + 1, title])],
        mode & TURNS && of("alarm_preset") ? of("alarm_ptz_cam") || of("alarm_camera") : 0);
    const position = element("input", { type: "number", min: 1, max: 32, value: of("alarm_preset") || 1 });
    const turn = async outcome => {
        const wanted = Number(turned.value);
        if (!wanted || (await put("alarm_ptz_cam", wanted, outcome) &&
            await put("alarm_preset", position.value, outcome))) {
            putBits(TURNS, wanted ? TURNS : 0, outcome);
        }
    };
    return [
        simple("Name", "", "alarm_title", element("input", { value: values.get("alarm_title")[index], maxLength: 31 })),
        setting("Cause", "Where motion counts is drawn on the page Motion.", cause, async outcome => {
            const cameras = [of("zone_base"), Number(cause.value)].map(cameraOf);
            if (cameras[1] >= 0) {
                seenBy.value = cameras[1] + 1;
                await showCamera(outcome);
            }
            if (cause.value !== "0" && !(of("alarm_mode") & ARMED)) {
                counts.value = WHILE_SET;
                await putBits(ARMED, WHILE_SET, outcome);
            }
            if (await put("zone_base", cause.value, outcome)) {
                await armCameras(cameras, outcome);
            }
        }),
        setting("Camera that sees it", "The event leads to its recordings, and the mail shows its picture.", seenBy,
            showCamera),
        setting("It counts", "The site is set while nobody is there: the page “When nobody is there” says when.", counts,
            async outcome => await putBits(ARMED, Number(counts.value), outcome) &&
                armCameras([cameraOf(of("zone_base"))], outcome)),
        element("h2", { textContent: "Then" }),
        ...cameras.map(({ camera, title }) => {
            const recorded = tick(Boolean(mode & RECORDS && of("zone_cams_lo") >>> camera & 1));
            return setting(`Record ${title} as at an alarm`, "", recorded, async outcome => {
                const others = cameras => of("alarm_mode") & RECORDS ? cameras & ~(1 << camera) : 0;
                await put("zone_cams_lo", cameras => (others(cameras) | (recorded.checked << camera)) >>> 0, outcome) &&
                    await putBits(RECORDS, of("zone_cams_lo") ? RECORDS : 0, outcome);
            });
        }),
        simple("Record for at least", "Longer while the cause lasts. In seconds.", "alm_rec_duration",
            number(of("alm_rec_duration"), 86400)),
        ...movable.length ? [
            setting("Turn this camera", "Where it looks is saved as a position on its own page.", turned, turn),
            setting("To position", "", position, turn),
            simple("Its picture is taken after", "In seconds: so long does it turn.", "alarm_ptz_delay",
                number(of("alarm_ptz_delay"), 3600)),
        ] : [],
        bitRow("Show that camera on the unit's monitor", "In place of all others, as long as the alarm lasts.", SHOWS),
        bitRow("Protect the recordings", "They aren't replaced by newer ones for a day.", PROTECTS),
        bitRow("Put pictures into the mail", "The page Messages says whether mail is sent at all.", TAKES_PICTURES),
        bitRow("Report to the receiving centre", "It is chosen on the page Receiving centre.", REPORTS),
        setting("Switch on relay", "A switch of the unit, for a lamp or a siren. 0: none.", relay, async outcome =>
            await put("alarm_relay", relay.value, outcome) &&
                await putBits(SWITCHES, Number(relay.value) ? SWITCHES : 0, outcome)),
        simple("For", "In seconds. 0: until somebody switches it off on the page Events.", "alarm_relay_duration",
            number(of("alarm_relay_duration"), 86400)),
        setting("Play message", "From the loudspeaker; the page Sound has them. 0: none.", message, async outcome =>
            await put("alarm_audio", message.value, outcome) &&
                await putBits(SPEAKS, Number(message.value) ? SPEAKS : 0, outcome)),
    ];
}

// A contact with resistors at its end tells a cut or a shorted wire from an open or a closed contact.
function wiring(values) {
    const outcome = element("output");
    const ticks = Array.from({ length: Number(values.get("alm_contacts")) }, (_, index) => {
        const box = tick(Boolean(values.get("alm_sense") >>> index & 1));
        box.addEventListener("change", () =>
            saveAndTell("alm_sense", withBit("alm_sense", 1 << index, box.checked), outcome));
        return element("label", {}, box, ` ${index + 1} `);
    });
    return element("div", { className: "setting" }, element("span", { className: "what" }, "Contacts with resistors",
        element("small", { textContent: "At the end of their wires: the unit then notices a cut or shorted one." })),
    element("span", { className: "value", style: "flex-wrap: wrap" }, ...ticks), outcome);
}

async function show(main) {
    const values = await variables(NAMES);
    const address = new URL(location);
    const names = values.get("alarm_title").map((title, index) => [index, title || `Alarm ${index + 1}`]);
    const picked = choice(names, Number(address.searchParams.get("alarm") ?? 1) - 1);
    const rows = element("div");
    const fill = () => rows.replaceChildren(...alarmRows(values, Number(picked.value)));
    picked.addEventListener("change", () => {
        address.searchParams.set("alarm", Number(picked.value) + 1);
        history.replaceState(null, "", address);
        fill();
    });
    fill();
    main.append(element("div", { className: "card settings" },
        line({ name: "Alarm" }, element("span", { className: "value" }, picked)), rows));
    if (Number(values.get("alm_contacts"))) {
        main.append(element("div", { className: "card settings" }, wiring(values)));
    }
}

export default {
    name: "Alarms",
    sentence: "When this happens, do that.",
    part: "events",
    words: "alarm contact door bell sensor siren relay light lamp input output zone trigger action rule",
    show,
};
