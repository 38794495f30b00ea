// Talks to the unit: asks it, saves a setting and reads it back, and hears of changes.

const REST = 1000; // before something that lasts is begun again

const REFUSALS = {
    401: "The unit asks for a name and a password: load the page again to log in.",
    403: "Your account may not do this.",
    404: "The unit has nothing of this name.",
    503: "The unit can't do this now: try again in a moment.",
};

// The whole address: a relative one fails on a page that was opened with a name and password in its own.
export const ask = (path, options) => fetch(location.origin + path, options);

// Pictures that follow each other. Browsers built on WebKit refuse them as "multipart", but take plain bytes.
export const askPictures = (path, signal) => ask(path, { signal, headers: { Accept: "application/octet-stream" } });

// The answer as text. Every refusal is an error that says why.
export async function read(path, options) {
    const answer = await ask(path, options).catch(() => {
        throw new Error("The unit doesn't answer: is it switched on and connected?");
    });
    const text = await answer.text();
    if (answer.ok) {
        return text;
    }
    const reason = answer.headers.get("Content-type")?.startsWith("text/plain") ? text.trim() : "";
    const message = reason || REFUSALS[answer.status] || `The unit refuses this (${answer.status}).`;
    throw Object.assign(new Error(message), { status: answer.status });
}

// An account that lacks a camera changes nothing but its own password, and the logs aren't for it either.
let answered = null;
export const mayChange = () => answered ??= ask("/seclog.cgi?n_records=0").then(({ status }) => status !== 403);

// Lines such as: site_id = "Harbour"; or: var live_cam = new Array(15,0);
function parse(text) {
    const values = new Map();
    for (const [, name, array, value] of text.matchAll(/^(?:var )?(\S+) = (new Array\()?(.*?)\)?;\r?$/gm)) {
        const list = JSON.parse("[" + value.replaceAll("\\x", "\\u00") + "]").map(String);
        values.set(name, array ? list : list[0]);
    }
    return values;
}

export const latest = new Map(); // values, as this page was told them last or has set them

// Values by the names of their variables: a text, or a list of texts. One that doesn't exist is missing.
export async function variables(names, { groups = ["SV_NONE"], signal = null } = {}) {
    const values = parse(await read(`/notify.cgi?format=jsdeclare&groups=${groups}&svars=${names}`, { signal }));
    values.forEach((value, name) => latest.set(name, value));
    return values;
}

// The unit's local time, also before and after its clocks change. Its variable utc_offsets tells which offset holds from when:
// "0,3600;1774746000,7200".
export class LocalTime {
    constructor(offsets) {
        this.offsets = offsets.split(";").map(entry => entry.split(",").map(Number));
    }

    offset(time) {
        return (this.offsets.findLast(([from]) => from <= time) ?? this.offsets[0])[1];
    }

    text(time) { // "2028-03-25T22:41:01"
        return new Date((Math.floor(time) + this.offset(time)) * 1000).toISOString().slice(0, 19);
    }

    // When it is that time there. Both are in seconds, and the local one as if it were UTC. Of an hour that comes twice it
    // is the first; one that is left out is the next.
    moment(local) {
        const offsets = this.offsets.map(([, offset]) => offset);
        const [standard, summer] = [Math.min(...offsets), Math.max(...offsets)];
        return local - (this.offset(local - summer) === summer ? summer : standard);
    }

    // All moments in a stretch at which the local time is a multiple of so many seconds, with that local time
    *steps(from, to, step) {
        for (const [index, [begin, offset]] of this.offsets.entries()) {
            const end = Math.min(this.offsets[index + 1]?.[0] ?? Infinity, to);
            const first = Math.ceil((Math.max(begin, from) + offset) / step) * step;
            for (let local = first; local - offset < end; local += step) {
                yield [local - offset, local];
            }
        }
    }
}

// Sets of cameras and the like count from 1. The unit takes them in hexadecimal, and its variables hold words of 32 bits.
export const maskOf = cameras => cameras.reduce((bits, camera) => bits | 1n << BigInt(camera - 1), 0n).toString(16);
export const has = (words, number) => Boolean([words].flat()[number - 1 >> 5] >>> (number - 1 & 31) & 1);
export const membersOf = words => Array.from({ length: 64 }, (_, index) => index + 1).filter(number => has(words, number));

// Removed cameras stay in lists as long as there are recordings of them.
export const usedFirst = (cameras, live) => cameras.toSorted((a, b) => has(live, b) - has(live, a));

const same = (a, b) => a === b || (a.trim() !== "" && b.trim() !== "" && Number(a) === Number(b));

const partsOf = name => name.match(/^(.*?)(?:\[(\d+)\])?$/).slice(1); // "c_title[3]"

// A text for an element that begins with a quote would be a list.
const quoted = ([name, value]) => [name, partsOf(name)[1] && String(value).startsWith('"') ? `"${value}"` : value];

export function remember(settings) {
    for (const [name, value] of Object.entries(settings)) {
        const [variable, index] = partsOf(name);
        const known = latest.get(variable);
        if (Array.isArray(known)) {
            latest.set(variable, index ? known.with(index, String(value)) : String(value).split(","));
        } else if (!index) {
            latest.set(variable, String(value));
        }
    }
}

let onTheirWay = Promise.resolve();

// For what uses settings that may still be on their way.
export const changesArrive = () => onTheirWay;

