// Accounts as the unit keeps them, one for each service, and the page on which somebody changes his own password.

import { element } from "/form.js";
import { md5 } from "/md5.js";
import { read } from "/unit.js";

export const SERVICES = { Web: "Web pages", Telnet: "Telnet and SSH", FTP: "FTP",
    "Admin FTP": "FTP, with programs and pages", Serial: "Serial console" };

// Rows of: number, name, live cameras, recorded ones. Names may hold commas.
export async function readUsers(realm) {
    const text = await read("/userdetails.cgi?" + new URLSearchParams({ realm }));
    return [...text.matchAll(/^(\d+),(.*),([0-9a-f]{16}),([0-9a-f]{16})$/gm)]
        .filter(([, number]) => number !== "0")
        .map(([, , name, live, recorded]) => ({ name, live, recorded }));
}

// What the unit keeps of a password. Realms of the types 0 and 1 hash it themselves.
export async function secret(realm, name, password) {
    const rows = await read("/realmdetails.cgi");
    const type = rows.match(new RegExp(`^\\d+,${realm},(\\d+)`, "m"))?.[1] ?? "2";
    return type < 2 ? password : md5(`${name}:${realm}:${password}`);
}

async function changeIn(realm, name, old, password) {
    const body = new URLSearchParams({ realm, user: name, format: "csv",
        oldpassword: await secret(realm, name, old), newpassword: await secret(realm, name, password) });
    return await read("/pwdchange.cgi?", { method: "POST", body }) === "OK";
}

async function change({ user, old, password, again }) {
    if (password.value !== again.value) {
        return "The new passwords differ.";
    }
    const name = user.value.trim();
    const others = [];
    for (const realm of Object.keys(SERVICES).slice(1)) {
        if ((await readUsers(realm)).some(account => account.name === name)) {
            others.push(realm);
        }
    }
    const left = [];
    for (const realm of [...others, "Web"]) { // from then on they ask for the new one
        if (!await changeIn(realm, name, old.value, password.value)) {
            left.push(SERVICES[realm]);
        }
    }
    return left.length > others.length ? "Name or old password are wrong."
        : left.length ? `Changed, but not for ${left.join(" and ")}: the old password is another one there.` : "";
}

const field = (name, text, autocomplete) => element("label", {}, text,
    element("input", { name, required: true, autocomplete, type: name === "user" ? "text" : "password" }));

export default {
    name: "My password",
    sentence: "Change the password with which you log in.",
    show(main) {
        const outcome = element("output");
        const form = element("form", { className: "card" }, element("div", { className: "fields" },
            field("user", "Your name", "username"), field("old", "Old password", "current-password"),
            field("password", "New password", "new-password"), field("again", "New password again", "new-password")),
        element("div", { className: "actions" }, outcome, element("button", { textContent: "Change" })));
        form.addEventListener("submit", async event => {
            event.preventDefault();
            const problem = await change(form.elements).catch(({ message }) => message);
            outcome.className = problem ? "bad" : "good";
            outcome.textContent = problem || "Changed. The browser asks for the new one now.";
            if (!problem) {
                form.reset();
            }
        });
        main.append(form);
    },
};
