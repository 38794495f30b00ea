// Live pictures: of all cameras, or of the one in the address.

import { pictures, Tile, Wall } from "/pictures.js";
import { ask, keep, save, variables } from "/unit.js";

const SILENCE = 4000; // of the whole connection: the unit may have gone without a word
const MOST_LARGE = 4; // so many cameras are shown in full size

const page = document.getElementById("cameras");
const only = Number(new URLSearchParams(location.search).get("cam")) || 0;
const wall = new Wall(page, only ? singleTile : linkTile);
let heard = 0; // when the last picture came

function linkTile(camera) {
    const box = document.createElement("a");
    box.href = `/camera.html?cam=${camera}`;
    return new Tile(camera, box, document.createElement("span"));
}

// The name can be changed where it stands; the next picture brings the one that holds.
function singleTile(camera) {
    const field = document.createElement("input");
    field.maxLength = 30;
    field.setAttribute("aria-label", "Name of this camera");
    field.title = "Click to change the name";
    field.addEventListener("keydown", event => event.key === "Enter" && field.blur());
    field.addEventListener("change", async () => {
        const outcome = save(`c_title[${camera - 1}]`, field.value.trim());
        field.title = await outcome.catch(({ message }) => message);
        field.classList.toggle("bad", field.title !== "Saved");
    });
    return new Tile(camera, document.createElement("div"), field);
}

async function liveCameras() {
    const words = (await variables(["live_cam"])).get("live_cam").map(Number);
    const all = Array.from({ length: 64 }, (_, i) => i + 1);
    return all.filter(camera => (words[camera - 1 >> 5] >>> (camera - 1 & 31)) & 1);
}

const refusals = {
    403: "Your account may not see this.",
    404: only ? `There is no camera ${only}.` : "No camera is in use.",
};

async function watch(connection) {
    heard = performance.now();
    const silence = setInterval(() => performance.now() - heard > SILENCE && connection.abort(), 500);
    try {
        const cameras = only ? [only] : await liveCameras();
        wall.keepOnly(cameras);
        const mask = cameras.reduce((bits, camera) => bits | (1n << BigInt(camera - 1)), 0n).toString(16);
        const size = cameras.length <= MOST_LARGE ? "hi" : "med";
        const answer = await ask(`/display_pic.cgi?seq=${mask}&fields=0&res=${size}&repcamfail=1`,
            { signal: connection.signal });
        if (!answer.ok) {
            wall.keepOnly([]);
            page.dataset.state = refusals[answer.status] ?? "The unit has no room for another viewer now.";
            return;
        }
        // A camera that this user must not see sends nothing and gets no tile.
        for await (const picture of pictures(answer)) {
            heard = performance.now();
            wall.tile(picture.camera).show(picture);
        }
    } finally {
        clearInterval(silence);
    }
}

setInterval(() => wall.tiles.forEach(tile => tile.checkAge()), 500);
page.dataset.state = "Waiting for pictures …";
keep(watch);
