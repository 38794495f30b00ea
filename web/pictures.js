// Pictures of several cameras over one connection, each drawn on its camera's tile.

const SILENCE = 4000; // without a picture: cameras without a signal send one every second that says so
const LEAST_WIDTH = 190; // of a tile
const PHONE = 500; // pixels: pictures reach from edge to edge, two beside each other when there are many
const MANY = 5;
const GAP = 6;

// Cuts a body that comes in pieces of any size.
class Reader {
    constructor(body) {
        Object.assign(this, { source: body.getReader(), piece: new Uint8Array(), begin: 0 });
    }

    // Once all of a piece is taken
    async more() {
        const { done, value } = await this.source.read();
        if (done) {
            throw new Error("the unit ended the pictures");
        }
        Object.assign(this, { piece: value, begin: 0 });
    }

    takeHere(most) {
        const taken = this.piece.subarray(this.begin, this.begin + most);
        this.begin += taken.length;
        return taken;
    }

    // Copied only where it comes in several pieces
    async take(length) {
        const first = this.takeHere(length);
        if (first.length === length) {
            return first;
        }
        const whole = new Uint8Array(length);
        whole.set(first);
        for (let filled = first.length; filled < length;) {
            await this.more();
            const next = this.takeHere(length - filled);
            whole.set(next, filled);
            filled += next.length;
        }
        return whole;
    }

    // The lines up to the first empty one
    async header() {
        let text = "";
        while (!text.endsWith("\r\n\r\n")) {
            const end = this.piece.indexOf(10, this.begin);
            text += new TextDecoder().decode(this.takeHere(end < 0 ? Infinity : end + 1 - this.begin));
            if (end < 0) {
                await this.more();
            }
        }
        return text;
    }
}

// The picture's own text stands in its first comment, among the segments before the picture itself.
function comment(jpeg) {
    for (let at = 2; jpeg[at] === 0xFF && jpeg[at + 1] !== 0xDA;) {
        const end = at + 2 + jpeg[at + 2] * 256 + jpeg[at + 3];
        if (jpeg[at + 1] === 0xFE) {
            return new TextDecoder().decode(jpeg.subarray(at + 4, end));
        }
        at = end;
    }
    return "";
}

// What tills and other devices have said at this camera, oldest first
function saidIn(text) {
    const lines = Array.from(text.matchAll(/^Text: (\d+)(?::\d+)? : (.*)$/gm), ([, number, line]) => ({ number, line }));
    return lines.sort((a, b) => a.number - b.number).map(({ line }) => line).join("\n");
}

function readText(jpeg) {
    const text = comment(jpeg);
    const value = key => text.match(new RegExp(`^${key}: ([^\r\n]*)`, "m"))?.[1] ?? "";
    const [day, month, year] = value("Date").split("/").map(Number);
    const [hours, minutes, seconds] = value("Time").split(":").map(Number);
    const utc = Date.UTC(year, month - 1, day, hours, minutes, seconds);
    const offset = Number(value("UTCoffset")); // minutes
    return {
        camera: Number(value("Number")),
        name: value("Name"),
        fault: value("Camera-fail"),
        time: new Date(utc + offset * 60000), // the unit's own: to be shown as if it were UTC
        offset,
        locale: value("Locale"), // the short name of its time zone
        clock: utc + Number(value("MSec")), // ms since 1970 UTC
        isStatus: value("MSec") === "", // it only says that there is none
        said: saidIn(text),
        moving: text.match(/^Actmask:(.*)$/m)?.[1].split(",").map(Number) ?? [], // rows of 16 cells, the first highest
        areas: Array.from(text.matchAll(/^Vmdzone:(\d+)/gm), ([, area]) => Number(area)), // in which motion alarms
    };
}

export const describe = jpeg => ({ ...readText(jpeg), jpeg });

// The pictures of a pushed answer, one after the other: {camera, name, time, fault, said, jpeg}. The sound that comes
// between them is told to "hear".
export async function* pictures(answer, hear = () => {}) {
    const reader = new Reader(answer.body);
    for (;;) {
        const header = await reader.header();
        const part = await reader.take(Number(header.match(/Content-length: *(\d+)/i)?.[1]));
        if (/Content-type: *audio/i.test(header)) {
            hear(part);
        } else {
            yield describe(part);
        }
    }
}

const type = "image/jpeg";

// Faster by half, but browsers have it only at safe addresses: https, and this very machine.
async function decodeFast(jpeg) {
    const decoder = new ImageDecoder({ type, data: jpeg });
    const { image } = await decoder.decode().finally(() => decoder.close());
    return Object.assign(image, { width: image.displayWidth, height: image.displayHeight });
}

// Something that can be drawn, with its width and height. Whoever has drawn it closes it.
export const decode = globalThis.ImageDecoder ? decodeFast : jpeg => createImageBitmap(new Blob([jpeg], { type }));

export class Tile {
    constructor(camera, box, name) {
        this.camera = camera;
        this.box = box;
        this.box.classList.add("camera");
        this.canvas = document.createElement("canvas");
        this.canvas.width = 704;
        this.canvas.height = 576;
        this.canvas.setAttribute("role", "img");
        this.canvas.setAttribute("aria-label", `Picture of camera ${camera}`);
        const caption = document.createElement("div");
        caption.className = "caption";
        this.name = name;
        this.name.classList.add("name");
        this.date = document.createElement("span");
        this.date.className = "date";
        this.clock = document.createElement("time");
        this.marks = document.createElement("span");
        this.marks.className = "marks";
        this.said = document.createElement("pre");
        this.said.className = "said";
        caption.append(this.marks, this.name, textSwitch(), this.date, this.clock);
        this.box.append(this.canvas, this.said, caption);
        this.waiting = null;
        this.drawing = false;
    }

