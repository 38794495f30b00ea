// Shows live cameras. All pictures of the page come over one connection, one part after the other, and each is
// drawn on its camera's canvas.

const RETRY = 1000;
const MOST_LARGE = 4; // so many cameras are shown in full size

const page = document.getElementById("cameras");
const only = Number(new URLSearchParams(location.search).get("cam")) || 0;
const tiles = new Map();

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

// All tiles have the shape of the tallest picture, so that the rows stay even.
function shapeTiles() {
    const shapes = [...tiles.values()].map(({ canvas }) => canvas.width / canvas.height);
    page.style.setProperty("--shape", Math.min(...shapes));
}

class Tile {
    constructor(camera) {
        const box = document.createElement(only ? "div" : "a");
        box.className = "camera";
        if (!only) {
            box.href = `/camera.html?cam=${camera}`;
        }
        this.canvas = document.createElement("canvas");
        this.canvas.width = 704;
        this.canvas.height = 576;
        this.canvas.setAttribute("role", "img");
        this.canvas.setAttribute("aria-label", `Live picture of camera ${camera}`);
        const caption = document.createElement("span");
        caption.className = "caption";
        this.name = document.createElement("span");
        this.name.textContent = `Camera ${camera}`;
        this.time = document.createElement("time");
        caption.append(this.name, this.time);
        box.append(this.canvas, caption);
        page.append(box);
        this.waiting = null;
        this.drawing = false;
    }

    // While one picture is being drawn only the latest of the others waits.
    async show(jpeg) {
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
            shapeTiles();
        }
        this.canvas.getContext("2d", { alpha: false }).drawImage(picture, 0, 0);
        picture.close();
    }

    describe({ name, time }) {
        if (this.name.textContent !== name) {
            this.name.textContent = name;
        }
        const text = isNaN(time) ? "" : time.toISOString().slice(0, 19).replace("T", " ");
        if (this.time.textContent !== text) {
            this.time.textContent = text;
        }
    }
}

async function findCameras() {
    if (only) {
        return [only];
    }
    const answer = await fetch("/notify.cgi?groups=SV_NONE&svars=live_cam&format=jsdeclare");
    const words = (await answer.text()).match(/live_cam = new Array\(([^)]*)\)/)?.[1].split(",").map(Number) ?? [];
    const cameras = [];
    for (let camera = 0; camera < 64; ++camera) {
        if ((words[camera >> 5] >>> (camera & 31)) & 1) {
            cameras.push(camera + 1);
        }
    }
    return cameras;
}

async function watch(cameras, signal) {
    const mask = cameras.reduce((bits, camera) => bits | (1n << BigInt(camera - 1)), 0n).toString(16);
    const size = cameras.length <= MOST_LARGE ? "hi" : "med";
    const answer = await fetch(`/display_pic.cgi?seq=${mask}&fields=0&res=${size}&repcamfail=1`, { signal });
    if (!answer.ok) {
        throw new Error(`the unit answered ${answer.status}`);
    }
    const reader = new Reader(answer.body);
    for (;;) {
        const length = Number((await reader.header()).match(/Content-length: *(\d+)/i)?.[1]);
        const jpeg = await reader.take(length);
        const text = readText(jpeg);
        const tile = tiles.get(text.camera);
        tile?.describe(text);
        tile?.show(jpeg);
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
        const stop = new AbortController();
        const hide = () => document.hidden && stop.abort();
        document.addEventListener("visibilitychange", hide);
        try {
            const cameras = await findCameras();
            page.className = `wide ${only ? "one" : cameras.length <= MOST_LARGE ? "four" : ""}`;
            for (const camera of cameras) {
                if (!tiles.has(camera)) {
                    tiles.set(camera, new Tile(camera));
                }
            }
            await watch(cameras, stop.signal);
        } catch {
            await new Promise(resolve => setTimeout(resolve, RETRY));
        }
        document.removeEventListener("visibilitychange", hide);
    }
}

run();
