// When did something move here? A frame drawn over a place in the picture finds each moment in which something did.

import { has, maskOf, read, variables } from "/unit.js";

const CELLS = 16; // the unit keeps for each picture in which of 16 x 16 cells something moved
const COLUMNS = 18; // so many fit beside each other: the outermost are left out
const HIGH = 64; // "vmd_height" of pictures in which all rows of cells are used
const HOUR = 3600; // the unit is asked for one after the other, the newest first
const PAUSE = 10; // seconds without motion that don't end it
const CLICK = 0.02; // of the picture's size: less is no frame
const MOST = 5000;
const NETWORK = 3; // cam_mode

// Motion is looked for in pictures that the unit compresses itself.
export const WATCHED = ["cam_mode", "ipc_recode_mask"];
export const isWatched = (values, camera) =>
    Number(values.get("cam_mode")[camera - 1]) !== NETWORK || has(values.get("ipc_recode_mask"), camera);
export const UNWATCHED = "The unit doesn't look for motion in the pictures of this camera";

const between = (value, least, most) => Math.min(Math.max(value, least), most);

// "actmask" of the cells that an area touches
function cellsIn({ left, right, top, bottom }, height) {
    const rows = height < HIGH ? CELLS - 2 : CELLS;
    const column = share => between(Math.floor(share * COLUMNS) - 1, 0, CELLS - 1);
    const row = share => between(Math.floor((share * height / 4) - (height / 4 - rows) / 2), 0, rows - 1);
    const line = (1 << column(right) - column(left) + 1) - 1 << CELLS - 1 - column(right);
    return Array.from({ length: CELLS }, (_, y) =>
        (y >= row(top) && y <= row(bottom) ? line : 0).toString(16).padStart(4, "0")).join("");
}

export class MotionSearch {
    // "tell" hears how far it is, "show" the stretches that were found so far.
    constructor(camera, { tell, show }) {
        Object.assign(this, { camera, tell, show, cells: null, hours: new Map(), running: null });
    }

    async begin(area) {
        const values = await variables(["vmd_height", ...WATCHED]);
        this.hours.clear();
        this.cells = isWatched(values, this.camera) ? cellsIn(area, Number(values.get("vmd_height"))) : null;
        if (!this.cells) {
            this.tell(UNWATCHED);
        }
    }

    async ask(from, to, signal) {
        const lines = await read("/activity.cgi?" + new URLSearchParams({ format: "csv", listlength: MOST, dwell: PAUSE,
            cammask: maskOf([this.camera]), time: from, range: to - from - 1, actmask: this.cells }),
            { signal });
        return lines.split("\n").filter(Boolean).map(line => line.split(",").map(Number))
            .map(([, , start, , length]) => ({ start, end: start + length }));
    }

    // Motion goes on over the full hour.
    get found() {
        const found = [];
        for (const stretch of [...this.hours.values()].flat().sort((a, b) => a.start - b.start)) {
            if (stretch.start - found.at(-1)?.end <= PAUSE) {
                found.at(-1).end = stretch.end;
            } else {
                found.push({ ...stretch });
            }
        }
        return found;
    }

    // All between two times, as far as something is recorded there. On a slow line that takes longer than the next wish
    // for the same.
    async look(from, to, now, parts) {
        const view = `${from} ${to}`;
        if (this.running?.view === view) {
            return;
        }
        this.running?.abort();
        const own = this.running = Object.assign(new AbortController(), { view });
        const { signal } = own;
        const hours = this.hoursOf(parts, Math.max(from, 0), Math.min(to, now));
        await this.lookAt(hours, { from, to, now, signal }).catch(({ message }) => signal.aborted || this.tell(message));
        own.view = null;
    }

    // Newest first
    hoursOf(parts, from, to) {
        const own = parts.filter(({ cameras }) => cameras >> BigInt(this.camera - 1) & 1n);
        const last = Math.floor(to / HOUR);
        return Array.from({ length: Math.max(last - Math.floor(from / HOUR) + 1, 0) }, (_, index) => (last - index) * HOUR)
            .filter(hour => own.some(({ start, end }) => start < hour + HOUR && end >= hour));
    }

    // What is known already isn't asked again.
    async lookAt(hours, { from, to, now, signal }) {
        const seen = () => this.found.filter(({ start, end }) => end > from && start < to).length;
        for (const hour of this.cells ? hours : []) {
            if (!this.hours.has(hour) || hour + HOUR > now - HOUR) { // what is new comes in a moment later
                this.tell(`Looking … ${seen() || ""}`);
                this.hours.set(hour, await this.ask(hour, hour + HOUR, signal));
                this.show(this.found);
            }
        }
        if (this.cells) {
            const times = seen();
            this.tell(times ? `Something moved there ${times === 1 ? "once" : `${times} times`}`
                : "Nothing moved there at the times in view");
        }
    }

    end() {
        this.running?.abort();
    }
}

// Lets a frame be drawn with mouse or finger over what "box" gives for the place where it begins. The click that ends it
// means nothing else.
export function drawFrames(page, box, drawn) {
    let frame = null;
    let begin = null;
    const share = ({ clientX, clientY }) => {
        const { left, top, width, height } = begin.box.getBoundingClientRect();
        return { x: between((clientX - left) / width, 0, 1), y: between((clientY - top) / height, 0, 1) };
    };
    page.addEventListener("pointerdown", event => {
        const over = event.isPrimary && event.button === 0 && !event.target.closest("button") && box(event.target);
        begin = over ? { box: over } : null;
        frame = null;
        if (over) {
            Object.assign(begin, share(event));
        }
    });
    page.addEventListener("pointermove", event => {
        if (!begin || !event.isPrimary) {
            return;
        }
        const { x, y } = share(event);
        if (!frame && Math.hypot(x - begin.x, y - begin.y) > CLICK) {
            page.querySelectorAll(".asked").forEach(old => old.remove());
            frame = Object.assign(document.createElement("div"), { className: "asked" });
            begin.box.append(frame);
            begin.box.setPointerCapture(event.pointerId);
        }
        if (frame) {
            frame.area = { left: Math.min(x, begin.x), right: Math.max(x, begin.x), top: Math.min(y, begin.y),
                bottom: Math.max(y, begin.y) };
            const { left, right, top, bottom } = frame.area;
            frame.style.inset = [top, 1 - right, 1 - bottom, left].map(part => `${part * 100}%`).join(" ");
        }
    });
    page.addEventListener("pointerup", () => {
        begin = null;
        if (frame) {
            frame.classList.add("drawn");
            drawn(frame.area);
        }
    });
    page.addEventListener("pointercancel", () => {
        begin = null;
        frame?.remove();
    });
    page.addEventListener("click", event => {
        if (frame) {
            event.preventDefault();
            event.stopPropagation();
            frame = null;
        }
    }, { capture: true });
}
