// Who may use the unit: shows, adds, changes and deletes accounts.

import { element } from "/form.js";
import { maskOf, membersOf, read, variables } from "/unit.js";
import { SERVICES, readUsers, secret } from "/settings/password.js";

const FOR_THE_FIRST = ["Web", "Telnet", "Admin FTP"]; // so all is closed that the network reaches
const ALL_CAMERAS = "f".repeat(16);
const MOST_CAMERAS = 64;
const ALL_RIGHTS = "Sees all cameras and may change everything";
const NO_OWNER = `At least one user needs the tick “${ALL_RIGHTS}”.`;

const MARKUP = `
    <div id="open" class="card warning" role="status" hidden></div>
    <div id="people"></div>
    <form id="add" class="card">
        <h2>New user</h2>
        <div class="fields">
            <label>Name <input name="user" required maxlength="32" autocomplete="username"></label>
            <label>Password <input name="password" type="password" required autocomplete="new-password"></label>
            <label>Password again <input name="again" type="password" required autocomplete="new-password"></label>
        </div>
        <p><span class="quiet">May use</span></p>
        <p id="realms"></p>
        <p class="quiet">Whoever uses Telnet, SSH or the serial console may change everything. FTP reads the recordings
            of all cameras; with programs and pages it can also delete them, and change everything.</p>
        <div class="actions"><output id="outcome"></output><button>Add user</button></div>
    </form>
    <dialog id="change" class="card">
        <form method="dialog">
            <h2>New password for <span id="who"></span></h2>
            <input name="user" autocomplete="username" hidden>
            <div class="fields">
                <label>Password <input name="password" type="password" required autocomplete="new-password"></label>
                <label>Password again <input name="again" type="password" required autocomplete="new-password"></label>
            </div>
            <div class="actions">
                <output id="mismatch" class="bad"></output>
                <button type="button" class="plain" id="cancel">Cancel</button>
                <button>Change</button>
            </div>
        </form>
    </dialog>`;

const part = id => document.getElementById(id);
let users = {}; // by realm
let names = []; // of the cameras
let cameras = []; // that there are or were

// Resolves to what is wrong, or to nothing when it is done.
async function administrate(values) {
    const body = new URLSearchParams(values);
    const page = await read("/useradmin.cgi?", { method: "POST", body }).catch(refusal => `<p>${refusal.message}</p>`);
    const text = page.match(/<p>(.*?)<\/p>/)?.[1] ?? page;
    return /^(The .* ha(s|ve) been|Account details unchanged)/.test(text) ? "" : text;
}

// Somebody has one password for all that he may use, and goes from all of it.
async function change(user, realms, valuesFor) {
    for (const realm of realms) {
        const problem = await administrate({ realm, user, ...await valuesFor(realm) });
        if (problem) {
            alert(`${SERVICES[realm]}: ${problem}`);
            break;
        }
    }
    location.reload(); // it may be the one that this browser has logged in with
}

function camerasIn(mask) {
    const bits = BigInt(`0x${mask}`);
    return Array.from({ length: MOST_CAMERAS }, (_, index) => index + 1).filter(camera => bits >> BigInt(camera - 1) & 1n);
}

const nameOf = camera => names[camera - 1] || `Camera ${camera}`;

const seesAll = seen => cameras.every(camera => seen.includes(camera));

function camerasText(mask) {
    const seen = camerasIn(mask);
    return seesAll(seen) ? "All cameras so far" : seen.map(nameOf).join(", ") || "No camera";
}

const bothOf = ({ live, recorded }) => (BigInt(`0x${live}`) & BigInt(`0x${recorded}`)).toString(16);

const hasAll = user => bothOf(user) === ALL_CAMERAS; // also those that the unit gets later

// Who may change everything: while nobody has all that a unit can have, who sees those that there are
function owners() {
    const whole = users.Web.filter(hasAll);
    return whole.length ? whole : users.Web.filter(user => seesAll(camerasIn(bothOf(user))));
}

