// Recorded pictures of some cameras at one time, and the time line by which it is chosen.

import { decode, pictures, Tile, Wall } from "/pictures.js";
import { Timeline, duration, filmLength, reach, recorded } from "/timeline.js";
import { ask, read, variables } from "/unit.js";

const MOST_CAMERAS = 16;
const FAR = 10_000; // ms: so far from the chosen moment a picture shows its own time in red
const LATE = 250; // ms: the pictures' own clock waits for them
const LONGEST_WAIT = 2000; // ms between two pictures, however long nothing was recorded
const DECODING = 6; // pictures at the same time
const WAITING = 6; // pictures of each camera that are decoded ahead
const DAY = 86400;

const page = document.getElementById("cameras");
const player = document.getElementById("player");
const speed = document.getElementById("speed");
const moment = document.getElementById("moment");
const stretch = document.getElementById("stretch");
const outcome = document.getElementById("outcome");
const playButton = player.querySelector("[data-do=play]");

const address = new URLSearchParams(location.search);
const words = await variables(["sys_cam_mask", "c_title", "utc_offset", "current_julian"]);
const offset = Number(words.get("utc_offset")) || 0;
const titles = words.get("c_title");
const span = await recorded(0, 2 ** 31 - 2);
const seen = span.reduce((mask, { cameras }) => mask | cameras, 0n);
const all = Array.from({ length: 64 }, (_, i) => i + 1).filter(camera => seen >> BigInt(camera - 1) & 1n);
const asked = (address.get("cams") ?? "").split(",").map(Number).filter(camera => all.includes(camera));
let chosen = (asked.length ? asked : all).slice(0, MOST_CAMERAS);

const wall = new Wall(page, camera => new Tile(camera, document.createElement("div"), document.createElement("span")));
wall.setBelow(player);
const mask = () => chosen.reduce((bits, camera) => bits | 1n << BigInt(camera - 1), 0n).toString(16);
const nameOf = camera => titles[camera - 1] || `Camera ${camera}`;

const painted = new Map(); // by camera, the picture on the page
let shown = 0; // the time on the page, in ms since 1970 UTC
let session = null; // the request that brings pictures; a new one ends it
let direction = 0;

function local(seconds) {
    return new Date((seconds + offset) * 1000).toISOString();
}

function remember() {
    const state = new URLSearchParams({ cams: chosen, time: Math.floor(shown / 1000) });
    history.replaceState(null, "", `?${state}`);
}

function setTime(clock) {
    shown = clock;
    wall.tiles.forEach(tile => tile.markFar(shown, FAR));
    timeline.follow(clock / 1000);
    if (document.activeElement !== moment) {
        moment.value = local(Math.floor(clock / 1000)).slice(0, 19);
    }
}

function paint({ picture, bitmap }) {
    const tile = wall.tile(picture.camera);
    painted.set(picture.camera, picture);
    tile.describe(picture);
    tile.paint(bitmap);
    tile.markFar(shown, FAR);
}

// The latest picture of the moment on the page: from there it goes on.
function position() {
    const clocks = chosen.map(camera => painted.get(camera)?.clock).filter(clock => Math.abs(clock - shown) < 1000);
    return clocks.length ? Math.max(...clocks) : shown;
}

function stop() {
    session?.abort();
    session = null;
    direction = 0;
    playButton.textContent = "▶";
    playButton.title = "Play (space)";
}

const refusals = {
    0: "The unit doesn't answer: is it switched on and connected?",
    403: "Your account may not see this.",
};

async function* answer(query, signal) {
    if (!chosen.length) {
        page.dataset.state = "Choose a camera below the time line.";
        return;
    }
    const reply = await ask(`/replay_pic.cgi?seq=${mask()}&${query}`, { signal }).catch(() => ({ status: 0 }));
    if (reply.ok) {
        yield* pictures(reply);
    } else if (!signal.aborted) {
        wall.keepOnly([]);
        page.dataset.state = refusals[reply.status] ?? "The unit can't show this now: try again in a moment.";
    }
}

