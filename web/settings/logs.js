// Who did what, who was refused, what the unit did. Repeats are one line with a count.

import { element, groupBy } from "/form.js";
import { LocalTime, read, variables } from "/unit.js";

const MOST = 5000; // lines of each log, the latest
const ROWS = 300;
const TOGETHER = 600_000; // ms: what is repeated within this time is one line
const DAY = 86400;

// What the unit's own words mean
const DEEDS = { "live mode": "Looked at live pictures", "replay mode": "Looked at recordings", "config change": "Changed settings",
    "ftp access": "Used files by FTP", "telnet access": "Used the console", "archive mode": "Archived recordings" };
const REFUSALS = [[/Authentication fail/, "Wrong name or password"], [/forbidden/, "The account may not do this"],
    [/not exist/, "Asked for something that isn't there"]];
const MEANINGS = [[/^System-Start/, "The unit started"], [/^System-Halt/, "The unit stopped"],
    [/^System Unset/, "The site is no longer set: alarms for when nobody is there are off"],
    [/^System Set/, "The site is set: alarms for when nobody is there are on"]];
const NOBODY = "Without an account";
const UNIT = "The unit";
const MANY = 4; // cameras, more than which are only counted

let names = []; // of the cameras

const meaning = text => MEANINGS.find(([words]) => words.test(text))?.[1] ?? text;

const nameOf = number => names[number - 1] || `Camera ${number}`;

function camerasIn(list) {
    return list.split(",").flatMap(part => {
        const [first, last = first] = part.split("-").map(Number);
        return Array.from({ length: last - first + 1 }, (_, index) => nameOf(first + index));
    });
}

// Long forms stand in several lines: "(1 of 2) "10.0.0.7" site_id=Harb", "(2 of 2) our". Each goes behind the one before.
function whole(lines) {
    const joined = [];
    const latest = new Map(); // by who has sent it
    for (const line of lines) {
        const [, who, part, text] = line.match(/, (USER_LOG: [^,]*, [^,]*), \((\d+) of \d+\) (.*)$/) ?? [];
        if (part > 1 && latest.has(who)) {
            joined[latest.get(who)] += text;
        } else {
            latest.set(who, joined.push(line) - 1);
        }
    }
    return joined;
}

const settingsIn = form => [...new URLSearchParams(form)].filter(([name]) => name !== "NOCACHE")
    .map(([name, value]) => `${name}: ${value}`).join(", ");

// What somebody did: "1 Jan 2027 12:00:00, USER_LOG: live mode, anna, camera 3 live mode at 10.0.0.7"
function deeds(lines) {
    return whole(lines).flatMap(line => {
        const [, time, kind, user, text] = line.match(/^(.*?), USER_LOG: ([^,]*), ([^,]*), (.*)$/) ?? [];
        if (!time) {
            return [];
        }
        const [, cameras, rest] = text.match(/^cameras? ([\d,-]+) (.*)$/) ?? [];
        const address = (rest ?? text).match(/(?:at|from) "?([\da-f.:]+)"?$/) ?? text.match(/^\(\d+ of \d+\) "([^"]*)"/);
        const form = text.match(/^\(\d+ of \d+\) (?:"[^"]*" )?(.*)$/)?.[1];
        return {
            time: Date.parse(`${time} UTC`),
            who: user !== "not authenticated" ? user : DEEDS[kind] ? NOBODY : UNIT,
            what: DEEDS[kind] ?? text.charAt(0).toUpperCase() + text.slice(1),
            cameras: cameras ? camerasIn(cameras) : [],
            details: form ? settingsIn(form) : cameras || !DEEDS[kind] ? "" : text,
            address: address?.[1],
        };
    });
}

// Who was refused: a line says what was asked for, and the one behind it by whom. They come newest first.
function refusals(lines) {
    const found = [];
    for (const line of lines.reverse()) {
        const [, time, text] = line.match(/^\w+ (.*? \d\d:\d\d:\d\d) : (.*)$/) ?? [];
        const address = text?.match(/^Foreign IP (\S+)/)?.[1];
        if (address && found.length) {
            Object.assign(found.at(-1), { who: address });
        } else if (text && !text.startsWith("Socket no")) {
            const [, object, reason] = text.match(/^Attempt to access to (.*), action (.*)$/) ?? [];
            found.push({ time: Date.parse(`${time} UTC`), who: reason ? "" : UNIT, cameras: [], details: object ?? "",
                what: reason ? REFUSALS.find(([words]) => words.test(reason))?.[1] ?? reason
                    : meaning(text.replace("System-Status : ", "")) });
        }
    }
    return found;
}

