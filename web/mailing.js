// What mail tells of itself.

export const SILENT = "The server doesn't answer. Check its name, and its port: most providers want one such as :587 behind the name.";

// What to do, by the result, and by the number of the server's own reply
const REASONS = { 500: "Enter a mail server first.", 502: "Nobody knows a mail server of this name.",
    504: "Mail is off: choose “Over the network”." };
const REPLIES = {
    530: "The server wants a log-in, which it takes only encrypted: enter user name and password.",
    534: "The server wants a password for this unit alone, which your provider may call an app password.",
    535: "Wrong user name or password. Some providers want an app password here, not the one of your mail.",
    550: "The server refuses the address under “To” or “From”.",
    552: "The mailbox is full.",
    553: "The server refuses the address under “From”.",
};
const OTHER_REPLIES = { 4: "The server puts the mail off.", 5: "The server refuses the mail." }; // by the first digit

// In words, from the variables smtp_test and smtp_error
export function mailReason(result, text) {
    const [, reply, code] = text.match(/: (([45]\d\d)\b.*)/) ?? [];
    return REASONS[result] ?? (reply ? `${REPLIES[code] ?? OTHER_REPLIES[code[0]]} It says: ${reply}`
        : /failed to find host|no code 220$/.test(text) ? SILENT
        : /no recipient set$/.test(text) ? "Enter an address under “To” first." : text);
}

// What keeps mails from arriving, from the variable mail_trouble; nothing while all is well
export function mailTrouble(trouble) {
    const [, result, text] = trouble?.match(/^(\d+) (.*)/) ?? [];
    return result && mailReason(result, text);
}
