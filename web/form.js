// A page of settings: /settings/disks.html shows what /settings/disks.js describes. Each value is saved as soon as it
// has been changed. The description holds
//   name, sentence   of the page
//   part             the heading under which it stands: "cameras", "events" or "unit"
//   words            by which people look for it, beyond those that it shows
//   fields           one for each setting:
//     variable       "site_id", "trans_rate[2]", or "c_title[]" for the element of what was picked above
//     name, sentence in the words of somebody who has never seen the unit
//     unit, least, most   of a number
//     choices        {value: text}, or a function that gets them; {0: "Off", 1: "On"} becomes a tick box
//     secret         it is never shown
//     bit            a tick box for this bit of a number, whose other bits stay
//     copies         the variable is a list of so many numbers, which are all set to this one
//     asks           value => a question, where it could lock somebody out or lose something
//     warns          values of the page's variables => what is wrong with this one, if anything
//     tells          value => text: a state, which nobody can change here
//     when           a state: the field is there only while the unit holds something but 0 in it
//     title          instead of all this: a heading for what follows
//   each             {variable, mask, name}: what "[]" picks from
//   show             main => whatever else the page has

import { changeAll, has, latest, mayChange, membersOf, remember, saveAll, variables, watch } from "/unit.js";

export function element(tag, properties = {}, ...children) {
    const made = document.createElement(tag);
    Object.assign(made, properties);
    made.append(...children);
    return made;
}

// Map.groupBy(), which many telephones don't have
export function groupBy(list, keyOf) {
    const groups = new Map();
    for (const each of list) {
        const key = keyOf(each);
        groups.set(key, groups.get(key) ?? []);
        groups.get(key).push(each);
    }
    return groups;
}

// "c_title[2]" among the values of "c_title"
function valueOf(values, variable) {
    const [, name, index] = variable.match(/^(.*?)(?:\[(\d+)\])?$/);
    const value = values.get(name);
    return index === undefined ? value : value?.[index];
}

