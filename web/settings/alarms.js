import { element, inputLine, line, ofElement, saveAllAndTell, saveAndTell, withBit } from "/form.js";
import { isWatched, UNWATCHED, WATCHED } from "/moved.js";
import { has, latest, membersOf, remember, variables } from "/unit.js";
import { AREAS, preparedAreas } from "./areas.js";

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

const SOURCES = ["zone_base", "zone_or", "zone_or_2", "zone_and", "zone_not"]; // where an alarm has its causes
const LINES = ["ti_alarm_trigger", "ti_keywords", "ti_status"]; // which lines of a till are such causes
const BY_WORD = 1;
const EVERY_LINE = 2;
const SHARED = ["alarm_mode", "zone_cams_lo", "vmd_mode", "vmd_enable", ...SOURCES]; // each change is one of a part of them
const NAMES = [...SHARED, ...LINES, ...WATCHED, "alarm_title", "alarm_relay", "alarm_relay_duration", "alarm_audio", "alm_rec_duration",
    "alm_contacts", "alm_sense", "communicator", "c_title", "live_cam", "alarm_camera", "acam_bitmask", "telm_cam_protocol",
    "alarm_ptz_cam", "alarm_preset", "alarm_ptz_delay"];

const numbered = (first, count, name) =>
    Array.from({ length: count }, (_, index) => [first + index, `${name} ${index + 1}`]);

// Motion at a camera, from 0, and the camera of such a cause
const motionAt = camera => camera < 16 ? 33 + camera : 65 + camera;
const cameraOf = cause => cause >= 33 && cause <= 48 ? cause - 33 : cause >= 81 && cause <= 96 ? cause - 65 : -1;

// A camera, from 0, is watched while one of the alarms counts that its motion sets off. Motion that is an alarm by itself,
// as the page Motion has it, stays so.
function motionSettings(camera) {
    const numbers = name => [latest.get(name)].flat().map(Number);
    const before = has(latest.get("vmd_enable"), camera + 1) ? numbers("vmd_mode")[camera] : 0;
    const own = before & ~(MOTION_ARMED | MOTION_SETS_OFF);
    const alarms = numbers("alarm_mode")
        .filter((_, alarm) => SOURCES.some(name => cameraOf(numbers(name)[alarm]) === camera))
        .flatMap(mode => MOTION_COUNTS.filter(([bits]) => mode & bits).map(([, motion]) => motion));
    const armed = own && before & MOTION_ARMED || alarms.reduce((all, bits) => all | bits, 0);
    return {
        ...armed ? preparedAreas(latest, camera + 1).settings : {},
        [`vmd_mode[${camera}]`]: (own | armed | (alarms.length && MOTION_SETS_OFF)) >>> 0,
        "vmd_enable[0]": withBit("vmd_enable[0]", 2 ** camera, armed)(latest),
    };
}

// The channel of a cause that is a text, from 0
const channelOf = cause => cause >= 129 && cause <= 160 ? cause - 129 : -1;

// A word holds for the channels of its mask, which has two numbers.
const masks = () => latest.get("ti_status").filter((_, at) => at % 2 === 0).map(Number);
const wordOf = channel => Number(latest.get("ti_alarm_trigger")[channel]) === BY_WORD
    ? latest.get("ti_keywords").find((word, at) => word && masks()[at] >>> channel & 1) ?? "" : "";

