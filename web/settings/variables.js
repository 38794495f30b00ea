// Every variable by its name, for those who know it.

import { element } from "/form.js";
import { save, variables } from "/unit.js";

const GROUPS = ["SYSTEM", "ALARMS", "CONFIG", "DISK", "IMAGE", "IPCAM", "NETWORK", "PROFILE", "SMTP", "TEXT", "TELEM",
    "VIDOUT", "VIEWERS", "VMD", "ZONES", "AUDIO", "SERIAL", "VOUTCONFIG", "DOME", "INST", "DBASE", "FEATURES",
    "CONSOLE", "UDP_STATUS"];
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

async function set(name, value, outcome) {
    try {
        outcome.textContent = await save(name, value);
        outcome.className = "good";
    } catch (refusal) {
        outcome.textContent = refusal.message;
        outcome.className = "bad";
    }
}

function valueRow(name, value) {
    const input = element("input", { value, ariaLabel: name });
    const outcome = element("output");
    input.addEventListener("change", () => set(name, input.value, outcome));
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
        rows = rows.length ? [] : values.map((value, index) => valueRow(`${name}[${index}]`, value));
        line.after(...rows);
    });
    return line;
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
            ([name, value]) => Array.isArray(value) ? arrayRow(name, value) : valueRow(name, value)));
        count.textContent = found.length > MOST_ROWS
            ? `The first ${MOST_ROWS} of ${found.length} settings. Type a part of the name to find one.`
            : `${found.length} settings`;
    };
    const load = () => variables([], (group.value ? [group.value] : GROUPS).map(name => "SV_" + name))
        .then(values => {
            settings = [...values];
            filter();
        }, refusal => count.textContent = refusal.message);
    group.append(...GROUPS.map(name => new Option(name.replace("_", " ").toLowerCase(), name)));
    search.addEventListener("input", filter);
    group.addEventListener("change", load);
    hidden.addEventListener("submit", async event => {
        event.preventDefault();
        await set(hidden.name.value.trim(), hidden.value.value, hidden.querySelector("output"));
        hidden.value.value = "";
    });
    load();
}

export default { name: "Variables", sentence: "Every setting and state by its own name, for those who know it.", show };