// The pictures of all cameras at one moment
async function show(clock) {
    stop();
    setTime(clock);
    remember();
    const own = session = new AbortController();
    try {
        for await (const picture of answer(`time=${Math.floor(clock / 1000)}`, own.signal)) {
            paint({ picture, bitmap: await decode(picture.jpeg) });
        }
    } catch {
        // these were all, or another request has ended it
    }
}

// Draws the pictures of all cameras by one clock, and reads no faster than it draws.
class Screen {
    constructor(pace, signal) {
        Object.assign(this, { pace, signal, waiting: [], first: 0, start: -Infinity, latest: 0 });
        this.frame = this.frame.bind(this);
        requestAnimationFrame(this.frame);
    }

    due(clock) {
        const now = performance.now();
        const planned = this.start + (clock - this.first) / this.pace;
        this.latest = Math.min(planned, this.latest + LONGEST_WAIT);
        if (planned > this.latest || now - planned > LATE) {
            this.first = clock;
            this.start = this.latest = Math.max(now, this.latest);
        }
        return this.latest;
    }

    async add(picture) {
        const due = this.due(picture.clock);
        const undone = this.waiting.filter(({ bitmap }) => !bitmap);
        if (undone.length >= DECODING && undone.some(entry => entry.picture.camera === picture.camera)) {
            return; // the browser can't follow: it shows fewer pictures, at the right time
        }
        const entry = { picture, due, bitmap: null };
        this.waiting.push(entry);
        entry.bitmap = await decode(picture.jpeg);
    }

    async room() {
        while (this.waiting.length >= WAITING * chosen.length && !this.signal.aborted) {
            await new Promise(requestAnimationFrame);
        }
    }

    frame() {
        if (this.signal.aborted) {
            return;
        }
        const due = this.waiting.filter(({ bitmap, due }) => bitmap && due <= performance.now());
        if (due.length) {
            const latest = new Map(due.map(entry => [entry.picture.camera, entry]));
            setTime(due.at(-1).picture.clock);
            due.forEach(entry => latest.get(entry.picture.camera) === entry ? paint(entry) : entry.bitmap.close());
            this.waiting = this.waiting.filter(entry => !due.includes(entry));
        }
        requestAnimationFrame(this.frame);
    }
}

async function run(way) {
    stop();
    direction = way;
    playButton.textContent = "❚❚";
    playButton.title = "Pause (space)";
    const own = session = new AbortController();
    const times = Number(speed.value);
    const slow = way > 0 && times <= 1;
    const query = slow ? `control=PLAY&rate=${times < 1 ? times * 100 : 0}`
        : `control=${way > 0 ? "FFWD" : "RWND"}&ffmult=${Math.max(times, 1)}`;
    const begin = position();
    const screen = new Screen(way * (slow ? times : Math.max(times, 1)), own.signal);
    const second = way > 0 ? Math.floor(begin / 1000) : Math.ceil(begin / 1000);
    try {
        for await (const picture of answer(`${query}&time=${second}`, own.signal)) {
            if ((picture.clock - begin) * way > 0) {
                await screen.room();
                screen.add(picture).catch(() => {});
            }
        }
    } catch {
        // it was stopped, or has ended
    }
    if (session === own) {
        setTimeout(() => session === own && stop(), 500);
    }
}

// What is recorded from a second on, as fast as it comes
const recordedFrom = (second, signal) => answer(`control=PLAY&rate=1&time=${second}&duration=5`, signal);

// Of each camera its first picture, up to where one has a second
function together(some) {
    const twice = some.findIndex(({ camera }, index) => some.findIndex(other => other.camera === camera) < index);
    return twice < 0 ? some : some.slice(0, twice);
}

