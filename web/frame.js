// The head of every page: the unit's name, the ways to the other pages, and a lamp that leads to what is wrong.

import { watch } from "/unit.js";

const PAGES = [
    ["/", "Live"],
    ["/recordings.html", "Recordings"],
    ["/events.html", "Events"],
    ["/settings.html", "Settings"],
];

const lasts = mask => [mask].flat().some(Number) && "Alarm";

// What the lamp tells, the gravest first: while "tells" gives a text, it leads to the page that helps.
const CAUSES = [
    { variable: "zone_active", page: "/events.html", tells: lasts },
    { variable: "vmd_active", page: "/events.html", tells: lasts },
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
head.className = "frame";
lamp.className = "lamp";
lamp.hidden = true;
head.append(name, ...PAGES.map(([address, text]) => link(address, text)), lamp);
document.body.prepend(head);

const known = new Map();

function show(values) {
    values.forEach((value, variable) => known.set(variable, value));
    name.textContent = known.get("site_id") || "Network video";
    const causes = CAUSES.map(({ variable, page, tells }) => ({ page, text: tells(known.get(variable) ?? "0") }));
    const { page, text } = causes.find(cause => cause.text) ?? {};
    lamp.hidden = !text;
    lamp.href = page ?? "";
    lamp.textContent = text ?? "";
}

name.textContent = "Network video";
watch(["site_id", ...CAUSES.map(({ variable }) => variable)], show);
