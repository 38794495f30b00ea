import { element } from "/form.js";
import { md5 } from "/md5.js";
import { read } from "/unit.js";

const REALM = "Web";

// What the unit keeps of a password. Realms of the types 0 and 1 hash it themselves.
export async function secret(realm, name, password) {
    const rows = await read("/realmdetails.cgi");
    const type = rows.match(new RegExp(`^\\d+,${realm},(\\d+)`, "m"))?.[1] ?? "2";
    return type < 2 ? password : md5(`${name}:${realm}:${password}`);
}

async function change({ user, old, password, again }) {
    if (password.value !== again.value) {
        return "The new passwords differ.";
    }
    const name = user.value.trim();
    const body = new URLSearchParams({ realm: REALM, user: name, format: "csv",
        oldpassword: await secret(REALM, name, old.value), newpassword: await secret(REALM, name, password.value) });
    return await read("/pwdchange.cgi?", { method: "POST", body }) === "OK" ? "" : "Name or old password are wrong.";
}

const field = (name, text, autocomplete) => element("label", {}, text,
    element("input", { name, required: true, autocomplete, type: name === "user" ? "text" : "password" }));

export default {
    name: "My password",
    sentence: "Change the password with which you look at these pages.",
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
