// What was recorded, and when: a line for each camera over a span of time that can be moved and stretched.

import { read } from "/unit.js";

const DAY = 86400;
const SHORTEST = 60; // seconds across
const LONGEST = 90 * DAY;
const LEAST_TICK = 90; // pixels between two times
const STEPS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600, 7200, 10800, 21600, 43200, 86400, 172800, 604800,
    1209600, 2592000];
const ROW = 22;
const LEAST_ROW = 11;
const LOW = 480; // a phone held sideways: its lines have no room for names
const LOWEST_ROW = 3;
const NEAR = 6; // pixels: a click so near to a mark means it
const GRASP = { mouse: 12, touch: 24 }; // pixels around the red line
const MOST_HIGH = 0.22; // of the window: many cameras get lower lines
const HEAD = 22;
const WIDE = 20; // pixels: so wide a part may hide times without pictures
const MOST_CLOSE = 6; // parts that are looked at closely, the widest first
const PAUSE = 10; // seconds without a picture that are shown as such
const RENEWAL = 30_000; // ms: recording goes on
const YEAR = 366 * DAY;
const FIRST = 100; // parts, among which one is hardly ever missing that isn't protected
const MOTION = 2; // among the kinds of an event

// Times in this file are seconds since 1970 UTC.
export async function recorded(from, to, most = 100_000) {
    const query = `format=csv&pathstyle=long&listlength=${most}&time=${Math.floor(from)}&range=${Math.ceil(to - from)}`;
    return (await read(`/vparts.cgi?${query}`)).trim().split("\n").filter(Boolean).map(line => {
        const [folder, file, start, end, expiry, , mask] = line.split(",").map(field => field.trim());
        return { name: folder + file + start, folder, file, start: Number(start), end: Number(end),
            expiry: Number(expiry), kept: Number(expiry) > 0, cameras: BigInt(mask) };
    });
}

export function camerasOf(parts) {
    const seen = parts.reduce((mask, { cameras }) => mask | cameras, 0n);
    return Array.from({ length: 64 }, (_, index) => index + 1).filter(camera => seen >> BigInt(camera - 1) & 1n);
}

// An account that lacks cameras is told only of those that it sees, and of their recordings.
export const camerasSeen = async () => camerasOf(await recorded(0, 2 ** 31 - 2));

// First and last moment of these parts. What a clock that was wrong for a while put beyond "now", or more than a year
// before everything else, doesn't count. Nor does what is protected at the beginning, since it stays when others make room.
export function reach(parts, now) {
    const past = parts.filter(({ start }) => start <= now);
    const counted = (past.length ? past : parts).sort((a, b) => b.start - a.start);
    const strays = counted.findIndex(({ start }, index) => start - counted[index + 1]?.end > YEAR);
    const last = Math.max(...counted.map(({ end }) => end));
    const near = strays < 0 ? counted : counted.slice(0, strays + 1);
    const { start } = near.findLast(({ expiry }) => expiry <= now) ?? near.at(-1);
    return { first: start, last: past.length ? Math.min(last, now) : last };
}

// When the recordings begin, 0 without any. The list of a large store is long: only strange first ones ask for it.
export async function oldest(now) {
    const parts = await recorded(0, 2 ** 31 - 2, FIRST);
    const start = parts.find(({ expiry }) => expiry <= now)?.start ?? 0;
    const isPlain = !parts.length || (start && start <= now && now - start < YEAR);
    return isPlain ? start : reach(await recorded(0, 2 ** 31 - 2), now).first;
}

// What to say where nothing is recorded, by "record_trouble"
export const whyNone = trouble => trouble ? `${trouble}.` : "Nothing has been recorded yet.";

const closely = new Map(); // by the name of a part: when each camera was recorded in it, and how far that reaches

// A part goes on after a pause, however long that was.
async function lookClosely({ name, folder, file, end }) {
    if (closely.get(name)?.end === end) {
        return;
    }
    const realms = (await read("/vrealms.cgi")).split("\n").map(line => line.split(",").map(field => field.trim()));
    const realm = realms.find(([, , path]) => path === folder)?.[0];
    const index = await read(`/vindex.cgi?realm=${realm}&fileno=${file.match(/VID(\d+)/)[1]}`);
    const cameras = new Map();
    for (const line of index.split("\n").filter(Boolean)) {
        const [, camera, , time] = line.split(",").map(Number);
        const spans = cameras.get(camera) ?? [];
        if (spans.length && time - spans.at(-1).end <= PAUSE) {
            spans.at(-1).end = time;
        } else {
            cameras.set(camera, [...spans, { start: time, end: time }]);
        }
    }
    closely.set(name, { end, cameras });
}

