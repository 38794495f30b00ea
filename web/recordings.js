// Recorded pictures of some cameras at one time, and the time line by which it is chosen.

import { archive } from "/archiving.js";
import { drawFrames, MotionSearch } from "/moved.js";
import { decode, describe, pictures, Tile, Wall } from "/pictures.js";
import { loudspeaker, Speaker } from "/sound.js";
import { Timeline, camerasOf, duration, filmLength, reach, recorded, whyNone } from "/timeline.js";
import { LocalTime, askPictures, maskOf, mayChange, read, usedFirst, variables } from "/unit.js";

const MOST_CAMERAS = 16;
const MOST_LARGE = 4; // so many cameras are shown in full size
const TOGETHER = 2; // cameras whose pictures of a moment are asked for at the same time
const JUMP = 10_000; // ms
const FAR = 10_000; // ms: so far from the chosen moment a picture shows its own time in red
const LEAD = 200; // ms: so much later than it could be a film is shown, so that it runs smoothly
const LATE = 250; // ms: the pictures' own clock waits for them
const LONGEST_WAIT = 2000; // ms between two pictures, however long nothing was recorded
const AGAIN = 5000; // ms: so soon a unit that refused or didn't answer is asked once more
const DECODING = 16; // pictures at the same time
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
const words = await variables(["live_cam", "c_title", "utc_offsets", "current_julian", "aud_rec_mask", "record_trouble"]);
const zone = new LocalTime(words.get("utc_offsets"));
const titles = words.get("c_title");
const started = Number(words.get("current_julian")) - performance.now() / 1000;
const now = () => started + performance.now() / 1000; // the unit's clock
const span = await recorded(0, 2 ** 31 - 2);
const all = usedFirst(camerasOf(span), words.get("live_cam"));
const named = (address.get("cams") ?? "").split(",").map(Number);
const asked = all.filter(camera => named.includes(camera));
let chosen = (asked.length ? asked : all).slice(0, MOST_CAMERAS);

let others = all.slice(0, MOST_CAMERAS); // those that come back when a picture that is alone is clicked

const wall = new Wall(page, camera => {
    const box = document.createElement("a");
    box.href = `/recordings.html?cams=${camera}`;
    box.draggable = false;
    box.style.order = all.indexOf(camera);
    box.addEventListener("click", event => {
        event.preventDefault();
        [others, chosen] = chosen.length > 1 ? [chosen, [camera]] : [chosen, others];
        choose(chosen);
    });
    return new Tile(camera, box, document.createElement("span"));
});
wall.setBelow(player);
const nameOf = camera => titles[camera - 1] || `Camera ${camera}`;

const painted = new Map(); // by camera, the picture on the page
let shown = 0; // the time on the page, in ms since 1970 UTC
let session = null; // the request that brings pictures; a new one ends it
let direction = 0;
const speaker = new Speaker();

function remember() {
    const state = new URLSearchParams({ cams: chosen, time: Math.floor(shown / 1000) });
    history.replaceState(null, "", `?${state}`);
}

function setTime(clock) {
    shown = clock;
    wall.tiles.forEach(tile => tile.markFar(shown, FAR));
    timeline.follow(clock / 1000);
    const text = zone.text(clock / 1000);
    if (document.activeElement !== moment && moment.value !== text) {
        moment.value = text;
    }
}

function paint({ picture, bitmap }) {
    const tile = wall.tile(picture.camera);
    painted.set(picture.camera, picture);
    const isUsual = picture.offset * 60 === zone.offset(picture.clock / 1000);
    tile.describe({ ...picture, zone: isUsual ? "" : picture.locale }); // the unit had another zone then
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
    speaker.silence();
    session = null;
    direction = 0;
    playButton.textContent = "▶\uFE0E";
    playButton.title = "Play (space)";
}

const refusals = {
    0: "The unit doesn't answer: is it switched on and connected?",
    403: "Your account may not see this.",
};

