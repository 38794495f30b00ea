// Shows live cameras. All pictures of the page come over one connection, one part after the other, and each is
// drawn on its camera's canvas.

const RETRY = 1000;
const SILENCE = 4000; // without a picture: cameras without a signal send one every second that says so
const MOST_LARGE = 4; // so many cameras are shown in full size
const LEAST_WIDTH = 220; // of a tile
const GAP = 16;

// The whole address: a relative one fails on a page that was opened with a name and password in its own.
const ask = (path, options) => fetch(location.origin + path, options);

const page = document.getElementById("cameras");
const only = Number(new URLSearchParams(location.search).get("cam")) || 0;
const tiles = new Map();
let connection = new AbortController();
let heard = 0; // when the last picture came

// Cuts a body that comes in pieces of any size.
class Reader {
    constructor(body) {
        this.source = body.getReader();
        this.bytes = new Uint8Array(1 << 20);
        this.begin = this.end = 0;
    }

    async more() {
        const { done, value } = await this.source.read();
        if (done) {
            throw new Error("the unit ended the pictures");
        }
        if (this.end + value.length > this.bytes.length) {
            const kept = this.bytes.subarray(this.begin, this.end);
            const room = Math.max(this.bytes.length, 2 * (kept.length + value.length));
            const next = room > this.bytes.length ? new Uint8Array(room) : this.bytes;
            next.set(kept);
            this.bytes = next;
            this.end -= this.begin;
            this.begin = 0;
        }
        this.bytes.set(value, this.end);
        this.end += value.length;
    }

    async take(length) {
        while (this.end - this.begin < length) {
            await this.more();
        }
        this.begin += length;
        return this.bytes.slice(this.begin - length, this.begin);
    }

    // The lines up to the first empty one
    async header() {
        for (let at = this.begin; ; ++at) {
            while (at + 4 > this.end) {
                const offset = at - this.begin;
                await this.more();
                at = this.begin + offset;
            }
            const b = this.bytes;
            if (b[at] === 13 && b[at + 1] === 10 && b[at + 2] === 13 && b[at + 3] === 10) {
                return new TextDecoder().decode(await this.take(at + 4 - this.begin));
            }
        }
    }
}

// The picture's own text stands in its first comment.
function readText(jpeg) {
    const text = new TextDecoder().decode(jpeg.subarray(0, 2048));
    const value = key => text.match(new RegExp(`${key}: ([^\r\n]*)`))?.[1] ?? "";
    const [day, month, year] = value("Date").split("/").map(Number);
    const [hours, minutes, seconds] = value("Time").split(":").map(Number);
    const utc = Date.UTC(year, month - 1, day, hours, minutes, seconds);
    return {
        camera: Number(value("Number")),
        name: value("Name"),
        time: new Date(utc + Number(value("UTCoffset")) * 60000),
    };
}

class Tile {
    constructor(camera) {
        this.camera = camera;
        this.box = document.createElement(only ? "div" : "a");
        this.box.className = "camera";
        if (!only) {
            this.box.href = `/camera.html?cam=${camera}`;
        }
        this.canvas = document.createElement("canvas");
        this.canvas.width = 704;
        this.canvas.height = 576;
        this.canvas.setAttribute("role", "img");
        this.canvas.setAttribute("aria-label", `Live picture of camera ${camera}`);
        const caption = document.createElement("div");
        caption.className = "caption";
        this.name = only ? nameField(camera) : document.createElement("span");
        this.name.classList.add("name");
        this.date = document.createElement("span");
        this.date.className = "date";
        this.clock = document.createElement("time");
        caption.append(this.name, this.date, this.clock);
        this.box.append(this.canvas, caption);
        this.waiting = null;
        this.drawing = false;
    }