// When a camera was recorded, as far as that is known
function spansOf(parts, camera) {
    return parts.filter(({ cameras }) => cameras >> BigInt(camera - 1) & 1n).flatMap(part => {
        const known = closely.get(part.name);
        return known ? (known.cameras.get(camera) ?? []).map(span => ({ ...span, kept: part.kept })) : [part];
    });
}

async function lookAtLongest(parts, length) {
    for (const part of parts.toSorted((a, b) => length(b) - length(a)).slice(0, MOST_CLOSE)) {
        await lookClosely(part).catch(() => {});
    }
}

// The seconds that a film of this stretch takes, 0 without any picture. It cuts pauses to two seconds.
export async function filmLength(camera, from, to) {
    const parts = await recorded(from, to);
    await lookAtLongest(parts, ({ start, end }) => end - start);
    const spans = spansOf(parts, camera).filter(({ start, end }) => start < to && end >= from)
        .map(({ start, end }) => ({ start: Math.max(start, from), end: Math.min(end + 1, to) }));
    const pauses = spans.slice(1).map(({ start }, index) => Math.min(start - spans[index].end, 2));
    return Math.ceil(spans.reduce((sum, { start, end }) => sum + end - start, 0) + pauses.reduce((a, b) => a + b, 0));
}

export function duration(seconds) {
    const units = [["day", DAY], ["hour", 3600], ["minute", 60]];
    const [name, length] = units.find(([, size]) => seconds >= 2 * size) ?? units.at(-1);
    const count = Math.max(Math.round(seconds / length), 1);
    return `${count} ${name}${count === 1 ? "" : "s"}`;
}

async function alarms(from, to) {
    const query = `format=csv&listlength=5000&time=${Math.floor(from)}&range=${Math.ceil(to - from)}`;
    const lines = await read(`/events.cgi?${query}`).catch(() => "");
    return lines.split("\n").map(line => line.split(",")).filter(fields => Number(fields[1]) > 0)
        .map(([, camera, , time, , , , , type]) =>
            ({ time: Number(time), camera: Number(camera), color: Number(type) & MOTION ? "motion" : "alarm" }));
}

export class Timeline {
    // Tells the moment that was chosen, each one over which the red line is dragged, with the camera whose line is under
    // the pointer, the stretch that was marked or null, and what is in view once it is loaded.
    constructor(box, { cameras, zone, choose, drag = null, mark = () => {}, loaded = () => {} }) {
        Object.assign(this, { box, cameras, zone, choose, drag, mark, loaded });
        this.canvas = document.createElement("canvas");
        this.canvas.tabIndex = 0;
        this.canvas.setAttribute("role", "slider");
        this.canvas.setAttribute("aria-label", "Time line: page keys move it, plus and minus stretch it");
        box.append(this.canvas);
        this.parts = [];
        this.events = [];
        this.now = null;
        this.marked = null;
        this.pointed = null; // the time under the pointer
        this.found = null; // stretches of the first camera that somebody looks for
        new ResizeObserver(() => this.draw()).observe(box);
        setInterval(() => document.hidden || this.to === undefined || this.load(), RENEWAL);
        matchMedia("(prefers-color-scheme: dark)").addEventListener("change", () => this.draw());
        this.listen();
    }

    show(from, to) {
        const span = Math.min(Math.max(to - from, SHORTEST), LONGEST);
        const middle = (from + to) / 2;
        this.from = middle - span / 2;
        this.to = middle + span / 2;
        this.draw();
        clearTimeout(this.loading);
        this.loading = setTimeout(() => this.load(), 150);
    }

    stretch(factor, around = this.now ?? (this.from + this.to) / 2) {
        this.show(around - (around - this.from) * factor, around + (this.to - around) * factor);
    }

    move(share) {
        const shift = (this.to - this.from) * share;
        this.show(this.from + shift, this.to + shift);
    }

    async load() {
        const span = this.to - this.from;
        const [from, to] = [this.from - span, this.to + span];
        [this.parts, this.events] = await Promise.all([recorded(from, to), alarms(from, to)])
            .catch(() => [this.parts, this.events]); // the unit is away for a moment
        this.draw();
        const width = ({ start, end }) => this.x(Math.min(end, this.to)) - this.x(Math.max(start, this.from));
        await lookAtLongest(this.parts.filter(part => width(part) > WIDE), width);
        this.draw();
        this.loaded(this.from, this.to);
    }

    // Keeps the moment in view while it moves on. It does so with each picture, mostly by less than can be seen.
    follow(moment) {
        const before = Math.round(this.x(this.now));
        this.now = moment;
        const span = this.to - this.from;
        if (moment < this.from || moment > this.to) {
            this.show(moment - span / 2, moment + span / 2);
        } else if (Math.round(this.x(moment)) !== before) {
            this.draw();
        }
    }

