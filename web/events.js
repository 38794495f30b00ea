// What happened, newest first. The filters stand in the address.

import { element, groupBy } from "/form.js";
import { decode, describe } from "/pictures.js";
import { camerasSeen } from "/timeline.js";
import { LocalTime, ask, change, maskOf, mayChange, membersOf, read, usedFirst, variables, watch } from "/unit.js";

const PAGE = 50; // events that are shown at first, and more with each "Older events"
const MOST = 500; // that the unit is asked for at once
const HOUR = 3600;
const DAY = 24 * HOUR;
const EVERY_CAMERA = "f".repeat(16);

// Kinds of events, the weightiest first: the bit that marks them and the argument that asks for them
const KINDS = {
    alarm: { name: "Alarm", bit: 1, mask: "almmask" },
    security: { name: "Security", bit: 256, mask: "secmask" },
    motion: { name: "Motion", bit: 2, mask: "vmdmask" },
    text: { name: "Text", bit: 64, mask: "textmask" },
    user: { name: "Noted", bit: 128, mask: "usermask" },
    system: { name: "System", bit: 8, mask: "sysmask" },
};

// What the unit's own words mean
const MEANINGS = [
    [/^System Startup/, "The unit was switched on or restarted."],
    [/^System Halt \(GOOD/, "The unit was shut down."],
    [/^System Halt/, "The unit lost its power or failed."],
    [/^Camera fail/, "The camera gives no picture."],
    [/^Camera Restored/, "The camera gives a picture again."],
    [/^(VMD|Activity)/, "Something moved."],
    [/^System Unset \(VAVI/, "The site was unset for some time."],
    [/^System (Set|Override) \(VAVI/, "The site was set for some time."],
    [/^System unset/, "The site is no longer set."],
    [/^System .*\(Exit Timer/, "The site is set now."],
    [/^System (set|Override)/, "The site is being set: its alarms count already."],
    [/^RTC reset/, "The clock was set."],
    [/^Database (Init|Reset)/, "From here on events are remembered."],
];

const LEAVING = ["The site is being set", "Its alarms count already."];
const SITE = { 0: ["The site is not set", "Alarms that are meant for when nobody is there are off."],
    1: ["The site is set", "Alarms for when nobody is there are on."],
    2: ["The site is extra secure", "All its alarms are on."], 3: LEAVING, 5: LEAVING };

const filters = document.forms[0].elements;
const list = document.getElementById("events");
const older = document.getElementById("older");
const end = document.getElementById("end");

const words = await variables(["c_title", "live_cam", "sys_cam_mask", "utc_offsets", "current_julian"]);
const titles = words.get("c_title");
const zone = new LocalTime(words.get("utc_offsets"));
const maySwitch = await mayChange().catch(() => false);
const cameras = maySwitch ? membersOf(words.get("sys_cam_mask")) : await camerasSeen();
const nameOf = camera => titles[camera - 1] || `Camera ${camera}`;
const clock = Number(words.get("current_julian")) - Date.now() / 1000; // the unit's, as seen from here
const now = () => Math.ceil(clock + Date.now() / 1000);

let shown = []; // newest first
let looked = 0; // from this time on the unit was asked
let search = null; // the one under way; a new one ends it

const field = text => decodeURIComponent(text.replace(/%(?![\da-f]{2})/gi, "%25")).trim();

function parse(line) {
    const [, camera, text, time, offset, id, text2, , type] = line.split(", ");
    return { camera: Number(camera), text: field(text), time: Number(time), offset: Number(offset), id: Number(id),
        text2: field(text2), type: Number(type) };
}

function query(from, to) {
    const camera = Number(filters.cam.value);
    const asked = new URLSearchParams({ format: "csv", listlength: MOST, time: from, range: to - from,
        text: filters.text.value.trim() });
    if (camera || filters.kind.value) {
        asked.set(KINDS[filters.kind.value]?.mask ?? "cammask",
            camera ? maskOf([camera]) : EVERY_CAMERA);
        asked.set("report_no_cam", camera ? 0 : 1);
    }
    return asked;
}

const sorted = events => events.sort((a, b) => b.time - a.time || b.id - a.id);

// What happened between two times, newest first, and from when on that is all. The unit tells the first events of a
// time: when there are too many, its later half comes first, and the other one if that isn't enough.
async function between(from, to, signal) {
    const events = (await read(`/events.cgi?${query(from, to)}`, { signal })).split("\n").filter(Boolean).map(parse);
    if (events.length < MOST || from === to) {
        return { events: sorted(events.reverse()), from };
    }
    const middle = Math.floor((from + to) / 2);
    const later = await between(middle + 1, to, signal);
    if (later.events.length >= PAGE) {
        return later;
    }
    const earlier = await between(from, middle, signal);
    return { events: [...later.events, ...earlier.events], from: earlier.from };
}

const local = ({ time, offset }) => new Date((time + offset) * 1000).toISOString();

const inWords = day => new Date(day).toLocaleDateString("en-GB", { timeZone: "UTC", dateStyle: "full" });

function heading(day) {
    const daysAgo = (Date.parse(zone.text(now()).slice(0, 10)) - Date.parse(day)) / 1000 / DAY;
    return ["Today", "Yesterday"][daysAgo] ?? inWords(day);
}

// Events go with their recordings.
async function showReach() {
    const first = (await read("/events.cgi?format=csv&listlength=1")).trim();
    if (first) {
        document.getElementById("reach").textContent =
            `Since ${inWords(local(parse(first)).slice(0, 10))}: as far back as there are recordings.`;
    }
}

const NEAR = 10_000; // ms: a picture that is further away shows something else
const STILL = 176; // its width in pixels: there may be hundreds
const AGAIN = 3000; // ms: the newest event's picture may not be stored yet

// The recorded picture of an event, asked for once its row is seen, one after the other
const wanted = [];
const seen = new IntersectionObserver(entries => {
    for (const { isIntersecting, target } of entries) {
        if (isIntersecting) {
            seen.unobserve(target);
            wanted.push(target);
        }
    }
    fetchStills();
}, { rootMargin: "200px" });
let fetching = false;

async function fetchStills() {
    if (fetching) {
        return;
    }
    fetching = true;
    while (wanted.length) {
        await fetchStill(wanted.shift()).catch(() => {}); // it has none, or the unit is away for a moment
    }
    fetching = false;
}

async function fetchStill(canvas) {
    const { camera, time } = canvas.event;
    if (!canvas.isConnected) {
        return seen.observe(canvas); // it may come back
    }
    const answer = await ask(`/replay_pic.cgi?fields=1&res=lo&seq=${maskOf([camera])}&time=${time + 1}`);
    const picture = answer.ok && describe(new Uint8Array(await answer.arrayBuffer()));
    if (picture && !picture.isStatus && Math.abs(picture.clock - time * 1000) < NEAR) {
        const image = await decode(picture.jpeg);
        Object.assign(canvas, { width: STILL, height: STILL * image.height / image.width });
        canvas.getContext("2d").drawImage(image, 0, 0, canvas.width, canvas.height);
        image.close();
        canvas.classList.add("shown");
        canvas.nextElementSibling.firstChild.data = picture.name || nameOf(camera); // it may have been called otherwise
    } else if (!canvas.again && now() - time < NEAR / 1000) {
        canvas.again = setTimeout(() => seen.observe(canvas), AGAIN);
    }
}

function still(event) {
    const canvas = Object.assign(element("canvas", { className: "still", width: 1, height: 1 }), { event });
    seen.observe(canvas);
    return canvas;
}

const name = ({ id, time, text }) => id || time + text; // lines of text have no number of their own
let rows = new Map(); // by these: each is made once, so that its picture stays when others come

function showRows(events) {
    rows = new Map(events.map(event => [name(event), rows.get(name(event)) ?? makeRow(event)]));
}

function makeRow(event) {
    const { camera, text, text2, time, type } = event;
    const kind = Object.keys(KINDS).find(name => KINDS[name].bit & type);
    const place = new URLSearchParams(camera ? { cams: camera, time } : { time });
    const meaning = MEANINGS.find(([words]) => words.test(text))?.[1] ?? text2;
    const part = (className, textContent) => element("span", { className, textContent });
    const [large, ...small] = [camera ? nameOf(camera) : "", meaning, text].map(words => words.replace(/\.$/, ""))
        .filter((words, at, all) => words && all.indexOf(words) === at);
    return element("a", { className: "event", id: `event${event.id}`, href: `/recordings.html?${place}` },
        ...camera ? [still(event)] : [],
        element("span", { className: "text" }, large, element("small", { className: "quiet", textContent: small.join(" · ") })),
        part(kind === "alarm" || kind === "security" ? "kind alarm" : "kind quiet", KINDS[kind]?.name ?? ""),
        part("time quiet", local(event).slice(11, 19)));
}

function show() {
    const focused = document.activeElement?.id;
    showRows(shown);
    const days = groupBy(shown, event => local(event).slice(0, 10));
    list.replaceChildren(...[...days].map(([day, events]) =>
        element("section", { className: "card" }, element("h2", { textContent: heading(day) }),
            ...events.map(event => rows.get(name(event))))));
    document.getElementById(focused)?.focus();
    older.hidden = looked === 0;
    end.textContent = shown.length ? "" : "Nothing of this has happened.";
}

// Looks further back, in longer and longer steps, until there is another page.
async function showMore() {
    search?.abort();
    const { signal } = search = new AbortController();
    const enough = shown.length + PAGE;
    end.textContent = "…";
    try {
        for (let step = HOUR; shown.length < enough && looked > 0; step *= 6) {
            const found = await between(Math.max(0, Math.min(looked, now()) - step), looked - 1, signal);
            shown.push(...found.events);
            looked = found.from;
        }
        show();
    } catch (error) {
        if (!signal.aborted) {
            end.textContent = error.message;
        }
    }
}

function begin() {
    const state = [...new FormData(document.forms[0])].filter(([, value]) => value);
    history.replaceState(null, "", state.length ? `?${new URLSearchParams(state)}` : location.pathname);
    const day = Date.parse(filters.day.value) / 1000;
    shown = [];
    looked = day ? zone.moment(day + DAY) : 2 ** 31;
    return showMore();
}

// Events that have come since the page was filled
async function showNew() {
    if (filters.day.value || !shown.length) {
        return filters.day.value || begin();
    }
    const latest = shown.find(({ time }) => time <= now()) ?? shown.at(-1); // a wrong clock dates some ahead
    const { events } = await between(latest.time, 2 ** 31 - 1);
    const known = new Set(shown.map(name));
    shown = sorted([...events.filter(event => !known.has(name(event))), ...shown]);
    if (shown.length > MOST) { // "Older events" brings them back
        looked = shown[MOST].time + 1;
        shown = shown.filter(({ time }) => time >= looked);
    }
    show();
}

const site = new Map();

// An alarm may leave a relay on until somebody has seen to it.
function relayMark(relay) {
    const off = element("button", { type: "button", className: "plain", textContent: "Switch off" });
    off.addEventListener("click", async () => {
        await change("relay_open", relay).catch(({ message }) => off.textContent = message);
    });
    return element("span", { className: "quiet" },
        `Relay ${relay} is on, and what it switches, such as a lamp or a siren `, ...maySwitch ? [off] : []);
}

// What goes on at the site, each with the page that tells more
function showSite(changed) {
    changed.forEach((value, name) => site.set(name, value));
    const list = (name, text) => membersOf(site.get(name) ?? 0).map(text);
    const alarms = [
        ...list("zone_active", zone =>
            [site.get("alarm_title")?.[zone - 1] || `Alarm ${zone}`, maySwitch && "/settings/alarms.html"]),
        ...membersOf(site.get("vmd_active") ?? 0).filter(camera => cameras.includes(camera))
            .map(camera => [`Motion: ${nameOf(camera)}`, `/camera.html?cam=${camera}`]),
    ];
    const contacts = list("alm_active", contact => [`Contact ${contact} closed`]);
    const mark = className => ([textContent, href]) =>
        href ? element("a", { className, textContent, href }) : element("span", { className, textContent });
    const [state, meaning] = SITE[site.get("system_set")] ?? ["Starting", ""];
    document.getElementById("now").replaceChildren(
        mark("state")([state, maySwitch && "/settings/site.html"]),
        element("span", { className: "quiet", textContent: meaning }),
        ...alarms.map(mark("alarm")), ...alarms.length ? [] : [element("span", { textContent: "No alarm" })],
        ...contacts.map(mark("quiet")), ...list("relay_close_mask", relayMark));
}

usedFirst(cameras, words.get("live_cam")).forEach(camera => filters.cam.append(new Option(nameOf(camera), camera)));
Object.entries(KINDS).forEach(([kind, { name }]) => filters.kind.append(new Option(name, kind)));
new URLSearchParams(location.search).forEach((value, name) => filters[name] && (filters[name].value = value));
document.forms[0].addEventListener("submit", event => event.preventDefault());
document.forms[0].addEventListener("input", begin);
older.addEventListener("click", showMore);
showReach();
watch(["system_set", "zone_active", "alarm_title", "vmd_active", "alm_active", "relay_close_mask"], showSite);
await begin();
watch(["dbase_next"], showNew);
