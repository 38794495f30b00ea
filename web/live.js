// Live pictures: of all cameras, or of the one in the address.

import { showPad } from "/pad.js";
import { pictures, Tile, Wall } from "/pictures.js";
import { loudspeaker, Speaker } from "/sound.js";
import { Timeline } from "/timeline.js";
import {
    LocalTime, askPictures, has, keep, maskOf, mayChange, membersOf, placeForPictures, save, variables, watch,
} from "/unit.js";

const SILENCE = 4000; // of the whole connection: the unit may have gone without a word
const MINUTE = 60_000;
const DAY = 86400; // seconds
const MOST_LARGE = 4; // so many cameras are shown in full size
const SIZES = ["hi", "med", "lo"];
const LATE = 5000; // ms: so far behind pictures are too large for the line,
const CATCHES_UP = 3000; // unless it catches up soon
const LARGER_AGAIN = 3_600_000; // the line may be better by then
const FAR = 10_000; // ms: so far from the unit's clock a picture shows its time
const BACK = 30; // seconds
const NONE_KEPT = "2"; // "record_loss": all pictures are lost

// Those in which something moves, and those that belong to an alarm of the site
const alarmed = (motion, alarms, low, high) => [low, high].map((cameras, word) =>
    cameras.reduce((all, linked, alarm) => has(alarms, alarm + 1) ? all | linked : all, motion[word]));

// Signs (live.css) on the tiles of some cameras, which "members" makes out of the variables
const MARKS = [
    { kind: "recorded", text: "Recorded", variables: ["record_active", "record_loss"],
        members: (recorded, loss) => loss === NONE_KEPT ? [0, 0] : recorded },
    { kind: "alarm", text: "Alarm", variables: ["vmd_active", "zone_active", "zone_cams_lo", "zone_cams_hi"],
        members: alarmed },
];

const page = document.getElementById("cameras");
const only = Number(new URLSearchParams(location.search).get("cam")) || 0;
document.body.classList.toggle("single", only > 0); // keeps places; camera.html does from the start
const seesAll = await mayChange().catch(() => false);
const wall = new Wall(page, !only ? linkTile : seesAll ? namedTile : singleTile);
const speaker = new Speaker(); // of the only camera
let heard = 0; // when the last picture came
let smaller = 0; // steps that the line asked for

function linkTile(camera) {
    const box = document.createElement("a");
    box.href = `/camera.html?cam=${camera}`;
    return new Tile(camera, box, document.createElement("span"));
}

function singleTile(camera) {
    return new Tile(camera, document.createElement("div"), document.createElement("span"));
}

// The name can be changed where it stands; the next picture brings the one that holds.
function namedTile(camera) {
    const field = document.createElement("input");
    field.maxLength = 30;
    field.setAttribute("aria-label", "Name of this camera");
    field.title = "Click to change the name";
    field.addEventListener("keydown", event => event.key === "Enter" && field.blur());
    field.addEventListener("change", async () => {
        const outcome = save(`c_title[${camera - 1}]`, field.value.trim());
        field.title = await outcome.catch(({ message }) => message.replace(/^Not changed: \S+/, "The name"));
        field.classList.toggle("bad", field.title !== "Saved");
    });
    return new Tile(camera, document.createElement("div"), field);
}

// One after the other, since each waits for its sound
let shown = Promise.resolve();
function showInStep(tile, picture) {
    shown = shown.then(() => speaker.hears(picture.clock)).then(() => {
        tile.show(picture);
    });
}

const liveCameras = async signal => membersOf((await variables(["live_cam"], { signal })).get("live_cam"));

const known = new Map([["record_loss", "0"]]);

function showMarks(tile) {
    for (const { kind, text, variables, members } of MARKS) {
        const values = variables.map(name => known.get(name));
        tile.mark(kind, text, !values.includes(undefined) && has(members(...values), tile.camera));
    }
}

function fullScreen() {
    const made = document.createElement("button");
    made.className = "button plain sign full";
    made.title = made.ariaLabel = "Full screen (F)";
    made.dataset.key = "f";
    made.hidden = !document.fullscreenEnabled;
    made.innerHTML = '<svg viewBox="0 0 20 20"><path d="M2 7V2h5M13 2h5v5M18 13v5h-5M7 18H2v-5"/></svg>';
    made.addEventListener("click", () => document.fullscreenElement ? document.exitFullscreen() : page.requestFullscreen());
    return made;
}

// To the neighbours, to what was just recorded, to a file, to the whole screen
async function showTools() {
    const live = await liveCameras();
    if (!live.includes(only)) {
        return;
    }
    const shown = seesAll ? null : JSON.parse(sessionStorage.getItem("cameras")); // all that this account may see
    const cameras = live.filter(camera => shown?.includes(camera) ?? true);
    const names = (await variables(["c_title"])).get("c_title");
    const at = cameras.indexOf(only);
    const tool = (textContent, key, properties) => {
        const made = Object.assign(document.createElement("a"), { className: "button plain", textContent, ...properties });
        made.dataset.key = key;
        return made;
    };
    const neighbour = (camera, sign, key) => {
        const name = names[camera - 1];
        return camera ? [tool(sign, key, { href: `/camera.html?cam=${camera}`, title: name, ariaLabel: name })] : [];
    };
    const back = tool(`${BACK} s back`, "b", { href: `/recordings.html?cams=${only}`, title: "Play what was just recorded (B)" });
    back.addEventListener("click", () => {
        const now = wall.tiles.get(only)?.taken;
        back.search = new URLSearchParams({ cams: only, ...now && { time: Math.floor(now / 1000) - BACK, play: 1 } });
    });
    document.querySelector(".tools").append(...neighbour(cameras[at - 1], "←", "ArrowLeft"), back,
        tool("Save picture", "s", { href: `/display_pic.cgi?cam=${only}&fields=1&res=hi`, title: "Save this picture (S)",
            download: `${names[only - 1]}.jpg` }),
        loudspeaker(speaker), fullScreen(), ...neighbour(cameras[at + 1], "→", "ArrowRight"));
}

