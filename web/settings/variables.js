// Every variable by its name, for those who know it.

import { element, saveAndTell } from "/form.js";
import { variables } from "/unit.js";

const GROUPS = ["SYSTEM", "ALARMS", "CONFIG", "DISK", "IMAGE", "IPCAM", "NETWORK", "PROFILE", "SMTP", "TEXT", "TELEM",
    "VIDOUT", "VIEWERS", "VMD", "ZONES", "AUDIO", "SERIAL", "VOUTCONFIG", "DOME", "INST", "DBASE", "FEATURES",
    "CONSOLE", "UDP_STATUS"];
const ALWAYS = "site_id"; // in the group SYSTEM
const MOST_ROWS = 200;

const MARKUP = `
    <div class="card fields">
        <label>Name contains <input id="search" type="search" autocomplete="off"></label>
        <label>Group <select id="group"><option value="">All</option></select></label>
    </div>
    <div class="card">
        <table class="fixed">
            <thead><tr><th>Name</th><th>Value</th><th></th></tr></thead>
            <tbody id="list"></tbody>
        </table>
        <p id="count" class="quiet" role="status">Reading the settings …</p>
    </div>
    <form id="hidden" class="card">
        <h2>A setting that is never shown</h2>
        <p class="quiet">Passwords and keys are in no list. They can be replaced here by their name.</p>
        <div class="fields">
            <label>Name <input name="name" required autocomplete="off"></label>
            <label>New value <input name="value" type="password" autocomplete="new-password"></label>
        </div>
        <div class="actions"><output></output><button>Set</button></div>
    </form>`;

function valueRow(name, values, index) {
    const input = element("input", { value: values[index], ariaLabel: name });
    const outcome = element("output");
    input.addEventListener("change", async () => {
        if (await saveAndTell(name, input.value, outcome)) {
            values[index] = input.value;
        }
    });
    return element("tr", {},
        element("td", { textContent: name }), element("td", {}, input), element("td", {}, outcome));
}

// The elements of an array unfold below its own row.
function arrayRow(name, values) {
    const toggle = element("button", { className: "plain", textContent: `${values.length} values` });
    const summary = values.filter(value => value !== "").join(", ") || "empty";
    const line = element("tr", {}, element("td", { textContent: name }),
        element("td", { className: "quiet summary", textContent: summary }), element("td", {}, toggle));
    let rows = [];
    toggle.addEventListener("click", () => {
        rows.forEach(row => row.remove());
        rows = rows.length ? [] : values.map((_, index) => valueRow(`${name}[${index}]`, values, index));
        line.after(...rows);
    });
    return line;
}

// The groups that have members. The unit answers with everything when nothing is chosen, so one name always is.
async function readGroups() {
    const groups = await Promise.all(GROUPS.map(async group => {
        const values = await variables([ALWAYS], { groups: ["SV_" + group] });
        if (group !== "SYSTEM") {
            values.delete(ALWAYS);
        }
        return [group, [...values]];
    }));
    return new Map(groups.filter(([, values]) => values.length));
}

function show(main) {
    main.insertAdjacentHTML("beforeend", MARKUP);
    const [search, group, list, count, hidden] =
        ["search", "group", "list", "count", "hidden"].map(id => document.getElementById(id));
    let settings = [];
    const filter = () => {
        const wanted = search.value.trim().toLowerCase();
        const found = settings.filter(([name]) => name.toLowerCase().includes(wanted));
        list.replaceChildren(...found.slice(0, MOST_ROWS).map(
            setting => Array.isArray(setting[1]) ? arrayRow(...setting) : valueRow(setting[0], setting, 1)));
        count.textContent = found.length > MOST_ROWS
            ? `The first ${MOST_ROWS} of ${found.length} settings. Type a part of the name to find one.`
            : `${found.length} settings`;
    };
    const filled = readGroups().then(groups => {
        group.append(...[...groups.keys()].map(name => new Option(name.replace("_", " ").toLowerCase(), name)));
        const choose = () => {
            settings = group.value ? groups.get(group.value)
                : [...groups.values()].flat().sort(([a], [b]) => a.localeCompare(b));
            filter();
        };
        group.addEventListener("change", choose);
        choose();
    }, refusal => count.textContent = refusal.message);
    search.addEventListener("input", filter);
    hidden.addEventListener("submit", async event => {
        event.preventDefault();
        await saveAndTell(hidden.name.value.trim(), hidden.value.value, hidden.querySelector("output"));
        hidden.value.value = "";
    });
    return filled;
}

export default {
    name: "Variables",
    sentence: "Every setting and state by its own name, for those who know it.",
    part: "unit",
    words: "expert advanced all settings raw",
    show,
};