    x(time) {
        return (time - this.from) / (this.to - this.from) * this.width;
    }

    time(x) {
        return this.from + x / this.width * (this.to - this.from);
    }

    draw() {
        this.width = this.box.clientWidth;
        if (this.to === undefined || !this.width) {
            return; // nobody has said yet what to show, or it comes into view later
        }
        const share = Math.floor(window.innerHeight * MOST_HIGH / this.cameras.length);
        const line = this.line = Math.min(Math.max(share, window.innerHeight < LOW ? LOWEST_ROW : LEAST_ROW), ROW);
        const edge = Math.floor(line / 5);
        const height = HEAD + this.cameras.length * line;
        const scale = devicePixelRatio;
        if (this.canvas.width !== Math.round(this.width * scale) || this.canvas.height !== Math.round(height * scale)) {
            this.canvas.width = Math.round(this.width * scale);
            this.canvas.height = Math.round(height * scale);
            this.canvas.style.height = `${height}px`;
        }
        const style = getComputedStyle(this.box);
        const color = name => style.getPropertyValue(`--${name}`);
        const pen = this.canvas.getContext("2d");
        pen.setTransform(scale, 0, 0, scale, 0, 0);
        pen.clearRect(0, 0, this.width, height);
        pen.font = `12px ${style.fontFamily}`;
        this.drawTimes(pen, height, color);
        pen.font = `${Math.min(line, 12)}px ${style.fontFamily}`;
        this.cameras.forEach(({ number, name }, row) => {
            const top = HEAD + row * line;
            const bar = (start, end, kind, least) => {
                const left = Math.floor(this.x(start));
                pen.fillStyle = color(kind);
                pen.fillRect(left, top + edge, Math.max(Math.ceil(this.x(end)) - left, least), line - 2 * edge);
            };
            bar(this.from, this.to, "track", 0);
            spansOf(this.parts, number).forEach(({ start, end, kept }) =>
                bar(start, end + 1, kept ? "kept" : "recorded", 1));
            this.marksOf(number).forEach(({ start, end, color }) => bar(start, end, color, 2));
            pen.fillStyle = color("text");
            if (line >= LEAST_ROW) {
                pen.fillText(name, 6, top + line / 2 + 4);
            }
        });
        if (this.marked) {
            pen.fillStyle = color("marked");
            pen.fillRect(this.x(this.marked.from), HEAD, this.x(this.marked.to) - this.x(this.marked.from), height);
        }
        if (this.now !== null) {
            pen.fillStyle = color("bad");
            pen.fillRect(this.x(this.now) - 1, 0, 2, height);
            if (this.drag) {
                pen.beginPath();
                pen.arc(this.x(this.now), 5, 5, 0, 7);
                pen.fill();
            }
        }
        if (this.pointed !== null) {
            this.drawPointed(pen, height, color, style.fontFamily);
        }
        this.describe();
    }

    drawPointed(pen, height, color, font) {
        const x = this.x(this.pointed);
        const [date, clock] = this.inWords(this.pointed);
        const text = this.to - this.from > DAY ? `${date.slice(5)} ${clock.slice(0, 5)}` : clock;
        pen.font = `600 12px ${font}`;
        const width = pen.measureText(text).width + 10;
        const left = Math.min(Math.max(x - width / 2, 0), this.width - width);
        pen.fillStyle = color("text");
        pen.fillRect(x, HEAD - 5, 1, height);
        pen.beginPath();
        pen.roundRect(left, 0, width, 18, 4);
        pen.fill();
        pen.fillStyle = color("card");
        pen.fillText(text, left + 5, 13);
    }

    // For those who hear the page instead of seeing it
    describe() {
        const now = Math.floor(this.now ?? this.to);
        if (this.described !== now) {
            this.described = now;
            this.canvas.ariaValueMin = Math.floor(this.from);
            this.canvas.ariaValueMax = Math.floor(this.to);
            this.canvas.ariaValueNow = now;
            this.canvas.ariaValueText = this.inWords(now).join(" ");
        }
    }

    inWords(time) {
        return this.zone.text(time).split("T");
    }

    // What stands out in the line of a camera: what somebody looks for, or else its alarms and motion
    marksOf(number) {
        return this.found ? this.found.map(stretch => ({ ...stretch, color: "motion" }))
            : this.events.filter(({ camera }) => camera === number)
                .map(({ time, color }) => ({ start: time, end: time, color }));
    }

    cameraAt(y) {
        return this.cameras[Math.floor((y - HEAD) / this.line)]?.number;
    }

