// The head of every page: the unit's name, the ways to the other pages, and how it is: how far back it has recorded, or a
// lamp that leads to what is wrong, and beside it what else is.

import { archiveTrouble } from "/archive.js";
import { mailTrouble } from "/mailing.js";
import { camerasSeen, duration, oldest } from "/timeline.js";
import { has, mayChange, membersOf, variables, watch, watchAgain } from "/unit.js";

const PAGES = [
    ["/", "Live"],
    ["/recordings.html", "Recordings"],
    ["/events.html", "Events"],
    ["/settings.html", "Settings"],
];

const RENEWAL = 60_000; // ms: how far back the recordings reach
const LOOK = 10_000; // ms: so often the unit is asked whether it is there, and so long it may take to answer
const SOME = "1"; // pictures are lost, but others recorded: "record_loss"
const known = new Map();
const members = mask => [mask ?? []].flat().some(Number);
const lasts = mask => members(mask) && "Alarm";
const small = sentence => `${sentence[0].toLowerCase()}${sentence.slice(1)}`;
let seesAll = false; // who lacks cameras isn't told how they are
let seen = []; // by him
const moves = mask => (seesAll ? members(mask) : seen.some(camera => has(mask, camera))) && "Alarm";

function withoutPicture(failed, live, titles) {
    const [first, ...others] = seesAll ? membersOf(failed).filter(camera => has(live, camera)) : [];
    const name = titles[first - 1] || `Camera ${first}`;
    return first && (others.length ? `${name} and ${others.length} more give no picture` : `${name} gives no picture`);
}

// Rates at rest and at an alarm, and the cameras that are chosen, each by the state of the site: unset, set, extra secure
const STATES = [0, 1, 2, 0, 1, 0, 2]; // by "system_set", whose last four are changes under way
const RATES = ["global_alm_rec_rate", "system_set", "live_cam", "unset_rec_cam", "set_rec_cam", "override_rec_cam"];

function recordsNothing(atRest, atAlarm, site, live, ...chosen) {
    const state = STATES[site] ?? 0;
    return !Number(atRest[state]) && !Number(atAlarm[state]) && membersOf(chosen[state]).some(camera => has(live, camera))
        && "Nothing is recorded, not even at an alarm";
}

// What the lamp tells, the gravest first: it leads to the page that helps against that one. "tells" is told the values
// of "variable" and "others".
const CAUSES = [
    { variable: "record_trouble", others: ["record_loss"], page: "/settings/disks.html",
        tells: (reason, loss) => reason && loss !== SOME && `Not recording: ${small(reason)}` },
    { variable: "record_trouble", others: ["record_loss"], page: "/settings/recording.html",
        tells: (reason, loss) => reason && loss === SOME && `Pictures are lost: ${small(reason)}` },
    { variable: "global_rec_rate", others: RATES, page: "/settings/recording.html", tells: recordsNothing },
    { variable: "record_shortage", page: "/settings/recording.html",
        tells: reason => reason && `Recordings get shorter: ${small(reason)}` },
    { variable: "drv_alloc_failures", others: ["record_trouble"], page: "/settings/disks.html",
        tells: (results, trouble) => !trouble && results.includes("1") && "A disk that records is missing or fails" },
    { variable: "card_trouble", page: "/settings/disks.html", tells: reason => reason },
    { variable: "zone_active", page: "/events.html", tells: lasts },
    { variable: "vmd_active", page: "/events.html", tells: moves },
    { variable: "cam_fail_mask", others: ["live_cam", "c_title"], page: "/settings/cameras.html", tells: withoutPicture },
    { variable: "mail_trouble", page: "/settings/messages.html", // the page tells it whole
        tells: trouble => trouble && `Mail doesn't arrive: ${small(mailTrouble(trouble)).replace(/\.( .*)?$/, "")}` },
    { variable: "arch_status", others: ["arch_waiting"], page: "/settings/archive.html",
        tells: (status, waiting) => seesAll && archiveTrouble(status, waiting) },
    { variable: "open_to_all", page: "/settings/users.html", tells: what => what && `Open to everybody: ${what}` },
    { variable: "safemode", page: "/settings/system.html", tells: reason => reason && `Safe mode: ${reason}` },
];

