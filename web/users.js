// Shows who may use the unit, and adds, changes and deletes accounts.

import { md5 } from "/md5.js";

const SERVICES = { Web: "Web pages", Telnet: "Telnet and SSH", FTP: "FTP", Serial: "Serial console" };
const ALL_CAMERAS = "f".repeat(16);
const MOST_CAMERAS = 64;

const services = document.getElementById("services");
const add = document.getElementById("add");
const dialog = document.getElementById("change");
let open = []; // the realms without a user

async function read(address) {
    const answer = await fetch(address);
    if (!answer.ok) {
        throw new Error(answer.statusText);
    }
    return answer.text();
}

// What the unit keeps of a password. Realms of the types 0 and 1 hash it themselves.
async function secret(realm, name, password) {
    const rows = await read("/realmdetails.cgi");
    const type = rows.match(new RegExp(`^\\d+,${realm},(\\d+)`, "m"))?.[1] ?? "2";
    return type < 2 ? password : md5(`${name}:${realm}:${password}`);
}

// Rows of: number, name, live cameras, replay cameras. Names may hold commas.
async function readUsers(realm) {
    const text = await read("/userdetails.cgi?" + new URLSearchParams({ realm }));
    return [...text.matchAll(/^(\d+),(.*),([0-9a-f]{16}),([0-9a-f]{16})$/gm)]
        .filter(([, number]) => number !== "0")
        .map(([, , name, live]) => ({ name, live }));
}

async function administrate(values) {
    const body = new URLSearchParams({ ...values, format: "csv" });
    const answer = await fetch("/useradmin.cgi?", { method: "POST", body });
    return answer.ok && (await answer.text()).trim() === "OK";
}

async function change(values) {
    if (!await administrate(values)) {
        alert("The account has not been changed.");
    } else if (values.realm === "Web") {
        location.reload(); // it may be the one that this browser has logged in with
    } else {
        show();
    }
}

function camerasIn(bits) {
    const all = Array.from({ length: MOST_CAMERAS }, (_, i) => i + 1);
    return all.filter(camera => bits >> BigInt(camera - 1) & 1n);
}

function camerasText(mask) {
    const cameras = camerasIn(BigInt("0x" + mask));
    if (cameras.length === MOST_CAMERAS) {
        return "All cameras";
    }
    return cameras.length ? `Camera${cameras.length > 1 ? "s" : ""} ${cameras.join(", ")}` : "No camera";
}

function button(text, action) {
    const made = document.createElement("button");
    made.type = "button";
    made.className = "plain";
    made.textContent = text;
    made.addEventListener("click", action);
    return made;
}

function askPassword(name) {
    const form = dialog.querySelector("form");
    const mismatch = document.getElementById("mismatch");
    document.getElementById("who").textContent = name;
    form.reset();
    form.user.value = name;
    mismatch.textContent = "";
    dialog.showModal();
    return new Promise(resolve => {
        form.onsubmit = event => {
            if (form.password.value !== form.again.value) {
                event.preventDefault();
                mismatch.textContent = "The passwords differ";
                return;
            }
            resolve(form.password.value);
        };
        document.getElementById("cancel").onclick = () => dialog.close();
        dialog.onclose = () => resolve("");
    });
}

function userRow(realm, user) {
    const row = document.createElement("tr");
    row.insertCell().textContent = user.name;
    const cameras = row.insertCell();
    cameras.className = "quiet";
    cameras.textContent = realm === "Web" ? camerasText(user.live) : "";
    const actions = document.createElement("div");
    actions.className = "actions";
    actions.append(
        button("Change password", async () => {
            const password = await askPassword(user.name);
            if (password) {
                change({ realm, user: user.name, password: await secret(realm, user.name, password) });
            }
        }),
        button("Delete", () => {
            if (confirm(`Delete ${user.name}?`)) {
                change({ realm, user: user.name, delete: "1" });
            }
        }));
    row.insertCell().append(actions);
    return row;
}

function card(realm, users) {
    const section = document.createElement("section");
    section.className = "card";
    const title = document.createElement("h2");
    title.textContent = SERVICES[realm];
    const table = document.createElement("table");
    table.append(...users.map(user => userRow(realm, user)));
    section.append(title, table);
    return section;
}

async function show() {
    const realms = Object.keys(SERVICES);
    const warning = document.getElementById("open");
    try {
        const users = await Promise.all(realms.map(readUsers));
        open = realms.filter((_, i) => users[i].length === 0);
        warning.hidden = open.length === 0;
        warning.textContent = "Open to everybody who can reach the unit, because these realms have no user yet: " +
            open.map(realm => `"${realm}" (${SERVICES[realm]})`).join(", ") + ".";
        services.replaceChildren(...realms.flatMap((realm, i) => users[i].length ? [card(realm, users[i])] : []));
    } catch {
        warning.hidden = false;
        warning.textContent = "The accounts can't be shown. Load the page again to log in.";
    }
}

function choice(name, value, text, checked) {
    const label = document.createElement("label");
    const box = document.createElement("input");
    label.className = "choice";
    Object.assign(box, { type: "checkbox", name, value, defaultChecked: checked });
    label.append(box, text);
    return label;
}

function chosenCameras() {
    const boxes = [...add.querySelectorAll("[name=camera]")];
    const chosen = boxes.filter(box => box.checked);
    if (chosen.length === boxes.length) {
        return ALL_CAMERAS;
    }
    const mask = chosen.reduce((bits, box) => bits | 1n << BigInt(box.value - 1), 0n);
    return mask.toString(16).padStart(16, "0");
}

async function addUser(event) {
    event.preventDefault();
    const outcome = document.getElementById("outcome");
    const name = add.user.value.trim();
    const password = add.password.value;
    const realms = [...add.querySelectorAll("[name=realm]:checked")].map(box => box.value);
    outcome.className = "bad";
    if (password !== add.again.value) {
        outcome.textContent = "The passwords differ";
        return;
    }
    if (realms.length === 0) {
        outcome.textContent = "Choose what the user may use";
        return;
    }
    const cameras = chosenCameras();
    const failed = [];
    for (const realm of realms.reverse()) { // the web pages last: from then on they ask for the password
        const done = await administrate({ realm, username: name, password: await secret(realm, name, password),
            livecams: cameras, replaycams: cameras });
        if (!done) {
            failed.push(SERVICES[realm]);
        }
    }
    outcome.className = failed.length ? "bad" : "good";
    outcome.textContent = failed.length ? `Not added: ${failed.join(", ")}` : `${name} has been added`;
    if (failed.length) {
        return;
    }
    add.reset();
    if (realms.includes("Web") && open.includes("Web")) {
        location.reload(); // the first user closes the pages: the browser asks for the name now
    } else {
        show();
    }
}

async function start() {
    document.getElementById("realms").append(
        ...Object.keys(SERVICES).map(realm => choice("realm", realm, SERVICES[realm], realm === "Web")));
    const cameras = document.getElementById("cameras");
    const [low, high] = (await read("/variable.cgi?variable=sys_cam_mask")).split(",").map(Number);
    for (const camera of camerasIn(BigInt(high) << 32n | BigInt(low))) {
        cameras.append(choice("camera", camera, String(camera), true));
    }
    const showChosen = () => {
        const mask = chosenCameras();
        document.getElementById("chosen").textContent =
            mask === ALL_CAMERAS ? "all" : camerasIn(BigInt("0x" + mask)).join(", ") || "none";
    };
    cameras.addEventListener("change", showChosen);
    add.addEventListener("reset", () => setTimeout(showChosen));
    add.addEventListener("submit", addUser);
    show();
}

start();