    // The time of a click: a mark beside it is easily missed.
    meant({ offsetX, offsetY }) {
        const time = this.time(offsetX);
        const away = ({ start, end }) => Math.max(this.x(start) - offsetX, offsetX - this.x(end), 0);
        const marks = this.marksOf(this.cameraAt(offsetY));
        const nearest = marks.sort((a, b) => away(a) - away(b))[0];
        return nearest && away(nearest) < NEAR && !(time > nearest.start && time < nearest.end) ? nearest.start : time;
    }

    drawTimes(pen, height, color) {
        const least = (this.to - this.from) / this.width * LEAST_TICK;
        const step = STEPS.find(seconds => seconds >= least) ?? STEPS.at(-1);
        let free = 0; // where there is room for a text: an hour that comes twice brings the same one sooner
        for (const [time, local] of this.zone.steps(this.from, this.to, step)) {
            const x = this.x(time);
            const [date, clock] = new Date(local * 1000).toISOString().split("T");
            const day = local % DAY === 0 || step >= DAY;
            pen.fillStyle = color("line");
            pen.fillRect(x, HEAD - 5, 1, height);
            pen.fillStyle = color("quiet");
            const text = day ? date.slice(5) : clock.slice(0, step < 60 ? 8 : 5);
            const end = x + 3 + pen.measureText(text).width;
            if (x >= free && end <= this.width) {
                pen.fillText(text, x + 3, 13);
                free = end;
            }
        }
    }

    listen() {
        const fingers = new Map();
        let pressed = null;
        const isAtLine = ({ offsetX, pointerType }) => this.drag && this.now !== null
            && Math.abs(offsetX - this.x(this.now)) < (GRASP[pointerType] ?? GRASP.touch);
        this.canvas.addEventListener("pointerdown", event => {
            this.canvas.setPointerCapture(event.pointerId);
            fingers.set(event.pointerId, event.offsetX);
            pressed = { x: event.offsetX, from: this.from, to: this.to, moved: false, marks: event.shiftKey,
                drags: !event.shiftKey && isAtLine(event) };
        });
        this.canvas.addEventListener("pointermove", event => {
            const inside = Math.min(Math.max(event.offsetX, 0), this.width);
            const drags = fingers.size === 1 && pressed.drags;
            this.pointed = drags || event.pointerType === "mouse" ? this.time(inside) : null;
            if (!fingers.has(event.pointerId)) {
                this.canvas.style.cursor = isAtLine(event) ? "ew-resize" : "";
                this.draw();
                return;
            }
            const before = [...fingers.values()];
            fingers.set(event.pointerId, event.offsetX);
            const after = [...fingers.values()];
            if (after.length === 2) {
                const gap = ([a, b]) => Math.max(Math.abs(a - b), 20);
                this.stretch(gap(before) / gap(after), this.time((after[0] + after[1]) / 2));
                pressed.moved = true;
                pressed.drags = false;
            } else if (drags) {
                pressed.moved = true;
                this.drag(this.time(inside), this.cameraAt(event.offsetY));
            } else if (pressed.marks) {
                const ends = [this.time(pressed.x), this.time(event.offsetX)].sort((a, b) => a - b);
                this.setMark({ from: ends[0], to: ends[1] });
                pressed.moved = true;
            } else if (pressed.moved || Math.abs(event.offsetX - pressed.x) > 4) {
                const shift = (pressed.x - event.offsetX) / this.width * (pressed.to - pressed.from);
                this.show(pressed.from + shift, pressed.to + shift);
                pressed.moved = true;
            }
        });
        const release = event => {
            fingers.delete(event.pointerId);
            if (event.type === "pointerup" && !fingers.size && (!pressed.moved || pressed.drags)) {
                this.choose(pressed.moved ? this.time(Math.min(Math.max(event.offsetX, 0), this.width)) : this.meant(event));
            }
            if (event.pointerType !== "mouse") {
                this.pointed = null;
                this.draw();
            }
        };
        this.canvas.addEventListener("pointerleave", () => {
            this.pointed = null;
            this.draw();
        });
        this.canvas.addEventListener("pointerup", release);
        this.canvas.addEventListener("pointercancel", release);
        this.canvas.addEventListener("wheel", event => {
            event.preventDefault();
            this.stretch(event.deltaY > 0 ? 1.25 : 0.8, this.time(event.offsetX));
        }, { passive: false });
        const keys = { PageUp: () => this.move(-0.5), PageDown: () => this.move(0.5), "+": () => this.stretch(0.5),
            "-": () => this.stretch(2) };
        this.canvas.addEventListener("keydown", event => {
            if (keys[event.key]) {
                event.preventDefault();
                event.stopPropagation();
                keys[event.key]();
            }
        });
    }

    setMark(stretch) {
        this.marked = stretch;
        this.mark(stretch);
        this.draw();
    }
}
