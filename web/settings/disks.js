import { element } from "/form.js";
import { duration, reach, recorded } from "/timeline.js";
import { latest, read, variables, watch } from "/unit.js";

const VIDEO = 2; // among the uses of a drive
const RENEWAL = 2000; // ms, while a disk is being prepared

const CARD = /^\/mdd/; // it holds the unit's own files, and recordings only where there is no disk
const KINDS = [[/^\/mdd(\d+)(.*)/, "Memory card"], [/^\/hdd(\d+)(.*)/, "Disk"], [/^\/edd(\d+)(.*)/, "Network disk"],
    [/^\/udd(\d+)(.*)/, "USB drive"]];

// Of a disk that isn't used: what to say, and whether it can be prepared
const CONTENTS = {
    blank: ["Blank: prepare it to use it", true],
    foreign: ["Not in use: made by another system, damaged or unmounted", true],
    unreadable: ["Can't be read", true],
    checking: ["Being looked at …", false],
    preparing: ["Being prepared, which can take some minutes …", false],
};

// Among the states of a disk, the gravest first
const FAULTS = [[8, "Replace it: it is expected to fail soon"], [16, "Has errors"], [32 | 64, "Reports a fault"], [128, "Too hot"]];
const AWAKE = 4;

export function titleOf(name) {
    const [pattern, kind] = KINDS.find(([known]) => known.test(name)) ?? [];
    return kind && name.replace(pattern, (_, number, part) => `${kind} ${number}${part && `, part ${part}`}`);
}

const rows = text => text.trim().split("\n").filter(Boolean).map(line => line.split(",").map(field => field.trim()));

export async function drives() {
    const lists = await Promise.all(["drv", "usb"].map(table => Promise.all([
        read(`/drv_alloc.cgi?table=${table}&action=physdevs`),
        read(`/drv_alloc.cgi?table=${table}&action=alloctable`),
    ])));
    const all = lists.flatMap(([sizes, uses], usb) => {
        const found = new Map(rows(sizes).map(([, megabytes, name]) => [name, megabytes]));
        return rows(uses).filter(([name]) => titleOf(name)).map(([name, present, use]) => ({ name, megabytes: found.get(name),
            table: usb ? "usb" : "drv", isThere: present === "1", video: Boolean(Number(use) & VIDEO) }));
    });
    return all.filter(({ name, isThere, video }) => video || (isThere && !CARD.test(name)));
}

// Whole disks, whether they are used or not
const disks = async () => rows(await read("/disks.cgi")).filter(([, name]) => titleOf(name))
    .map(([device, name, megabytes, content, ...health]) => ({ device, name, megabytes, content, health: health.map(Number) }));

const sizeOf = ({ megabytes }) => Number(megabytes) ? `${(megabytes / 1024).toFixed(1)} GB` : "";

function healthOf([state, percent, temperature] = [0, -1, -1]) {
    const fault = FAULTS.find(([bits]) => state & bits)?.[1];
    const health = fault ?? (percent < 0 ? "unknown" : percent < 100 ? `worn, ${percent} % left` : "good");
    const heat = state & AWAKE && temperature >= 0 ? `, ${temperature} °C` : "";
    return element("div", { className: fault ? "bad" : "quiet", textContent: (fault ? "" : "Health: ") + health + heat });
}

const row = (disk, use, health, ...buttons) => element("div", { className: "setting" },
    element("span", { className: "what" }, titleOf(disk.name), element("small", { textContent: sizeOf(disk) })),
    element("div", {}, use, healthOf(health)), ...buttons);

const button = (textContent, onclick) => element("button", { type: "button", className: "plain", textContent, onclick });

async function restart(main) {
    main.replaceChildren(element("h1", { textContent: "The unit is starting again" }),
        element("p", { textContent: "It is back in some seconds, and this page with it." }));
    const start = () => variables(["start_julian"]).then(found => found.get("start_julian"), () => null);
    const before = await start();
    await read("/vidcfg.cgi?reboot=1").catch(() => {});
    while ([before, null].includes(await start())) {
        await new Promise(resolve => setTimeout(resolve, 1000));
    }
    location.reload();
}

async function use({ main, outcome }, { name, table, video }) {
    const question = video
        ? `Record no more on ${titleOf(name)}? Its recordings can't be seen any more. The unit restarts.`
        : `Record on ${titleOf(name)}? It takes all free room of the drive; files on it stay. The unit restarts.`;
    if (!confirm(question)) {
        return;
    }
    const action = video ? "deallocate" : "allocate&auto_create=true";
    const query = `table=${table}&action=${action}&mountpoint=${name}`;
    outcome.textContent = "Preparing the drive …";
    const answer = await read(`/drv_alloc.cgi?${query}`).catch(({ message }) => message);
    if (answer.trim() === "1") {
        restart(main);
    } else {
        outcome.textContent = answer.trim() === "-1" ? "The unit could not change the use of this drive." : answer;
    }
}

