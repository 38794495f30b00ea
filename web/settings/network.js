const PAGES = /(^|,) *(80|443) *(,|$)/;

export default {
    name: "Network",
    sentence: "Services, ports and the time server.",
    fields: [
        { variable: "sntp_server", name: "Time server", sentence: "Its name or address. Empty: the clock runs alone." },
        { variable: "sntp_interval_secs", name: "Ask it every", unit: "seconds", least: 0, most: 86400 },
        { variable: "secondary_web_srv", name: "Second port for these pages", least: 0, most: 65535,
            sentence: "0: none. Holds from the next start." },
        { variable: "blocked_net_services", name: "Closed ports",
            sentence: "Numbers with commas between them, such as 23 for the console. Holds from the next start.",
            asks: ports => PAGES.test(ports) && "This closes a port of these pages. Close it all the same?" },
    ],
};
