import { element, inputLine, line, ofElement, saveAllAndTell, saveAndTell, withBit } from "/form.js";
import { isWatched, UNWATCHED, WATCHED } from "/moved.js";
import { awayFromHome } from "/pad.js";
import { decode, pictures } from "/pictures.js";
import { askPictures, has, keep, membersOf, variables } from "/unit.js";
import { AREAS, areasOf, preparedAreas, REACTIONS } from "./areas.js";

const CELL = { width: 5, height: 4 };
const LEAST = 3; // of an area's width and height: less is a click

const ARMED = 0x1C010; // the bits of "vmd_mode" that say when motion counts
const WHEN = { 0: "Never", 0x10: "Always", 0x18000: "While the site is set", 0x4000: "While the site is not set" };
const always = mode => mode & 0x10 || (mode & 0x4000 && mode & 0x8000);
const armed = mode => always(mode) ? 0x10 : mode & 0x18000 ? 0x18000 : mode & 0x4000;
const ACTIONS = [
    [0x4, "Record faster", "And from some seconds before it."],
    [0x801, "Write it down", "It stands among the events."],
    [0x2000, "Show it on the unit's monitor", "Alone, or with others where something moves."],
    [0x40, "Protect its recording", "For a day nothing replaces it."],
    [0x1000, "Put its picture into the mail", "Where motion is told by mail: see below."],
];
const TURNS = [0x80, "Turn the camera there", "It goes to the position with the number that the area then shows: save it on " +
    "the camera's own page. In large areas small things go unnoticed."];
const NOWHERE = 99; // no area has this number
const NUMBERS = [
    [0x100, "vmd_relay", 64, "Switch on relay",
        "A switch of the unit, for a lamp or a siren. It is on as long as the alarm lasts. 0: none."],
    [0x200, "vmd_audio", 100, "Play message", "From the loudspeaker; the page Sound has them. 0: none."],
];
const OWN = ["vmd_mode", ...NUMBERS.map(([, variable]) => variable)]; // each has a value for every camera
const ENABLED = "vmd_enable[0]";
const MAILS = 8; // in "smtp_enabled"
const PROPOSED = 0x805; // for a camera that has never been set up

const TOO_MANY = "These are too many areas: remove one first.";

const row = (name, input) => line({ name }, element("span", { className: "value" }, input));

// The areas of a camera on its live picture: one is drawn with the pointer, and goes by a click into it.
class Drawing {
    constructor(areas) {
        Object.assign(this, { areas, width: 90, height: areas.height, drawn: null });
        this.outcome = element("output");
        this.reacts = element("select", {}, ...REACTIONS.map(({ name }, index) => new Option(name, index)));
        this.reacts.value = areas.reaction;
        this.reacts.addEventListener("change", () => this.change(() => this.areas.react(Number(this.reacts.value))));
        this.canvas = element("canvas", { width: 704, height: 576 });
        this.canvas.style.cssText = "width: 100%; touch-action: none; cursor: crosshair";
        this.canvas.addEventListener("pointerdown", event => this.begin(event));
        this.canvas.addEventListener("pointermove", event => this.drawn && this.stretch(event));
        this.canvas.addEventListener("pointerup", () => this.drawn && this.end());
        this.canvas.addEventListener("pointercancel", () => this.drawn = null);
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
        if (right - left >= LEAST || bottom - top >= LEAST) {
            this.change(() => this.areas.add([left, top, right, bottom], Number(this.reacts.value)));
            return;
        }
        const hit = this.areas.list().findLast(({ frame: [x0, y0, x1, y1] }) =>
            left >= x0 && left <= x1 && top >= y0 && top <= y1);
        if (hit) {
            this.change(() => this.areas.remove(hit));
        }
    }

