// What moves a camera: a pad for a finger, buttons for the lens, and the positions that the camera knows.

import { element } from "/form.js";
import { has, read, variables } from "/unit.js";

const AGAIN = 400; // ms: as long as something moves, the unit hears of it so often; 1.5 s later it stops the camera
const LEAST = 100; // between two requests
const FASTEST = 15;
const STILL = { pan: 0, tilt: 0, zoom: 0, focus: 0 };

const SONY_LENS = 32;
const KEEP_POSITIONS = [26, 34]; // Vista's clearing starts other functions, AXIS has none
const FUNCTIONS = ["Zoom all the way in", "Zoom all the way out", "Focus by hand", "Focus by itself", "Shutter off",
    "Shutter on", "Infrared off", "Infrared on", "Against the light off", "Against the light on", "Steady picture off",
    "Steady picture on"]; // from 100 on

const MESSAGES = {
    "Camera Busy": "Somebody else is moving it.",
    "Response timeout": "The camera doesn't answer.",
    "Unexpected type of response": "The camera refuses. Does its log-in allow to move it?",
    "COM Port Not Assigned": "No serial port leads to it: see Settings, Cameras that move.",
    "Internal Comms Failure": "Its serial port is unplugged, or still used by something else.",
    "Unsupported Cmd": "It can't do this.",
    "Bad Parameter": "It can't do this.",
};

const messageOf = ({ status }) => MESSAGES[status] ?? (status === "Success" ? "" : status);

// Tells the unit the whole movement that is wanted: one request is under way, then the newest state follows.
export class Mover {
    constructor(camera, told = () => {}) {
        Object.assign(this, { camera, told, wanted: { ...STILL }, more: {}, step: 0, changed: false, busy: false });
        this.page = crypto.getRandomValues(new Uint32Array(1))[0];
        addEventListener("blur", () => this.move(STILL));
        document.addEventListener("visibilitychange", () => document.hidden && this.move(STILL));
    }

    get moves() {
        return Object.values(this.wanted).some(Boolean);
    }

    move(wanted) {
        if (Object.entries(wanted).some(([axis, speed]) => this.wanted[axis] !== speed)) {
            Object.assign(this.wanted, wanted);
            this.tell();
        }
    }

    // A position or a menu, once
    ask(more) {
        Object.assign(this.more, more);
        this.tell();
    }

    tell() {
        this.changed = true;
        this.wake?.();
        this.run();
    }

    async run() {
        if (this.busy) {
            return;
        }
        this.busy = true;
        while (this.changed || this.moves) {
            this.changed = false;
            const rest = new Promise(resolve => setTimeout(resolve, LEAST));
            await this.send();
            await rest;
            if (!this.changed && this.moves) {
                await new Promise(resolve => setTimeout(this.wake = resolve, AGAIN - LEAST));
            }
        }
        this.busy = false;
    }

    async send() {
        const { camera: cam, page, wanted, more } = this;
        this.more = {};
        const body = new URLSearchParams({ cam, page, step: ++this.step, ...wanted, ...more });
        try {
            const state = JSON.parse(await read("/telemetry.cgi?", { method: "POST", body }));
            this.told(state, messageOf(state));
        } catch ({ message }) {
            this.told({}, message);
        }
    }
}

export const stateOf = async camera => JSON.parse(await read(`/telemetry.cgi?cam=${camera}`, { method: "POST" }));

// Fine near the middle, fast at the rim
const speedAt = offset => Math.sign(offset) * Math.round(FASTEST * Math.min(Math.abs(offset), 1) ** 1.5);

function directions(mover) {
    const knob = element("i");
    const pad = element("div", { className: "directions", tabIndex: 0 }, knob);
    pad.title = "Drag to turn the camera; or use the arrow keys";
    pad.setAttribute("role", "application");
    pad.setAttribute("aria-label", "Turn the camera");
    const turn = (x, y) => {
        knob.style.transform = `translate(${x * 100}%, ${-y * 100}%)`;
        mover.move({ pan: speedAt(x), tilt: speedAt(y) });
    };
    const follow = ({ clientX, clientY }) => {
        const { left, top, width, height } = pad.getBoundingClientRect();
        const x = (clientX - left) / width * 2 - 1;
        const y = 1 - (clientY - top) / height * 2;
        const far = Math.max(Math.hypot(x, y), 1);
        turn(x / far, y / far);
    };
    pad.addEventListener("pointerdown", event => {
        pad.setPointerCapture(event.pointerId);
        follow(event);
    });
    pad.addEventListener("pointermove", event => pad.hasPointerCapture(event.pointerId) && follow(event));
    pad.addEventListener("lostpointercapture", () => turn(0, 0));
    pad.addEventListener("contextmenu", event => event.preventDefault()); // it would hide that the button is let go

    const KEYS = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, 1], ArrowDown: [0, -1] };
    const held = new Set();
    const press = (event, down) => {
        if (KEYS[event.key]) {
            event.preventDefault();
            event.stopPropagation(); // else they lead to the next camera
            held[down ? "add" : "delete"](event.key);
            const sum = axis => [...held].reduce((all, key) => all + KEYS[key][axis], 0) * 0.6;
            turn(sum(0), sum(1));
        }
    };
    pad.addEventListener("keydown", event => press(event, true));
    pad.addEventListener("keyup", event => press(event, false));
    pad.addEventListener("blur", () => {
        held.clear();
        turn(0, 0);
    });
    return pad;
}