function link(address, text) {
    const made = document.createElement("a");
    made.href = address;
    made.textContent = text;
    const here = address === "/" ? ["/", "/index.html", "/camera.html"].includes(location.pathname)
        : location.pathname.startsWith(address.replace(/\.html$/, ""));
    if (here) {
        made.setAttribute("aria-current", "page");
    }
    return made;
}

const make = (tag, className) => Object.assign(document.createElement(tag), { className });
const head = make("header", "frame");
const name = make("strong", "");
const state = make("div", "state");
const lamp = make("a", "lamp");
const all = make("details", "all"); // that is wrong, when it is more than one thing
const count = make("summary", "");
const list = make("div", "card");
const reach = make("a", "reach");
lamp.hidden = all.hidden = true;
reach.href = "/recordings.html";
all.append(count, list);
state.append(lamp, all, reach);
head.append(name, ...PAGES.map(([address, text]) => link(address, text)), state);
document.body.prepend(head);
document.addEventListener("click", ({ target }) => { all.open &&= all.contains(target); });
document.addEventListener("keydown", ({ key }) => { all.open &&= key !== "Escape"; });

let back = ""; // how far, in words
let missed = 0; // answers, one after the other
let renewed = -Infinity;

function showReach() {
    const records = members(known.get("record_active"));
    reach.classList.toggle("on", records);
    reach.textContent = back ? `${records ? "Recording" : "Recorded"}, ${back} back` : records ? "Recording" : "";
}

async function renewReach(now) {
    renewed = performance.now();
    const first = await oldest(now);
    back = first ? duration(now - first) : "";
    showReach();
}

// All that is wrong, the gravest first, each with the page that helps; nothing while all is well
function troubles() {
    if (missed > 1) {
        return [{ text: "The unit doesn't answer" }];
    }
    const told = CAUSES.map(({ variable, others = [], page, tells }) => {
        const values = [variable, ...others].map(name => known.get(name));
        return { text: !values.includes(undefined) && tells(...values), page };
    });
    return told.filter(({ text }, index) => text && told.findIndex(other => other.text === text) === index);
}

function lead(way, { text, page }) {
    way.textContent = way.title = text;
    way.toggleAttribute("href", Boolean(page));
    if (page) {
        way.href = page;
    }
    return way;
}

let shown = "";

function showTroubles(causes) {
    if (shown === (shown = JSON.stringify(causes))) {
        return; // somebody may be about to click one
    }
    const [first = { text: "" }, ...others] = causes;
    lead(lamp, first);
    lamp.hidden = !first.text;
    all.hidden = !others.length;
    count.textContent = `+${others.length}`;
    count.title = count.ariaLabel = "Show all that is wrong";
    list.replaceChildren(...causes.map(cause => lead(make("a", ""), cause)));
}

function show(values = new Map()) {
    values.forEach((value, variable) => known.set(variable, value));
    name.textContent = known.get("site_id") || "Network video";
    showTroubles(troubles());
    showReach();
}

// A unit that has lost its power says nothing, and connections to it stay as they are.
async function look() {
    const values = await variables(["current_julian"], { signal: AbortSignal.timeout(LOOK) });
    if (missed) {
        watchAgain();
    }
    missed = 0;
    if (performance.now() - renewed > RENEWAL) {
        renewReach(Number(values.get("current_julian"))).catch(() => {}); // this account may not ask
    }
}

async function lookAgain() {
    if (!document.hidden) {
        await look().catch(({ status }) => { missed = status ? 0 : missed + 1; });
        show();
    }
}

name.textContent = "Network video";
watch(["site_id", "record_active", ...CAUSES.flatMap(({ variable, others = [] }) => [variable, ...others])], show);
mayChange().then(async may => {
    seesAll = may;
    seen = may ? [] : await camerasSeen();
    show();
}).catch(() => {}); // the unit is away for a moment
setInterval(lookAgain, LOOK);
document.addEventListener("visibilitychange", lookAgain);
lookAgain();