// The lines of a channel that count: those with this word, or all
function lineSettings(channel, word) {
    const mask = 2 ** channel;
    const own = masks().indexOf(mask);
    const at = own < 0 ? latest.get("ti_keywords").indexOf("") : own;
    return {
        [`ti_alarm_trigger[${channel}]`]: word ? BY_WORD : EVERY_LINE,
        ...word && { [`ti_keywords[${at}]`]: word, [`ti_status[${2 * at}]`]: mask },
    };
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

// The settings of one alarm. What belongs together goes in one request.
function alarmRows(index) {
    const of = name => Number(latest.get(name)[index]);
    const mode = of("alarm_mode");
    const withBits = (bits, wanted) => ({ alarm_mode: ((of("alarm_mode") & ~bits) | wanted) >>> 0 });
    const setting = (name, sentence, input, make) => inputLine({ name, sentence }, input, outcome =>
        saveAllAndTell(() => ofElement(index, make()), outcome, SHARED));
    const simple = (name, sentence, variable, input, unit) => inputLine({ name, sentence, unit }, input, outcome =>
        saveAndTell(`${variable}[${index}]`, input.value, outcome));

    // Motion is looked for where an alarm wants it, and no longer where none does.
    const causing = (name, sentence, input, make) => inputLine({ name, sentence }, input, outcome => {
        const [before, now] = [of("zone_base"), Number(cause.value)].map(cameraOf);
        const concerned = [...new Set([before, now])].filter(camera => camera >= 0);
        saveAllAndTell(() => {
            if (now >= 0 && input.value !== "0" && !isWatched(latest, now + 1)) {
                throw new Error(`${UNWATCHED}: the page Motion says how it does.`);
            }
            const all = ofElement(index, make());
            remember(all);
            for (const camera of concerned) {
                const motion = motionSettings(camera);
                remember(motion);
                Object.assign(all, motion);
            }
            const channel = channelOf(Number(cause.value));
            if (channel >= 0 && !Number(latest.get("ti_alarm_trigger")[channel])) {
                Object.assign(all, lineSettings(channel, ""));
            }
            return all;
        }, outcome, [...SHARED, ...LINES, ...WATCHED, ...concerned.flatMap(camera => AREAS(camera + 1))]);
    });

    const cameras = membersOf(latest.get("live_cam")).filter(camera => camera <= 32)
        .map(camera => ({ camera: camera - 1, title: latest.get("c_title")[camera - 1] || `Camera ${camera}` }));
    const cause = choice(causes(Number(latest.get("alm_contacts")),
        latest.get("communicator") !== "Not enabled", cameras), of("zone_base"));
    const word = element("input", { maxLength: 20 });
    const wordRow = inputLine({ name: "Only lines with", sentence: "Such as NO SALE. Empty: every line." }, word, outcome =>
        saveAllAndTell(() => lineSettings(channelOf(Number(cause.value)), word.value.trim()), outcome, LINES));
    const showWord = () => {
        const channel = channelOf(Number(cause.value));
        wordRow.hidden = channel < 0;
        word.value = channel < 0 ? "" : wordOf(channel);
    };
    cause.addEventListener("change", showWord);
    showWord();
    const counts = choice(Object.entries(COUNTS), mode & ARMED);
    const seenBy = choice(cameras.map(({ camera, title }) => [camera + 1, title]), of("alarm_camera"));
    const sees = () => ({ acam_bitmask: (1 << seenBy.value - 1) >>> 0, alarm_camera: seenBy.value });
    const relay = number(of("alarm_relay"), 64);
    const message = number(mode & SPEAKS ? of("alarm_audio") : 0, 100);
    const bitRow = (name, sentence, bit) => {
        const box = tick(Boolean(mode & bit));
        return setting(name, sentence, box, () => withBits(bit, box.checked ? bit : 0));
    };
    const movable = cameras.filter(({ camera }) => Number(latest.get("telm_cam_protocol")?.[camera]));
    const turned = choice([[0, "None"], ...movable.map(({ camera, title }) => [camera + 1, title])],
        mode & TURNS && of("alarm_preset") ? of("alarm_ptz_cam") || of("alarm_camera") : 0);
    const position = element("input", { type: "number", min: 1, max: 32, value: of("alarm_preset") || 1 });
    const turn = () => turned.value === "0" ? withBits(TURNS, 0)
        : { alarm_ptz_cam: turned.value, alarm_preset: position.value, ...withBits(TURNS, TURNS) };
    return [
        simple("Name", "", "alarm_title", element("input", { value: latest.get("alarm_title")[index], maxLength: 31 })),
        causing("Cause", "A contact counts while it is closed: at a door, take one that is open "
            + "while the door is shut. Where motion counts is drawn on the page Motion.", cause, () => {
            const places = [cameraOf, channelOf].map(place => place(Number(cause.value)));
            const camera = cameras.find(each => places.includes(each.camera))?.camera ?? -1;
            const isNew = cause.value !== "0" && !(of("alarm_mode") & ARMED);
            seenBy.value = camera >= 0 ? camera + 1 : seenBy.value;
            counts.value = isNew ? WHILE_SET : counts.value;
            return { zone_base: cause.value, ...camera >= 0 ? sees() : {}, ...isNew ? withBits(ARMED, WHILE_SET) : {} };
        }),
        wordRow,
        setting("Camera that sees it", "The event leads to its recordings, and the mail shows its picture.", seenBy, sees),
        causing("It counts", "The site is set while nobody is there: the page “When nobody is there” says when.", counts,
            () => withBits(ARMED, Number(counts.value))),
        element("h2", { textContent: "Then" }),
        ...cameras.map(({ camera, title }) => {
            const recorded = tick(Boolean(mode & RECORDS && of("zone_cams_lo") >>> camera & 1));
            return setting(`Record ${title} as at an alarm`, "", recorded, () => {
                const others = of("alarm_mode") & RECORDS ? of("zone_cams_lo") & ~(1 << camera) : 0;
                const all = (others | recorded.checked << camera) >>> 0;
                return { zone_cams_lo: all, ...withBits(RECORDS, all ? RECORDS : 0) };
            });
        }),
        simple("Record for at least", "Longer while the cause lasts.", "alm_rec_duration",
            number(of("alm_rec_duration"), 86400), "seconds"),
        ...movable.length ? [
            setting("Turn this camera", "Where it looks is saved as a position on its own page.", turned, turn),
            setting("To position", "", position, turn),
            simple("Its picture is taken after", "So long does it turn.", "alarm_ptz_delay",
                number(of("alarm_ptz_delay"), 3600), "seconds"),
        ] : [],
        bitRow("Show that camera on the unit's monitor", "In place of all others, as long as the alarm lasts.", SHOWS),
        bitRow("Protect the recordings", "They aren't replaced by newer ones for a day.", PROTECTS),
        bitRow("Put pictures into the mail", "The page Messages says whether mail is sent at all.", TAKES_PICTURES),
        bitRow("Report to the receiving centre", "It is chosen on the page Receiving centre.", REPORTS),
        setting("Switch on relay", "A switch of the unit, for a lamp or a siren. 0: none.", relay, () =>
            ({ alarm_relay: relay.value, ...withBits(SWITCHES, Number(relay.value) ? SWITCHES : 0) })),
        simple("For", "0: until somebody switches it off on the page Events.", "alarm_relay_duration",
            number(of("alarm_relay_duration"), 86400), "seconds"),
        setting("Play message", "From the loudspeaker; the page Sound has them. 0: none.", message, () =>
            ({ alarm_audio: message.value, ...withBits(SPEAKS, Number(message.value) ? SPEAKS : 0) })),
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
    const fill = () => rows.replaceChildren(...alarmRows(Number(picked.value)));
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