// Moves as long as it is held.
function heldButton(mover, textContent, title, movement) {
    const button = element("button", { type: "button", className: "plain", textContent, title, ariaLabel: title });
    const [[axis, speed]] = Object.entries(movement);
    const stop = () => mover.wanted[axis] === speed && mover.move({ [axis]: 0 }); // not what the other button began
    const presses = ({ key }) => key === " " || key === "Enter";
    button.addEventListener("pointerdown", event => {
        button.setPointerCapture(event.pointerId);
        mover.move(movement);
    });
    button.addEventListener("lostpointercapture", stop);
    button.addEventListener("keydown", event => presses(event) && mover.move(movement));
    button.addEventListener("keyup", event => presses(event) && stop());
    button.addEventListener("blur", stop);
    button.addEventListener("contextmenu", event => event.preventDefault());
    return button;
}

function button(textContent, title, press) {
    const made = element("button", { type: "button", className: "plain", textContent, title });
    made.addEventListener("click", press);
    return made;
}

function positions(mover, { protocol, positions: [first, last], may_store: mayStore }) {
    const isLens = protocol === SONY_LENS;
    const options = Array.from({ length: last - first + 1 }, (_, index) =>
        new Option(isLens ? FUNCTIONS[index] : `Position ${first + index}`, first + index));
    if (!options.length) {
        return [];
    }
    const select = element("select", { ariaLabel: "Position" }, ...options);
    const changes = isLens || !mayStore ? [] : [
        button("Save here", "Where it looks now becomes this position", () =>
            confirm(`Save where the camera looks now as position ${select.value}?`) &&
                mover.ask({ store: select.value })),
        ...KEEP_POSITIONS.includes(protocol) ? [] : [button("Clear", "The camera forgets this position", () =>
            confirm(`Shall the camera forget position ${select.value}?`) && mover.ask({ clear: select.value }))],
    ];
    return [element("p", {}, select, button("Go", "Turn the camera there", () => mover.ask({ preset: select.value }))),
        ...changes.length ? [element("p", {}, ...changes)] : []];
}

// Motion counts for nothing as long as the camera looks elsewhere: whoever relies on it must know.
function homeward(mover, { home, positions: [, last] }) {
    const go = (text, title) => button(text, title, () => mover.ask({ preset: home }));
    return element("p", { className: "home" }, ...last
        ? ["Motion detection is off until the camera is home. ", go("Home", "Turn the camera there")]
        : ["Motion detection is off. Turn the camera back to its usual view, then press ", go("It is home", "")]);
}

// The same on other pages, as long as it is so
export function awayFromHome(camera) {
    const box = element("div", { hidden: true });
    const show = state => {
        if (box.hidden === Boolean(state.motion_off)) {
            box.hidden = !state.motion_off;
            box.replaceChildren(homeward(mover, state));
        }
    };
    const mover = new Mover(camera, show);
    const look = () => document.hidden || stateOf(camera).then(show, () => {});
    const timer = setInterval(() => box.isConnected ? look() : clearInterval(timer), 5000);
    look();
    return box;
}

// The camera draws its own menu into its picture, and the pad leads through it. Some are left by a choice in them only.
function menuButtons(mover, state) {
    const toggle = button("Menu", "Settings of the camera, in its picture", () =>
        mover.ask({ menu: state.menu === "open" ? "close" : "open" }));
    const show = now => {
        state = now;
        toggle.textContent = now.menu === "open" ? "Close" : "Menu";
    };
    return [show, element("p", {}, toggle, button("Select", "What is marked in the camera's menu", () =>
        mover.ask({ menu: "select" })))];
}

// Fills the box if the camera can be moved.
export async function showPad(box, camera) {
    const state = await stateOf(camera);
    if (state.status === "Telemetry Off") {
        return;
    }
    const detects = has((await variables(["vmd_enable"])).get("vmd_enable"), camera);
    const outcome = element("output");
    let wasAsked = false; // since the last look: what a camera on the network answers comes later
    const show = (now, message) => {
        outcome.textContent = message;
        if (now.status) {
            home.classList.toggle("off", now.motion_off);
            showMenu(now);
        }
    };
    const mover = new Mover(camera, (now, message) => {
        wasAsked = true;
        show(now, message);
    });
    const home = homeward(mover, state);
    const [showMenu, menu] = menuButtons(mover, state);
    home.hidden = !detects;
    box.classList.add("pad");
    box.append(...state.protocol === SONY_LENS ? [] : [directions(mover)], outcome,
        element("p", {}, heldButton(mover, "−", "Zoom out", { zoom: -8 }), "Zoom",
            heldButton(mover, "+", "Zoom in", { zoom: 8 })),
        element("p", {}, heldButton(mover, "−", "Focus nearer", { focus: -8 }), "Focus",
            heldButton(mover, "+", "Focus farther", { focus: 8 })),
        ...positions(mover, state), ...state.menu && state.may_store ? [menu] : [], home);
    show(state, messageOf(state));
    setInterval(async () => {
        const changes = wasAsked || outcome.textContent || home.classList.contains("off"); // it comes home by itself
        if (!document.hidden && !mover.busy && changes) {
            wasAsked = false;
            await stateOf(camera).then(now => show(now, messageOf(now)), () => {});
        }
    }, 5000);
}