// The unit's reply, or null when it refuses. The page tells that until pictures come again.
let retry = 0;
async function request(query, signal, cameras = chosen) {
    const size = chosen.length <= MOST_LARGE ? "hi" : "med";
    const reply = await askPictures(`/replay_pic.cgi?seq=${maskOf(cameras)}&res=${size}&${query}`, signal)
        .catch(() => ({ status: 0 }));
    if (!reply.ok && !signal.aborted) {
        wall.keepOnly([]);
        page.dataset.state = refusals[reply.status] ?? "The unit can't show this now: it is asked again in a moment.";
        clearTimeout(retry);
        retry = setTimeout(() => wall.tiles.size || show(shown), AGAIN);
    }
    return reply.ok ? reply : null;
}

async function* answer(query, signal, hear) {
    const reply = chosen.length && await request(query, signal);
    if (reply) {
        yield* pictures(reply, hear);
    }
}

// The pictures of all cameras at one moment, one after the other. While the red line is dragged a newer moment takes the
// place of an older one: the camera under the pointer follows it closely, and the others take turns.
class Stills {
    constructor(signal) {
        Object.assign(this, { signal, second: 0, first: 0, left: [], turn: 0, wasFirst: false, running: 0, asked: 0,
            shown: new Map() });
    }

    want(clock, first) {
        Object.assign(this, { second: Math.floor(clock / 1000), first, left: [...chosen] });
        while (this.running < Math.min(TOGETHER, this.left.length)) {
            ++this.running;
            this.fetch().catch(() => {}).finally(() => --this.running); // another request has ended it
        }
    }

    next() {
        this.wasFirst = !this.wasFirst && this.left.includes(this.first);
        if (!this.wasFirst) {
            this.turn = this.left.find(camera => camera > this.turn) ?? this.left[0];
        }
        const camera = this.wasFirst ? this.first : this.turn;
        this.left = this.left.filter(other => other !== camera);
        return camera;
    }

    async fetch() {
        while (this.left.length && !this.signal.aborted) {
            const camera = this.next();
            const number = ++this.asked;
            const reply = await request(`fields=1&time=${this.second}`, this.signal, [camera]);
            if (!reply) {
                return;
            }
            const picture = describe(new Uint8Array(await reply.arrayBuffer()));
            const bitmap = await decode(picture.jpeg);
            if (number > (this.shown.get(camera) ?? 0) && chosen.includes(camera) && !this.signal.aborted) {
                this.shown.set(camera, number);
                paint({ picture: picture.isStatus ? { ...picture, camera, name: nameOf(camera) } : picture, bitmap });
            } else {
                bitmap.close();
            }
        }
    }
}

let stills = null; // the latest, which "session" may have ended

function showStills(clock, first = 0) {
    if (!session || stills?.signal !== session.signal) {
        stop();
        session = new AbortController();
        stills = new Stills(session.signal);
    }
    setTime(clock);
    stills.want(clock, first);
}

function show(clock) {
    showStills(clock);
    remember();
}

let resumes = 0; // the direction in which the red line was taken out of a film

function drag(time, camera) {
    resumes ||= direction;
    showStills(time * 1000, camera);
}

// A film goes on from the new moment.
function goTo(clock) {
    const way = direction || resumes;
    resumes = 0;
    if (way) {
        stop();
        setTime(clock);
        run(way);
    } else {
        show(clock);
    }
}

// Draws the pictures of all cameras by one clock, and reads no faster than it draws.
class Screen {
    constructor(pace, signal) {
        Object.assign(this, { pace, signal, waiting: [], decoding: 0, first: 0, start: -Infinity, latest: 0, early: [] });
        this.frame = this.frame.bind(this);
        requestAnimationFrame(this.frame);
    }

    due(clock) {
        const now = performance.now();
        const planned = this.start + (clock - this.first) / this.pace;
        this.latest = Math.min(planned, this.latest + LONGEST_WAIT);
        if (planned > this.latest || now - planned > LATE) {
            this.first = clock;
            this.start = this.latest = Math.max(now + LEAD, this.latest);
        }
        return this.latest;
    }

    add(picture) {
        this.waiting.push({ picture, due: this.due(picture.clock), state: "new", bitmap: null });
        this.decodeNext();
    }

    // Where the browser can't follow it shows fewer pictures, at the right time.
    decodeNext() {
        const latest = this.latestDue(() => true);
        this.leave(({ state, due, picture }) => state === "new" && due < latest.get(picture.camera)?.due);
        const next = this.waiting.find(({ state }) => state === "new");
        if (next && this.decoding < DECODING) {
            ++this.decoding;
            next.state = "begun";
            decode(next.picture.jpeg).then(bitmap => {
                next.bitmap = bitmap;
                if (next.state === "left") {
                    bitmap.close();
                }
            }, () => this.leave(entry => entry === next)).finally(() => {
                --this.decoding;
                this.decodeNext();
            });
        }
    }

