const PAGES = /(^|,) *(80|443) *(,|$)/;
const NONE = "0.0.0.0";

export default {
    name: "Network",
    sentence: "Addresses, services, ports and the time server.",
    fields: [
        { variable: "dhcp_ip_str", name: "Address that the network gave", tells: address => address === NONE ? "None" : address },
        { variable: "dhcp_dns", name: "Name in the network", tells: name => name || "None" },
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
            sentence: "Numbers with commas between them, such as 23 for the console. Holds from the next start.",
            asks: ports => PAGES.test(ports) && "This closes a port of these pages. Close it all the same?" },
    ],
};