    // While one picture is being drawn only the latest of the others waits.
    async show(jpeg) {
        this.updated = performance.now();
        this.waiting = jpeg;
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

    async draw(jpeg) {
        const picture = await createImageBitmap(new Blob([jpeg], { type: "image/jpeg" }));
        if (this.canvas.width !== picture.width || this.canvas.height !== picture.height) {
            this.canvas.width = picture.width;
            this.canvas.height = picture.height;
            arrange();
        }
        this.canvas.getContext("2d", { alpha: false }).drawImage(picture, 0, 0);
        picture.close();
    }

    describe({ name, time }) {
        const [date, clock] = isNaN(time) ? ["", ""] : time.toISOString().slice(0, 19).split("T");
        setText(this.date, date);
        setText(this.clock, clock);
        if (!only) {
            setText(this.name, name);
        } else if (this.name !== document.activeElement && this.name.value !== name) {
            this.name.value = document.title = name;
        }
    }

    // Nobody shall take an old picture for a live one.
    checkAge() {
        this.box.classList.toggle("old", performance.now() - this.updated > SILENCE);
    }
}

function setText(element, text) {
    if (element.textContent !== text) {
        element.textContent = text;
    }
}

// The camera's name, which can be changed where it stands
function nameField(camera) {
    const field = document.createElement("input");
    field.maxLength = 30;
    field.setAttribute("aria-label", "Name of this camera");
    field.title = "Click to change the name";
    field.addEventListener("keydown", event => event.key === "Enter" && field.blur());
    field.addEventListener("change", async () => {
        const body = new URLSearchParams({ [`c_title[${camera - 1}]`]: field.value.trim(), NOCACHE: "1" });
        const answer = await ask("/settings.frm?", { method: "POST", body }).catch(() => null);
        field.classList.toggle("bad", !answer?.ok); // the next picture brings the name that holds
    });
    return field;
}

// In the order of their numbers. A camera that this user must not see sends nothing and gets no tile.
function tileOf(camera) {
    if (!tiles.has(camera)) {
        const tile = new Tile(camera);
        const next = [...tiles.values()].filter(other => other.camera > camera);
        next.sort((a, b) => a.camera - b.camera);
        page.insertBefore(tile.box, next[0]?.box ?? null);
        tiles.set(camera, tile);
        arrange();
    }
    return tiles.get(camera);
}

// As many columns as show all cameras at once and largest; where they would be tiny the page gets longer.
function arrange() {
    const all = [...tiles.values()];
    if (!all.length) {
        return;
    }
    const shape = Math.min(...all.map(({ canvas }) => canvas.width / canvas.height));
    const caption = all[0].box.lastChild.offsetHeight + 2;
    const width = document.documentElement.clientWidth - 2 * GAP + GAP;
    const height = window.innerHeight - page.offsetTop - 2 * GAP + GAP;
    const sizes = all.map((_, index) => {
        const rows = Math.ceil(all.length / (index + 1));
        return Math.min(width / (index + 1) - GAP, (height / rows - GAP - caption) * shape);
    });
    let size = Math.max(...sizes);
    let columns = sizes.indexOf(size) + 1;
    if (size < LEAST_WIDTH) {
        columns = Math.max(Math.floor(width / (LEAST_WIDTH + GAP)), 1);
        size = width / columns - GAP;
    }
    page.style.setProperty("--shape", shape);
    page.style.gridTemplateColumns = `repeat(${columns}, ${Math.floor(size)}px)`;
}

async function findCameras(signal) {
    if (only) {
        return [only];
    }
    const answer = await ask("/notify.cgi?groups=SV_NONE&svars=live_cam&format=jsdeclare", { signal });
    const words = (await answer.text()).match(/live_cam = new Array\(([^)]*)\)/)?.[1].split(",").map(Number) ?? [];
    const cameras = [];
    for (let camera = 0; camera < 64; ++camera) {
        if ((words[camera >> 5] >>> (camera & 31)) & 1) {
            cameras.push(camera + 1);
        }
    }
    return cameras;
}

async function watch(signal) {
    const cameras = await findCameras(signal);
    for (const [camera, tile] of tiles) {
        if (!cameras.includes(camera)) {
            tile.box.remove();
            tiles.delete(camera);
        }
    }
    const mask = cameras.reduce((bits, camera) => bits | (1n << BigInt(camera - 1)), 0n).toString(16);
    const size = cameras.length <= MOST_LARGE ? "hi" : "med";
    const answer = await ask(`/display_pic.cgi?seq=${mask}&fields=0&res=${size}&repcamfail=1`, { signal });
    if (!answer.ok) {
        throw new Error(`the unit answered ${answer.status}`);
    }
    const reader = new Reader(answer.body);
    for (;;) {
        const length = Number((await reader.header()).match(/Content-length: *(\d+)/i)?.[1]);
        const jpeg = await reader.take(length);
        heard = performance.now();
        const text = readText(jpeg);
        const tile = tileOf(text.camera);
        tile.describe(text);
        tile.show(jpeg);
    }
}

const visible = () =>
    new Promise(resolve => {
        const check = () => {
            if (!document.hidden) {
                document.removeEventListener("visibilitychange", check);
                resolve();
            }
        };
        document.addEventListener("visibilitychange", check);
        check();
    });

// A page that nobody sees takes no pictures.
async function run() {
    for (;;) {
        await visible();
        connection = new AbortController();
        heard = performance.now();
        await watch(connection.signal).catch(() => {});
        if (!document.hidden) {
            await new Promise(resolve => setTimeout(resolve, RETRY));
        }
    }
}

document.addEventListener("visibilitychange", () => document.hidden && connection.abort());
window.addEventListener("resize", arrange);
setInterval(() => {
    tiles.forEach(tile => tile.checkAge());
    if (performance.now() - heard > SILENCE) {
        connection.abort(); // the unit may have gone without a word
    }
}, 500);
run();