// Sets several at once: {site_id: "Harbour", "c_title[3]": "Gate"}. It arrives also when the page goes away.
export function changeAll(settings) {
    remember(settings);
    const sent = read("/settings.frm?", { method: "POST", keepalive: true,
        body: new URLSearchParams([["NOCACHE", "1"], ...Object.entries(settings).map(quoted)]) });
    onTheirWay = Promise.allSettled([onTheirWay, sent]);
    return sent;
}

export const change = (name, value) => changeAll({ [name]: value });

// A field tells its change when it is left, which a page that goes away doesn't do.
addEventListener("pagehide", () => document.activeElement?.blur());

async function check(name, value, values) {
    const [variable, index] = partsOf(name);
    const kept = values.get(variable);
    if (kept === undefined) {
        if (await read("/variable.cgi?" + new URLSearchParams({ variable })) === "Undefined") {
            throw new Error("The unit has no setting of this name.");
        }
        return "Taken over; it is never shown";
    }
    const now = index === undefined ? String(kept) : kept[index];
    if (!same(now, value)) {
        throw new Error(now === "" ? "The unit has kept nothing of this." : `The unit has kept “${now}”.`);
    }
    return values.get("safemode") ? "Taken over; in safe mode most settings last until the next start" : "Saved";
}

// Sets what belongs together, and resolves to what the unit says afterwards: "Saved" only if it has kept all of it.
export async function saveAll(settings) {
    await changeAll(settings);
    const all = Object.entries(settings);
    const values = await variables([...new Set(all.map(([name]) => partsOf(name)[0])), "safemode"]);
    const outcomes = await Promise.all(all.map(([name, value]) => check(name, String(value), values)));
    return outcomes[0];
}

export const save = (name, value) => saveAll({ [name]: value });

const visible = () =>
    new Promise(resolve => {
        const check = () => {
            if (!document.hidden) {
                document.removeEventListener("visibilitychange", check);
                resolve();
            }
        };
        document.addEventListener("visibilitychange", check);
        check();
    });

// Something that lasts, such as a connection: begun again whenever it ends, and ended while nobody sees the page.
export async function keep(run) {
    for (;;) {
        await visible();
        const connection = new AbortController();
        const rest = () => document.hidden && connection.abort();
        document.addEventListener("visibilitychange", rest);
        await run(connection).catch(() => {});
        document.removeEventListener("visibilitychange", rest);
        connection.abort();
        if (!document.hidden) {
            await new Promise(resolve => setTimeout(resolve, REST));
        }
    }
}

const SILENCE = 90_000; // ms: while nothing changes the unit says an empty line every minute

// Tells the values of these variables, and again those that have changed, until the connection ends.
export async function changes(names, signal, tell) {
    const answer = await ask(`/notify.cgi?format=jsupdate&svars=${names}`, { signal });
    if (!answer.ok) {
        throw Object.assign(new Error("the unit refuses this"), { status: answer.status });
    }
    const source = answer.body.pipeThrough(new TextDecoderStream()).getReader();
    let text = "";
    for (;;) {
        const silence = setTimeout(() => source.cancel(), SILENCE);
        const { done, value } = await source.read();
        clearTimeout(silence);
        if (done) {
            return;
        }
        text += value;
        const end = text.lastIndexOf("\n") + 1;
        tell(parse(text.slice(0, end)));
        text = text.slice(end);
    }
}

const watchers = [];
const watched = () => [...new Set(watchers.flatMap(({ names }) => names))];
function tellWatchers(values) {
    values.forEach((value, name) => latest.set(name, value));
    watchers.filter(({ names }) => names.some(name => values.has(name))).forEach(({ changed }) => changed(values));
}

// Browsers have six connections to the unit. All windows share the one by which they hear of changes, and each may have
// one for its pictures as long as there is one left: sharing.js.
const ALIVE = 20_000; // ms
let shared = null; // the port to what they share
let given = () => {}; // called with whether there is a connection for pictures
let hasPlace = false; // such a connection
let following = null; // where nothing can be shared

function follow(connection) {
    following = connection;
    return changes(watched(), connection.signal, tellWatchers);
}

function followAlone() {
    if (shared) {
        shared = null;
        given(true);
        keep(follow);
    }
}

const tellShared = () => shared?.postMessage({ names: document.hidden ? [] : watched() });

function share() {
    const worker = new SharedWorker("/sharing.js", { type: "module" });
    shared = worker.port;
    worker.onerror = followAlone;
    shared.onmessage = ({ data: { values, place, failed } }) =>
        failed ? followAlone() : values ? tellWatchers(values) : given(hasPlace = place);
    document.addEventListener("visibilitychange", tellShared);
    window.addEventListener("pageshow", tellShared);
    window.addEventListener("pagehide", () => shared?.postMessage({ names: [] }));
    setInterval(() => document.hidden || shared?.postMessage({ names: watched(), isAlive: true, hasPlace }), ALIVE);
}

// Whether this window may have a lasting connection for its pictures, until it is hidden
export function placeForPictures() {
    return !shared ? Promise.resolve(true) : new Promise(resolve => {
        given = resolve;
        shared.postMessage({ wantsPlace: true });
    });
}

// After the unit was away: the connection by which one heard of changes may lead nowhere.
export const watchAgain = () => shared ? shared.postMessage({ wasAway: true, hasPlace }) : following?.abort();

// Calls back with the values of these variables, and again with those that have changed.
export function watch(names, changed) {
    watchers.push({ names, changed });
    if (watchers.length === 1) {
        if (globalThis.SharedWorker) {
            share();
        }
        setTimeout(() => shared ? tellShared() : keep(follow)); // the page's other scripts come first
    } else if (shared) {
        tellShared();
    } else {
        following?.abort();
    }
}
