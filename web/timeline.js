// What was recorded, and when: a line for each camera over a span of time that can be moved and stretched.

import { read } from "/unit.js";

const SHORTEST = 60; // seconds across
const LONGEST = 90 * 86400;
const LEAST_TICK = 90; // pixels between two times
const STEPS = [1, 2, 5, 10, 15, 30, 60, 120, 300, 600, 900, 1800, 3600, 7200, 10800, 21600, 43200, 86400, 172800, 604800,
    1209600, 2592000];
const ROW = 22;
const HEAD = 22;

// Times in this file are seconds since 1970 UTC.
export async function recorded(from, to) {
    const query = `format=csv&listlength=100000&time=${Math.floor(from)}&range=${Math.ceil(to - from)}`;
    return (await read(`/vparts.cgi?${query}`)).trim().split("\n").filter(Boolean).map(line => {
        const [, start, end, expiry, , mask] = line.split(",").map(field => field.trim());
        return { start: Number(start), end: Number(end), kept: Number(expiry) > 0, cameras: BigInt(mask) };
    });
}

// First and last moment of these parts. What a clock that was ahead for a while put beyond "now" doesn't count.
export function reach(parts, now) {
    const past = parts.filter(({ start }) => start <= now);
    const counted = past.length ? past : parts;
    const last = Math.max(...counted.map(({ end }) => end));
    return { first: Math.min(...counted.map(({ start }) => start)), last: past.length ? Math.min(last, now) : last };
}

export function duration(seconds) {
    const units = [["day", 86400], ["hour", 3600], ["minute", 60]];
    const [name, length] = units.find(([, size]) => seconds >= 2 * size) ?? units.at(-1);
    const count = Math.max(Math.round(seconds / length), 1);
    return `${count} ${name}${count === 1 ? "" : "s"}`;
}

async function alarms(from, to) {
    const query = `format=csv&listlength=5000&time=${Math.floor(from)}&range=${Math.ceil(to - from)}`;
    const lines = await read(`/events.cgi?${query}`).catch(() => "");
    return lines.split("\n").map(line => line.split(",")).filter(fields => Number(fields[1]) > 0)
        .map(([, camera, , time]) => ({ time: Number(time), camera: Number(camera) }));
}

export class Timeline {
    // Tells the moment that was chosen, and the stretch that was marked or null.
    constructor(box, { cameras, offset, choose, mark }) {
        Object.assign(this, { box, cameras, offset, choose, mark });
        this.canvas = document.createElement("canvas");
        this.canvas.tabIndex = 0;
        this.canvas.setAttribute("role", "slider");
        this.canvas.setAttribute("aria-label", "Time line: arrow keys move, plus and minus stretch it");
        box.append(this.canvas);
        this.parts = [];
        this.events = [];
        this.now = null;
        this.marked = null;
        new ResizeObserver(() => this.draw()).observe(box);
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
        [this.parts, this.events] = await Promise.all([recorded(from, to), alarms(from, to)]);
        this.draw();
    }

    // Keeps the moment in view while it moves on.
    follow(moment) {
        this.now = moment;
        const span = this.to - this.from;
        if (moment < this.from || moment > this.to) {
            this.show(moment - span / 2, moment + span / 2);
        }
        this.draw();
    }

    x(time) {
        return (time - this.from) / (this.to - this.from) * this.width;
    }

    time(x) {
        return this.from + x / this.width * (this.to - this.from);
    }

    draw() {
        this.width = this.box.clientWidth;
        const height = HEAD + this.cameras.length * ROW;
        const scale = devicePixelRatio;
        if (this.canvas.width !== Math.round(this.width * scale) || this.canvas.height !== height * scale) {
            this.canvas.width = Math.round(this.width * scale);
            this.canvas.height = height * scale;
            this.canvas.style.height = `${height}px`;
        }
        const style = getComputedStyle(this.box);
        const color = name => style.getPropertyValue(`--${name}`);
        const pen = this.canvas.getContext("2d");
        pen.setTransform(scale, 0, 0, scale, 0, 0);
        pen.clearRect(0, 0, this.width, height);
        pen.font = `12px ${style.fontFamily}`;
        this.drawTimes(pen, height, color);
        this.cameras.forEach(({ number, name }, row) => {
            const top = HEAD + row * ROW;
            pen.fillStyle = color("track");
            pen.fillRect(0, top + 4, this.width, ROW - 8);
            for (const { start, end, kept, cameras } of this.parts) {
                if (cameras >> BigInt(number - 1) & 1n) {
                    pen.fillStyle = color(kept ? "kept" : "recorded");
                    pen.fillRect(this.x(start), top + 4, Math.max(this.x(end + 1) - this.x(start), 1), ROW - 8);
                }
            }
            pen.fillStyle = color("alarm");
            for (const { time } of this.events.filter(({ camera }) => camera === number)) {
                pen.fillRect(this.x(time), top + 4, 2, ROW - 8);
            }
            pen.fillStyle = color("text");
            pen.fillText(name, 6, top + ROW / 2 + 4);
        });
        if (this.marked) {
            pen.fillStyle = color("marked");
            pen.fillRect(this.x(this.marked.from), HEAD, this.x(this.marked.to) - this.x(this.marked.from), height);
        }
        if (this.now !== null) {
            pen.fillStyle = color("bad");
            pen.fillRect(this.x(this.now) - 1, 0, 2, height);
        }
    }

    drawTimes(pen, height, color) {
        const least = (this.to - this.from) / this.width * LEAST_TICK;
        const step = STEPS.find(seconds => seconds >= least) ?? STEPS.at(-1);
        for (let local = Math.ceil((this.from + this.offset) / step) * step; ; local += step) {
            const x = this.x(local - this.offset);
            if (x > this.width) {
                return;
            }
            const [date, clock] = new Date(local * 1000).toISOString().split("T");
            const day = local % 86400 === 0 || step >= 86400;
            pen.fillStyle = color("line");
            pen.fillRect(x, HEAD - 5, 1, height);
            pen.fillStyle = color("quiet");
            pen.fillText(day ? date.slice(5) : clock.slice(0, step < 60 ? 8 : 5), x + 3, 13);
        }
    }

    listen() {
        const fingers = new Map();
        let pressed = null;
        this.canvas.addEventListener("pointerdown", event => {
            this.canvas.setPointerCapture(event.pointerId);
            fingers.set(event.pointerId, event.offsetX);
            pressed = { x: event.offsetX, from: this.from, to: this.to, moved: false, marks: event.shiftKey };
        });
        this.canvas.addEventListener("pointermove", event => {
            if (!fingers.has(event.pointerId)) {
                return;
            }
            const before = [...fingers.values()];
            fingers.set(event.pointerId, event.offsetX);
            const after = [...fingers.values()];
            if (after.length === 2) {
                const gap = ([a, b]) => Math.max(Math.abs(a - b), 20);
                this.stretch(gap(before) / gap(after), this.time((after[0] + after[1]) / 2));
                pressed.moved = true;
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
            if (event.type === "pointerup" && !fingers.size && !pressed.moved) {
                this.choose(this.time(event.offsetX));
            }
        };
        this.canvas.addEventListener("pointerup", release);
        this.canvas.addEventListener("pointercancel", release);
        this.canvas.addEventListener("wheel", event => {
            event.preventDefault();
            this.stretch(event.deltaY > 0 ? 1.25 : 0.8, this.time(event.offsetX));
        }, { passive: false });
        const keys = { ArrowLeft: () => this.move(-0.1), ArrowRight: () => this.move(0.1), "+": () => this.stretch(0.5),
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