// What the unit did. A line without a time tells more of the one before it.
function doings(lines) {
    const found = [];
    for (const line of lines.filter(line => !/^[#-]*$|^System-Status : System Startup/.test(line))) {
        const [whole, clock, day, month, year] = line.match(/\s*(?:at|@) (\d\d:\d\d:\d\d) on (\d\d)-(\d\d)-(\d{4}).*$/) ?? [];
        if (whole || !found.length) {
            found.push({ time: Date.parse(`${year}-${month}-${day}T${clock}Z`), who: UNIT, cameras: [], details: "",
                what: meaning(line.replace(whole ?? "", "").replace(/[\s:]+$/, "")) });
        } else {
            found.at(-1).details += (found.at(-1).details && " · ") + line.replace(" : ", ": ");
        }
    }
    return found;
}

const LOGS = {
    "user-log": { name: "Who did what", path: "/eventlog.cgi", query: { name: "user-log" }, parse: deeds },
    security: { name: "Who was refused", path: "/seclog.cgi", query: {}, parse: refusals },
    log: { name: "What the unit did", path: "/eventlog.cgi", query: { name: "log" }, parse: doings },
};

async function entries({ path, query, parse }, day, zone) {
    const [from, end] = [day / 1000, day / 1000 + DAY].map(local => zone.moment(local));
    const span = !day ? {} : path === "/seclog.cgi" ? { start: from, end: end - 1 } : { time: from, range: end - from - 1 };
    const asked = new URLSearchParams({ ...query, ...span, format: "text", listlength: MOST, n_records: MOST });
    return parse((await read(`${path}?${asked}`)).split(/\r?\n/).filter(Boolean));
}

// Newest first, each with what it repeats
function joined(list) {
    const latest = new Map();
    return list.sort((a, b) => b.time - a.time).filter(entry => {
        const key = [entry.who, entry.what, entry.address, entry.details].join("\n");
        const before = latest.get(key);
        if (before && before.since - entry.time < TOGETHER) {
            before.since = entry.time;
            before.count += 1;
            before.cameras = [...new Set([...before.cameras, ...entry.cameras])];
            return false;
        }
        latest.set(key, Object.assign(entry, { since: entry.time, count: 1 }));
        return true;
    });
}

const clock = time => isNaN(time) ? "" : new Date(time).toISOString().slice(11, 19);
const wordsOf = ({ cameras, details, address }) =>
    [cameras.length > MANY ? `${cameras.length} cameras` : cameras.join(", "), details, address].filter(Boolean).join(" · ");

function row(entry) {
    const repeats = entry.count > 1 ? `${entry.count} times since ${clock(entry.since)}` : "";
    return element("tr", {}, element("td", {}, entry.what,
        element("small", { className: "quiet details", textContent: [wordsOf(entry), repeats].filter(Boolean).join(" · ") })),
    element("td", { textContent: entry.who }), element("td", { className: "quiet time", textContent: clock(entry.time) }));
}

async function show(main) {
    const values = await variables(["c_title", "utc_offsets"]);
    const zone = new LocalTime(values.get("utc_offsets"));
    names = values.get("c_title");
    const address = new URLSearchParams(location.search);
    const text = element("input", { type: "search", placeholder: "Search", ariaLabel: "Search in the logs",
        value: address.get("text") ?? "" });
    const kind = element("select", { ariaLabel: "Which log" },
        ...Object.entries(LOGS).map(([value, { name }]) => new Option(name, value)));
    kind.value = address.get("log") in LOGS ? address.get("log") : "user-log";
    const day = element("input", { type: "date", max: "9999-12-31", ariaLabel: "Day", value: address.get("day") ?? "" });
    const list = element("div");
    let found = [];
    const fill = () => {
        const state = Object.entries({ log: kind.value, day: day.value, text: text.value }).filter(([, value]) => value);
        history.replaceState(null, "", `?${new URLSearchParams(state)}`);
        const wanted = text.value.trim().toLowerCase();
        const fitting = found.filter(entry => [entry.what, entry.who, wordsOf(entry)].join(" ").toLowerCase().includes(wanted));
        const days = groupBy(fitting.slice(0, ROWS), ({ time }) => isNaN(time) ? "" : new Date(time).toISOString().slice(0, 10));
        list.replaceChildren(...[...days].map(([date, entries]) => element("section", { className: "card" },
            element("h2", { textContent: date && new Date(date).toLocaleDateString("en-GB", { timeZone: "UTC", dateStyle: "full" }) }),
            element("table", { className: "fixed" }, element("colgroup", {}, element("col", { style: "width: 60%" })),
                ...entries.map(row)))),
        element("p", { className: "quiet", textContent: !fitting.length ? "Nothing of this is in the log."
            : fitting.length > ROWS ? "There is more: choose a day, or search." : "" }));
    };
    const load = async () => {
        found = joined(await entries(LOGS[kind.value], day.valueAsNumber || 0, zone));
        fill();
    };
    const tell = () => load().catch(({ message }) =>
        list.replaceChildren(element("p", { className: "card warning", textContent: message })));
    [kind, day].forEach(input => input.addEventListener("change", tell));
    text.addEventListener("input", fill);
    main.append(element("div", { className: "fields filters" }, text, kind, day), list,
        element("p", {}, element("a", { href: "/logs/", textContent: "The logs as files" })));
    await tell();
}

export default {
    name: "Logs",
    sentence: "Who did what, who was refused, and what the unit did.",
    part: "unit",
    words: "log history protocol audit journal who changed watched login refused crash restarts",
    show,
};
