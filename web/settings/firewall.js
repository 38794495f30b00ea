import { element, line, saveAndTell } from "/form.js";
import { change, read, variables } from "/unit.js";

const ENTRIES = 64;
const NONE = { open_ip: "0.0.0.0", subnet: "255.255.255.255", min: "0", max: "0" };

const bits = mask => mask.split(".").reduce((sum, byte) => sum + Number(byte).toString(2).replaceAll("0", "").length, 0);
const networks = (addresses, masks) => {
    const end = addresses.indexOf(NONE.open_ip);
    return addresses.slice(0, end < 0 ? ENTRIES : end)
        .map((address, index) => bits(masks[index]) === 32 ? address : `${address}/${bits(masks[index])}`).join("\n");
};
const ranges = (first, last) => {
    const end = last.findIndex((most, index) => Number(most) === 0 && Number(first[index]) === 0);
    return first.slice(0, end < 0 ? ENTRIES : end)
        .map((least, index) => least === last[index] ? least : `${least}-${last[index]}`).join(", ");
};

// All elements of the lists, so that the rules change in one request
function fill(wanted, name, values) {
    const none = NONE[name.replace(/^(tcp|udp)_/, "")];
    const quote = name === "open_ip" ? '"' : "";
    wanted.set(`firewall_${name}`,
        Array.from({ length: ENTRIES }, (_, index) => quote + (values[index] ?? none) + quote).join());
}

function readNetworks(text, wanted) {
    const entries = text.split(/[\s,]+/).filter(Boolean);
    for (const entry of entries) {
        const match = entry.match(/^(\d+)\.(\d+)\.(\d+)\.(\d+)(?:\/(\d+))?$/);
        if (!match || match.slice(1, 5).some(byte => byte > 255) || match[5] > 32 || match[5] === "0") {
            throw new Error(`“${entry}” is no address such as 192.168.1.7 or 192.168.1.0/24.`);
        }
    }
    fill(wanted, "open_ip", entries.map(entry => entry.includes("/") ? entry : `${entry}/32`));
    return entries.length;
}

function readPorts(text, protocol, wanted) {
    const entries = text.split(/[\s,]+/).filter(Boolean).map(entry => {
        const match = entry.match(/^(\d+)(?:-(\d+))?$/);
        const [least, most] = match ? [Number(match[1]), Number(match[2] ?? match[1])] : [];
        if (!match || most > 65535 || least > most || most === 0) {
            throw new Error(`“${entry}” is no port such as 80 or 5000-5010.`);
        }
        return [String(least), String(most)];
    });
    fill(wanted, `${protocol}_min`, entries.map(([least]) => least));
    fill(wanted, `${protocol}_max`, entries.map(([, most]) => most));
    return entries;
}

const reaches = (ports, port) => !ports.length || ports.some(([least, most]) => port >= least && port <= most);

async function keepRules() {
    const name = "firewall_save_settings";
    await change(name, 1);
    for (let tries = 0; tries < 30; ++tries) {
        if (Number((await variables([name])).get(name)) === 0) { // once they are kept
            return;
        }
        await new Promise(resolve => setTimeout(resolve, 100));
    }
    throw new Error("The unit can't keep them: is its memory card full?");
}

async function show(main) {
    const values = await variables(["open_ip", "subnet", "tcp_min", "tcp_max", "udp_min", "udp_max", "ping_response"]
        .map(name => `firewall_${name}`));
    const of = name => values.get(`firewall_${name}`);
    const sources = element("textarea", { rows: 4, value: networks(of("open_ip"), of("subnet")), placeholder: "everybody" });
    const tcp = element("input", { value: ranges(of("tcp_min"), of("tcp_max")), placeholder: "all" });
    const udp = element("input", { value: ranges(of("udp_min"), of("udp_max")), placeholder: "all" });
    const outcome = element("output");
    const tell = (text, good) => Object.assign(outcome, { textContent: text, className: good ? "good" : "bad" });
    const keep = element("button", { type: "button", textContent: "Keep them", hidden: true, onclick: async () => {
        try {
            await keepRules();
            keep.hidden = true;
            tell("Kept", true);
        } catch ({ message }) {
            tell(message, false);
        }
    } });
    const apply = async () => {
        const wanted = new URLSearchParams();
        const limited = readNetworks(sources.value, wanted) > 0;
        const open = readPorts(tcp.value, "tcp", wanted);
        readPorts(udp.value, "udp", wanted);
        const port = Number(location.port || (location.protocol === "https:" ? 443 : 80));
        const question = limited || !reaches(open, port)
            ? "Is the device that you are using among those that may reach the unit, and is the port of these pages " +
                "open? If not, only a restart of the unit lets you in again." : "";
        if (question && !confirm(question)) {
            return;
        }
        wanted.set("NOCACHE", "1");
        await read("/settings.frm?", { method: "POST", body: wanted });
        keep.hidden = false;
        tell("In force until the next start. Keep them if you still reach everything.", true);
    };
    const ping = element("input", { type: "checkbox", checked: Number(of("ping_response")) !== 0 });
    const pingOutcome = element("output");
    ping.addEventListener("change", async () => {
        keep.hidden = !await saveAndTell("firewall_ping_response", String(Number(ping.checked)), pingOutcome);
    });
    const setting = (name, sentence, input) => line({ name, sentence }, element("span", { className: "value" }, input));
    main.append(element("div", { className: "card settings" },
        setting("Who may reach the unit", "Addresses or networks, one a line, such as 192.168.1.0/24. Empty: everybody.", sources),
        setting("Open TCP ports", "Such as 80, 443, 5000-5010. Units that show pictures of this one need 50000 and 50002. Empty: all.", tcp),
        setting("Open UDP ports", "Monitoring needs 161, pictures between units 39000 and 39001. Empty: all.", udp),
        line({ name: "Answer pings", sentence: "Only in a network of the unit's own." },
            element("span", { className: "value" }, ping), pingOutcome),
        element("div", { className: "actions" },
            element("button", { type: "button", textContent: "Try these rules",
                onclick: () => apply().catch(({ message }) => tell(message, false)) }), keep, outcome)));
}

export default {
    name: "Firewall",
    sentence: "Who may reach this unit, and on which ports.",
    part: "unit",
    words: "block allow access ports addresses security hacker protect",
    show,
};