const bare = variable => variable.replace(/\[.*/, "");

async function control({ choices, secret, unit, least, most, bit }) {
    if (bit) {
        return element("input", { type: "checkbox" });
    }
    if (!choices) {
        const number = unit !== undefined || least !== undefined;
        return element("input", number ? { type: "number", min: least ?? "", max: most ?? "" }
            : { type: secret ? "password" : "text", autocomplete: secret ? "new-password" : "off" });
    }
    const texts = typeof choices === "function" ? await choices() : choices;
    return Object.values(texts).join() === "Off,On" ? element("input", { type: "checkbox" })
        : element("select", {}, ...Object.entries(texts).map(([value, text]) => new Option(text, value)));
}

function put(input, value = "") {
    if (input.type === "checkbox") {
        input.checked = Number(value) !== 0;
        return;
    }
    if (input.options && ![...input.options].some(option => option.value === value)) {
        input.append(new Option(value || "not set", value)); // the unit holds something that the list doesn't know
    }
    input.value = value;
}

let before = Promise.resolve(); // the change that was made last: the next one waits for it
const waiting = new Set(); // functions that tell the settings of each that does

// When the page goes away nothing waits any more. By now the last field has told its change, too.
addEventListener("pagehide", () => {
    const all = {};
    for (const make of waiting) {
        const settings = make(latest);
        remember(settings);
        Object.assign(all, settings);
    }
    if (waiting.size) {
        changeAll(all);
    }
});

// A refusal names the variable; people know the field.
const nameOf = outcome => outcome.closest(".setting")?.querySelector(".what")?.firstChild.textContent;
const inWords = (message, outcome) => message.replace(/^Not changed: \S+/, `“${nameOf(outcome) ?? "This"}”`);

async function settingsOf(make, readFirst) {
    try {
        await (readFirst.length && variables(readFirst));
        return make(latest);
    } finally {
        waiting.delete(make);
    }
}

// Shows beside settings what became of them, and resolves to whether they are in force: {name: value}, or a function that
// makes them out of the latest values. Another page may have changed the rest of a number: such variables are read first.
export function saveAllAndTell(settings, outcome, readFirst = []) {
    outcome.className = "quiet";
    outcome.textContent = "…";
    const make = typeof settings === "function" ? settings : () => settings;
    waiting.add(make);
    return before = before.then(async () => {
        try {
            outcome.textContent = await saveAll(await settingsOf(make, readFirst));
            outcome.className = "good";
            return true;
        } catch ({ message }) {
            outcome.textContent = inWords(message, outcome);
            outcome.className = "bad";
            return false;
        }
    });
}

// The value may be such a function, too.
export const saveAndTell = (variable, value, outcome) => typeof value !== "function"
    ? saveAllAndTell({ [variable]: value }, outcome)
    : saveAllAndTell(values => ({ [variable]: value(values) }), outcome, [bare(variable)]);

// {c_title: "Gate"} as {"c_title[3]": "Gate"}
export const ofElement = (index, settings) =>
    Object.fromEntries(Object.entries(settings).map(([name, value]) => [`${name}[${index}]`, value]));

// What a setting becomes when one of its bits is put on or off
export const withBit = (variable, bit, on) => values => {
    const now = Number(valueOf(values, variable));
    return String((on ? now | bit : now & ~bit) >>> 0);
};

async function change(field, variable, input, outcome) {
    const value = field.bit ? withBit(variable, field.bit, input.checked)
        : field.copies ? Array(field.copies).fill(Number(input.value)).join()
        : input.type === "checkbox" ? String(Number(input.checked)) : input.value;
    const question = field.asks?.(value);
    if (question && !confirm(question)) {
        put(input, valueOf(await variables([bare(variable)]), variable));
        return;
    }
    saveAndTell(variable, value, outcome);
}

// A setting: what it is, its control, and what became of it
export const line = ({ name, sentence = "" }, ...parts) => element("label", { className: "setting" },
    element("span", { className: "what" }, name, element("small", { textContent: sentence })), ...parts);

// One with an input, which calls "save" with its outcome once somebody has changed it to what it takes
export function inputLine(field, input, save) {
    const outcome = element("output");
    input.addEventListener("change", () => {
        if (input.checkValidity()) {
            save(outcome);
        } else {
            Object.assign(outcome, { className: "bad", textContent: input.validationMessage });
        }
    });
    return line(field, element("span", { className: "value" }, input, field.unit ?? ""), outcome);
}

// The field on the page, and what shows the value of its variable there
async function row(field, picked) {
    if (field.title) {
        return { box: element("h2", { textContent: field.title }) };
    }
    const variable = field.variable.replace("[]", `[${picked}]`);
    if (field.tells) {
        const outcome = element("output");
        return { box: line(field, outcome), variable, show: value => outcome.textContent = field.tells(value) };
    }
    const input = await control(field);
    const box = inputLine(field, input, outcome => change(field, variable, input, outcome));
    const warning = element("small", { className: "bad" });
    box.firstChild.append(warning);
    return {
        box,
        variable,
        show: (value, known) => {
            warning.textContent = field.warns?.(known) || "";
            if (input !== document.activeElement && !field.secret) {
                put(input, field.bit ? value & field.bit : field.copies ? value[0] : value);
            }
        },
    };
}

// Tick boxes for the cameras in use, which stand in the first of these variables and are changed in all of them
export async function cameraTicks(...masks) {
    const values = await variables(["c_title", "live_cam", ...masks]);
    const outcome = element("output");
    const tick = camera => element("label", { className: "choice" },
        element("input", { type: "checkbox", value: camera - 1, checked: has(values.get(masks[0]), camera) }),
        ` ${values.get("c_title")[camera - 1] || `Camera ${camera}`} `);
    const ticks = element("p", { className: "ticks" }, ...membersOf(values.get("live_cam")).map(tick));
    ticks.addEventListener("change", ({ target }) => saveAllAndTell(known => Object.fromEntries(masks.map(mask =>
        [`${mask}[0]`, withBit(`${mask}[0]`, 2 ** target.value, target.checked)(known)])), outcome, masks));
    return [ticks, outcome];
}

// What the fields are shown for, such as a camera by its name. The address remembers it.
async function picker({ variable, mask, name }, changed) {
    const values = await variables([variable, mask]);
    const address = new URL(location);
    const key = name.toLowerCase();
    const select = element("select", {}, ...values.get(variable).flatMap((text, index) =>
        has(values.get(mask), index + 1) ? [new Option(text || `${name} ${index + 1}`, index + 1)] : []));
    select.value = address.searchParams.get(key) ?? select.options[0]?.value;
    select.addEventListener("change", () => {
        address.searchParams.set(key, select.value);
        history.replaceState(null, "", address);
        changed(select.value - 1);
    });
    return { box: line({ name }, element("span", { className: "value" }, select)), first: select.value - 1 };
}

async function thoseThatApply(fields) {
    const states = fields.map(({ when }) => when).filter(Boolean);
    const values = states.length ? await variables(states) : new Map();
    return fields.filter(({ when }) => !when || Number(values.get(when)) !== 0);
}

async function showFields({ fields: all, each }, list) {
    const fields = await thoseThatApply(all);
    const shown = fields.filter(({ variable, secret }) => variable && !secret);
    const names = [...new Set(shown.map(({ variable }) => bare(variable)))];
    const known = await variables(names);
    let rows = [];
    const showKnown = () => rows.forEach(({ variable, show }) => {
        const value = variable && valueOf(known, variable);
        if (value !== undefined) {
            show(value, known);
        }
    });
    const fill = async picked => {
        rows = await Promise.all(fields.map(field => row(field, picked)));
        list.replaceChildren(...pick ? [pick.box] : [], ...rows.map(({ box }) => box));
        showKnown();
    };
    const pick = each && await picker(each, fill);
    await fill(pick?.first);
    watch(names, values => {
        values.forEach((value, name) => known.set(name, value));
        showKnown();
    });
}

// All of it appears at once: nothing jumps while the unit tells the rest.
async function show(main, page) {
    document.title = page.name;
    main.append(element("p", { className: "back" }, element("a", { href: "/settings.html", textContent: "Settings" })),
        element("h1", { textContent: page.name }), element("p", { className: "quiet", textContent: page.sentence }));
    main.classList.add("filling");
    try {
        if (page.fields) {
            const list = element("div", { className: "card settings" });
            main.append(list);
            await showFields(page, list);
        }
        await page.show?.(main);
    } finally {
        main.classList.remove("filling");
    }
}

// The page of the address: /settings/disks.html shows what /settings/disks.js describes.
export function showSettings() {
    const main = document.querySelector("main");
    const subject = location.pathname.match(/^\/settings\/(.+)\.html$/)[1];
    const load = async () => {
        const description = import(`/settings/${subject}.js`); // on its way while the unit is asked
        if (subject !== "password" && !await mayChange()) {
            location.replace("/settings.html"); // which says what this account may change
            return;
        }
        await show(main, (await description).default);
    };
    load().catch(error => {
        main.append(element("p", { className: "card warning", textContent: error.message }));
    });
}