    async change(how) {
        const before = this.areas.slots;
        if (how() === false) {
            this.outcome.className = "bad";
            this.outcome.textContent = TOO_MANY;
        } else if (!await saveAndTell(`vmd_chan${this.areas.camera}`, this.areas.text, this.outcome)) {
            this.areas.slots = before;
        }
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
        for (const { slots, frame: [left, top, right, bottom] } of this.areas.list()) {
            to.strokeStyle = slots.some(slot => areas.includes(slot + 1)) ? "#f43" : "#fff";
            to.strokeRect(left, top, right - left + 1, bottom - top + 1);
            if (this.areas.home) {
                to.fillStyle = to.strokeStyle;
                to.font = "5px sans-serif";
                to.fillText(slots[0] + 1, left + 1, top + 5.5);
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

// When motion at the camera is an alarm, and what happens then. Whatever changes, all of it goes in one request.
function choices(drawing, home, values) {
    const { camera } = drawing.areas;
    const actions = home ? [...ACTIONS, TURNS] : ACTIONS;
    const when = element("select", {}, ...Object.entries(WHEN).map(([bits, text]) => new Option(text, bits)));
    const boxes = actions.map(() => element("input", { type: "checkbox" }));
    const chosenNumbers = NUMBERS.map(([, , max]) => element("input", { type: "number", min: 0, max }));
    const read = values => [Number(has(values.get("vmd_enable"), camera)),
        ...OWN.map(name => Number([values.get(name)].flat()[camera - 1]))];
    let state = read(values);
    let sent = state;
    const fill = () => {
        const [isEnabled, mode, ...numbers] = state;
        const shown = mode || PROPOSED;
        when.value = isEnabled ? armed(mode) : 0;
        boxes.forEach((box, index) => box.checked = (shown & actions[index][0]) === actions[index][0]);
        chosenNumbers.forEach((input, index) => input.value = shown & NUMBERS[index][0] ? numbers[index] : 0);
    };
    const modeWith = others => {
        const mine = [...actions, ...NUMBERS].reduce((bits, [own]) => bits | own, ARMED);
        const chosen = [...boxes.map(({ checked }, index) => checked && actions[index][0]),
            ...chosenNumbers.map(({ value }, index) => Number(value) && NUMBERS[index][0])];
        return chosen.reduce((bits, own) => bits | own, others & ~mine | when.value);
    };
    const settings = values => {
        const now = read(values);
        if (String(now) !== String(state)) {
            state = now;
            fill();
            throw new Error("Another page has changed this camera. Here is what holds now: change it again.");
        }
        const counts = Number(when.value !== "0");
        const mode = modeWith(state[1]);
        const areas = (counts ? preparedAreas : areasOf)(values, camera, drawing.areas.home);
        const turnsTo = mode & TURNS[0] ? home : 0;
        if (turnsTo !== areas.home && !areas.turnTo(turnsTo)) {
            throw new Error(TOO_MANY);
        }
        drawing.areas = areas;
        sent = [counts, mode, ...chosenNumbers.map(({ value }) => Number(value))];
        const own = Object.fromEntries(OWN.map((name, index) => [name, sent[index + 1]]));
        return { ...areas.settings, ...ofElement(camera - 1, own),
            [ENABLED]: withBit(ENABLED, 2 ** (camera - 1), counts)(values) };
    };
    const choice = (name, sentence, input) => inputLine({ name, sentence }, input, async outcome => {
        if (await saveAllAndTell(settings, outcome, ["vmd_enable", ...OWN, ...AREAS(camera)])) {
            state = sent;
        }
    });
    fill();
    return [choice("Motion is an alarm", "The site is set while nobody is there: the page “When nobody is there” says when.", when),
        ...actions.map(([, name, sentence], index) => choice(name, sentence, boxes[index])),
        ...NUMBERS.map(([, , , name, sentence], index) => choice(name, sentence, chosenNumbers[index]))];
}

// One setting holds who is told of what by mail.
function mails(causes, server) {
    const box = element("input", { type: "checkbox", checked: Boolean(causes & MAILS) });
    const sentence = "Of motion at any camera" + (server ? "." : ", once the page Messages names a mail server.");
    return inputLine({ name: "Tell by mail", sentence }, box, outcome =>
        saveAndTell("smtp_enabled", withBit("smtp_enabled", MAILS, box.checked), outcome));
}

function areasAndChoices(drawing, home, values) {
    const clear = element("button", { type: "button", className: "plain", textContent: "Remove all areas" });
    clear.addEventListener("click", () => drawing.change(() => drawing.areas.clear()));
    return [element("p", { className: "quiet", textContent:
        "Motion counts in the framed areas. Draw one on the picture; a click into it removes it. What moves now is yellow." }),
    element("p", {}, clear, " ", drawing.outcome), row("What counts there", drawing.reacts),
    ...choices(drawing, home, values), mails(Number(values.get("smtp_enabled")), values.get("smtp_mail_server"))];
}

async function show(main) {
    const known = await variables(["c_title", "live_cam", "vmd_channels"]);
    const cameras = membersOf(known.get("live_cam")).filter(camera => camera <= known.get("vmd_channels"));
    const asked = Number(new URL(location).searchParams.get("camera"));
    const camera = cameras.includes(asked) ? asked : cameras[0];
    const card = element("div", { className: "card settings" }, camera ? "" : "No camera is in use.");
    main.querySelector("h1").nextElementSibling.after(card);
    if (!camera) {
        return;
    }
    const values = await variables([...AREAS(camera), ...WATCHED, ...OWN, "vmd_enable", "smtp_enabled", "smtp_mail_server",
        "telm_cam_protocol", "telm_park_preset"]);
    const select = element("select", {},
        ...cameras.map(number => new Option(known.get("c_title")[number - 1] || `Camera ${number}`, number)));
    select.value = camera;
    select.addEventListener("change", () => location.search = `?camera=${select.value}`);
    const of = name => Number([values.get(name)].flat()[camera - 1]);
    const home = of("telm_cam_protocol") ? of("telm_park_preset") || NOWHERE : 0;
    const drawing = new Drawing(areasOf(values, camera, of("vmd_mode") & TURNS[0] ? home : 0));
    drawing.canvas.inert = !isWatched(values, camera);
    card.append(row("Camera", select), awayFromHome(camera), drawing.canvas, ...drawing.canvas.inert
        ? [element("p", { className: "bad" }, `${UNWATCHED}. It does once “Motion, and recordings that take little room” is ticked `
            + "on the page ", element("a", { href: `/settings/cameras.html?camera=${camera}`, textContent: "Cameras" }), ".")]
        : areasAndChoices(drawing, home, values));
    keep(async connection => {
        const answer = await askPictures(`/display_pic.cgi?cam=${camera}&res=med`, connection.signal);
        for await (const picture of pictures(answer)) {
            await drawing.show(picture);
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
