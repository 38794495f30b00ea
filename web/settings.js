// The subjects of the settings under three headings, and a search over all that their pages hold.

import { element } from "/form.js";
import { mayChange } from "/unit.js";

// In the order in which they stand; each description says which "part" it belongs to.
const SUBJECTS = ["cameras", "recording", "motion", "ptz", "sound", "monitors", "disks", "archive", "alarms", "site", "messages",
    "centre", "upload", "network", "firewall", "devices", "users", "logs", "system", "variables"];
const PARTS = { cameras: "Cameras and recordings", events: "When something happens", unit: "This unit" };

const list = document.getElementById("subjects");
const search = document.getElementById("search");

function entry({ subject, page, found = [] }) {
    return element("a", { className: "card", href: `/settings/${subject}.html` }, element("h2", { textContent: page.name }),
        element("span", { className: "quiet", textContent: found.map(({ name }) => name).join(", ") || page.sentence }));
}

const cards = entries => element("div", { className: "subjects" }, ...entries.map(entry));

function showAll(pages) {
    list.replaceChildren(...Object.entries(PARTS).flatMap(([part, name]) =>
        [element("h2", { textContent: name }), cards(pages.filter(({ page }) => (page.part ?? "unit") === part))]));
}

// Each word that was typed begins one of these.
const holds = (texts, words) => {
    const text = ` ${texts.filter(Boolean).join(" ").toLowerCase().replace(/[^\p{L}\d]+/gu, " ")}`;
    return words.every(word => text.includes(` ${word}`));
};

// Pages that are about it come before those that only have a field of that name.
function find(pages, words) {
    return pages.map(({ subject, page }) => {
        const found = (page.fields ?? []).filter(({ name, sentence }) => name && holds([name, sentence], words));
        const weight = holds([page.name, page.words], words) ? 2 : found.length || holds([page.sentence], words) ? 1 : 0;
        return { subject, page, found, weight };
    }).filter(({ weight }) => weight).sort((a, b) => b.weight - a.weight);
}

// Those that are about most of the words, where none is about all
function findNearest(pages, words) {
    const weights = new Map();
    for (const { page, weight } of words.flatMap(word => find(pages, [word]))) {
        weights.set(page, (weights.get(page) ?? 0) + weight);
    }
    const most = Math.max(...weights.values());
    return pages.filter(({ page }) => weights.get(page) === most);
}

function show(pages) {
    const words = search.value.toLowerCase().match(/[\p{L}\d]+/gu);
    if (!words) {
        showAll(pages);
        return;
    }
    const all = find(pages, words);
    const found = all.length ? all : findNearest(pages, words);
    list.replaceChildren(found.length ? cards(found)
        : element("p", { className: "quiet", textContent: "No setting is called so. Try another word for it." }));
}

const load = async subject => ({ subject, page: (await import(`/settings/${subject}.js`)).default });
if (await mayChange()) {
    // Over a slow line it takes seconds to ask for all of them again: until then they are as this window has seen them.
    const seen = JSON.parse(sessionStorage.getItem("subjects"));
    if (seen) {
        show(seen);
    }
    const pages = await Promise.all(SUBJECTS.map(load));
    sessionStorage.setItem("subjects", JSON.stringify(pages));
    search.addEventListener("input", () => show(pages));
    show(pages);
} else {
    search.parentElement.remove();
    list.replaceChildren(cards([await load("password")]),
        element("p", { className: "quiet", textContent: "Your account can't change the unit." }));
}
