// The head of every page: the unit's name, the ways to the other pages, and how it is: how far back it has recorded, or a
// lamp that leads to what is wrong.

import { archiveTrouble } from "/archive.js";
import { duration, oldest } from "/timeline.js";
import { variables, watch } from "/unit.js";

const PAGES = [
    ["/", "Live"],
    ["/recordings.html", "Recordings"],
    ["/events.html", "Events"],
    ["/settings.html", "Settings"],
];

const RENEWAL = 60_000; // ms: how far back the recordings reach
const members = mask => [mask ?? []].flat().some(Number);
const lasts = mask => members(mask) && "Alarm";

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

const known = new Map();
let back = ""; // how far, in words

function showReach() {
    const records = members(known.get("record_active"));
    const long = document.createElement("span");
    long.className = "long";
    long.textContent = records ? "Recording, " : "Recorded, ";
    reach.classList.toggle("on", records);
    reach.replaceChildren(...back ? [long, `${back} back`] : records ? ["Recording"] : []);
}

async function renewReach() {
    if (!document.hidden) {
        const now = Number((await variables(["current_julian"])).get("current_julian"));
        const first = await oldest(now);
        back = first ? duration(now - first) : "";
        showReach();
    }
}

function show(values) {
    values.forEach((value, variable) => known.set(variable, value));
    name.textContent = known.get("site_id") || "Network video";
    const causes = CAUSES.filter(({ variable }) => known.has(variable))
        .map(({ variable, page, tells }) => ({ page, text: tells(known.get(variable)) }));
    const { page, text } = causes.find(cause => cause.text) ?? {};
    lamp.hidden = !text;
    lamp.href = page ?? "";
    lamp.textContent = lamp.title = text || "";
    showReach();
}

name.textContent = "Network video";
watch(["site_id", "record_active", ...CAUSES.map(({ variable }) => variable)], show);
const renew = () => renewReach().catch(() => {}); // the unit is away for a moment, or this account may not ask
setInterval(renew, RENEWAL);
document.addEventListener("visibilitychange", renew);
renew();
