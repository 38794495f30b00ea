import { element, saveAndTell, withBit } from "/form.js";
import { decode, pictures } from "/pictures.js";
import { ask, keep, variables } from "/unit.js";

const AREAS = 16;
const WORDS = 8; // left, top, right, bottom, mode, sensitivity, size, duration
const CELL = { width: 5, height: 4 };
const LEAST = 3; // of an area's width and height: less is a click

// What must change for an alarm: how much, in percent of black to white, and how many of the picture's 90 x 64 points.
// The unit keeps the latter as a part of each area, so that the same thing counts in a small and in a large one.
const REACTIONS = [["Anything, also in the dark", 6, 12], ["A person", 12, 30], ["Only large and clear things", 20, 63]];
const PERSON = 1;

const ARMED = 0x1C010; // the bits of "vmd_mode" that say when motion counts
const WHEN = { 0: "Never", 0x10: "Always", 0x18000: "While the site is set", 0x4000: "While the site is not set" };
const always = mode => mode & 0x10 || (mode & 0x4000 && mode & 0x8000);
const armed = mode => always(mode) ? 0x10 : mode & 0x18000 ? 0x18000 : mode & 0x4000;
const ACTIONS = [
    [0x4, "Record faster", "And from some seconds before it."],
    [0x801, "Write it down", "It stands among the events."],
    [0x40, "Protect its recording", "For a day nothing replaces it."],
    [0x1000, "Put its picture into the mail", "Where motion is told by mail: see below."],
];
const TURNS = [0x80, "Turn the camera there", "It goes to the position that has the number of the area."];
const RELAY = 0x100;
const MAILS = 8; // in "smtp_enabled"
const PROPOSED = 0x805; // for a camera that has never been set up

const line = (name, sentence, input, outcome) => element("label", { className: "setting" },
    element("span", { className: "what" }, name, element("small", { textContent: sentence })),
    element("span", { className: "value" }, input), outcome);

function reacting([left, top, right, bottom, mode, , , duration], reaction) {
    const [, contrast, points] = REACTIONS[reaction];
    const part = Math.floor(100 * points / ((right - left + 1) * (bottom - top + 1)));
    return [left, top, right, bottom, mode, contrast, Math.min(Math.max(part, 1), 50), duration];
}

// The areas of a camera on its live picture: one is drawn with the pointer, and goes by a click into it.
class Areas {
    constructor(camera, words, height) {
        Object.assign(this, { camera, words, height, width: 90, drawn: null });
        this.outcome = element("output");
        this.reacts = element("select", {}, ...REACTIONS.map(([name], index) => new Option(name, index)));
        this.reacts.value = this.reaction;
        this.reacts.addEventListener("change", () => this.react(Number(this.reacts.value)));
        this.canvas = element("canvas", { width: 704, height: 576 });
        this.canvas.style.cssText = "width: 100%; touch-action: none; cursor: crosshair";
        this.canvas.addEventListener("pointerdown", event => this.begin(event));
        this.canvas.addEventListener("pointermove", event => this.drawn && this.stretch(event));
        this.canvas.addEventListener("pointerup", () => this.drawn && this.end());
        this.canvas.addEventListener("pointercancel", () => this.drawn = null);
    }

    // The kind of "REACTIONS" that these areas have
    get reaction() {
        const area = this.list().find(([, , , , mode]) => mode);
        const found = area ? REACTIONS.findLastIndex(([, contrast]) => contrast <= area[5]) : PERSON;
        return Math.max(found, 0);
    }

    react(reaction) {
        this.save(this.list().map(area => area[4] ? reacting(area, reaction) : area));
    }

    list() {
        return Array.from({ length: AREAS }, (_, index) => this.words.slice(1 + index * WORDS, 1 + (index + 1) * WORDS));
    }

    place({ offsetX, offsetY }) {
        const inside = (value, size) => Math.min(Math.max(Math.floor(value * size), 0), size - 1);
        return [inside(offsetX / this.canvas.clientWidth, this.width), inside(offsetY / this.canvas.clientHeight, this.height)];
    }

