// The areas of a camera in which motion counts, as "vmd_chan" keeps them: 16 rectangles in a picture of 90 x 64 points,
// each with what must change in it.

const SLOTS = 16;
const WORDS = 8; // left, top, right, bottom, mode, contrast, part, duration
const QUICK = 1; // the mode: against the picture of a second ago

// What must change for an alarm: how much, in percent of black to white, and how many points. "overlap" is about as large
// as what is looked for.
export const REACTIONS = [{ name: "Anything, also in the dark", contrast: 6, points: 12, overlap: 5 },
    { name: "A person", contrast: 12, points: 30, overlap: 12 },
    { name: "Only large and clear things", contrast: 20, points: 63, overlap: 14 }];
export const PERSON = 1;

const whole = height => [0, 0, 89, height - 1];
const covers = (from, until, count, size) => Array.from({ length: count }, (_, index) =>
    from + (count > 1 ? Math.round(index * (until - from + 1 - size) / (count - 1)) : 0));

// The unit keeps the points as a part of each rectangle, at least one percent: a large area needs several smaller ones,
// which overlap, so that whoever walks from one into the next is seen whole. Unless it must be one: then small things go
// unnoticed in it.
function parts([left, top, right, bottom], { contrast, points, overlap }, mode = QUICK, duration = 0, isOne = false) {
    const [width, height] = [right - left + 1, bottom - top + 1];
    const cut = (size, count) => Math.ceil((size + (count - 1) * overlap) / count);
    const grids = [1, 2, 3, 4].flatMap(columns => [1, 2, 3, 4].map(rows => ({ columns, rows })));
    const { columns, rows } = grids.sort((a, b) => a.columns * a.rows - b.columns * b.rows)
        .find(({ columns, rows }) => isOne || cut(width, columns) * cut(height, rows) <= 100 * points);
    const [wide, high] = [cut(width, columns), cut(height, rows)];
    const part = Math.min(Math.max(Math.floor(100 * points / (wide * high)), 1), 50);
    return covers(top, bottom, rows, high).flatMap(y => covers(left, right, columns, wide)
        .map(x => [x, y, x + wide - 1, y + high - 1, mode, contrast, part, duration]));
}

const frame = rectangles => [Math.min(...rectangles.map(([left]) => left)), Math.min(...rectangles.map(([, top]) => top)),
    Math.max(...rectangles.map(([, , right]) => right)), Math.max(...rectangles.map(([, , , bottom]) => bottom))];

const reactionOf = ([, , , , , contrast]) =>
    Math.max(REACTIONS.findLastIndex(reaction => reaction.contrast <= contrast), 0);

// As a new unit has them: they miss people.
const isAsMade = slots => slots.every(([left, top, right, bottom, mode, contrast, part], index) => {
    const [x, y] = [Math.floor(90 * (index % 4) / 4), 16 * Math.floor(index / 4)];
    return left === x && top === y && right === x + 20 && bottom === y + 14 && mode === QUICK && contrast === 20 && part === 20;
});

export class Areas {
    // A camera that turns to an area goes to the position with the number of its rectangle: each area is one, and none
    // has the number of the camera's home. 0: it doesn't turn.
    constructor(camera, words, height, home = 0) {
        Object.assign(this, { camera, height, home });
        this.slots = Array.from({ length: SLOTS }, (_, index) =>
            words.slice(1 + index * WORDS, 1 + (index + 1) * WORDS).map(Number));
        this.isAsMade = isAsMade(this.slots);
        this.kept = this.text;
    }

