import { element, inputLine, line, ofElement, saveAllAndTell, saveAndTell } from "/form.js";
import { awayFromHome, Mover } from "/pad.js";
import { has, save, variables, watch } from "/unit.js";

// Of "port_type"
const TELEMETRY = 3;
const GENERAL = 5;
const USES = { 1: "the debug log", 2: "dialling", 4: "the alarm I/O board", 8: "a till" };

// Of "telm_protocol_interface"
const ON_NETWORK = 4;

// What the camera's switches must say, by "telm_protocol_numbering"
const ADDRESSES = [String, number => `${number}, or ${number - 1} where its switches begin at 0`,
    number => `Input ${number} of the matrix`, () => "1: this protocol knows one camera at a port"];

const SONY_LENS = 32;
const USUAL_MINUTES = "5"; // until a camera goes home: motion counts for nothing before

const LINE = { baud: "baudrate", data_bits: "databits", stop_bits: "stopbits", parity: "parity", iface: "port_iface" };
const NAMES = ["c_title", "live_cam", "telm_cam_protocol", "telm_port_protocol", "telm_offset", "telm_park_preset",
    "telm_park_timeout", "telm_open_ports", "port_type", "serial_ports", "telm_protocol_num", "telm_protocol_name",
    "telm_protocol_interface", "telm_protocol_numbering", "telm_protocol_positions",
    ...Object.keys(LINE).map(name => `telm_default_${name}`)];

function select(options, value) {
    const made = element("select", {}, ...options.map(([number, text]) => new Option(text, number)));
    made.value = value;
    return made;
}

const row = (name, sentence, input, change) => inputLine({ name, sentence }, input, change);

const state = (name, sentence, ...shown) => line({ name, sentence }, element("output", {}, ...shown));

// One camera: how it is moved, and whether it does
class Motor {
    constructor() {
        this.list = element("div");
        this.picker = element("select", { ariaLabel: "Camera" });
        this.picker.addEventListener("change", () => this.show());
        this.box = element("div", { className: "card settings" },
            line({ name: "Camera" }, element("span", { className: "value" }, this.picker)), this.list);
    }

    async load() {
        this.values = await variables(NAMES);
        const chosen = this.picker.value || new URLSearchParams(location.search).get("camera");
        this.picker.replaceChildren(...this.values.get("c_title").flatMap((title, index) =>
            has(this.values.get("live_cam"), index + 1) ? [new Option(title || `Camera ${index + 1}`, index + 1)] : []));
        this.picker.value = chosen ?? this.picker.options[0]?.value;
        this.show();
    }

    show() {
        const { values } = this;
        const index = Number(this.picker.value) - 1;
        history.replaceState(null, "", `?camera=${index + 1}`);
        const numbers = values.get("telm_protocol_num").map(Number);
        const protocol = Number(values.get("telm_cam_protocol")[index]);
        const known = numbers.indexOf(protocol);
        const names = values.get("telm_protocol_name")
            .map((name, place) => [numbers[place], place ? name : "It doesn't move"]);
        const kinds = select([...names, ...known < 0 ? [[protocol, "Something else"]] : []], protocol);
        this.list.replaceChildren(row("Protocol", "It stands in the camera's manual.", kinds,
            outcome => this.choose(index, kinds.value, outcome)),
        ...protocol && known >= 0 ? this.connection(index, protocol, known) : []);
    }

    // One that nobody sends home would look elsewhere for ever, and motion detection would stay off.
    async choose(index, protocol, outcome) {
        const { values } = this;
        const positions = Number(values.get("telm_protocol_positions")[values.get("telm_protocol_num").indexOf(protocol)]);
        const stays = positions && !Number(values.get("telm_park_timeout")[index]);
        if (await saveAllAndTell(ofElement(index, { ...stays && { telm_park_timeout: USUAL_MINUTES }, telm_cam_protocol: protocol }),
            outcome)) {
            this.load();
        }
    }

    connection(index, protocol, known) {
        const { values } = this;
        const of = name => Number(values.get(`telm_protocol_${name}`)[known]);
        const number = index + 1 + Number(values.get("telm_offset"));
        const field = (least, most, variable) =>
            element("input", { type: "number", min: least, max: most, value: values.get(variable)[index] });
        const home = field(1, of("positions"), "telm_park_preset");
        const minutes = field(0, 1440, "telm_park_timeout");
        return [
            awayFromHome(index + 1),
            ...of("interface") === ON_NETWORK ? [state("Connection", "", "The network, at the address of its pictures")]
                : [this.port(protocol, known), state("Address to set at the camera", "", ADDRESSES[of("numbering")](number))],
            this.trial(index + 1, protocol),
            ...!of("positions") ? [] : [
                row("Home position", "Where it usually looks. Turn it there and save the position on its own page.",
                    home, outcome => saveAndTell(`telm_park_preset[${index}]`, home.value, outcome)),
                row("Goes home after", "Minutes since it was moved last. 0: it stays, and motion detection may stay off.",
                    minutes,
                    outcome => saveAndTell(`telm_park_timeout[${index}]`, minutes.value, outcome))],
        ];
    }