async function following(begin, signal) {
    const found = [];
    for await (const picture of recordedFrom(Math.floor(begin / 1000), signal)) {
        if (picture.clock > begin) {
            found.push(picture);
        }
        if (found.length === chosen.length || together(found).length < found.length) {
            break;
        }
    }
    return together(found);
}

async function upTo(end, second, signal) {
    const found = [];
    for await (const picture of recordedFrom(second, signal)) {
        if (picture.clock > end) {
            break;
        }
        found.unshift(picture);
    }
    return found;
}

async function preceding(begin, signal) {
    const second = Math.floor(begin / 1000) - 1;
    const latest = await upTo(begin, second, signal);
    const earlier = latest.slice(together(latest).length);
    if (earlier.length) {
        return earlier;
    }
    for await (const { clock } of answer(`control=RWND&fields=2&time=${second}`, signal)) {
        return upTo(second * 1000, Math.floor(clock / 1000), signal); // before a pause
    }
}

// One picture on or back, of each camera
async function step(way) {
    stop();
    const own = session = new AbortController();
    const found = await (way > 0 ? following : preceding)(position(), own.signal).catch(() => []);
    own.abort();
    const nearest = new Map(found.toReversed().map(picture => [picture.camera, picture]));
    const ready = await Promise.all([...nearest.values()].map(async picture =>
        ({ picture, bitmap: await decode(picture.jpeg) })));
    if (ready.length && session === own) {
        setTime(Math.max(...ready.map(({ picture }) => picture.clock)));
        ready.forEach(paint);
        remember();
    }
}

// A link that saves the very picture which is on the page when it is clicked
function pictureLink(camera) {
    const link = document.createElement("a");
    link.href = "";
    link.textContent = "Save picture";
    link.addEventListener("click", event => {
        if (!painted.has(camera)) {
            event.preventDefault();
            return;
        }
        const { jpeg, time } = painted.get(camera);
        URL.revokeObjectURL(link.href);
        link.href = URL.createObjectURL(new Blob([jpeg], { type: "image/jpeg" }));
        link.download = `${nameOf(camera)} ${time.toISOString().slice(0, 19).replace("T", " ").replaceAll(":", "-")}.jpg`;
    });
    return link;
}

function videoLink(camera, from, to) {
    const bit = (1n << BigInt(camera - 1)).toString(16);
    const link = document.createElement("a");
    link.href = "";
    link.textContent = "Save video";
    link.addEventListener("click", async event => {
        event.preventDefault();
        const length = await filmLength(camera, from, to).catch(() => 0);
        outcome.textContent = length ? "" : `Nothing of ${nameOf(camera)} is recorded there.`;
        if (length) {
            const href = `/replay_pic.cgi?format=asf&seq=${bit}&time=${Math.floor(from)}&duration=${length}`;
            Object.assign(document.createElement("a"), { href, download: "" }).click();
        }
    });
    return link;
}

// A stretch to take away

const marked = { from: null, to: null };

function showStretch() {
    const [from, to] = [marked.from, marked.to].sort((a, b) => a - b);
    const whole = from !== null && to !== null && to > from;
    timeline.marked = whole ? { from, to } : null;
    timeline.draw();
    stretch.textContent = whole
        ? `From ${local(from).slice(11, 19)} to ${local(to).slice(11, 19)} (${to - from < 120 ? `${Math.round(to - from)} s` : duration(to - from)})`
        : "Choose where the stretch begins and ends, or drag over the time line with the shift key held.";
    player.querySelectorAll("[data-do=protect], [data-do=release]").forEach(button => { button.disabled = !whole; });
    document.getElementById("files").replaceChildren(...chosen.map(camera => {
        const row = document.createElement("div");
        row.append(nameOf(camera), pictureLink(camera), ...(whole ? [videoLink(camera, from, to)] : []));
        return row;
    }));
}

