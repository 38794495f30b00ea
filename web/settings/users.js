// Who may use the unit: shows, adds, changes and deletes accounts.

import { element } from "/form.js";
import { maskOf, membersOf, read, variables } from "/unit.js";
import { secret } from "/settings/password.js";

const SERVICES = { Web: "Web pages", Telnet: "Telnet and SSH", FTP: "FTP",
    "Admin FTP": "FTP, with programs and pages", Serial: "Serial console" };
const FOR_THE_FIRST = ["Web", "Telnet", "Admin FTP"]; // so all is closed that the network reaches
const ALL_CAMERAS = "f".repeat(16);
const MOST_CAMERAS = 64;

const MARKUP = `
    <div id="open" class="card warning" role="status" hidden></div>
    <div id="services"></div>
    <form id="add" class="card">
        <h2>New user</h2>
        <div class="fields">
            <label>Name <input name="user" required maxlength="32" autocomplete="username"></label>
            <label>Password <input name="password" type="password" required autocomplete="new-password"></label>
            <label>Password again <input name="again" type="password" required autocomplete="new-password"></label>
        </div>
        <p><span class="quiet">May use</span></p>
        <p id="realms"></p>
        <p class="quiet">Programs and pages of the unit may do everything, and so can whoever writes them by FTP.</p>
        <details>
            <summary>Cameras: <span id="chosen">all</span></summary>
        </details>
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

// Rows of: number, name, live cameras, replay cameras. Names may hold commas.
async function readUsers(realm) {
    const text = await read("/userdetails.cgi?" + new URLSearchParams({ realm }));
    return [...text.matchAll(/^(\d+),(.*),([0-9a-f]{16}),([0-9a-f]{16})$/gm)]
        .filter(([, number]) => number !== "0")
        .map(([, , name, live]) => ({ name, live }));
}

// Resolves to what is wrong, or to nothing when it is done.
async function administrate(values) {
    const body = new URLSearchParams(values);
    const page = await read("/useradmin.cgi?", { method: "POST", body }).catch(refusal => `<p>${refusal.message}</p>`);
    const text = page.match(/<p>(.*?)<\/p>/)?.[1] ?? page;
    return /^(The .* ha(s|ve) been|Account details unchanged)/.test(text) ? "" : text;
}

async function change(values) {
    const problem = await administrate(values);
    if (problem) {
        alert(problem);
    } else if (values.realm === "Web") {
        location.reload(); // it may be the one that this browser has logged in with
    } else {
        list();
    }
}

function camerasIn(mask) {
    const bits = BigInt(`0x${mask}`);
    return Array.from({ length: MOST_CAMERAS }, (_, index) => index + 1).filter(camera => bits >> BigInt(camera - 1) & 1n);
}

const nameOf = camera => names[camera - 1] || `Camera ${camera}`;

function camerasText(mask) {
    const cameras = camerasIn(mask);
    return cameras.length === MOST_CAMERAS ? "All cameras" : cameras.map(nameOf).join(", ") || "No camera";
}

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

// Tick boxes for the cameras that somebody may see
function cameraBoxes(mask) {
    const seen = camerasIn(mask);
    const boxes = element("p", {}, ...cameras.map(camera => choice("camera", camera, nameOf(camera), seen.includes(camera))));
    const button = (textContent, checked) => element("button", { type: "button", className: "plain", textContent, onclick: () => {
        boxes.querySelectorAll("input").forEach(box => { box.checked = checked; });
        boxes.dispatchEvent(new Event("change", { bubbles: true }));
    } });
    return element("div", {}, element("p", {}, button("All", true), " ", button("None", false)), boxes);
}

function chosenIn(part) {
    const boxes = [...part.querySelectorAll("[name=camera]")];
    const chosen = boxes.filter(box => box.checked);
    return chosen.length === boxes.length ? ALL_CAMERAS : maskOf(chosen.map(({ value }) => value)).padStart(16, "0");
}

// Resolves to nothing when the dialog is closed without a choice.
function askCameras({ name, live }) {
    const boxes = cameraBoxes(live);
    const cancel = element("button", { type: "button", className: "plain", textContent: "Cancel" });
    const dialog = element("dialog", { className: "card" }, element("form", { method: "dialog" },
        element("h2", { textContent: `What ${name} may see` }), boxes,
        element("div", { className: "actions" }, cancel, element("button", { value: "change", textContent: "Change" }))));
    cancel.addEventListener("click", () => dialog.close());
    document.body.append(dialog);
    dialog.showModal();
    return new Promise(resolve => dialog.addEventListener("close", () => {
        dialog.remove();
        resolve(dialog.returnValue && chosenIn(boxes));
    }));
}

function deletion(realm, name) {
    const beside = { FTP: "Admin FTP", "Admin FTP": "FTP" }[realm]; // one log-in serves both
    return users[realm].length > 1 || users[beside]?.length ? `Delete ${name}?`
        : `${name} is the last user for “${SERVICES[realm]}”. Without one everybody who can reach the unit may use ` +
            "it. Delete the account all the same?";
}

function userRow(realm, user) {
    const button = (textContent, onclick) =>
        element("button", { type: "button", className: "plain", textContent, onclick });
    return element("div", { className: "setting" },
        element("span", { className: "what" }, user.name,
            element("small", { textContent: realm === "Web" ? camerasText(user.live) : "" })),
        element("div", { className: "actions" },
            ...realm === "Web" ? [button("Change cameras", async () => {
                const seen = await askCameras(user);
                if (seen) {
                    change({ realm, user: user.name, livecams: seen, replaycams: seen });
                }
            })] : [],
            button("Change password", async () => {
                const password = await askPassword(user.name);
                if (password) {
                    change({ realm, user: user.name, password: await secret(realm, user.name, password) });
                }
            }),
            button("Delete", () =>
                confirm(deletion(realm, user.name)) && change({ realm, user: user.name, delete: "1" }))));
}

async function list() {
    const realms = Object.keys(SERVICES);
    const warning = part("open");
    try {
        const found = await Promise.all(realms.map(readUsers));
        users = Object.fromEntries(realms.map((realm, i) => [realm, found[i]]));
        const open = realms.filter(realm => !users[realm].length && realm !== "Admin FTP"
            && !(realm === "FTP" && users["Admin FTP"].length));
        warning.hidden = !open.length;
        warning.textContent = "Open to everybody who can reach the unit, because nobody has an account there yet: " +
            open.map(realm => SERVICES[realm]).join(", ") + ".";
        part("services").replaceChildren(...realms.filter(realm => users[realm].length).map(realm =>
            element("section", { className: "card settings" }, element("h2", { textContent: SERVICES[realm] }),
                ...users[realm].map(user => userRow(realm, user)))));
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
    if (realms.includes("Web") && !users.Web.length && seen !== ALL_CAMERAS) {
        return tell("The first user has to see all cameras: nobody else could manage the unit", "bad");
    }
    for (const realm of realms.reverse()) { // the web pages last: from then on they ask for the password
        const problem = await administrate({ realm, username: name, password: await secret(realm, name, password),
            livecams: seen, replaycams: seen });
        if (problem) {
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
    const boxes = cameraBoxes(ALL_CAMERAS);
    const showChosen = () => {
        const mask = chosenIn(boxes);
        part("chosen").textContent = mask === ALL_CAMERAS ? "all" : camerasText(mask);
    };
    boxes.addEventListener("change", showChosen);
    part("add").querySelector("details").append(boxes);
    part("add").addEventListener("reset", () => setTimeout(showChosen));
    list();
}

export default {
    name: "Users",
    sentence: "Who may see the cameras and change the unit.",
    part: "unit",
    words: "password login log in account name rights permission access guard admin administrator security",
    show,
};