// Other programs may let somebody see live what he can't see recorded.
const rightsText = user => owners().includes(user) ? "May change everything"
    : user.live === user.recorded ? camerasText(user.live)
    : `Live: ${camerasText(user.live)} · Recorded: ${camerasText(user.recorded)}`;

function askPassword(name) {
    const dialog = part("change");
    const form = dialog.querySelector("form");
    part("who").textContent = name;
    form.reset();
    form.user.value = name;
    part("mismatch").textContent = "";
    dialog.showModal();
    return new Promise(resolve => {
        form.onsubmit = event => {
            if (form.password.value !== form.again.value) {
                event.preventDefault();
                part("mismatch").textContent = "The passwords differ";
                return;
            }
            resolve(form.password.value);
        };
        part("cancel").onclick = () => dialog.close();
        dialog.onclose = () => resolve("");
    });
}

const choice = (name, value, text, checked) => element("label", { className: "choice" },
    element("input", { type: "checkbox", name, value, defaultChecked: checked }), text);

// What somebody may do: everything, or see the cameras that are ticked
function rightsBoxes(mask) {
    const seen = camerasIn(mask);
    const boxes = element("p", {}, ...cameras.map(camera => choice("camera", camera, nameOf(camera), seen.includes(camera))));
    const button = (textContent, checked) => element("button", { type: "button", className: "plain", textContent, onclick: () => {
        boxes.querySelectorAll("input").forEach(box => { box.checked = checked; });
    } });
    return element("div", { className: "rights" },
        element("p", {}, choice("owner", "", ALL_RIGHTS, mask === ALL_CAMERAS)),
        element("div", {}, element("p", {}, "Only sees: ", button("All", true), " ", button("None", false)), boxes,
            element("p", { className: "quiet", textContent: "Cameras that are added later are to be ticked then." })));
}

function chosenIn(part) {
    const chosen = [...part.querySelectorAll("[name=camera]:checked")];
    return part.querySelector("[name=owner]").checked ? ALL_CAMERAS
        : maskOf(chosen.map(({ value }) => value)).padStart(16, "0");
}

// Resolves to nothing when the dialog is closed without a choice.
function askRights(user) {
    const boxes = rightsBoxes(bothOf(user));
    const cancel = element("button", { type: "button", className: "plain", textContent: "Cancel" });
    const dialog = element("dialog", { className: "card" }, element("form", { method: "dialog" },
        element("h2", { textContent: `What ${user.name} may do` }), boxes,
        element("div", { className: "actions" }, cancel, element("button", { value: "change", textContent: "Change" }))));
    cancel.addEventListener("click", () => dialog.close());
    document.body.append(dialog);
    dialog.showModal();
    return new Promise(resolve => dialog.addEventListener("close", () => {
        dialog.remove();
        resolve(dialog.returnValue && chosenIn(boxes));
    }));
}

// The others would have nobody who may change anything.
const isLastOwner = name => users.Web.length > 1 && owners().every(user => user.name === name);

// While nobody has all cameras that a unit can have, who sees those that there are would change things, too.
const lacksOwner = (name, seen) => seen !== ALL_CAMERAS && !users.Web.some(user => user.name !== name && hasAll(user));

// What the network may use without an account once this user is gone; without a name what it may use now
const openWithout = name => ["Web", "Telnet", "FTP"].filter(realm =>
    [...users[realm], ...realm === "FTP" ? users["Admin FTP"] : []].every(user => user.name === name)) // one log-in for both
    .map(realm => SERVICES[realm]).join(", ");

function deletion(name) {
    const open = openWithout(name);
    return `Delete ${name}?${open && ` Everybody who can reach the unit may then use: ${open}.`}`;
}