document.addEventListener("keydown", event => {
    if (event.target.localName !== "input" && !event.ctrlKey && !event.metaKey && !event.altKey) {
        document.querySelector(`[data-key="${CSS.escape(event.key)}"]`)?.click();
    }
});

// The last day of this camera: a click leads to its recordings.
async function showDay() {
    const strip = document.createElement("footer");
    strip.className = "strip";
    document.querySelector(".stage").after(strip);
    wall.setBelow(strip);
    const day = new Timeline(strip, {
        cameras: [{ number: only, name: "Last 24 hours" }],
        zone: new LocalTime((await variables(["utc_offsets"])).get("utc_offsets")),
        choose: time => { location.href = `/recordings.html?cams=${only}&time=${Math.floor(time)}`; },
        mark: () => {},
    });
    let now;
    const renew = async () => {
        if (!document.hidden && day.to === now) { // nobody has moved it
            now = Number((await variables(["current_julian"])).get("current_julian"));
            day.show(now - DAY, now);
        }
    };
    setInterval(() => renew().catch(() => {}), MINUTE); // the unit may be away for a moment
    await renew();
}

const refusals = {
    403: "Your account may not see this.",
    404: only ? `There is no camera ${only}.` : "No camera is in use.",
};

let ahead = NaN; // ms: the unit's clock, less the page's own
let home = NaN; // minutes: its time zone

async function readClock(signal) {
    const values = await variables(["current_julian", "utc_offset"], { signal });
    ahead = values.get("current_julian") * 1000 - performance.now();
    home = values.get("utc_offset") / 60;
}

async function show(connection) {
    if (!await placeForPictures()) {
        wall.keepOnly([]);
        page.dataset.state = "Other windows of this browser use all its connections to the unit: close one of them.";
        return;
    }
    heard = performance.now();
    const silence = setInterval(() => performance.now() - heard > SILENCE && connection.abort(), 500);
    const trial = smaller && setTimeout(() => {
        smaller -= 1;
        connection.abort();
    }, LARGER_AGAIN);
    try {
        await readClock(connection.signal);
        const cameras = (await liveCameras(connection.signal)).filter(camera => !only || camera === only);
        wall.keepOnly(cameras);
        if (!cameras.length) {
            page.dataset.state = refusals[404];
            return;
        }
        if (seesAll && !only) {
            const titles = (await variables(["c_title"], { signal: connection.signal })).get("c_title");
            cameras.forEach(camera => wall.tile(camera).expect(titles[camera - 1])); // else they would jump as they come
        }
        const size = SIZES[Math.min((cameras.length <= MOST_LARGE ? 0 : 1) + smaller, SIZES.length - 1)];
        const leastAge = new Map(); // of a camera's pictures, by a clock that may be wrong
        let lateSince = 0;
        const sound = only ? "&audio=1&audmode=inline" : ""; // it is there when somebody wants to hear it
        const answer = await askPictures(`/display_pic.cgi?seq=${maskOf(cameras)}&fields=0&res=${size}&repcamfail=1${sound}`,
            connection.signal);
        if (!answer.ok) {
            wall.keepOnly([]);
            page.dataset.state = refusals[answer.status] ?? "The unit has no room for another viewer now.";
            return;
        }
        // A camera that this user must not see sends nothing and gets no tile.
        for await (const picture of pictures(answer, part => speaker.play(part))) {
            heard = performance.now();
            const age = heard - picture.clock;
            leastAge.set(picture.camera, Math.min(leastAge.get(picture.camera) ?? age, age));
            if (age < leastAge.get(picture.camera) + LATE) {
                lateSince = 0; // so it isn't the line that holds others back
            } else if (heard > (lateSince ||= heard) + CATCHES_UP && size !== SIZES.at(-1)) {
                smaller += 1;
                return;
            }
            const tile = wall.tile(picture.camera);
            const taken = { ...picture, zone: picture.offset === home ? "" : picture.locale };
            only ? showInStep(tile, taken) : tile.show(taken);
            showMarks(tile);
            if (!only && !seesAll) {
                sessionStorage.setItem("cameras", JSON.stringify([...wall.tiles.keys()]));
            }
        }
    } finally {
        clearInterval(silence);
        clearTimeout(trial);
    }
}

function checkTimes() {
    wall.tiles.forEach(tile => {
        tile.checkAge();
        tile.markFar(ahead + performance.now(), FAR);
    });
}

setInterval(checkTimes, 500);
page.dataset.state = "Waiting for pictures …";
keep(show);
setInterval(() => document.hidden || readClock().catch(() => {}), MINUTE);
watch(MARKS.flatMap(({ variables }) => variables), values => {
    values.forEach((value, name) => known.set(name, value));
    wall.tiles.forEach(showMarks);
});
if (only) {
    showTools();
    showDay();
    showPad(document.getElementById("beside"), only).catch(() => {}); // who may not move it sees none
} else {
    document.querySelector(".frame").append(fullScreen());
}