    // Which ports speak the protocol. A new one gets the line settings of the protocol, too.
    port(protocol, known) {
        const { values } = this;
        const types = values.get("port_type").map(Number);
        const ports = types.map((_, port) => port).filter(port => has(values.get("serial_ports"), port + 1));
        const spoken = port => types[port] === TELEMETRY ? Number(values.get("telm_port_protocol")[port]) : 0;
        const own = ports.find(port => spoken(port) === protocol);
        const options = ports.map(port => [port, `COM${port + 1}`]);
        const choice = select([...own === undefined ? [[-1, "Choose one"]] : [], ...options], own ?? -1);
        const isShared = values.get("telm_cam_protocol").filter(number => Number(number) === protocol).length > 1;
        const question = port => {
            const use = spoken(port) ? "cameras with another protocol" : USES[types[port]];
            return [use && `COM${port + 1} is there for ${use}. Take it for this camera?`,
                own !== undefined && isShared && `The others with this protocol are moved at COM${port + 1}, too.`]
                .filter(Boolean).join(" ");
        };
        const made = row("Serial port", "Cameras with the same protocol share it.", choice, async outcome => {
            const port = Number(choice.value);
            if (port < 0 || (question(port) && !confirm(question(port)))) {
                this.show();
                return;
            }
            const usual = Object.entries(LINE).map(([name, variable]) => [variable, values.get(`telm_default_${name}`)[known]]);
            if (await saveAllAndTell(ofElement(port, { ...Object.fromEntries(usual), telm_port_protocol: protocol,
                port_type: TELEMETRY }), outcome)) {
                if (own !== undefined) {
                    await save(`port_type[${own}]`, String(GENERAL)).catch(() => {}); // then it stays with the cameras
                }
                this.load();
            }
        });
        this.waits = null;
        if (own !== undefined) {
            this.own = own;
            this.waits = element("div", { className: "bad", hidden: true, textContent: `COM${own + 1} is still used by ` +
                "what had it before. It moves cameras from the unit's next start on." });
            made.querySelector(".what").append(this.waits);
            this.checkPort(values);
        }
        return made;
    }

    // It takes the unit a moment to take a port.
    checkPort(values) {
        const isOpen = has(values.get("telm_open_ports"), this.own + 1);
        clearTimeout(this.timer);
        this.timer = setTimeout(() => this.waits && (this.waits.hidden = isOpen), isOpen ? 0 : 2000);
    }

    trial(camera, protocol) {
        const outcome = element("output");
        const button = element("button", { type: "button", textContent: "Move a little" });
        const mover = new Mover(camera, (_, message) => {
            outcome.className = message ? "bad" : "quiet";
            outcome.textContent = message || "It was told to. Did it?";
        });
        button.addEventListener("click", () => {
            const axis = protocol === SONY_LENS ? "zoom" : "pan";
            mover.move({ [axis]: 8 });
            setTimeout(() => mover.move({ [axis]: 0 }), 500);
            setTimeout(() => mover.tell(), 4000); // by then it is known whether a camera on the network answers
        });
        return line({ name: "Try it", sentence: "If it stands still, check address, port and wires." },
            element("span", { className: "value" }, button,
                element("a", { href: `/camera.html?cam=${camera}`, textContent: "Its picture" })), outcome);
    }
}

export default {
    name: "Cameras that move",
    part: "cameras",
    sentence: "How each of them is turned: protocol, port, address, and where it is at home.",
    words: "ptz pan tilt zoom dome preset telemetry rs485 pelco turn",
    fields: [
        { title: "All cameras that move" },
        { variable: "activity_mode", name: "Motion detection", sentence: "Its areas are drawn for the view from home.",
            choices: { 0: "Off while away from home", 1: "Off while the camera moves", 2: "Always on" } },
        { variable: "telm_offset", name: "Addresses begin after", least: -31, most: 255,
            sentence: "Added to a camera's number, it gives the address to set at the camera." },
    ],
    async show(main) {
        const motor = new Motor();
        main.insertBefore(motor.box, main.querySelector(".card"));
        await motor.load();
        watch(["telm_open_ports"], values => motor.waits && motor.checkPort(values));
    },
};