    begin(event) {
        this.canvas.setPointerCapture(event.pointerId);
        this.from = this.place(event);
        this.stretch(event);
    }

    stretch(event) {
        const [x, y] = this.place(event);
        const [left, top] = this.from;
        this.drawn = [Math.min(x, left), Math.min(y, top), Math.max(x, left), Math.max(y, top)];
    }

    end() {
        const [left, top, right, bottom] = this.drawn;
        this.drawn = null;
        const areas = this.list();
        if (right - left < LEAST && bottom - top < LEAST) {
            const hit = areas.findLastIndex(([x0, y0, x1, y1, mode]) =>
                mode && left >= x0 && left <= x1 && top >= y0 && top <= y1);
            if (hit >= 0) {
                areas[hit][4] = 0;
                this.save(areas);
            }
            return;
        }
        const free = areas.findIndex(area => area[4] === 0);
        if (free < 0) {
            this.outcome.className = "bad";
            this.outcome.textContent = `There are ${AREAS} areas already: remove one first.`;
            return;
        }
        areas[free] = reacting([left, top, right, bottom, 1, 0, 0, 0], Number(this.reacts.value));
        this.save(areas);
    }

    async save(areas) {
        const words = [this.camera, ...areas.flat()];
        if (await saveAndTell(`vmd_chan${this.camera}`, words.join(), this.outcome)) {
            this.words = words;
        }
    }

    clear() {
        this.save(this.list().map(area => area.with(4, 0)));
    }

    async show({ jpeg, moving, areas }) {
        const picture = await decode(jpeg);
        const { canvas } = this;
        if (canvas.width !== picture.width || canvas.height !== picture.height) {
            Object.assign(canvas, { width: picture.width, height: picture.height });
        }
        const to = canvas.getContext("2d");
        to.setTransform(1, 0, 0, 1, 0, 0);
        to.drawImage(picture, 0, 0);
        picture.close();
        to.scale(canvas.width / this.width, canvas.height / this.height);
        this.drawMotion(to, moving);
        to.lineWidth = 0.4;
        for (const [index, [left, top, right, bottom, mode]] of this.list().entries()) {
            if (mode) {
                to.strokeStyle = areas.includes(index + 1) ? "#f43" : "#fff";
                to.strokeRect(left, top, right - left + 1, bottom - top + 1);
            }
        }
        if (this.drawn) {
            const [left, top, right, bottom] = this.drawn;
            to.strokeStyle = "#fc0";
            to.strokeRect(left, top, right - left + 1, bottom - top + 1);
        }
    }

    drawMotion(to, rows) {
        const used = this.height < 64 ? 14 : 16;
        const first = (this.height - used * CELL.height) / 2;
        to.fillStyle = "#fc08";
        rows.forEach((cells, row) => {
            for (let column = 0; column < 16; ++column) {
                if (cells & (0x8000 >> column)) {
                    to.fillRect(5 + column * CELL.width, first + row * CELL.height, CELL.width, CELL.height);
                }
            }
        });
    }
}

