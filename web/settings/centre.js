export default {
    name: "Receiving centre",
    sentence: "People who watch over the site from elsewhere are told of alarms and faults.",
    part: "events",
    words: "receiving centre monitoring station security company guard police report arc",
    fields: [
        { variable: "alarm_profile0", name: "Reports", choices: { "": "Off", ETHER: "Over the network" } },
        { variable: "alarm_host0", name: "Centre", sentence: "Its name or address." },
        { variable: "alarm_host1", name: "Second centre", sentence: "It is told when the first one can't be reached." },
        { variable: "alm_responder", name: "Port", sentence: "Of both. 0: the usual one.", least: 0, most: 65535 },
        { variable: "alarm_arc_id", name: "Identifier", sentence: "By which the centre knows this unit." },
        { variable: "alarm_reporting", bit: 0x1, name: "Alarms", sentence: "Those that the page Alarms marks for it." },
        { variable: "alarm_reporting", bit: 0x2, name: "Cameras that fail" },
        { variable: "alarm_reporting", bit: 0x4, name: "Contacts that somebody tampers with" },
        { variable: "alarm_reporting", bit: 0x8, name: "Starts of the unit" },
    ],
};