function userRow(name) {
    const realms = Object.keys(SERVICES).filter(realm => users[realm].some(user => user.name === name));
    const viewer = users.Web.find(user => user.name === name);
    const webLast = [...realms].reverse(); // from then on they may ask this browser for another name or password
    const uses = [...realms.map(realm => SERVICES[realm]), ...viewer ? [rightsText(viewer)] : []].join(" · ");
    const button = (textContent, onclick) =>
        element("button", { type: "button", className: "plain", textContent, onclick });
    return element("div", { className: "setting" },
        element("span", { className: "what" }, name, element("small", { textContent: uses })),
        element("div", { className: "actions" },
            ...viewer ? [button("Change rights", async () => {
                const seen = await askRights(viewer);
                if (seen && lacksOwner(name, seen)) {
                    alert(NO_OWNER);
                } else if (seen) {
                    change(name, ["Web"], () => ({ livecams: seen, replaycams: seen }));
                }
            })] : [],
            button("Change password", async () => {
                const password = await askPassword(name);
                if (password) {
                    change(name, webLast, async realm => ({ password: await secret(realm, name, password) }));
                }
            }),
            button("Delete", () => {
                if (isLastOwner(name)) {
                    alert(NO_OWNER);
                } else if (confirm(deletion(name))) {
                    change(name, webLast, () => ({ delete: "1" }));
                }
            })));
}

async function list() {
    const realms = Object.keys(SERVICES);
    const warning = part("open");
    try {
        const found = await Promise.all(realms.map(readUsers));
        users = Object.fromEntries(realms.map((realm, i) => [realm, found[i]]));
        const open = openWithout();
        warning.hidden = !open;
        warning.textContent = `Open to everybody who can reach the unit, because nobody has an account there yet: ${open}.`;
        const people = [...new Set(found.flat().map(({ name }) => name))];
        part("people").replaceChildren(...people.length
            ? [element("div", { className: "card settings" }, ...people.map(userRow))] : []);
    } catch (refusal) {
        warning.hidden = false;
        warning.textContent = refusal.message;
    }
}

async function add(event) {
    event.preventDefault();
    const form = part("add");
    const outcome = part("outcome");
    const name = form.user.value.trim();
    const password = form.password.value;
    const chosen = [...form.querySelectorAll("[name=realm]:checked")].map(box => box.value);
    const realms = chosen.filter(realm => realm !== "FTP" || !chosen.includes("Admin FTP")); // which holds all of it
    const tell = (text, className) => Object.assign(outcome, { className, textContent: text });
    if (password !== form.again.value) {
        return tell("The passwords differ", "bad");
    }
    if (!realms.length) {
        return tell("Choose what the user may use", "bad");
    }
    const seen = chosenIn(form);
    if (realms.includes("Web") && lacksOwner(name, seen)) {
        return tell(NO_OWNER, "bad");
    }
    for (const realm of realms.reverse()) { // the web pages last: from then on they ask for the password
        const problem = await administrate({ realm, username: name, password: await secret(realm, name, password),
            livecams: seen, replaycams: seen });
        if (problem) {
            list(); // others may have taken him
            return tell(`${SERVICES[realm]}: ${problem}`, "bad");
        }
    }
    if (realms.includes("Web") && !users.Web.length) {
        location.reload(); // the first user closes the pages: the browser asks for the name now
        return;
    }
    tell(`${name} has been added`, "good");
    form.reset();
    list();
}

async function show(main) {
    main.insertAdjacentHTML("beforeend", MARKUP);
    const known = await Promise.all(Object.keys(SERVICES).map(readUsers));
    const usual = known.every(users => !users.length) ? FOR_THE_FIRST : ["Web"];
    part("realms").append(...Object.entries(SERVICES).map(
        ([realm, name]) => choice("realm", realm, name, usual.includes(realm))));
    part("add").addEventListener("submit", add);
    const values = await variables(["c_title", "sys_cam_mask"]);
    names = values.get("c_title");
    cameras = membersOf(values.get("sys_cam_mask"));
    const [others] = known; // who use the web pages: whoever comes after them only looks, unless he gets the tick
    part("add").querySelector(".actions").before(rightsBoxes(others.length ? maskOf(cameras) : ALL_CAMERAS));
    await list();
}

export default {
    name: "Users",
    sentence: "Who may see the cameras and change the unit.",
    part: "unit",
    words: "password login log in forgot forgotten account name rights permission access guard colleagues staff admin " +
        "administrator security",
    show,
};