// When motion at the camera is an alarm, and what happens then
function choices(camera, mask, mode, relay, canTurn) {
    const actions = canTurn ? [...ACTIONS, TURNS] : ACTIONS;
    const outcome = element("output");
    const when = element("select", {}, ...Object.entries(WHEN).map(([bits, text]) => new Option(text, bits)));
    const enabled = (mask[0] >>> (camera - 1)) & 1;
    when.value = enabled ? armed(mode) : 0;
    const shown = mode || PROPOSED;
    const boxes = actions.map(([bits]) => element("input", { type: "checkbox", checked: (shown & bits) === bits }));
    const contact = element("input", { type: "number", min: 0, max: 64, value: shown & RELAY ? relay : 0 });
    const change = async () => {
        const own = Number(when.value) | (Number(contact.value) ? RELAY : 0);
        const chosen = boxes.reduce((bits, { checked }, index) => bits | (checked ? actions[index][0] : 0), own);
        const others = mode & ~actions.reduce((bits, [own]) => bits | own, ARMED | RELAY);
        const bit = 2 ** (camera - 1);
        const now = (await variables(["vmd_enable"])).get("vmd_enable").map(Number);
        const rest = now[0] - ((now[0] >>> (camera - 1)) & 1) * bit;
        if (!await saveAndTell(`vmd_relay[${camera - 1}]`, contact.value, outcome)) {
            return;
        }
        if (await saveAndTell(`vmd_mode[${camera - 1}]`, String(others | chosen), outcome)) {
            saveAndTell("vmd_enable", `${rest + (when.value === "0" ? 0 : bit)},${now[1]}`, outcome);
        }
    };
    [when, contact, ...boxes].forEach(input => input.addEventListener("change", change));
    return [line("Motion is an alarm", "The site is set while nobody is there: the page “When nobody is there” says when.", when, outcome),
        ...actions.map(([, name, sentence], index) => line(name, sentence, boxes[index], "")),
        line("Switch on relay", "A switch of the unit, for a lamp or a siren. It is on as long as the alarm lasts. 0: none.", contact, "")];
}

// One setting holds who is told of what by mail.
function mails(causes, server) {
    const outcome = element("output");
    const box = element("input", { type: "checkbox", checked: Boolean(causes & MAILS) });
    box.addEventListener("change", () =>
        saveAndTell("smtp_enabled", withBit("smtp_enabled", MAILS, box.checked), outcome));
    return line("Tell by mail", "Of motion at any camera" + (server ? "." : ", once the page Messages names a mail server."),
        box, outcome);
}

async function show(main) {
    const camera = Number(new URL(location).searchParams.get("camera")) || 1;
    const own = `vmd_chan${camera}`;
    const values = await variables(["c_title", "live_cam", "vmd_channels", "vmd_height", "vmd_enable", "vmd_mode",
        "vmd_relay", "smtp_enabled", "smtp_mail_server", "telm_cam_protocol", own]);
    const [low] = values.get("live_cam");
    const names = values.get("c_title").slice(0, Number(values.get("vmd_channels")));
    const select = element("select", {}, ...names.flatMap((name, index) =>
        low >>> index & 1 || index + 1 === camera ? [new Option(name, index + 1)] : []));
    select.value = camera;
    select.addEventListener("change", () => location.search = `?camera=${select.value}`);

    const areas = new Areas(camera, values.get(own).map(Number), Number(values.get("vmd_height")));
    const clear = element("button", { type: "button", textContent: "Remove all areas" });
    clear.addEventListener("click", () => areas.clear());
    const of = name => Number([values.get(name)].flat()[camera - 1]);
    main.querySelector("h1").nextElementSibling.after(element("div", { className: "card settings" },
        line("Camera", "", select, ""), areas.canvas,
        element("p", { className: "quiet", textContent:
            "Motion counts in the framed areas. Draw one on the picture; a click into it removes it. What moves now is yellow." }),
        element("p", {}, clear, " ", areas.outcome),
        line("What counts there", "", areas.reacts, ""),
        ...choices(camera, values.get("vmd_enable").map(Number), of("vmd_mode"), of("vmd_relay"),
            Boolean(Number(values.get("telm_cam_protocol")?.[camera - 1]))),
        mails(Number(values.get("smtp_enabled")), values.get("smtp_mail_server"))));
    keep(async connection => {
        const answer = await ask(`/display_pic.cgi?cam=${camera}&res=med`, { signal: connection.signal });
        for await (const picture of pictures(answer)) {
            await areas.show(picture);
        }
    });
}

export default {
    name: "Motion",
    sentence: "Where motion counts, and what it does.",
    part: "cameras",
    words: "detection detect movement sensitivity areas zone vmd person people night dark burglar activity",
    fields: [
        { title: "All cameras" },
        { variable: "vmd_pre_alarm", name: "Recorded from before it", unit: "seconds", least: 0, most: 60 },
        { variable: "vmd_pulse_ext", name: "An alarm ends after", unit: "seconds", least: 1, most: 3600,
            sentence: "Without any more motion." },
    ],
    show,
};