async function prepare(page, device) {
    const disk = (await disks()).find(known => known.device === device); // another one may be in its place by now
    if (!CONTENTS[disk?.content]?.[1]) {
        renewIn(page, 0);
        return;
    }
    const title = titleOf(disk.name);
    const loss = disk.content === "blank" ? "It seems to be blank. Whatever is on it is lost for good."
        : "Everything on it is lost for good: recordings too, and what another system could still read.";
    if (!confirm(`Format ${title} (${sizeOf(disk)})? ${loss}`)) {
        return;
    }
    page.preparing.add(device);
    renewIn(page, 0);
    const told = await read(`/disks.cgi?action=prepare&disk=${device}`).then(
        () => ({ textContent: `${title} is ready.`, className: "good" }),
        ({ message }) => ({ textContent: `${title}: ${message}`, className: "bad" }));
    page.preparing.delete(device);
    page.outcome.append(element("div", told));
    renewIn(page, 0);
}

async function renew(page) {
    const [known, all] = await Promise.all([drives(), disks()]);
    const unused = all.filter(({ content }) => CONTENTS[content]);
    const diskOf = (drive, among) => among.find(({ name }) => name === drive.name.replace(/[a-z]$/, ""));
    const used = known.filter(drive => drive.isThere || !diskOf(drive, unused));
    page.trouble.textContent = latest.get("record_trouble") || latest.get("record_shortage")
        || (used.length + unused.length ? "" : "There is no disk");
    unused.filter(({ device }) => page.preparing.has(device)).forEach(disk => disk.content = "preparing");
    page.list.replaceChildren(...used.map(drive => row(drive,
        !drive.isThere ? "Missing: its recordings can't be seen"
            : drive.video ? `Records video${page.reach(drive.name)}` : "Ready, not used for recordings",
        diskOf(drive, all)?.health,
        button(drive.video ? "Record no more" : "Record here", () => use(page, drive)))),
    ...unused.map(disk => {
        const [text, canPrepare] = CONTENTS[disk.content];
        const press = () => prepare(page, disk.device).catch(({ message }) =>
            page.outcome.append(element("div", { textContent: message, className: "bad" })));
        return row(disk, text, disk.health, ...canPrepare ? [button("Prepare", press)] : []);
    }));
    if (unused.some(({ content }) => !CONTENTS[content][1])) {
        renewIn(page, RENEWAL);
    }
}

function renewIn(page, ms) {
    clearTimeout(page.timer);
    page.timer = setTimeout(() => renew(page).catch(() => renewIn(page, RENEWAL)), ms);
}

const ANOTHER = "A further disk is named when the unit is started: --disk 1=/dev/sdc. Then it stands here. How a USB drive "
    + "gets here is told on the page “Archive”.";

// How far back the recordings on a drive reach, in words
async function reaches() {
    const [parts, values] = await Promise.all([recorded(0, 2 ** 31 - 2), variables(["current_julian"])]);
    const now = Number(values.get("current_julian"));
    return drive => {
        const own = parts.filter(({ folder }) => folder.startsWith(`${drive}/`));
        return own.length ? `, ${duration(now - reach(own, now).first)} back` : "";
    };
}

async function show(main) {
    const page = { main, trouble: element("p", { className: "bad" }), list: element("div"), outcome: element("output"),
        preparing: new Set(), reach: await reaches() };
    await renew(page);
    main.querySelector("h1").nextElementSibling.after(element("div", { className: "card" }, page.trouble, page.list, page.outcome,
        element("p", { className: "quiet", textContent: ANOTHER })));
    // A disk may have come or gone.
    watch(["record_trouble", "record_shortage", "drv_alloc_failures", "disk_string"], () => renewIn(page, 0));
}

export default {
    name: "Disks",
    sentence: "The drives of the unit, how they are, and what they are used for.",
    part: "cameras",
    words: "disk hard drive hdd ssd usb storage space full format prepare blank new temperature health smart memory capacity " +
        "more add another second",
    fields: [
        { variable: "drive_temp_thresh", name: "Too hot above", unit: "°C", least: 0, most: 100,
            sentence: "0: never." },
    ],
    show,
};
