// The subjects of the settings, and a search over all that their pages hold.

import { element } from "/form.js";

const SUBJECTS = ["cameras", "recording", "motion", "alarms", "site", "messages", "centre", "upload", "disks", "archive",
    "network", "firewall", "devices", "users", "system", "variables"];

const list = document.getElementById("subjects");
const search = document.getElementById("search");

function entry(subject, { name, sentence }, found) {
    return element("a", { className: "card", href: `/settings/${subject}.html` }, element("h2", { textContent: name }),
        element("span", { className: "quiet", textContent: found.map(field => field.name).join(", ") || sentence }));
}

function show(pages) {
    const wanted = search.value.trim().toLowerCase();
    const holds = texts => texts.some(text => text?.toLowerCase().includes(wanted));
    list.replaceChildren(...pages.flatMap(([subject, page]) => {
        const found = wanted ? (page.fields ?? []).filter(({ name, sentence }) => holds([name, sentence])) : [];
        return found.length || holds([page.name, page.sentence]) ? [entry(subject, page, found)] : [];
    }));
    if (!list.childElementCount) {
        list.append(element("p", { className: "quiet", textContent: "No setting is called so." }));
    }
}

const load = async subject => [subject, (await import(`/settings/${subject}.js`)).default];
const pages = await Promise.all(SUBJECTS.map(load));
search.addEventListener("input", () => show(pages));
show(pages);