    // Of each camera the last picture that ought to be on the page by now, among some
    latestDue(some) {
        const now = performance.now();
        return new Map(this.waiting.filter(entry => entry.due <= now && some(entry)).map(entry => [entry.picture.camera, entry]));
    }

    leave(which) {
        this.waiting = this.waiting.filter(entry => {
            const leaves = which(entry);
            if (leaves) {
                entry.state = "left";
                entry.bitmap?.close();
            }
            return !leaves;
        });
    }

    // What comes before the first picture waits for it: that one begins the film.
    hear(part) {
        this.early.push(part);
        if (this.latest) {
            const due = clock => (this.start + (clock - this.first) / this.pace - performance.now()) / 1000;
            this.early.splice(0).forEach(each => speaker.play(each, due));
        }
    }

    async room() {
        while (this.waiting.length >= WAITING * chosen.length && !this.signal.aborted) {
            await new Promise(requestAnimationFrame);
        }
    }

    frame() {
        if (this.signal.aborted) {
            this.leave(() => true);
            return;
        }
        const shown = this.latestDue(({ bitmap }) => bitmap);
        if (shown.size) {
            setTime([...shown.values()].reduce((a, b) => b.due > a.due ? b : a).picture.clock);
            shown.forEach(paint);
            this.leave(({ due, picture }) => due <= shown.get(picture.camera)?.due);
        }
        requestAnimationFrame(this.frame);
    }
}

