import { element } from "/form.js";
import { saveAll, watch } from "/unit.js";

const PAGES = /(^|,) *(80|443) *(,|$)/;
const NONE = "0.0.0.0";

const NOBODY = [0, 0, 0, 0, 0, 0].join();

const row = (name, sentence = "", ...parts) => element("div", { className: "setting" },
    element("span", { className: "what" }, name, element("small", { textContent: sentence })), ...parts);

// Which other unit may show and record these cameras, and which one would like to
async function show(main) {
    const list = element("div", { className: "card settings" });
    const outcome = element("output", { className: "bad" });
    const letIn = async (address, mac) => {
        try {
            await saveAll({ ip_stream_locked_ip: address, ip_stream_locked_mac: mac });
            outcome.textContent = "";
        } catch ({ message }) {
            outcome.textContent = message;
        }
    };
    const unit = (address, mac, sentence, textContent, onclick) => {
        const name = String(mac).split(",").map(byte => Number(byte).toString(16).padStart(2, "0")).join(":");
        return row(`${address} (${name})`, sentence,
            element("button", { type: "button", className: "plain", textContent, onclick }));
    };
    const known = new Map();
    watch(["ip_stream_locked_ip", "ip_stream_locked_mac", "ip_stream_asking_ip", "ip_stream_asking_mac"], values => {
        values.forEach((value, name) => known.set(name, String(value)));
        const [address, mac, asking, askingMac] = ["locked_ip", "locked_mac", "asking_ip", "asking_mac"]
            .map(name => known.get(`ip_stream_${name}`));
        const isIn = mac !== NOBODY && address !== NONE;
        const asks = askingMac !== NOBODY && !(asking === address && askingMac === mac);
        list.replaceChildren(
            ...isIn ? [unit(address, mac, "May use these cameras.", "No longer", () => letIn(NONE, NOBODY))] : [],
            ...asks ? [unit(asking, askingMac, "Asks for these cameras.", `Let ${asking} use these cameras`, () =>
                confirm(`Let ${asking} see all cameras? Anybody can ask: compare the address with that of your other unit.`)
                    && letIn(asking, askingMac))] : [],
            ...isIn || asks ? [] : [row("None has asked so far")], outcome);
    });
    main.append(element("h2", { textContent: "Another unit that shows these cameras" }),
        element("p", { className: "quiet", textContent: "One at a time can show and record them. Once somebody has an account "
            + "for these pages, it is only the one that was let in here, from the address that it had then. Whoever takes that "
            + "address in your network sees all cameras, too, and can write into their pictures: a network for cameras and "
            + "recorders alone, behind a firewall, keeps strangers away." }), list);
}

export default {
    name: "Network",
    sentence: "Addresses, services, ports and the time server.",
    part: "unit",
    words: "ip address dhcp gateway dns mask port internet router remote access https certificate ssl time " +
        "server ntp snmp telnet services ethernet lan wifi wlan phone app",
    fields: [
        { variable: "dhcp_ip_str", name: "Address that the network gave", tells: address => address === NONE ? "None" : address },
        { variable: "dhcp_dns", name: "Name that the network gave", tells: name => name || "None" },
        { variable: "mdns_name", name: "Name of its own", tells: name => name || "None",
            sentence: "Most devices in the same network find it by this one." },
        { variable: "ether_ip_str", name: "Address of its own", when: "own_network",
            sentence: "0.0.0.0: the network gives one. Holds from the next start, like mask, gateway and name server.",
            asks: address => address !== NONE && `From the next start the unit is at ${address} only. Is that right?` },
        { variable: "subnet0_str", name: "Mask", when: "own_network", sentence: "Such as 255.255.255.0." },
        { variable: "gateway0_str", name: "Gateway", when: "own_network",
            sentence: "The way to other networks. 0.0.0.0: there is none." },
        { variable: "dns_primary_str", name: "Name server", when: "own_network",
            sentence: "Asked when the network names none." },
        { variable: "sntp_server", name: "Time server", sentence: "Its name or address. Empty: the clock runs alone." },
        { variable: "sntp_interval_secs", name: "Ask it every", unit: "seconds", least: 0, most: 86400,
            sentence: "0: never." },
        { variable: "secondary_web_srv", name: "Second port for these pages", least: 0, most: 65535,
            sentence: "0: none. Holds from the next start." },
        { variable: "workgroup", name: "Workgroup of the network drives",
            sentence: "The file etc/smbconf.ini on the memory card declares the drives. Empty: KWV. Holds from the next start." },
        { variable: "snmp_community", name: "Community for monitoring", secret: true,
            sentence: "The word that SNMP systems give to be told how the unit is. Empty: nobody is told." },
        { variable: "blocked_net_services", name: "Closed ports",
            sentence: "Numbers with commas between them, such as 23 for the console. One way in stays open: pages or "
                + "console. Holds from the next start.",
            asks: ports => PAGES.test(ports) && "This closes a port of these pages. Close it all the same?" },
    ],
    show,
};
