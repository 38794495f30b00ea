// What archiving tells of itself.

const RUNS = 0x10000;
const VERIFIES = 0x80000;
const ENDED = 0x200000;
const INCOMPLETE = 2;
const ABORTED = 14;
const WAITS = "1"; // in the list of what people have asked for

// By the result of an archive
const REASONS = {
    2: "Some recordings could not be read, or are gone.",
    3: "The drive isn't there: plug it in, and the archive goes on.",
    5: "Put in a blank disc, and the archive goes on.",
    6: "The disc could not be written. Put in another blank disc, and the archive goes on.",
    7: "The disc doesn't hold what was written. Put in another blank disc, and the archive goes on.",
    8: "The FTP server doesn't answer, or refuses the log-in. The unit tries again later.",
    9: "There is no room left. With more room, or another blank disc, the archive goes on.",
    10: "The folder can't be written there. The unit tries again later.",
    12: "The FTP server takes the data too slowly. The unit tries again later.",
    13: "Files arrive there without their end. The unit tries again later.",
    14: "The archive was stopped.",
    15: "No server has the name that the settings tell. The unit tries again later.",
    16: "A disk is missing that may hold more of these recordings. What is there has been copied, the rest follows with the disk.",
};

export const reason = result => REASONS[result] ?? `The archive has failed (${result}).`;

// In words, from the variable arch_status
export function archiveState([, word] = []) {
    const status = Number(word);
    return status & ENDED ? (status & 0xFFFF ? reason(status & 0xFFFF) : "Complete.")
        : status & VERIFIES ? "Checking the disc …"
        : status & RUNS ? "Copying …" : "Nothing has been archived since the unit started.";
}

// What is wrong with the latest one, or with one that waits behind it; nothing while all is well
export function archiveTrouble(status, waiting) {
    const word = Number([status].flat()[1]);
    const result = word & ENDED && word & 0xFFFF;
    const othersWait = waiting.split(";").map(entry => entry.split(",")).some(([, , state, why]) => state === WAITS && why !== "0");
    return result === INCOMPLETE ? "Archive incomplete" : (othersWait || (result && result !== ABORTED)) && "Archive waits";
}
