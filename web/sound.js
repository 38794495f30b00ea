// Sound that comes with the pictures, played without gaps once somebody has clicked the loudspeaker.

const LEAD = 0.2; // seconds: what comes live waits so long, for the next pieces to be there in time
const LONGEST_LEAD = 0.8; // what would wait longer is left out
const WATCHED = 20; // pieces, a second of them, by which it is seen how long they wait
const APART = 0.04; // by less than this the clocks of pictures and sound may differ

const RATES = new Map([[6, 16000], [16, 11025], [17, 22050], [96, 32000], [97, 44100], [98, 48000]]); // else 8000
const HEADER = 28;

// IMA ADPCM
const STEPS = [7, 8, 9, 10, 11, 12, 13, 14, 16, 17, 19, 21, 23, 25, 28, 31, 34, 37, 41, 45, 50, 55, 60, 66, 73, 80, 88, 97,
    107, 118, 130, 143, 157, 173, 190, 209, 230, 253, 279, 307, 337, 371, 408, 449, 494, 544, 598, 658, 724, 796, 876, 963,
    1060, 1166, 1282, 1411, 1552, 1707, 1878, 2066, 2272, 2499, 2749, 3024, 3327, 3660, 4026, 4428, 4871, 5358, 5894, 6484,
    7132, 7845, 8630, 9493, 10442, 11487, 12635, 13899, 15289, 16818, 18500, 20350, 22385, 24623, 27086, 29794, 32767];
const CHANGES = [-1, -1, -1, -1, 2, 4, 6, 8];
const within = (value, least, most) => Math.min(Math.max(value, least), most);

function decode(view) {
    const samples = new Float32Array(2 * Math.max(view.byteLength - 4, 0));
    let value = samples.length && view.getInt16(0);
    let index = samples.length && within(view.getUint8(2), 0, STEPS.length - 1);
    for (let at = 0; at < samples.length; ++at) {
        const pair = view.getUint8(4 + (at >> 1));
        const code = at % 2 ? pair & 15 : pair >> 4;
        const step = STEPS[index];
        const change = (step >> 3) + (code & 4 && step) + (code & 2 && step >> 1) + (code & 1 && step >> 2);
        value = within(value + (code & 8 ? -change : change), -32768, 32767);
        index = within(index + CHANGES[code & 7], 0, STEPS.length - 1);
        samples[at] = value / 32768;
    }
    return samples;
}

// A part "audio/adpcm"
function describe(part) {
    const view = new DataView(part.buffer, part.byteOffset, part.byteLength);
    const word = index => view.getUint32(4 * index);
    return {
        rate: RATES.get(word(1)) ?? 8000,
        channel: word(2),
        clock: word(5) * 1000 + word(6), // ms since 1970 UTC
        samples: decode(new DataView(part.buffer, part.byteOffset + HEADER + word(3), word(4))),
    };
}

export class Speaker {
    constructor() {
        this.context = this.output = null;
        this.hasSound = new Promise(resolve => { this.noticeSound = resolve; }); // it is there, or will be
        this.zero = NaN; // when the unit's time 0 would have been heard, in the context's time
        this.ends = new Map(); // by channel, of what it has to play, in the same time
        this.waits = new Map(); // by channel, of what comes live
    }

    // Pieces meet exactly only where nothing converts their rate.
    start(rate = 8000) {
        this.stop();
        this.context = new AudioContext({ sampleRate: rate });
        this.silence();
    }

    stop() {
        this.context?.close();
        this.context = null;
    }

    // What it still has to play is heard no more.
    silence() {
        this.output?.disconnect();
        this.output = this.context && new GainNode(this.context);
        this.output?.connect(this.context.destination);
        this.zero = NaN;
        this.ends.clear();
        this.waits.clear();
    }

    // Where each piece waits longer than it has to, as after the network or this browser had stood still, so much is left
    // out once.
    isSurplus(channel, waiting, length) {
        const wait = this.waits.get(channel) ?? { least: Infinity, pieces: 0, surplus: 0 };
        this.waits.set(channel, wait);
        if (wait.surplus >= length) {
            wait.surplus -= length;
            return true;
        }
        wait.least = Math.min(wait.least, waiting);
        if (++wait.pieces === WATCHED) {
            Object.assign(wait, { least: Infinity, pieces: 0, surplus: wait.least - LEAD });
        }
        return false;
    }

    // "due" tells in how many seconds something of this time is to be heard; without it that is soon.
    play(part, due = null) {
        this.noticeSound();
        if (!this.context) {
            return;
        }
        const { rate, channel, clock, samples } = describe(part);
        const isAlone = [...this.ends.keys()].every(other => other === channel);
        if (rate !== this.context.sampleRate && isAlone) {
            this.start(rate);
        }
        const now = this.context.currentTime;
        const end = this.ends.get(channel) ?? -1;
        const begin = due ? follow(end, now + due(clock) - latency(this.context)) : end > now ? end : now + LEAD;
        const length = samples.length / rate;
        const late = Math.max(now - begin, 0);
        if (late >= length || !due && (begin > now + LONGEST_LEAD || this.isSurplus(channel, end - now, length))) {
            return;
        }
        const buffer = this.context.createBuffer(1, samples.length, rate);
        buffer.copyToChannel(samples, 0);
        const source = new AudioBufferSourceNode(this.context, { buffer });
        source.connect(this.output);
        source.start(begin + late, late);
        this.ends.set(channel, begin + length);
        this.zero = begin - clock / 1000;
    }

    // Resolves when what was said at this time is heard; at once while nothing is.
    async hears(clock) {
        const wait = this.context ? this.zero + clock / 1000 - this.context.currentTime + latency(this.context) : 0;
        if (wait > 0 && wait < LONGEST_LEAD) {
            await new Promise(resolve => setTimeout(resolve, 1000 * wait));
        }
    }
}

const latency = context => context.outputLatency || 0; // of the sound card, which not every browser tells
const follow = (end, due) => Math.abs(end - due) < APART ? end : due;

// A button that switches the speaker on and off, to be seen where there is sound
export function loudspeaker(speaker, changed = () => {}) {
    const made = document.createElement("button");
    made.className = "button plain sign sound";
    made.dataset.key = "l";
    made.innerHTML = '<svg viewBox="0 0 20 20"><path d="M2 7h4l5-4v14l-5-4H2z"/><path class="on" d="M14 7q2 3 0 6M16.5 4q4 6 0 12"/>'
        + '<path class="off" d="M14 7l5 6M19 7l-5 6"/></svg>';
    const show = () => {
        made.ariaPressed = String(Boolean(speaker.context));
        made.title = made.ariaLabel = speaker.context ? "Sound off (L)" : "Sound on (L)";
    };
    made.addEventListener("click", () => {
        speaker.context ? speaker.stop() : speaker.start();
        show();
        changed();
    });
    show();
    made.hidden = true;
    speaker.hasSound.then(() => { made.hidden = false; });
    return made;
}
