import { element, line, saveAndTell } from "/form.js";
import { variables } from "/unit.js";

const BUS_PORT = 5;
const GENERAL = 5;

// By the number in "port_type"; the unit may know more
const USES = { 0: "Nothing", [GENERAL]: "GPS, modem", 4: "I/O board", 8: "Till, texts", 2: "Dialling", 1: "Debug log",
    3: "Cameras that move" };
const RATES = [1200, 2400, 4800, 9600, 19200, 38400, 57600, 115200];

// By the number in front of the unit's own word
const GPS_STATES = ["Knows where it is", "Says nothing that the unit knows", "Sees too few satellites",
    "Its port is closed", "Has said nothing yet", "Is silent: look at its cable and port", "Off",
    "Can't be understood: choose its speed below"];

function choice(options, value, variable, outcome) {
    const known = options.some(([number]) => String(number) === value);
    const select = element("select", {}, ...[...options, ...known ? [] : [[value, "Something else"]]]
        .map(([number, text]) => new Option(text, number)));
    select.value = value;
    select.addEventListener("change", () => saveAndTell(variable, select.value, outcome));
    return select;
}

function portRow(values, index) {
    const allowed = Number(values.get("port_functions")[index]);
    const hasBus = index + 1 === BUS_PORT; // while it serves nothing else
    const type = values.get("port_type")[index];
    const uses = Object.entries(hasBus ? { ...USES, 0: "", [GENERAL]: "I/O bus" } : USES)
        .filter(([use, text]) => text && allowed >>> use & 1);
    const outcome = element("output");
    const rates = RATES.map(rate => [rate, `${rate} baud`]);
    return line({ name: `COM${index + 1}` }, element("span", { className: "value" },
        choice(uses, hasBus && type === "0" ? String(GENERAL) : type, `port_type[${index}]`, outcome),
        choice(rates, values.get("baudrate")[index], `baudrate[${index}]`, outcome)),
    outcome);
}

async function show(main) {
    const values = await variables(["port_type", "port_functions", "baudrate", "serial_ports"]);
    const ports = values.get("port_type").map((_, index) => index)
        .filter(index => Number(values.get("serial_ports")) >>> index & 1);
    main.append(element("div", { className: "card settings" },
        element("h2", { textContent: "Serial ports" }),
        element("p", { className: "quiet", textContent: "A new use or speed of a port holds from the next start on; " +
            "cameras that move take theirs at once." }),
        ...ports.map(index => portRow(values, index))));
}

export default {
    name: "Devices",
    sentence: "What is connected to the serial ports: a GPS receiver, alarm contacts, tills.",
    part: "unit",
    words: "serial port com gps position till cash register text modem keyboard rs232 rs485 baud i/o board",
    fields: [
        { variable: "features", bit: 0x1, name: "GPS receiver",
            sentence: "From the next start on. Its position is kept with all pictures." },
        { variable: "gps_nav_warning_string", name: "The receiver",
            tells: text => GPS_STATES[parseInt(text)] ?? "Off" },
        { variable: "gps_latitude[0]", name: "Latitude", tells: text => text === "0" ? "unknown" : text },
        { variable: "gps_longitude[0]", name: "Longitude", tells: text => text === "0" ? "unknown" : text },
        { variable: "gps_update_frequency", name: "Set the clock by GPS every", unit: "seconds", least: 0,
            sentence: "0: only when the unit is switched off." },
        { variable: "gps_update_frequency_syncback", bit: 0x1, name: "Also set a clock back that is ahead",
            sentence: "Else it stays wrong until the unit starts again." },
        { variable: "communicator", name: "Alarm I/O board", tells: state => state === "Not enabled" ? "None" : state },
    ],
    show,
};