// "expiry" is when the protection ends: -1 never, 0 at once.
async function protect({ from, to }, expiry, done) {
    const query = `mode=protect&time=${Math.floor(from)}&range=${Math.ceil(to - from)}&expiry=${expiry}`;
    outcome.textContent = await read(`/vparts.cgi?${query}`).then(() => done, ({ status, message }) =>
        status === 503 ? "Not all of this is protected: the room for protected recordings is full. The settings of "
            + "“Recording” can give them more." : message);
    timeline.load();
}

// Protection ends for whole parts of the disk only, so the stretch grows to their ends.
async function release({ from, to }) {
    const kept = (await recorded(from, to)).filter(part => part.kept);
    if (!kept.length) {
        outcome.textContent = "Nothing is protected here.";
        return;
    }
    const whole = { from: Math.min(...kept.map(({ start }) => start)), to: Math.max(...kept.map(({ end }) => end)) };
    await protect(whole, 0, "Newer pictures may replace these recordings again.");
}

const actions = {
    play: () => direction ? (stop(), remember()) : run(1),
    back: () => run(-1),
    before: () => step(-1),
    after: () => step(1),
    wider: () => timeline.stretch(2),
    closer: () => timeline.stretch(0.5),
    from: () => { marked.from = shown / 1000; showStretch(); },
    to: () => { marked.to = shown / 1000; showStretch(); },
    protect: () => protect(timeline.marked, -1, "These recordings stay until you end their protection."),
    release: () => release(timeline.marked),
};
const keys = { " ": "play", b: "back", ",": "before", ".": "after", "+": "closer", "-": "wider" };

player.addEventListener("click", event => actions[event.target.dataset.do]?.());
speed.addEventListener("change", () => direction && run(direction));
moment.addEventListener("change", () => {
    const seconds = Date.parse(`${moment.value}Z`) / 1000 - offset;
    if (!isNaN(seconds)) {
        show(seconds * 1000);
    }
});
document.addEventListener("keydown", event => {
    const taken = event.key === " " ? "input, select, button, summary" : "input:not([type=checkbox]), select";
    if (keys[event.key] && !event.ctrlKey && !event.metaKey && !event.target.matches(taken)) {
        event.preventDefault();
        actions[keys[event.key]]();
    }
});
document.addEventListener("visibilitychange", () => document.hidden && stop());

const line = number => ({ number, name: nameOf(number) });

function choose(cameras) {
    chosen = cameras;
    timeline.cameras = chosen.map(line);
    wall.keepOnly(chosen);
    showChoice();
    showStretch();
    show(shown);
}

function showChoice() {
    const focused = document.activeElement.id;
    document.getElementById("choice").replaceChildren(...(all.length > 1 ? all : []).map(camera => {
        const label = document.createElement("label");
        const box = document.createElement("input");
        label.className = "choice";
        box.type = "checkbox";
        box.id = `camera${camera}`;
        box.checked = chosen.includes(camera);
        box.disabled = !box.checked && chosen.length >= MOST_CAMERAS;
        box.addEventListener("change", () =>
            choose(all.filter(other => other === camera ? box.checked : chosen.includes(other))));
        label.append(box, nameOf(camera));
        return label;
    }));
    document.getElementById(focused)?.focus();
}

const timeline = new Timeline(document.getElementById("time"), {
    cameras: chosen.map(line),
    offset,
    choose: time => show(time * 1000),
    mark: made => { Object.assign(marked, made); showStretch(); },
});

if (!span.length) {
    page.dataset.state = "Nothing has been recorded yet.";
    setTimeout(() => location.reload(), 10_000);
} else {
    const { first, last } = reach(span, Number(words.get("current_julian")));
    const time = Number(address.get("time")) || last - 5;
    player.hidden = false;
    chosen.forEach(camera => wall.tile(camera));
    const width = Math.min(Math.max(last - first, 600), DAY);
    timeline.show(time - width * 0.8, time + width * 0.2);
    showChoice();
    showStretch();
    wall.arrange();
    show(time * 1000);
}
