import { element } from "/form.js";
import { changeAll, read, variables } from "/unit.js";

const local = (seconds, offset) => new Date((Number(seconds) + Number(offset)) * 1000);

async function zones() {
    const values = await variables(["timezone_name", "timezone_desc"]);
    const rows = values.get("timezone_name").map((name, index) => [name, values.get("timezone_desc")[index]]);
    return Object.fromEntries(rows.filter(([name]) => name));
}

// By the name that this device has for it; nothing where the unit knows none
async function zoneHere() {
    const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
    const zones = (await variables(["timezone_places"])).get("timezone_places").split(";").map(zone => zone.split(" "));
    return zones.find(([, ...places]) => places.includes(here))?.[0];
}

async function setClock(clock, outcome) {
    const zone = await zoneHere();
    outcome.textContent = await changeAll({ ...zone && { timezone_data: zone }, current_julian: Math.round(Date.now() / 1000) })
        .then(() => zone ? "" : "Choose the zone above", ({ message }) => message);
    showClock(clock);
}

async function showClock(clock) {
    const values = await variables(["current_julian", "utc_offset"]);
    const time = local(values.get("current_julian"), values.get("utc_offset"));
    clock.textContent = time.toISOString().slice(0, 19).replace("T", " ");
}

async function end(main, question, values, path = "/shutdown.cgi") {
    if (!confirm(question)) {
        return;
    }
    const tell = (heading, text) =>
        main.replaceChildren(element("h1", { textContent: heading }), element("p", { textContent: text }));
    tell("The unit is closing down", values.restart ? "Wait until it is off."
        : "It starts again within a minute. This page comes back by itself.");
    const start = () => variables(["start_julian"]).then(found => found.get("start_julian"), () => null);
    const before = await start();
    const refusal = await read(`${path}?`, { method: "POST", body: new URLSearchParams(values) })
        .then(() => null, error => (error.status || !before) && error); // a connection that breaks off belongs to it
    if (refusal) {
        tell("The unit goes on", refusal.message);
        return;
    }
    let now;
    do {
        await new Promise(resolve => setTimeout(resolve, 2000));
        now = await start();
    } while (now === before || !now && !values.restart);
    if (now) {
        location.reload();
    } else {
        tell("The unit is off", "Its computer still runs: shut that down before you take its power away.");
    }
}

function show(main) {
    const clock = element("output");
    const outcome = element("output", { className: "bad" });
    const button = (textContent, onclick) =>
        element("button", { type: "button", className: "plain", textContent, onclick });
    main.append(
        element("div", { className: "card" }, element("h2", { textContent: "Clock of the unit" }),
            element("div", { className: "actions" }, outcome, clock, button("Set it by this device", () => setClock(clock, outcome)))),
        element("div", { className: "card" }, element("h2", { textContent: "Restart" }),
            element("div", { className: "actions" },
                button("Restart", () => end(main, "Restart the unit? It shows and records nothing for some seconds.",
                    { reboot: "1" }, "/vidcfg.cgi")), // the other way waits for half a minute, to be switched off
                button("Switch off", () => end(main, "Switch the unit off? It has to be started again on its computer.",
                    { restart: "true" })),
                button("Factory settings", () => end(main,
                    "Put the settings back to what they were when the unit was new, and restart it? Its name and " +
                    "addresses, the use of its serial ports, accounts, log-ins of cameras and all recordings stay.",
                    { restore: "true" })))),
        element("p", {}, element("a", { href: "/settings/logs.html", textContent: "What happened to it: the logs" })));
    showClock(clock);
    setInterval(() => document.hidden || showClock(clock), 10000);
}

export default {
    name: "System",
    sentence: "Name, clock, restart and factory settings.",
    part: "unit",
    words: "name time clock date time zone summer restart reboot switch off shut down power factory reset " +
        "default version update upgrade language serial number",
    fields: [
        { variable: "site_id", name: "Name of this unit", sentence: "Stands at the top of every page." },
        { variable: "timezone_data", name: "Time zone", choices: zones },
        { variable: "date_format", name: "Dates in logs", choices: { 0: "31 Dec 2026", 1: "Dec 31 2026" } },
        { variable: "site_id", name: "Language", tells: () => "English. Your browser can translate these pages." },
        { variable: "zq_copyright", name: "Version", tells: text => text },
        { variable: "serial_no", name: "Serial number", tells: text => text === "Not_Calibrated" ? "None" : text },
        { variable: "restart_string", name: "Last start",
            tells: text => text.includes("keyswitch") ? "It had been switched off"
                : text.startsWith("No recorded code") ? "It was switched on" : text },
    ],
    show,
};