    // While one picture is being drawn only the latest of the others waits.
    async show(picture) {
        this.waiting = picture;
        if (this.drawing) {
            return;
        }
        this.drawing = true;
        while (this.waiting) {
            const next = this.waiting;
            this.waiting = null;
            await this.draw(next).catch(() => {}); // a damaged picture: the next one comes soon
        }
        this.drawing = false;
    }

    // The time below a picture is its own, also where drawing takes long.
    async draw(picture) {
        const bitmap = await decode(picture.jpeg);
        this.updated = performance.now();
        this.describe(picture);
        this.paint(bitmap);
    }

    paint(picture) {
        if (this.canvas.width !== picture.width || this.canvas.height !== picture.height) {
            this.canvas.width = picture.width;
            this.canvas.height = picture.height;
            this.box.dispatchEvent(new Event("shape", { bubbles: true }));
        }
        this.canvas.getContext("2d", { alpha: false }).drawImage(picture, 0, 0);
        picture.close();
    }

    describe({ name, time, clock: taken, fault, said, zone = "" }) {
        this.taken = taken;
        setText(this.said, said);
        this.box.classList.toggle("speaks", said !== "");
        this.box.dataset.fault = fault.charAt(0).toUpperCase() + fault.slice(1);
        const [date, clock] = isNaN(time) ? ["", ""] : time.toISOString().slice(0, 19).split("T");
        setText(this.date, date);
        setText(this.clock, `${clock} ${zone}`.trim());
        this.call(name);
    }

    call(name) {
        if (this.name.localName !== "input") {
            setText(this.name, name);
        } else if (this.name !== document.activeElement && this.name.value !== name) {
            this.name.value = document.title = name;
        }
    }

    // A small sign beside the name, such as a dot while the camera is recorded
    mark(kind, text, shown) {
        const sign = this.marks.querySelector(`.${kind}`);
        if (!shown) {
            sign?.remove();
        } else if (!sign) {
            const made = document.createElement("i");
            made.className = kind;
            made.title = made.ariaLabel = text;
            made.setAttribute("role", "img");
            this.marks.append(made);
        }
    }

    // A picture of another time than it ought to be shows its own.
    markFar(time, most) {
        this.box.classList.toggle("far", Math.abs(this.taken - time) > most);
    }

    // From now on there ought to be pictures.
    expect(name) {
        this.updated ??= performance.now();
        this.call(name);
    }

    // Nobody shall take an old picture for a live one.
    checkAge() {
        this.box.classList.toggle("old", !this.box.dataset.fault && performance.now() - this.updated > SILENCE);
    }
}

// Shows or hides the texts over all pictures, also next time.
function textSwitch() {
    const made = Object.assign(document.createElement("button"), { className: "texts", textContent: "Text" });
    made.title = "Show or hide the text of tills and other devices";
    made.addEventListener("click", event => {
        event.preventDefault(); // the tile may be a link
        localStorage.setItem("texts", document.body.classList.toggle("silent") ? "hidden" : "shown");
    });
    return made;
}

document.body.classList.toggle("silent", localStorage.getItem("texts") === "hidden");

function setText(element, text) {
    if (element.textContent !== text) {
        element.textContent = text;
    }
}

// Tiles in the order of their cameras' numbers, in as many columns as show all at once and largest. Where they would
// be tiny the page gets longer.
export class Wall {
    constructor(page, make) {
        this.page = page;
        this.make = make; // camera => Tile
        this.below = null; // what stays in view under the pictures
        this.tiles = new Map();
        this.sizes = new ResizeObserver(() => this.arrange());
        this.sizes.observe(page);
        window.addEventListener("resize", () => this.arrange());
        page.addEventListener("shape", () => this.arrange());
    }

    setBelow(box) {
        this.below = box;
        this.sizes.observe(box);
    }

    tile(camera) {
        if (!this.tiles.has(camera)) {
            const tile = this.make(camera);
            const later = [...this.tiles.values()].filter(other => other.camera > camera);
            later.sort((a, b) => a.camera - b.camera);
            this.page.insertBefore(tile.box, later[0]?.box ?? null);
            this.tiles.set(camera, tile);
            this.arrange();
        }
        return this.tiles.get(camera);
    }

    keepOnly(cameras) {
        for (const [camera, tile] of this.tiles) {
            if (!cameras.includes(camera)) {
                tile.box.remove();
                this.tiles.delete(camera);
            }
        }
        this.arrange();
    }

    arrange() {
        const all = [...this.tiles.values()];
        if (!all.length) {
            return;
        }
        const shape = Math.min(...all.map(({ canvas }) => canvas.width / canvas.height));
        const margin = parseFloat(getComputedStyle(this.page).paddingLeft);
        const width = this.page.clientWidth - 2 * margin + GAP;
        const above = document.fullscreenElement ? 0 : this.page.offsetTop;
        const height = window.innerHeight - (above && this.below?.offsetHeight || 0) - above - 2 * margin + GAP;
        const sizes = all.map((_, index) => {
            const rows = Math.ceil(all.length / (index + 1));
            return Math.min(width / (index + 1) - GAP, (height / rows - GAP) * shape);
        });
        let size = Math.max(...sizes);
        let columns = sizes.indexOf(size) + 1;
        const isPhone = window.innerWidth < PHONE;
        if (size < LEAST_WIDTH || isPhone) {
            columns = isPhone ? 1 + (all.length >= MANY) : Math.floor(width / (LEAST_WIDTH + GAP));
            size = width / columns - GAP;
        }
        this.page.style.setProperty("--shape", shape);
        this.page.style.gridTemplateColumns = `repeat(${columns}, ${Math.floor(size)}px)`;
    }
}
