import { element } from "/form.js";
import { read, variables } from "/unit.js";

const VIDEO = 2; // among the uses of a drive

const CARD = /^\/mdd/; // it holds the unit's own files, and recordings only where there is no disk
const KINDS = [[/^\/mdd(\d+)(.*)/, "Memory card"], [/^\/hdd(\d+)(.*)/, "Disk"], [/^\/edd(\d+)(.*)/, "Network disk"],
    [/^\/udd(\d+)(.*)/, "USB drive"]];

function titleOf(name) {
    const [pattern, kind] = KINDS.find(([known]) => known.test(name)) ?? [];
    return kind && name.replace(pattern, (_, number, part) => `${kind} ${number}${part && `, part ${part}`}`);
}

const rows = text => text.trim().split("\n").filter(Boolean).map(line => line.split(",").map(field => field.trim()));

async function drives() {
    const lists = await Promise.all(["drv", "usb"].map(table => Promise.all([
        read(`/drv_alloc.cgi?table=${table}&action=physdevs`),
        read(`/drv_alloc.cgi?table=${table}&action=alloctable`),
    ])));
    const all = lists.flatMap(([sizes, uses], usb) => {
        const found = new Map(rows(uses).map(([name, present, use]) => [name, { present: present === "1", use }]));
        return rows(sizes).filter(([name]) => titleOf(name) && found.get(name)?.present)
            .map(([name, megabytes]) => ({ name, title: titleOf(name), table: usb ? "usb" : "drv", gigabytes: Number(megabytes) / 1024,
                video: Boolean(Number(found.get(name).use) & VIDEO) }));
    });
    return all.filter(({ name, video }) => video || !CARD.test(name));
}

async function restart(main) {
    main.replaceChildren(element("h1", { textContent: "The unit is starting again" }),
        element("p", { textContent: "It records on the drive as soon as it is back. This page comes back by itself." }));
    const start = () => variables(["start_julian"]).then(found => found.get("start_julian"), () => null);
    const before = await start();
    await read("/vidcfg.cgi?reboot=1").catch(() => {});
    while ([before, null].includes(await start())) {
        await new Promise(resolve => setTimeout(resolve, 1000));
    }
    location.reload();
}

async function use(main, { name, title, table, video }, outcome) {
    const question = video
        ? `Record no more on ${title}? Its recordings can't be seen any more. The unit restarts.`
        : `Record on ${title}? It takes all free room of the drive; files on it stay. The unit restarts.`;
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

async function show(main) {
    const outcome = element("output", { className: "quiet" });
    const list = (await drives()).map(drive => element("tr", {},
        element("td", { textContent: drive.title }),
        element("td", { textContent: `${drive.gigabytes.toFixed(1)} GB` }),
        element("td", { textContent: drive.video ? "Records video" : "" }),
        element("td", {}, element("button", { type: "button", className: "plain",
            textContent: drive.video ? "Record no more here" : "Record here",
            onclick: () => use(main, drive, outcome) }))));
    main.querySelector("h1").nextElementSibling.after(element("div", { className: "card" }, element("table", {},
        element("tr", {}, ...["Drive", "Size", "Use", ""].map(textContent => element("th", { textContent }))), ...list),
    outcome));
}

export default {
    name: "Disks",
    sentence: "The drives of the unit, and what they are used for.",
    part: "cameras",
    words: "disk hard drive hdd ssd usb storage space full format temperature health memory capacity",
    fields: [
        { variable: "drive_temp_thresh", name: "Too hot above", unit: "°C", least: 0, most: 100,
            sentence: "0: never." },
    ],
    show,
};
