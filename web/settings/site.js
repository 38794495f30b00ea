import { element, saveAndTell } from "/form.js";
import { change, read, saveAll, variables } from "/unit.js";

const HALF_HOUR = 1800;
const DAY = 48 * HALF_HOUR;
const WEEK = ["Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"];
const STATES = { 0: "Not set", 1: "Set", 2: "Set, extra secure", 3: "Being set: its alarms count already",
    5: "Being set extra secure: its alarms count already" };
const FULL_DATE = { dateStyle: "full", timeZone: "UTC" };
const HOURS = [1, 2, 4, 8, 12, 24];
const WINDOWS = 2; // in schedule_mode: days off count

const clock = second => `${Math.floor(second / 3600)}:${String(Math.floor(second / 60) % 60).padStart(2, "0")}`;
const heading = (name, sentence) => [element("h2", { textContent: name }),
    element("p", { className: "quiet", textContent: sentence })];

function timeOfDay(value, label, change) {
    const times = new Set([...Array(49).keys()].map(half => half * HALF_HOUR).concat(Number(value)));
    const select = element("select", { ariaLabel: label },
        ...[...times].sort((a, b) => a - b).map(time => new Option(clock(time), time)));
    select.value = value;
    select.addEventListener("change", () => change(select.value));
    return select;
}

function weekCard(from, until) {
    const row = (name, first, last, change) => {
        const outcome = element("output");
        return element("tr", {}, element("td", { textContent: name }),
            element("td", {}, timeOfDay(first, `${name}, from`, time => change("timer_set", time, outcome))),
            element("td", {}, timeOfDay(last, `${name}, until`, time => change("timer_unset", time, outcome))),
            element("td", {}, outcome));
    };
    const days = WEEK.map((name, index) => {
        const day = (index + 1) % 7; // the unit's week begins on Sunday
        return row(name, from[day], until[day], (variable, time, outcome) => {
            saveAndTell(`${variable}[${day}]`, time, outcome);
            showCommon();
        });
    });
    const all = row("Every day", from[0], until[0], async (variable, time, outcome) => {
        if (await saveAndTell(variable, Array(7).fill(time).join(), outcome)) {
            days.forEach(day => day.querySelectorAll("select")[variable === "timer_set" ? 0 : 1].value = time);
        }
    });
    const showCommon = () => all.querySelectorAll("select").forEach((select, column) => {
        const times = days.map(day => day.querySelectorAll("select")[column].value);
        select.value = times.every(time => time === times[0]) ? times[0] : "";
    });
    showCommon();
    return element("div", { className: "card" },
        ...heading("The week", "From 22:00 until 7:00 covers the early morning and the late evening of that day. " +
            "0:00 until 24:00: all day. Twice 0:00: not on this day."),
        element("table", {}, element("tr", {}, ...["Day", "Set from", "until", ""].map(textContent =>
            element("th", { textContent }))), all, ...days));
}

const daysOff = async () => (await read("/holiday.cgi?format=csv")).trim().split("\n").filter(Boolean)
    .map(line => Number(line.split(",")[0]));

// Profile 0 takes the day out again.
const tellDay = (date, profile) => change("holiday_add", `${date},${profile}`);

// A new unit has no times for days off yet: then they last from midnight to midnight.
async function addDay(date) {
    const values = await variables(["holiday_on", "holiday_off", "schedule_mode"]);
    const isNew = values.get("holiday_on")[0] === values.get("holiday_off")[0];
    await saveAll({ ...isNew ? { "holiday_on[0]": 0, "holiday_off[0]": DAY } : {},
        schedule_mode: Number(values.get("schedule_mode")) | WINDOWS });
    await tellDay(date, 1);
    if (!(await daysOff()).includes(date)) {
        throw new Error("The unit has not taken it: it takes up to 30 days, from tomorrow on.");
    }
}

async function removeDay(date) {
    await tellDay(date, 0);
    if ((await daysOff()).includes(date)) {
        throw new Error("A day that has begun stays. The site can be unset for some hours below.");
    }
}

function daysCard() {
    const outcome = element("output", { className: "bad" });
    const list = element("table");
    const date = element("input", { type: "date", max: "9999-12-31", ariaLabel: "Day off" });
    const change = async work => {
        outcome.textContent = await work.then(() => "", ({ message }) => message);
        show();
    };
    const entry = day => element("tr", {},
        element("td", { textContent: new Date(day * 1000).toLocaleDateString([], FULL_DATE) }),
        element("td", {}, element("button", { type: "button", className: "plain", textContent: "Remove",
            onclick: () => change(removeDay(day)) })));
    const show = async () => list.replaceChildren(...(await daysOff()).map(entry));
    show();
    return element("div", { className: "card" },
        ...heading("Days off", "Where the week sets the site, it is extra secure on these days from midnight on: all its alarms count."),
        list,
        element("div", { className: "setting" }, date, element("div", { className: "value" },
            element("button", { type: "button", className: "plain", textContent: "Add",
                onclick: () => date.value && change(addDay(date.valueAsNumber / 1000)) })), outcome));
}

// "forced_set" and "forced_unset" hold the time until which they are in force.
function nowCard() {
    const outcome = element("output");
    const hours = element("select", { ariaLabel: "For how long" },
        ...HOURS.map(count => new Option(count === 1 ? "1 hour" : `${count} hours`, count)));
    const force = async name => {
        const values = await variables(["current_julian", `${name}_enable`]);
        if (values.get(`${name}_enable`) !== "1") {
            outcome.className = "bad";
            outcome.textContent = "Allow it above first.";
            return;
        }
        await saveAndTell(name, String(Number(values.get("current_julian")) + hours.value * 3600), outcome);
    };
    const button = (name, textContent) =>
        element("button", { type: "button", className: "plain", textContent, onclick: () => force(name) });
    return element("div", { className: "card" },
        ...heading("For once", "Afterwards the week holds again."),
        element("div", { className: "setting" }, hours, element("div", { className: "value" },
            button("forced_set", "Set it"), button("forced_unset", "Unset it")), outcome));
}

async function show(main) {
    const values = await variables(["timer_set", "timer_unset"]);
    main.append(weekCard(values.get("timer_set"), values.get("timer_unset")), daysCard(), nowCard());
}

export default {
    name: "When nobody is there",
    sentence: "While the site is set (armed), the unit raises alarms that would only disturb when people are there.",
    part: "events",
    words: "arm disarm set unset armed burglar night away holidays weekends schedule timer key hours business",
    fields: [
        { variable: "system_set", name: "Now", tells: value => STATES[value] ?? "" },
        { variable: "timer_enable", name: "Set by", choices: { 0: "Nobody", 1: "The week", 5: "The week and a key" },
            sentence: "The week below counts only once it is chosen here. Of week and key, what changed last counts." },
        { variable: "timer_keyswitch_module", name: "The key is", when: "alm_contacts",
            choices: { 0: "Not connected", 1: "On a contact" } },
        { variable: "timer_keyswitch_contact", name: "Contact of the key", when: "alm_contacts",
            choices: Object.fromEntries([...Array(8).keys()].map(contact => [contact, contact + 1])) },
        { variable: "forced_set_enable", name: "May be set for some hours", choices: { 0: "Off", 1: "On" },
            sentence: "Here or by a control room." },
        { variable: "forced_unset_enable", name: "May be unset for some hours", choices: { 0: "Off", 1: "On" },
            sentence: "When people are there, whatever the week says." },
    ],
    show,
};
