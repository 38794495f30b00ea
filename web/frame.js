// The head of every page: the unit's name, the ways to the other pages, and how it is: how far back it has recorded, or a
// lamp that leads to what is wrong.

import { archiveTrouble } from "/archive.js";
import { duration, oldest } from "/timeline.js";
import { has, membersOf, variables, watch } from "/unit.js";

const PAGES = [
    ["/", "Live"],
    ["/recordings.html", "Recordings"],
    ["/events.html", "Events"],
    ["/settings.html", "Settings"],
];

const RENEWAL = 60_000; // ms: how far back the recordings reach
const LOOK = 10_000; // ms: so often the unit is asked whether it is there, and so long it may take to answer
const known = new Map();
const members = mask => [mask ?? []].flat().some(Number);
const lasts = mask => members(mask) && "Alarm";

function failedCameras(mask) {
    const failed = membersOf(mask).filter(camera => has(known.get("live_cam") ?? [], camera));
    const first = known.get("c_title")?.[failed[0] - 1];
    return first && (failed.length === 1 ? `${first} gives no picture` : `${first} and ${failed.length - 1} more give no picture`);
}

// What the lamp tells, the gravest first: while "tells" gives a text, it leads to the page that helps.
const CAUSES = [
    { variable: "record_trouble", page: "/settings/disks.html",
        tells: reason => reason && `${reason.includes("too slow") ? "Pictures are lost" : "Not recording"}: `
            + `${reason[0].toLowerCase()}${reason.slice(1)}` },
    { variable: "record_shortage", page: "/settings/recording.html",
        tells: reason => reason && `Recordings get shorter: ${reason[0].toLowerCase()}${reason.slice(1)}` },
    { variable: "card_trouble", page: "/settings/disks.html", tells: reason => reason },
    { variable: "zone_active", page: "/events.html", tells: lasts },
    { variable: "vmd_active", page: "/events.html", tells: lasts },
    { variable: "cam_fail_mask", page: "/", tells: failedCameras },
    { variable: "arch_status", page: "/settings/archive.html", tells: archiveTrouble },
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

const head = document.createElement("header");
const name = document.createElement("strong");
const lamp = document.createElement("a");
const reach = document.createElement("a");
head.className = "frame";
lamp.className = "lamp";
lamp.hidden = true;
reach.className = "reach";
reach.href = "/recordings.html";
head.append(name, ...PAGES.map(([address, text]) => link(address, text)), lamp, reach);
document.body.prepend(head);

let back = ""; // how far, in words
let missed = 0; // answers, one after the other
let renewed = -Infinity;

function showReach() {
    const records = members(known.get("record_active"));
    const long = document.createElement("span");
    long.className = "long";
    long.textContent = records ? "Recording, " : "Recorded, ";
    reach.classList.toggle("on", records);
    reach.replaceChildren(...back ? [long, `${back} back`] : records ? ["Recording"] : []);
}

async function renewReach(now) {
    renewed = performance.now();
    const first = await oldest(now);
    back = first ? duration(now - first) : "";
    showReach();
}

// A unit that has lost its power says nothing, and connections to it stay as they are.
async function look() {
    if (document.hidden) {
        return;
    }
    try {
        const values = await variables(["current_julian"], undefined, AbortSignal.timeout(LOOK));
        missed = 0;
        if (performance.now() - renewed > RENEWAL) {
            renewReach(Number(values.get("current_julian"))).catch(() => {}); // this account may not ask
        }
    } catch ({ status }) {
        missed = status ? 0 : missed + 1;
    }
    show(new Map());
}

function show(values) {
    values.forEach((value, variable) => known.set(variable, value));
    name.textContent = known.get("site_id") || "Network video";
    const causes = CAUSES.filter(({ variable }) => known.has(variable))
        .map(({ variable, page, tells }) => ({ page, text: tells(known.get(variable)) }));
    const isAway = missed > 1;
    const { page, text } = isAway ? { text: "The unit doesn't answer" } : causes.find(cause => cause.text) ?? {};
    lamp.hidden = !text;
    lamp.href = page ?? "";
    lamp.textContent = lamp.title = text || "";
    reach.hidden = isAway;
    showReach();
}

name.textContent = "Network video";
watch(["site_id", "record_active", "live_cam", "c_title", ...CAUSES.map(({ variable }) => variable)], show);
setInterval(look, LOOK);
document.addEventListener("visibilitychange", look);
look();