    // Each with its frame and the numbers of its rectangles, from 0
    list() {
        if (this.isAsMade && !this.home) { // there are only narrow gaps between them
            return [{ slots: [...this.slots.keys()], frame: whole(this.height) }];
        }
        const used = [...this.slots.keys()].filter(slot => this.slots[slot][4]);
        const areas = [];
        while (used.length) {
            const isOne = last => {
                const rectangles = used.slice(0, last + 1).map(slot => this.slots[slot]);
                const [, , , , mode, , , duration] = rectangles[0];
                return last === 0 ||
                    String(rectangles) === String(parts(frame(rectangles), REACTIONS[reactionOf(rectangles[0])], mode, duration));
            };
            const slots = used.splice(0, used.findLastIndex((_, last) => isOne(last)) + 1);
            areas.push({ slots, frame: frame(slots.map(slot => this.slots[slot])) });
        }
        return areas;
    }

    get reaction() {
        const first = this.slots.find(([, , , , mode]) => mode);
        return first && !this.isAsMade ? reactionOf(first) : PERSON;
    }

    parts(frame, reaction, mode, duration) {
        return parts(frame, REACTIONS[reaction], mode, duration, Boolean(this.home));
    }

    turnTo(home) {
        const { reaction } = this;
        this.home = home;
        return this.react(reaction);
    }

    // False: there are too many.
    put(rectangles) {
        const blank = this.slots[0].with(4, 0);
        if (this.home && rectangles[this.home - 1]?.[4]) {
            rectangles = rectangles.toSpliced(this.home - 1, 0, blank);
        }
        if (rectangles.length > SLOTS) {
            return false;
        }
        this.slots = this.slots.map((slot, index) => rectangles[index] ?? slot.with(4, 0));
        this.isAsMade = false;
        return true;
    }

    react(reaction) {
        if (this.isAsMade) {
            return this.watch(reaction);
        }
        const areas = this.list();
        if (this.home && !this.slots[this.home - 1]?.[4] && areas.every(({ slots }) => slots.length === 1)) {
            this.slots = this.slots.map(words => // they keep their numbers
                words[4] ? this.parts(words.slice(0, 4), reaction, words[4], words[7])[0] : words);
            return true;
        }
        return this.put(areas.flatMap(({ slots: [first], frame }) =>
            this.parts(frame, reaction, this.slots[first][4], this.slots[first][7])));
    }

    // The first one that is drawn takes the place of what was there by itself. The others keep their numbers if they can.
    add(drawn, reaction) {
        const areas = this.list();
        const isWhole = areas.length === 1 && String(areas[0].frame) === String(whole(this.height));
        const kept = this.isAsMade || isWhole ? [] : this.slots.slice(0, (areas.at(-1)?.slots.at(-1) ?? -1) + 1);
        const added = this.parts(drawn, reaction);
        const free = kept.findIndex(([, , , , mode], slot) => !mode && slot + 1 !== this.home);
        if (this.home && free >= 0) {
            return this.put(kept.with(free, added[0]));
        }
        return this.put([...kept, ...added]) || this.put([...kept.filter(([, , , , mode]) => mode), ...added]);
    }

    remove({ slots }) {
        this.slots = this.slots.map((words, slot) => slots.includes(slot) ? words.with(4, 0) : words);
        this.isAsMade = false;
    }

    clear() {
        this.put([]);
    }

    watch(reaction) {
        return this.put(this.parts(whole(this.height), reaction));
    }

    get text() {
        return [this.camera, ...this.slots.flat()].join();
    }

    // What the unit must be told
    get settings() {
        return this.text === this.kept ? {} : { [`vmd_chan${this.camera}`]: this.text };
    }
}

// What the areas of a camera are made of
export const AREAS = camera => [`vmd_chan${camera}`, "vmd_height"];

export function areasOf(values, camera, home = 0) {
    const [words, height] = AREAS(camera).map(name => values.get(name));
    return new Areas(camera, words, Number(height), home);
}

// For whoever switches motion on at a camera: unless somebody has drawn its areas, they see a person anywhere.
export function preparedAreas(values, camera, home) {
    const areas = areasOf(values, camera, home);
    if (areas.isAsMade) {
        areas.watch(PERSON);
    }
    return areas;
}
