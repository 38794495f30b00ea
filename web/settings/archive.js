import { archiveState, reason } from "/archive.js";
import { ask } from "/archiving.js";
import { element } from "/form.js";
import { drives, titleOf } from "/settings/disks.js";
import { LocalTime, change, variables, watch } from "/unit.js";

const MODES = {
    3: "Only when somebody asks",
    0: "As soon as possible",
    1: "Once a day",
    2: "Again and again",
    5: "All the time, with all other recordings",
};

const HOURS = Object.fromEntries(Array.from({ length: 24 }, (_, hour) =>
    [hour * 3600 || 60, `${String(hour).padStart(2, "0")}:${hour ? "00" : "01"}`]));

// Each on its own: where events go at once
const NOW = [["ftp_dload", "Copy events to the server now"], ["drive_dload", "Copy events to the drive now"],
    ["cd_dload", "Copy events to a disc now"]];

const PLACES = [["ftp", "the FTP server"], ["cd", "a disc"], ["drive", "a drive"]];
const RUNS = 2;

const FOLDER = "/arch"; // on a drive

// The drives without recordings, and the chosen one while it is away
async function drivesForCopies() {
    const chosen = (await variables(["drive_srv_drive"])).get("drive_srv_drive");
    const free = (await drives()).filter(({ video }) => !video).map(({ name }) => name + FOLDER);
    return Object.fromEntries([chosen, ...free].sort().map(path =>
        [path, path.endsWith(FOLDER) && titleOf(path.slice(0, -FOLDER.length)) || path]));
}

async function start(variable, outcome) {
    const lacksServer = variable === "ftp_dload" && !(await variables(["ftp_server"])).get("ftp_server");
    outcome.className = "quiet";
    outcome.textContent = lacksServer ? "Name an FTP server first." : "";
    if (!lacksServer) {
        await change(variable, 1).catch(refusal => {
            outcome.className = "bad";
            outcome.textContent = refusal.message;
        });
    }
}

// What people have asked for, from the variable arch_waiting
function waiting(list, zone) {
    const local = time => zone.text(time).replace("T", " ");
    return list.split(";").filter(Boolean).map(entry => {
        const [id, place, state, result, from, to] = entry.split(",").map(Number);
        const [destination, name] = PLACES[place];
        const stop = state === RUNS || id ? { request: "abort", id } : { request: "forget", destination };
        const what = from ? `Recordings from ${local(from)} to ${local(to)}` : "Events";
        const how = state === RUNS ? "Copying …" : result ? reason(result) : "Begins soon.";
        return element("p", {}, `${what}, to ${name}. ${how} `, ...state === RUNS && destination !== "ftp" ? []
            : [element("button", { type: "button", className: "plain", textContent: "Stop", onclick: () => ask(stop) })]);
    });
}

// The first steps to a drive that people carry away
const usbSteps = folder => element("details", { className: "card" },
    element("summary", { textContent: "How a USB drive gets to the unit" }),
    element("p", {}, "First give the unit a port of its machine: plug one drive in there, no other, and type on that machine"),
    element("p", {}, element("code", { textContent: `ln -s /dev/disk/by-path/*-usb-*:0 ${folder}/` })),
    element("p", {}, "Within seconds the drive stands on the page ",
        element("a", { href: "/settings/disks.html", textContent: "Disks" }), ", and so does each one that comes into this port "
        + "later. If it doesn’t, the unit’s terminal says why. Pull it out once its copy is complete."));

async function show(main) {
    const outcome = element("output");
    const count = element("span");
    const list = element("div");
    const images = element("p", { className: "quiet" });
    const buttons = NOW.map(([variable, textContent]) =>
        element("button", { type: "button", className: "plain", textContent, onclick: () => start(variable, outcome) }));
    main.append(element("div", { className: "card" }, element("h2", { textContent: "Now" }),
        element("p", { className: "quiet" }, "Events whose alarm protects its recordings wait for being copied: ", count,
            " at the moment. Their copies show all cameras, also before and after. ",
            "To copy any other stretch, mark it on the page “Recordings”."),
        element("p", {}, ...buttons.flatMap(button => [button, " "])), outcome, images, list));
    main.querySelector("h1").nextElementSibling.after(usbSteps((await variables(["plugged_folder"])).get("plugged_folder")));
    const known = new Map();
    watch(["arch_waiting", "arch_events_waiting", "disc_image_folder", "utc_offsets"], values => {
        values.forEach((value, name) => known.set(name, value));
        count.textContent = Number(known.get("arch_events_waiting")) || "none";
        const folder = known.get("disc_image_folder");
        images.textContent = folder ? `There is no disc writer: discs are images on the unit's machine, in ${folder}.` : "";
        if (known.has("utc_offsets")) { // which may come after the others
            list.replaceChildren(...waiting(known.get("arch_waiting") ?? "", new LocalTime(known.get("utc_offsets"))));
        }
    });
}

export default {
    name: "Archive",
    sentence: "Copies of recordings that outlive the disk: on an FTP server, a USB drive or a disc.",
    part: "cameras",
    words: "backup copy export save film video usb stick cd dvd disc ftp server evidence",
    fields: [
        { variable: "arch_status", name: "Last archive", tells: archiveState },
        { variable: "ftp_timed", name: "Copy events to the server", choices: MODES,
            sentence: "Those of alarms and motion that protect their recordings. As soon as possible is within ten minutes." },
        { variable: "ftp_server", name: "FTP server", sentence: "Its name or address." },
        { variable: "ftp_srv_port", name: "Port", least: 1, most: 65535 },
        { variable: "ftp_username", name: "User" },
        { variable: "ftp_password", name: "Password", secret: true },
        { variable: "ftp_directory", name: "Folder on the server",
            sentence: "In it the unit has one of its own. Some servers count it from their root: home/shop/copies." },
        { variable: "ftp_schedule", name: "Once a day at", choices: HOURS },
        { variable: "ftp_poll", name: "Again after", sentence: "Also when a copy has failed.",
            choices: { 60: "1 minute", 300: "5 minutes", 900: "15 minutes", 3600: "1 hour", 21600: "6 hours" } },
        { variable: "drive_srv_drive", name: "Drive for copies", sentence: "A USB drive, or another one without recordings.",
            choices: drivesForCopies },
    ],
    show,
};
