// Asks where a stretch of the recordings should be copied, and tells how it goes.

import { reason } from "/archive.js";
import { element } from "/form.js";
import { read, variables } from "/unit.js";

const OK = "0", PROGRESS = "2", BUSY = "4";
const [UNKNOWN, WAITS, RUNS] = ["0", "1", "2"];
const BLANK = 4; // of a disc's flags
const STOPPED = 14; // the result of such an archive
const PAUSE = 1000;

const pause = () => new Promise(resolve => setTimeout(resolve, PAUSE));

// The numbers of an answer such as "MANARCH:1:0:7:0:In progress ..."
export const ask = async query => (await read("/manual_archive.cgi?" + new URLSearchParams(query))).split(":").slice(1, 5);

// Only those that are there, with their room in kB
async function places() {
    const [settings, drive, disc] = await Promise.all([variables(["ftp_server", "disc_image_folder"]),
        ask({ request: "drive_media_info" }), ask({ request: "cd_media_info" })]);
    const folder = settings.get("disc_image_folder"); // where there is no writer
    return [
        settings.get("ftp_server") && { value: "ftp", name: `FTP server ${settings.get("ftp_server")}` },
        Number(drive[2]) > 0 && { value: "drive", name: "USB drive", room: Number(drive[3]) },
        disc[1] & BLANK && { value: "cd", name: folder ? "A disc image in the unit's folder" : "Blank disc", room: Number(disc[3]), folder },
    ].filter(Boolean);
}

const size = kilobytes => kilobytes > 2 ** 20 ? `${(kilobytes / 2 ** 20).toFixed(1)} GB` : `${Math.ceil(kilobytes / 1024)} MB`;

// Cameras as two words of bits; all of them when every one is wanted, which copies faster
function masks(cameras, all) {
    const word = first => cameras.reduce((sum, camera) => camera > first && camera <= first + 32 ? sum + 2 ** (camera - first - 1) : sum, 0);
    return cameras.length === all.length ? "0xffffffff-0xffffffff" : `0x${word(0).toString(16)}-0x${word(32).toString(16)}`;
}

// Its result; nothing when the unit doesn't know the archive any more
async function follow(id, outcome) {
    for (;;) {
        const [code, state, result, percent] = await ask({ request: "id_progress", id }).catch(error => {
            if (error.status) {
                throw error;
            }
            return [];
        });
        if (code === PROGRESS && state !== WAITS && state !== RUNS) {
            return state === UNKNOWN ? undefined : Number(result);
        }
        outcome.textContent = code !== PROGRESS ? "The unit doesn’t answer. The archive goes on when it is there again."
            : Number(result) ? reason(Number(result)) : state === RUNS ? `${percent} % copied` : "Begins …";
        await pause();
    }
}

async function copy(wish, outcome, isStopped, folder) {
    outcome.className = "quiet";
    outcome.textContent = "Begins …";
    let [code] = await ask({ ...wish, request: "archive" });
    while (code === BUSY) {
        outcome.textContent = "Another archive is running. Leave this window open, and this one begins after it.";
        await pause();
        if (isStopped()) {
            throw new Error(reason(STOPPED));
        }
        [code] = await ask({ ...wish, request: "archive" });
    }
    if (code !== OK) {
        throw new Error("The unit can't take this down: is its own disk full?");
    }
    const result = await follow(wish.id, outcome);
    if (result === undefined && !isStopped()) {
        throw new Error("Somebody has stopped this archive, or its recordings are gone.");
    }
    if (result !== 0) {
        throw new Error(reason(result ?? STOPPED));
    }
    outcome.className = "good";
    outcome.textContent = folder ? `Everything is in a disc image, and has been checked. It lies on the unit's machine, in ${folder}.`
        : wish.destination === "cd" ? "Everything is on the disc, and has been checked." : "Everything has been copied.";
}

const tick = (value, checked, text) => element("label", { className: "choice" },
    element("input", { type: "checkbox", value, checked }), ` ${text} `);

const NOWHERE = "There is nothing to copy to. Plug in a USB drive, put in a blank disc, or name an FTP server: the page "
    + "“Archive” of the settings says how.";

const NO_SERVER = "To copy to an FTP server, name it on the page “Archive” of the settings.";

// The stretch in seconds since 1970 UTC, and in words; cameras as [number, name]
export async function archive({ from, to }, text, cameras, chosen) {
    const found = await places();
    const button = (textContent, properties) => element("button", { type: "button", textContent, ...properties });
    const target = element("select", {}, ...found.map(({ value, name }) => new Option(name, value)));
    const ticks = cameras.map(([camera, name]) => tick(camera, chosen.includes(camera), name));
    const unprotect = tick("yes", false, "End the protection of these recordings afterwards");
    const room = element("p", { className: "quiet" });
    const outcome = element("output");
    const start = button("Copy", { disabled: true });
    const stop = button("Stop", { className: "plain", hidden: true });
    const eject = button("Eject", { className: "plain", hidden: true });
    const close = button("Close", { className: "plain" });
    const dialog = element("dialog", { className: "card" }, element("h2", { textContent: "Archive" }),
        element("p", { textContent: text }), element("p", { className: "ticks" }, ...ticks),
        ...found.length ? [element("p", {}, element("label", {}, "Copy to ", target)), room,
            ...found.some(({ value }) => value === "ftp") ? [] : [element("p", { className: "quiet", textContent: NO_SERVER })],
            element("p", {}, unprotect)]
            : [element("p", { textContent: NOWHERE })],
        element("p", {}, start, " ", stop, " ", eject, " ", close), outcome);

    const ranges = () => {
        const wanted = ticks.map(({ firstChild }) => firstChild).filter(({ checked }) => checked);
        return wanted.length ? `${Math.floor(from)}-${Math.ceil(to)}-${masks(wanted.map(({ value }) => Number(value)), cameras)}` : "";
    };
    const chosenPlace = () => found.find(({ value }) => value === target.value);
    const measure = async () => {
        const place = chosenPlace();
        const megabytes = ranges() && place ? Number((await ask({ request: "check", ranges: ranges() }))[2]) : 0;
        start.disabled = !megabytes;
        room.textContent = megabytes ? `Takes up to ${size(megabytes * 1024)}, also with what these cameras recorded before and after`
            + `${place.room ? `; there is room for ${size(place.room)}` : ""}.` : "Choose a camera that has recorded then.";
    };
    dialog.addEventListener("change", measure);
    dialog.addEventListener("close", () => dialog.remove());
    close.addEventListener("click", () => dialog.close());
    eject.addEventListener("click", async () => { eject.hidden = (await ask({ request: "cdeject" }))[0] === OK; });
    start.addEventListener("click", async () => {
        const id = Math.floor(Math.random() * 99_999_998) + 1; // a disc's name has room for eight digits
        const wish = { id, destination: target.value, unprotect: unprotect.firstChild.checked ? "yes" : "no", ranges: ranges() };
        let isStopped = false;
        stop.onclick = async () => {
            isStopped = true;
            await ask({ request: "abort", id });
            const [, state] = await ask({ request: "id_progress", id });
            room.textContent = state === RUNS && wish.destination !== "ftp" ? "What is being written to a drive or disc can’t be stopped." : "";
        };
        start.disabled = true;
        stop.hidden = false;
        const { folder } = chosenPlace();
        await copy(wish, outcome, () => isStopped, folder).catch(error => {
            outcome.className = "bad";
            outcome.textContent = error.message;
        });
        stop.hidden = true;
        eject.hidden = wish.destination !== "cd" || Boolean(folder);
    });
    document.body.append(dialog);
    dialog.showModal();
    await measure();
}
