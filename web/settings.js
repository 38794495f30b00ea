// Lists the settings by name and sends each changed value at once.

const GROUPS = ["SYSTEM", "ALARMS", "CONFIG", "DISK", "IMAGE", "IPCAM", "NETWORK", "PROFILE", "SMTP", "TEXT", "TELEM",
    "VIDOUT", "VIEWERS", "VMD", "ZONES", "AUDIO", "SERIAL", "VOUTCONFIG", "DOME", "INST", "DBASE", "FEATURES",
    "CONSOLE", "UDP_STATUS"];
const MOST_ROWS = 200;

const search = document.getElementById("search");
const group = document.getElementById("group");
const list = document.getElementById("list");
const count = document.getElementById("count");

let settings = [];

// A line is: var name = 5; or: var name = new Array("a","b");
function readSettings(text) {
    const found = [];
    for (const [, name, array, value] of text.matchAll(/^var (\S+) = (new Array\()?(.*?)\)?;\r?$/gm)) {
        try {
            const values = JSON.parse("[" + value.replaceAll("\\x", "\\u00") + "]").map(String);
            found.push({ name, values, isArray: Boolean(array) });
        } catch {
            found.push({ name, values: [value], isArray: false });
        }
    }
    return found;
}

async function load() {
    const groups = group.value ? "SV_" + group.value : GROUPS.map(name => "SV_" + name).join(",");
    try {
        const answer = await fetch(`/notify.cgi?groups=${groups}&svars=&format=jsdeclare`);
        settings = answer.ok ? readSettings(await answer.text()) : [];
        show();
    } catch {
        count.textContent = "The unit does not answer.";
    }
}

async function set(name, value) {
    const body = new URLSearchParams({ [name]: value, NOCACHE: "1" });
    const answer = await fetch("/settings.frm?", { method: "POST", body });
    return answer.ok;
}

function valueRow(setting, index) {
    const line = document.createElement("tr");
    const name = setting.isArray ? `${setting.name}[${index}]` : setting.name;
    line.insertCell().textContent = name;
    const input = document.createElement("input");
    input.value = setting.values[index];
    input.setAttribute("aria-label", name);
    line.insertCell().append(input);
    const state = line.insertCell();
    state.setAttribute("role", "status");
    input.addEventListener("change", async () => {
        const done = await set(name, input.value).catch(() => false);
        state.textContent = done ? "Saved" : "Not changed";
        state.className = done ? "good" : "bad";
        if (done) {
            setting.values[index] = input.value;
        } else {
            input.value = setting.values[index];
        }
    });
    return line;
}

// The elements of an array unfold below its own row.
function arrayRow(setting) {
    const line = document.createElement("tr");
    line.insertCell().textContent = setting.name;
    const summary = line.insertCell();
    summary.className = "quiet summary";
    summary.textContent = setting.values.filter(value => value !== "").join(", ") || "empty";
    const toggle = document.createElement("button");
    toggle.className = "plain";
    toggle.textContent = `${setting.values.length} values`;
    let rows = [];
    toggle.addEventListener("click", () => {
        rows.forEach(row => row.remove());
        rows = rows.length ? [] : setting.values.map((_, index) => valueRow(setting, index));
        line.after(...rows);
    });
    line.insertCell().append(toggle);
    return line;
}

function show() {
    const wanted = search.value.trim().toLowerCase();
    const found = settings.filter(setting => setting.name.toLowerCase().includes(wanted));
    list.replaceChildren(...found.slice(0, MOST_ROWS).map(
        setting => setting.isArray ? arrayRow(setting) : valueRow(setting, 0)));
    count.textContent = found.length > MOST_ROWS
        ? `The first ${MOST_ROWS} of ${found.length} settings. Type a part of the name to find one.`
        : `${found.length} settings`;
}

for (const name of GROUPS) {
    group.append(new Option(name.replace("_", " ").toLowerCase(), name));
}
search.addEventListener("input", show);
group.addEventListener("change", load);
document.getElementById("hidden").addEventListener("submit", async event => {
    event.preventDefault();
    const form = event.target;
    const done = await set(form.name.value.trim(), form.value.value).catch(() => false);
    const outcome = document.getElementById("outcome");
    outcome.textContent = done ? "Saved" : "Not changed";
    outcome.className = done ? "good" : "bad";
    form.value.value = "";
});
load();