async function run(way) {
    stop();
    direction = way;
    playButton.textContent = "❚❚\uFE0E";
    playButton.title = "Pause (space)";
    const own = session = new AbortController();
    const times = Number(speed.value);
    const slow = way > 0 && times <= 1;
    const sound = times === 1 ? "&audio=on&audmode=inline" : "";
    const query = slow ? `control=PLAY&rate=${times < 1 ? times * 100 : 0}${sound}`
        : `control=${way > 0 ? "FFWD" : "RWND"}&ffmult=${Math.max(times, 1)}`;
    const begin = position();
    const screen = new Screen(way * (slow ? times : Math.max(times, 1)), own.signal);
    // Between a still and the moment to which it is the nearest there is nothing to wait for.
    const second = way > 0 ? Math.floor(Math.max(begin, shown) / 1000) : Math.ceil(Math.min(begin, shown) / 1000);
    try {
        for await (const picture of answer(`${query}&time=${second}`, own.signal, part => screen.hear(part))) {
            if ((picture.clock - begin) * way > 0) {
                await screen.room();
                screen.add(picture);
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

// The very picture that is on the page, but in full size
async function fullPicture(camera) {
    const { clock, isStatus } = painted.get(camera) ?? { isStatus: true };
    const leaving = new AbortController();
    const second = Math.floor(clock / 1000);
    const reply = !isStatus && await askPictures(
        `/replay_pic.cgi?seq=${maskOf([camera])}&control=PLAY&rate=1&time=${second}&duration=5`, leaving.signal);
    if (reply?.ok) {
        for await (const picture of pictures(reply)) {
            if (picture.clock >= clock) {
                leaving.abort();
                return picture;
            }
        }
    }
    throw new Error(`There is no picture of ${nameOf(camera)}.`);
}

function pictureLink(camera) {
    const link = document.createElement("a");
    link.href = "";
    link.textContent = "Save picture";
    link.addEventListener("click", async event => {
        event.preventDefault();
        outcome.textContent = "";
        const picture = await fullPicture(camera).catch(({ message }) => { outcome.textContent = message; });
        if (picture) {
            const taken = picture.time.toISOString().slice(0, 19).replace("T", " ").replaceAll(":", "-");
            const href = URL.createObjectURL(new Blob([picture.jpeg], { type: "image/jpeg" }));
            const name = picture.name || `Camera ${camera}`; // as it was called then
            Object.assign(document.createElement("a"), { href, download: `${name} ${taken}.jpg` }).click();
            setTimeout(() => URL.revokeObjectURL(href), 60_000);
        }
    });
    return link;
}

// A video takes one of the browser's six connections to the unit until it has arrived. All windows share them, and the unit
// counts by their common number: a page doesn't hear when its videos have arrived.
const MOST_VIDEOS = 2; // at the same time
const NOTICED = 300; // ms: by then the unit knows of a video
const browser = localStorage.browser ??= String(Math.ceil(Math.random() * 2 ** 30));
let lastVideo = Promise.resolve();

async function saveVideo(camera, from, to) {
    const underWay = (await variables(["films_under_way"])).get("films_under_way").split(",");
    if (underWay.filter(number => number === browser).length >= MOST_VIDEOS) {
        throw new Error(`${MOST_VIDEOS} videos are still on their way: save this one when they have arrived.`);
    }
    const length = await filmLength(camera, from, to);
    if (!length) {
        throw new Error(`Nothing of ${nameOf(camera)} is recorded there.`);
    }
    const href = `/replay_pic.cgi?format=asf&seq=${maskOf([camera])}&time=${Math.floor(from)}&duration=${length}&id=${browser}`;
    Object.assign(document.createElement("a"), { href, download: "" }).click();
    await new Promise(done => setTimeout(done, NOTICED));
}

function videoLink(camera, from, to) {
    const link = document.createElement("a");
    link.href = "";
    link.textContent = "Save video";
    link.addEventListener("click", event => {
        event.preventDefault();
        outcome.textContent = "";
        lastVideo = lastVideo.then(() => saveVideo(camera, from, to)).catch(({ message }) => { outcome.textContent = message; });
    });
    return link;
}

// A stretch to take away

const marked = { from: null, to: null };

// A partition of the disk holds pictures of all cameras: who lacks one can't protect it.
mayChange().then(may => player.querySelectorAll(".keeps").forEach(part => { part.hidden = !may; }));

function showStretch() {
    const [from, to] = [marked.from, marked.to].sort((a, b) => a - b);
    const whole = from !== null && to !== null && to > from;
    timeline.marked = whole ? { from, to } : null;
    timeline.draw();
    const length = to - from < 120 ? `${Math.round(to - from)} s` : duration(to - from);
    const [begin, end] = [from, to].map(time => zone.text(time).replace("T", " "));
    const day = begin.slice(0, 11);
    stretch.textContent = whole ? `From ${begin} to ${end.replace(day, "")} (${length})`
        : "Choose where the stretch begins and ends" + (matchMedia("(pointer: coarse)").matches
            ? "." : ", or drag over the time line with the shift key held.");
    player.querySelectorAll(".keeps button").forEach(button => { button.disabled = !whole; });
    document.getElementById("files").replaceChildren(...chosen.map(camera => {
        const row = document.createElement("div");
        row.append(nameOf(camera), pictureLink(camera), ...(whole ? [videoLink(camera, from, to)] : []));
        return row;
    }));
}

// "expiry" is when the protection ends: -1 never, 0 at once.
async function protect({ from, to }, expiry, done) {
    const query = `mode=protect&time=${Math.floor(from)}&range=${Math.ceil(to - from)}&expiry=${expiry}`;
    outcome.textContent = await read(`/vparts.cgi?${query}`).then(() => done, ({ message }) => message);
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
    archive: () => archive(timeline.marked, stretch.textContent, all.map(camera => [camera, nameOf(camera)]), chosen),
    jumpBack: () => goTo(shown - JUMP),
    jumpOn: () => goTo(shown + JUMP),
    seek,
    movedBefore: () => goToMoved(-1),
    movedAfter: () => goToMoved(1),
    sound: () => player.querySelector(".sound")?.click(),
    forget,
};
const keys = { " ": "play", b: "back", ",": "before", ".": "after", "+": "closer", "-": "wider", ArrowLeft: "jumpBack",
    ArrowRight: "jumpOn", l: "sound", m: "seek", p: "movedBefore", n: "movedAfter", Escape: "forget" };

speed.after(loudspeaker(speaker, () => direction && run(direction)));
if (words.get("aud_rec_mask").some(Number)) {
    speaker.noticeSound();
}

player.addEventListener("click", event => actions[event.target.dataset.do]?.());
let isTyped = false; // who has chosen it by hand wants the arrow keys back
speed.addEventListener("keydown", () => { isTyped = true; });
speed.addEventListener("pointerdown", () => { isTyped = false; });
speed.addEventListener("change", () => {
    if (!isTyped) {
        speed.blur();
    }
    if (direction) {
        run(direction);
    }
});
moment.addEventListener("change", () => {
    const seconds = zone.moment(Date.parse(`${moment.value}Z`) / 1000);
    if (!isNaN(seconds)) {
        goTo(seconds * 1000);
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

// What opens over the pictures closes by Esc and by a click beside it. Below the pictures is where a stretch to save is chosen.
const folds = [...player.querySelectorAll("details")];
let closes = false; // the click means nothing else
document.addEventListener("pointerdown", ({ target }) => {
    const chooses = player.contains(target) && !folds.some(fold => fold.contains(target));
    const left = folds.filter(fold => fold.open && !fold.contains(target) && !(chooses && fold.id === "away"));
    left.forEach(fold => { fold.open = false; });
    closes = left.length > 0 && page.contains(target);
});
document.addEventListener("click", event => {
    if (closes) {
        closes = false;
        event.preventDefault();
        event.stopPropagation();
    }
}, { capture: true });
document.addEventListener("keydown", event => {
    if (event.key === "Escape" && folds.some(({ open }) => open)) {
        event.stopImmediatePropagation();
        folds.forEach(fold => { fold.open = false; });
    }
}, { capture: true });

// When did something move in a part of the picture?
const moved = document.getElementById("moved");
let search = null;
let seeks = false; // somebody wants to know, and hasn't said where yet

function endSearch() {
    search?.end();
    search = null;
    timeline.found = null;
    timeline.draw();
    moved.parentElement.classList.remove("any");
}

function forget() {
    endSearch();
    seeks = false;
    page.querySelector(".asked")?.remove();
    moved.parentElement.hidden = true;
}

function tellMoved(text) {
    moved.parentElement.hidden = false;
    moved.textContent = text;
}

function seek() {
    forget();
    seeks = true;
    tellMoved(chosen.length === 1 ? "Draw a frame round a place in the picture" : "Click the picture in which to look");
}

async function look(area) {
    endSearch();
    seeks = false;
    const own = search = new MotionSearch(chosen[0], {
        tell: text => search === own && tellMoved(text),
        show: found => {
            if (search === own) {
                timeline.found = found;
                timeline.draw();
                moved.parentElement.classList.toggle("any", found.length > 0);
            }
        },
    });
    await search.begin(area).then(searchInView, ({ message }) => own.tell(message));
}

function searchInView() {
    search?.look(timeline.from, timeline.to, now(), timeline.parts);
}

function goToMoved(way) {
    const starts = (timeline.found ?? []).map(({ start }) => start).filter(start => (start - shown / 1000) * way > 1);
    if (starts.length) {
        goTo((way > 0 ? Math.min : Math.max)(...starts) * 1000);
    }
}

drawFrames(page, target => chosen.length === 1 && target.closest(".camera"), look);

const line = number => ({ number, name: nameOf(number) });

function choose(cameras) {
    chosen = cameras;
    const wasSeeking = seeks;
    forget();
    timeline.cameras = chosen.map(line);
    timeline.draw(); // its height decides how much room the pictures have
    wall.keepOnly(chosen);
    chosen.forEach(camera => wall.tile(camera));
    page.classList.toggle("alone", chosen.length === 1);
    page.dataset.state = "Choose a camera under “Cameras”.";
    showChoice();
    showStretch();
    goTo(shown);
    if (wasSeeking) {
        seek();
    }
}

function showChoice() {
    const focused = document.activeElement.id;
    document.getElementById("which").hidden = all.length < 2;
    document.getElementById("choice").replaceChildren(...all.map(camera => {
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
    zone,
    choose: time => goTo(time * 1000),
    drag,
    mark: made => { Object.assign(marked, made); showStretch(); },
    loaded: () => searchInView(),
});

if (!span.length) {
    page.dataset.state = whyNone(words.get("record_trouble"));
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
    page.classList.toggle("alone", chosen.length === 1);
    resumes = address.has("play") ? 1 : 0;
    goTo(time * 1000);
}
