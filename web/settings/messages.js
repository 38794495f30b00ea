import { element, saveAndTell, withBit } from "/form.js";
import { mailReason, mailTrouble, SILENT } from "/mailing.js";
import { change, changesArrive, variables } from "/unit.js";

const TEST = 123; // set as "smtp_test", which then tells the result
const LOOK_AGAIN = 500; // ms
const LONGEST = 20_000; // so long somebody waits for an answer that most servers give in two seconds

// Each with its bit in "smtp_enabled" and in "sms_enable"
const CAUSES = [["An alarm", 0x2, 0x4], ["Motion", 0x8, 0x40], ["A camera or the recording fails, or works again", 0x4, 0x8],
    ["The unit has started", 0x1, 0x2]];
const IN_WORDS = 0x100; // in "sms_enable": else messages are codes for a program

// One bit of a setting that several of them share; "more" bits come with it.
function bitTick(values, variable, bit, name, outcome, more = 0) {
    const tick = element("input", { type: "checkbox", checked: Boolean(values.get(variable) & bit) });
    tick.addEventListener("change", () =>
        saveAndTell(variable, withBit(variable, tick.checked ? bit | more : bit, tick.checked), outcome));
    return element("label", {}, tick, ` ${name} `);
}

function causeRow(values, [name, mail, message]) {
    const outcome = element("output");
    return element("div", { className: "setting" }, element("span", { className: "what" }, name),
        element("span", { className: "value" }, bitTick(values, "smtp_enabled", mail, "mail", outcome),
            bitTick(values, "sms_enable", message, "text message", outcome, IN_WORDS)), outcome);
}

async function resultOfTest() {
    for (const end = performance.now() + LONGEST; performance.now() < end;) {
        const values = await variables(["smtp_test", "smtp_error", "smtp_username", "smtp_mail_server", "smtp_encrypts"]);
        if (Number(values.get("smtp_test")) !== TEST) {
            return values;
        }
        await new Promise(resolve => setTimeout(resolve, LOOK_AGAIN));
    }
    throw new Error(SILENT);
}

const isReadable = values => // what the log-in tells
    values.get("smtp_username") && !values.get("smtp_encrypts").split(";").includes(values.get("smtp_mail_server").split(":")[0]);

async function sendTest(outcome) {
    outcome.className = "quiet";
    outcome.textContent = "Sending…";
    try {
        await changesArrive();
        await change("smtp_test", TEST);
        const values = await resultOfTest();
        const result = Number(values.get("smtp_test"));
        outcome.className = result === 0 ? "good" : "bad";
        outcome.textContent = result !== 0 ? mailReason(result, values.get("smtp_error"))
            : "The server has taken it: look into your mail."
                + (isReadable(values) ? " The server doesn't encrypt: your password could be read on its way." : "");
    } catch (refusal) {
        outcome.className = "bad";
        outcome.textContent = refusal.message;
    }
}

// Until then it tells why the latest mail hasn't arrived.
function testRow(trouble) {
    const outcome = element("output", { className: "bad", textContent: trouble && `The latest mail hasn't arrived. ${trouble}` });
    const button = element("button", { type: "button", textContent: "Send a test mail" });
    button.addEventListener("click", async () => {
        button.disabled = true;
        await sendTest(outcome);
        button.disabled = false;
    });
    return element("div", { className: "setting" }, element("span", { className: "what" }, button), outcome);
}

async function show(main) {
    const values = await variables(["smtp_enabled", "sms_enable", "mail_trouble"]);
    main.append(element("div", { className: "card settings" }, testRow(mailTrouble(values.get("mail_trouble")))),
        element("div", { className: "card settings" }, element("h2", { textContent: "Tell when" }),
            ...CAUSES.map(cause => causeRow(values, cause)),
            element("p", { className: "quiet", textContent: "A camera that fails for the third time within an hour is told an "
                + "hour later, if it still fails then." })));
}

const GENERAL_PURPOSE = 5;

async function modemPorts() {
    const types = (await variables(["port_type"])).get("port_type");
    return Object.fromEntries([["0", "None"], ...types.map((type, index) => [type, index + 1])
        .filter(([type]) => Number(type) === GENERAL_PURPOSE).map(([, port]) => [String(port), `COM${port}`])]);
}

export default {
    name: "Messages",
    sentence: "Who is told when something happens, by mail or by text message.",
    part: "events",
    words: "email mail smtp notification notify text message sms phone telephone modem warn alert " +
        "tell fails failure stops",
    fields: [
        { variable: "smtp_dial_profile", name: "Mail", choices: { "": "Off", ETHER: "Over the network" } },
        { variable: "smtp_mail_server", name: "Mail server",
            sentence: "Its name or address, and its port if that isn't 25: smtp.example.com:587. "
                + "What the server can encrypt is encrypted." },
        { variable: "smtp_username", name: "User name", sentence: "If the server asks for a login." },
        { variable: "smtp_password", name: "Password", secret: true,
            sentence: "It can be read on its way to a server that doesn't encrypt; the log then says so." },
        { variable: "smtp_sender", name: "From", sentence: "The address that the mail comes from." },
        { variable: "smtp_recipient", name: "To", sentence: "Addresses, with ; between them." },
        { variable: "sms_destination", name: "Text messages to", sentence: "A telephone number." },
        { variable: "sms_port", name: "GSM modem", sentence: "At a serial port for “GPS, modem”: see the page Devices.", choices: modemPorts },
        { variable: "sms_pin_no", name: "PIN of its card", secret: true },
        { variable: "sms_signal", name: "Its signal", tells: level => level === "Unknown" ? "None" : level },
    ],
    show,
};
