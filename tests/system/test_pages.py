"""The unit's pages as a browser sees them, once their scripts have run."""

import contextlib
import ftplib
import glob
import hashlib
import html
import http.server
import io
import os
import pathlib
import re
import signal
import socket
import subprocess
import tempfile
import threading
import time
import unittest

from test_recorder import recorded, seconds_shown, value
from test_storing import record_little
from test_web import curl
from unit import NO_CAMERAS, PATIENCE, SMALL_CAMERAS, Unit, becomes_true, put

# Saves settings as the pages do, and shows what they would say.
SAVING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><script type="module">
import { save } from "/unit.js";
for (const [name, value] of [["c_title[1]", 'Gate "north" & <b>'], ["c_title[1]", '"North" gate'],
        ["c_title[1]", "x".repeat(40)], ["site_id", ""],
        ["nothing_such", "1"], ["live_cam", "1"], ["baudrate[0]", "7"], ["https_pass_phrase", "secret"]]) {
    const outcome = await save(name, value).catch(refusal => refusal.message);
    document.querySelector("pre").append(`${name}: ${outcome}\n`);
}
</script>"""
SAVED = """c_title[1]: Saved
c_title[1]: Saved
c_title[1]: Not changed: c_title[1] takes at most 30 bytes of text
site_id: Saved
nothing_such: The unit has no setting of this name.
live_cam: Not changed: live_cam can't be set
baudrate[0]: Not changed: baudrate[0] takes 110 to 1000000
https_pass_phrase: Taken over; it is never shown
"""

# Has the same page open twice, ticks another box in each, and tells what the unit then holds.
TWICE = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe></iframe><iframe></iframe><script type="module">
import { variables } from "/unit.js";
const until = async condition => {
    while (!condition()) {
        await new Promise(done => setTimeout(done, 50));
    }
};
for (const [path, first, second, variable] of [["alarms", "Protect the", "Put pictures", "alarm_mode"],
        ["upload", "Camera 1", "Camera 2", "webcam_mask"], ["recording", "Camera 1", "Camera 2", "override_rec_cam"],
        ["messages", "text message", "text message", "sms_enable"]]) {
    const boxes = [...document.querySelectorAll("iframe")].map((frame, index) => {
        frame.src = `/settings/${path}.html?${variable}`;
        return () => [...frame.contentDocument.querySelectorAll("main label")].findLast(label =>
            frame.contentDocument.URL.endsWith(variable) && label.textContent.trim().startsWith([first, second][index]));
    });
    await until(() => boxes.every(box => box()));
    for (const box of boxes) {
        box().querySelector("input").click();
        await until(() => box().parentElement.parentElement.textContent.includes("Saved"));
    }
    document.querySelector("pre").append(`${variable} ${[(await variables([variable])).get(variable)].flat()[0]}\n`);
}
</script>"""

# Gives camera 2 another source while a page still calls it drawn, lets that page remove the drawn ones, and tells what is left.
REMOVING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe src="/settings/cameras.html"></iframe><script type="module">
import { save, variables } from "/unit.js";
const page = () => document.querySelector("iframe").contentDocument;
const find = () => [...page().querySelectorAll("button")].find(({ textContent }) => textContent === "Remove them");
while (!find()) {
    await new Promise(done => setTimeout(done, 50));
}
await save("cam_mode[1]", "3");
find().click();
for (let modes = "2"; modes.startsWith("2"); await new Promise(done => setTimeout(done, 50))) {
    modes = (await variables(["cam_mode"])).get("cam_mode").slice(0, 4).join();
    document.querySelector("pre").textContent = `left ${modes}`;
}
</script>"""

# Tells once the page of events says that the unit records, and then what its head says.
LEAVING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe width="1000" src="/events.html"></iframe><script type="module">
import { change } from "/unit.js";
let isTold = false;
setInterval(() => {
    const head = document.querySelector("iframe").contentDocument.querySelector(".frame");
    if (!isTold && head?.querySelector(".reach").textContent.startsWith("Recording")) {
        isTold = true;
        change("site_id", "seen");
    }
    document.querySelector("pre").textContent = head?.innerText;
}, 200);
</script>"""

# Four windows have connections for their pictures and sleep for a day. Do they still have them when a fifth one asks?
SLEEPING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><script type="module">
const DAY = 86_400_000;
const [last, ...ports] = Array.from({ length: 5 }, () => new SharedWorker("/places.js", { type: "module" }).port);
const ask = (port, message, wanted) => new Promise(done => {
    port.onmessage = ({ data }) => wanted in data && done(data[wanted]);
    port.postMessage(message);
});
const askPlace = (port, now) => ask(port, { wantsPlace: true, now }, "place");
const first = await Promise.all(ports.map(port => askPlace(port, 0)));
await Promise.all(ports.map(port => ask(port, { names: ["site_id"], isAlive: true, hasPlace: true, now: DAY }, "values")));
document.querySelector("pre").textContent = `${first}, then ${await askPlace(last, DAY)}`;
</script>"""

# Types into fields as a person does, leaves their pages without leaving the fields, and tells what the unit then holds.
TYPING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe width="1000" height="700"></iframe><script type="module">
import { variables } from "/unit.js";
const frame = document.querySelector("iframe");
const until = async look => {
    for (let found;; await new Promise(done => setTimeout(done, 50))) {
        if ((found = await look())) {
            return found;
        }
    }
};
for (const [path, name, typed, variable, expected] of [["settings/system", "Name of this unit", "Harbour", "site_id", "Harbour"],
        ["settings/alarms", "Switch on relay", "3", "alarm_mode", "256"],
        ["settings/cameras", "Password", "secret", "ip_cam_type_user", "anna,,anna"], ["camera", "", "Gate", "c_title", "Gate,"]]) {
    frame.src = `/${path}.html?camera=6&cam=1`;
    const field = await until(() => name ? [...frame.contentDocument.querySelectorAll("label.setting")].find(label =>
        frame.contentDocument.URL.includes(path) && label.textContent.startsWith(name))?.querySelector("input")
        : frame.contentDocument.querySelector("input.name"));
    field.focus();
    field.select();
    frame.contentDocument.execCommand("insertText", false, typed);
    frame.contentWindow.location = "/settings.html";
    await until(async () => String((await variables([variable])).get(variable)).startsWith(expected));
    document.querySelector("pre").append(`${variable} `);
}
</script>"""

# Changes one setting after the other as a person does, and tells what the unit then holds of all that belongs to it.
CHANGING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe width="1000" height="700"></iframe><script type="module">
import { variables } from "/unit.js";
const frame = document.querySelector("iframe");
const until = async look => {
    for (let found;; await new Promise(done => setTimeout(done, 50))) {
        if ((found = look())) {
            return found;
        }
    }
};
for (const [page, name, wanted, ...kept] of [
        ["alarms.html?alarm=2", "Cause", "35", "zone_base[1]", "alarm_mode[1]", "vmd_enable[0]", "vmd_mode[2]", "vmd_chan3[6]"],
        ["alarms.html?alarm=2#", "Record Camera 2", true, "zone_cams_lo[1]", "alarm_mode[1]"],
        ["motion.html?camera=2", "Motion is an alarm", "16", "vmd_enable[0]", "vmd_mode[1]", "vmd_chan2[6]"],
        ["recording.html", "Pictures a second", "3", "global_rec_rate[0]", "global_rec_rate[1]", "global_rec_rate[2]"],
        ["cameras.html?camera=5", "Where its pictures", "3", "cam_mode[4]", "ipc_recode_mask[0]"],
        ["sound.html", "Camera 6", true, "aud_rec_mask[0]"],
        ["cameras.html?camera=5", "Address of its", "rtsp://op:se%40cret@127.0.0.9/film", "ip_cam_url[4]", "ip_cam_type[4]",
            "ip_cam_type_user[2]"]]) {
    frame.src = `/settings/${page}`;
    const field = await until(() => frame.contentDocument.URL.endsWith(page) && [...frame.contentDocument.querySelectorAll(
        "label.setting")].find(label => label.textContent.startsWith(name))?.querySelector("input, select"));
    field[wanted === true ? "checked" : "value"] = wanted;
    field.dispatchEvent(new Event("change"));
    const parts = kept.map(variable => variable.match(/\\w+/g));
    await until(() => field.closest(".setting").querySelector("output")?.textContent.startsWith("Saved") || !field.isConnected);
    const values = await variables(parts.map(([variable]) => variable));
    document.querySelector("pre").append(`${name}: ${parts.map(([variable, index]) => values.get(variable)[index]).join(" ")}\\n`);
}
</script>"""

CHANGED = """Cause: 35 6291456 4 99328 12
Record Camera 2: 2 6291460
Motion is an alarm: 6 2069 12
Pictures a second: 3 3 3
Where its pictures: 3 16
Camera 6: 512
Address of its: rtsp://127.0.0.9/film JPEG_5 op
"""

# Adds a camera on the network as a person does, and tells its number, its address and all log-ins.
ADDING_CAMERA = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe src="/settings/cameras.html"></iframe><script type="module">
import { variables } from "/unit.js";
const until = async look => {
    for (let found;; await new Promise(done => setTimeout(done, 50))) {
        if ((found = look())) {
            return found;
        }
    }
};
const find = (what, words) => [...document.querySelector("iframe").contentDocument?.querySelectorAll(what) ?? []]
    .find(({ textContent }) => words.test(textContent));
(await until(() => find("button:not([hidden])", /^Add a camera/))).click();
const number = (await until(() => find("option", /: new$/))).value;
const source = find("label.setting", /^Where its pictures/).querySelector("select");
source.value = 3;
source.dispatchEvent(new Event("change"));
await until(() => find("label.setting", /^Address of its/));
const values = await variables(["ip_cam_url", "ip_cam_type_user"]);
document.querySelector("pre").textContent =
    `camera ${number} at "${values.get("ip_cam_url")[number - 1]}", log-ins "${values.get("ip_cam_type_user").join("")}"`;
</script>"""

# Gives the only user a new password as a person does, and tells once the page is there again.
RENEWING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe width="1000" height="700" src="/settings/users.html"></iframe>
<script type="module">
const frame = document.querySelector("iframe");
const find = text => [...frame.contentDocument.querySelectorAll("button")].find(({ textContent }) => textContent === text);
while (!find("Change password") || frame.contentDocument.readyState !== "complete") {
    await new Promise(done => setTimeout(done, 50));
}
find("Change password").click();
const form = frame.contentDocument.querySelector("#change form");
form.password.value = form.again.value = "new";
frame.onload = () => document.querySelector("pre").textContent = "changed";
find("Change").click();
</script>"""

# Somebody changes his own password.
OWN_PASSWORD = b"""<!DOCTYPE html><meta charset="utf-8"><script type="module">
import page from "/settings/password.js";
page.show(document.body);
const form = document.querySelector("form");
for (const [name, value] of Object.entries({ user: "guard", old: "secret", password: "new", again: "new" })) {
    form.elements[name].value = value;
}
form.requestSubmit();
</script>"""

# Makes somebody who sees all cameras and changes nothing.
ADDING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe src="/settings/users.html"></iframe><script type="module">
const find = name => document.querySelector("iframe").contentDocument.querySelector(name);
while (!find("#people .setting")) {
    await new Promise(done => setTimeout(done, 50));
}
const form = find("#add");
form.user.value = "viewer";
form.password.value = form.again.value = "secret";
form.requestSubmit();
while (!find("#outcome").textContent) {
    await new Promise(done => setTimeout(done, 50));
}
document.querySelector("pre").textContent = find("#outcome").textContent;
</script>"""

# The first of the users deletes himself. Then the page is loaded again, and asks who he is.
GOING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe src="/settings/users.html"></iframe><script type="module">
const frame = document.querySelector("iframe");
const find = () => [...frame.contentDocument.querySelectorAll("button")].find(({ textContent }) => textContent === "Delete");
while (!find()) {
    await new Promise(done => setTimeout(done, 50));
}
frame.contentWindow.confirm = () => true;
frame.contentWindow.addEventListener("beforeunload", () => { document.querySelector("pre").textContent = "gone"; });
find().click();
</script>"""

# Opens only some UDP ports on the page of the firewall, and tells which the unit then lets through.
RULES = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe src="/settings/firewall.html"></iframe><script type="module">
import { variables } from "/unit.js";
const page = () => document.querySelector("iframe").contentDocument;
for (let button; !document.querySelector("pre").textContent.includes("39001"); await new Promise(done => setTimeout(done, 200))) {
    if ((button = page().querySelector(".actions button"))) {
        page().querySelectorAll("input")[1].value = "161, 39000-39001";
        button.click();
    }
    const values = await variables(["firewall_udp_min", "firewall_udp_max"]);
    document.querySelector("pre").textContent = [...values.values()].map(ports => ports.slice(0, 3)).join(" ");
}
</script>"""

# Shows what stands in the time line of camera 1 at the beginning, in the middle and at the end of what is recorded, and
# whether the page of recordings plays on from the beginning to what comes after the middle. Then whether an old part that is
# protected counts for how far back they reach.
PAUSE = b"""<!DOCTYPE html><meta charset="utf-8"><link rel="stylesheet" href="/style.css"><div id="time"></div><pre></pre>
<iframe width="1000" height="700"></iframe><script type="module">
import { Timeline, reach, recorded } from "/timeline.js";
import { LocalTime } from "/unit.js";
const parts = await recorded(0, 2 ** 31 - 2);
const [from, to] = [parts[0].start, parts.at(-1).end];
const kept = { ...parts[0], start: from - 9000, expiry: to + 1 };
const line = new Timeline(document.getElementById("time"), { cameras: [{ number: 1, name: "" }], zone: new LocalTime("0,0") });
line.show(from, to);
const frame = document.querySelector("iframe");
frame.src = `/recordings.html?time=${from}`;
let played = false;
setInterval(() => {
    const page = frame.contentDocument;
    if (page.querySelector("time")?.textContent && page.querySelector("[data-do=play]").title.startsWith("Play")) {
        page.querySelector("[data-do=play]").click();
    }
    played ||= Date.parse(page.querySelector("#moment")?.value + "Z") / 1000 > (from + to) / 2;
    const pen = line.canvas.getContext("2d");
    const colors = [from, (from + to) / 2, to - 1].map(time =>
        pen.getImageData(line.x(time), line.canvas.height - 11, 1, 1).data.join());
    document.querySelector("pre").textContent = `recorded ${colors[0] === colors[2]}, pause ${colors[0] !== colors[1]}, played ${played}, `
        + `protected parts left out ${reach([kept, ...parts], to).first === from}`;
}, 200);
</script>"""

# Prepares the blank disk as a person does, and shows what was asked and what the page says.
PREPARING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe width="1000" height="700"></iframe>
<script type="module">
const frame = document.querySelector("iframe");
frame.src = "/settings/disks.html";
let asked = "";
let button;
setInterval(() => {
    frame.contentWindow.confirm = question => (asked += question, true);
    const page = frame.contentDocument;
    if (!button) {
        button = [...page.querySelectorAll("button")].find(({ textContent }) => textContent === "Prepare");
        button?.click();
    }
    document.querySelector("pre").textContent = asked + page.querySelector("main")?.innerText;
}, 200);
</script>"""

# Marks a stretch and saves it as a video, again and again, as the browser that already gets videos.
FETCHING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe width="1000" height="700"></iframe>
<script type="module">
localStorage.browser = "77";
const frame = document.querySelector("iframe");
frame.src = "/recordings.html?cams=1";
setInterval(() => {
    const page = frame.contentDocument;
    if (!page.querySelector(".camera time")?.textContent) {
        return;
    }
    const save = [...page.querySelectorAll("#files a")].find(({ textContent }) => textContent === "Save video");
    document.querySelector("pre").textContent = page.querySelector("#outcome").textContent;
    if (save) {
        save.click();
    } else {
        page.querySelector("[data-do=to]").click();
        page.body.dispatchEvent(new frame.contentWindow.KeyboardEvent("keydown", { key: "ArrowLeft", bubbles: true }));
        page.querySelector("[data-do=from]").click();
    }
}, 1000);
</script>"""

# Draws a frame over the road of camera 1's recording, as a hand does it, and goes to what moved there last.
MOVING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe width="1000" height="700"></iframe>
<script type="module">
const frame = document.querySelector("iframe");
frame.src = "/recordings.html?cams=1";
let time = "";
setInterval(() => {
    const page = frame.contentDocument;
    document.querySelector("pre").textContent = page.body.innerText;
    const moved = page.querySelector("#moved");
    const box = page.querySelector("canvas");
    if (!moved || !box?.clientHeight || !page.querySelector(".camera time").textContent) {
        return;
    }
    if (!page.querySelector(".asked") || !/^($|Looking|Something)/.test(moved.textContent)) {
        moved.textContent = "";
        frame.contentWindow.HTMLElement.prototype.setPointerCapture = () => {};
        const { left, top, width, height } = box.getBoundingClientRect();
        for (const [type, x, y] of [["down", 0.2, 0.68], ["move", 0.5, 0.7], ["move", 0.8, 0.8], ["up", 0.8, 0.8]]) {
            box.dispatchEvent(new frame.contentWindow.PointerEvent(`pointer${type}`, { bubbles: true, isPrimary: true,
                clientX: left + x * width, clientY: top + y * height }));
        }
    } else if (moved.textContent.startsWith("Something")) {
        time ||= page.querySelector("#moment").value;
        const back = page.querySelector("[data-do=movedBefore]");
        if (back.offsetParent) { // people see it
            back.click();
        }
        document.querySelector("pre").textContent = `${moved.textContent}, earlier ${page.querySelector("#moment").value < time}`;
    }
}, 500);
</script>"""

# Clicks the loudspeaker of a page, and tells what comes out of it in the first seconds. A gap would be as long as a piece of
# sound, or as the time between two. Tells also which second a recording is played from: an earlier one would be waited for.
HEARING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe width="1000" height="700"></iframe>
<script type="module">
const frame = document.querySelector("iframe");
const pause = time => new Promise(done => setTimeout(done, time));
let ears = null;
let played = "";
function listen(page) {
    const { AudioNode, AnalyserNode, fetch } = page;
    page.fetch = (path, options) => {
        played = path.match(/control=PLAY.*time=(\\d+)/)?.[1] ?? played;
        return fetch(path, options);
    };
    const connect = AudioNode.prototype.connect;
    AudioNode.prototype.connect = function (to) {
        if (to === this.context.destination) {
            ears = new AnalyserNode(this.context, { fftSize: 16384 });
            connect.call(this, ears);
        }
        return connect.call(this, to);
    };
}
async function hear(path) {
    await new Promise(done => {
        frame.onload = done;
        frame.src = path;
    });
    let button;
    while (!(button = frame.contentDocument?.querySelector(".sound:not([hidden])")) ||
        !frame.contentDocument.querySelector(".camera time")?.textContent) {
        await pause(50);
    }
    listen(frame.contentWindow);
    button.click();
    frame.contentDocument.querySelector("[data-do=play]")?.click();
    const samples = new Float32Array(16384); // two seconds
    const findSound = () => {
        ears.getFloatTimeDomainData(samples);
        return samples.findIndex(sample => Math.abs(sample) > 0.01);
    };
    for (let looks = 0; looks < 400 && findSound() < 0; ++looks) {
        await pause(50);
    }
    await pause(1500);
    const heard = findSound();
    let silence = 0, longest = 0;
    for (const sample of samples.subarray(heard)) {
        silence = Math.abs(sample) > 0.01 ? 0 : silence + 1;
        longest = Math.max(longest, silence);
    }
    return `${heard >= 0 && longest < 80 ? "sound" : "silence"}, gap ${longest / 8} ms`;
}
for (;;) {
    const live = await hear("/camera.html?cam=1");
    const time = Math.floor(Date.now() / 1000) - 10;
    const recorded = await hear(`/recordings.html?cams=1&time=${time}`);
    document.querySelector("pre").textContent = `live ${live}; recorded ${recorded}, from ${played - time} s on`;
}
</script>"""

# What the viewer of archives shows of a recording that begins between two key pictures, and of one that is cut off
VIEWING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe></iframe><script type="module">
const frame = document.querySelector("iframe");
await new Promise(done => Object.assign(frame, { onload: done, src: "/viewer.html" }));
for (;;) {
    const file = await fetch("/hdd0/video/DIR00000/VID00001.PAR").then(answer => answer.blob());
    await frame.contentWindow.open([new File([file.slice(0, 4096)], "cut.PAR"), new File([file], "whole.PAR")]);
    const pictures = frame.contentDocument.querySelectorAll("canvas:not([hidden])").length;
    document.querySelector("pre").textContent = `${pictures} pictures, ${frame.contentDocument.querySelector("#told").textContent}`;
    await new Promise(done => setTimeout(done, 1000));
}
</script>"""

# Makes a word of the second till an alarm, as somebody does on the page.
CHOOSING = b"""<!DOCTYPE html><meta charset="utf-8"><pre></pre><iframe src="/settings/alarms.html?alarm=5"></iframe>
<script type="module">
const frame = document.querySelector("iframe");
async function put(name, value) {
    const find = () => [...frame.contentDocument?.querySelectorAll(".setting") ?? []].find(row => row.textContent.startsWith(name));
    while (!find() || getComputedStyle(find()).display === "none") {
        await new Promise(done => setTimeout(done, 50));
    }
    const input = find().querySelector("input, select");
    input.value = value;
    input.dispatchEvent(new Event("change"));
    while (find().querySelector("output").textContent !== "Saved") {
        await new Promise(done => setTimeout(done, 50));
    }
}
await put("Cause", 130);
await put("Only lines with", "NO SALE");
await put("It counts", 16);
document.querySelector("pre").textContent = "chosen";
</script>"""

# Presses one button for the lens after the other, as a hand does it, and tells how the unit is asked to move it.
PADDING = b"""<!DOCTYPE html><meta charset="utf-8"><div></div><pre></pre><script type="module">
import { showPad } from "/pad.js";
const pause = () => new Promise(done => setTimeout(done, 50));
const ask = window.fetch;
let zooms = [];
window.fetch = (path, options) => {
    if (!path.includes("/telemetry.cgi")) {
        return ask(path, options);
    }
    if (options.body) { // it moves the camera
        zooms.push(Number(options.body.get("zoom")));
    }
    return Promise.resolve(new Response('{"status":"Success","protocol":17,"positions":[1,7],"menu":""}'));
};
HTMLElement.prototype.setPointerCapture = () => {};
await showPad(document.querySelector("div"), 1);
for (const title of ["Zoom out", "Zoom in", "Zoom out"]) {
    const button = document.querySelector(`[title="${title}"]`);
    zooms = [];
    button.dispatchEvent(new PointerEvent("pointerdown"));
    button.focus();
    while (zooms.length < 3) {
        await pause();
    }
    button.dispatchEvent(new PointerEvent("lostpointercapture"));
    while (zooms.at(-1) !== 0) {
        await pause();
    }
    document.querySelector("pre").append(`${title} ${zooms[2]}, `);
}
</script>"""

# Opens each page that the test names, and tells what it shows until that is what the test waits for.
SHOWING = b"""<!DOCTYPE html><meta charset="utf-8"><body><iframe width="1200" height="900"></iframe><script type="module">
const frame = document.querySelector("iframe");
async function ask(path, options) {
    await new Promise(done => setTimeout(done, 50));
    return fetch(location.hash.slice(1) + path, options).then(answer => answer.text()).catch(() => "");
}
for (;;) {
    const path = await ask("");
    if (path) {
        await new Promise(done => Object.assign(frame, { onload: done, src: path }));
    }
    // The browser's own page of an error has none: then the test names this page again.
    for (let body; path && (body = frame.contentDocument?.documentElement?.outerHTML);) {
        if (await ask(path, { method: "POST", body }) === "seen") {
            break;
        }
    }
}
</script>"""


class Listener(http.server.BaseHTTPRequestHandler):
    """Tells the browser which page comes next, and hears from it what that shows."""

    def do_GET(self):
        self.answer(next(iter(self.server.expected), "").encode())

    def do_POST(self):
        shown = html.unescape(self.rfile.read(int(self.headers["Content-Length"])).decode())
        expected = self.server.expected
        self.server.latest = shown
        answer = b"not yet"
        is_filled = 'class="filling"' not in shown  # before, nobody sees it
        if self.path not in expected or (is_filled and re.search(expected[self.path], shown)):
            expected.pop(self.path, None)
            answer = b"seen"
        self.answer(answer)

    def answer(self, answer):
        self.send_response(200)
        self.send_header("Access-Control-Allow-Origin", "*")
        self.send_header("Content-Length", str(len(answer)))
        self.end_headers()
        self.wfile.write(answer)

    def log_message(self, *_):
        pass


def chromium(profile):
    options = ["--headless", "--disable-gpu", "--disable-background-networking", "--disable-component-update",
               "--disable-sync", "--no-first-run", "--autoplay-policy=no-user-gesture-required",
               "--remote-debugging-port=0"]  # which keeps it running
    if os.geteuid() == 0:
        options.append("--no-sandbox")  # the browser won't start as root with it
    return ["chromium", *options, f"--user-data-dir={profile}"]


def webkit(profile):
    """The engine of every browser on a phone that Debian's libwebkit2gtk has too"""
    screen = 'mkfifo screen && { Xvfb -ac -displayfd 3 3>screen & } && read number <screen && DISPLAY=:$number exec "$@"'
    return ["sh", "-c", f"cd {profile} && {screen}", "webkit", *glob.glob("/usr/lib/*/webkit2gtk-4.1/MiniBrowser"), "--private"]


def publish(unit, pages={}):
    """Puts these pages onto a unit that nobody has closed yet, and the one that shows them."""
    with ftplib.FTP() as files:
        files.connect(unit.address, unit.port(21), PATIENCE)
        files.login()
        for name, page in {"showing.html": SHOWING, **pages}.items():
            files.storbinary(f"STOR {name}", io.BytesIO(page))


@contextlib.contextmanager
def opened(unit, login="", browser=chromium):
    """A browser, as a function that opens these pages until each shows its text. It returns what the last one shows if it
    doesn't. "login" is "NAME:PASSWORD@"."""
    with (http.server.ThreadingHTTPServer(("127.0.0.1", 0), Listener) as listener,
          tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as profile):
        listener.expected = {}
        listener.latest = "nothing"
        threading.Thread(target=listener.serve_forever, daemon=True).start()

        def shows_not(expected):
            listener.expected = dict(expected)
            while (left := len(listener.expected)) and becomes_true(lambda: len(listener.expected) < left):
                pass
            return (listener.expected, listener.latest) if left else None

        address = f"http://{login}127.0.0.1:{unit.port(80)}/showing.html#http://127.0.0.1:{listener.server_port}"
        running = subprocess.Popen([*browser(profile), address], env=os.environ | {"TMPDIR": profile},
                                   stdout=subprocess.DEVNULL, stderr=subprocess.DEVNULL, start_new_session=True)
        try:
            yield shows_not
        finally:
            os.killpg(running.pid, signal.SIGKILL)
            running.wait()
            listener.shutdown()


def not_shown(unit, expected, **how):
    with opened(unit, **how) as shows_not:
        return shows_not(expected)


def seconds_recorded(unit):
    times = re.findall(rb", (\d+), (\d+), \d+, \d+, 0x", unit.get("/vparts.cgi?format=csv")[2])
    return int(times[-1][1]) - int(times[0][0]) if times else 0


def has_recorded_all(unit):
    """Something of each of its four cameras"""
    return re.search(rb"0x0*F\b", unit.get("/vparts.cgi?format=csv")[2])


class Pages(unittest.TestCase):
    def test_scripts_fill_in_what_the_unit_says(self):
        shown = {
            "/settings.html": r"(?s)Cameras and recordings.*When something happens.*This unit",
            "/settings/logs.html?log=log": "The unit started",
            "/settings/variables.html": "cam_mode",
            "/settings/users.html": "nobody has an account",
            "/settings/system.html": "Time zone",
            "/settings/disks.html": "Records video",
            "/settings/motion.html": "Motion is an alarm",
            "/settings/recording.html": r" minutes?, from ",
            "/settings/messages.html": "The unit has started",
            "/settings/centre.html": "Second centre",
            "/settings/sound.html": r"(?s)Record sound.*message00",
            "/settings/alarms.html": "Record Camera 4 as at an alarm",
            "/settings/upload.html": r"(?s)Now.*Off</output>.*Cameras",
            "/settings/site.html": r"(?s)Not set</output>.*Sunday",
            "/settings/archive.html": r"(?s)>USB drive 0</option>.*discs are images.*Events, to a drive\. The drive isn't there.*>Stop<",
            "/events.html?kind=system": r'(?s)href="/events.html"[^>]*>Alarm<.*>Archive waits<.*Back door<.*The unit was switched on',
            "/recordings.html": r"(?s)Picture of camera 4.*Choose where the stretch",
            "/camera.html?cam=99": r"There is no camera 99\.",
        }
        with Unit() as recorder:
            publish(recorder)
            record_little(recorder)
            # A clock that was a day ahead for a while makes the recordings reach back no further.
            for ahead in 86400, 0:
                clock = int(time.time()) + ahead
                recorder.get(f"/settings.frm?current_julian={clock}&NOCACHE=1")
                recorded = f"/vparts.cgi?format=csv&time={clock}&range=3600"
                self.assertTrue(becomes_true(lambda: b"VID" in recorder.get(recorded)[2]))
            alarm = "alarm_title[0]=Back+door&zone_base[0]=65&alarm_mode[0]=16&system_zone_input_mask[0]=1"
            recorder.get(f"/settings.frm?{alarm}&drive_dload=1&NOCACHE=1")

            self.assertIsNone(not_shown(recorder, shown))

    def test_a_browser_built_on_webkit_shows_pictures(self):
        picture = r'(?s)class="date">20\d\d-.*Camera 4'  # there once one was drawn
        with Unit() as recorder:
            publish(recorder)
            record_little(recorder)
            self.assertTrue(becomes_true(lambda: has_recorded_all(recorder)))  # a page that is open finds no further ones
            self.assertIsNone(not_shown(recorder, {"/": picture, "/recordings.html": picture}, browser=webkit))

    def test_a_pause_is_no_recording_and_is_not_waited_for(self):
        def last_recorded():
            return [int(end) for end in re.findall(rb", \d+, (\d+), \d+, \d+, 0x", recorder.get("/vparts.cgi?format=csv")[2])][-1:]
        with Unit(*NO_CAMERAS[2:], "--movable-time") as recorder:
            publish(recorder, {"pause.html": PAUSE})
            self.assertTrue(becomes_true(last_recorded))
            before = last_recorded()[0]
            recorder.control("time +600")
            # The page looks at the second before the end.
            self.assertTrue(becomes_true(lambda: last_recorded()[0] > before + 603))
            self.assertIsNone(not_shown(recorder, {"/pause.html": "recorded true, pause true, played true, protected parts left out true"}))
            film = recorder.get(f"/replay_pic.cgi?format=asf&seq=1&time={before - 1}&duration=3600")[2]
            length = subprocess.run(["ffprobe", "-v", "error", "-show_entries", "format=duration", "-of", "csv=p=0", "-"],
                                    input=film, capture_output=True, check=True).stdout
            self.assertLess(float(length), 300)

    def test_recordings_keep_their_hour_and_name_when_the_clocks_and_the_name_change(self):
        def told():
            film = recorder.get(f"/replay_pic.cgi?format=asf&seq=1&time={moment}&duration=1")
            picture = recorder.get(f"/arc_pic.cgi?seq=1&local={moment + offset}")[2]
            return film[1]["Content-Disposition"], re.search(rb"\nTime: (\S+)", picture)[1]
        with Unit(*NO_CAMERAS[2:], "--movable-time") as recorder:
            publish(recorder, {"viewing.html": VIEWING.replace(b"VID00001", b"VID00000")})
            recorder.console("svars timezone_data berlin")
            self.assertTrue(becomes_true(lambda: seconds_recorded(recorder) > 4))
            moment, offset = recorded(recorder)[0][0] + 2, int(value(recorder, "utc_offset"))
            before = told()
            recorder.console("svars c_title Gate")
            change = next(time for time in map(int, re.findall(r";(\d+)", value(recorder, "utc_offsets"))) if time > moment)
            recorder.control(f"time +{change - moment}")
            self.assertTrue(becomes_true(lambda: int(value(recorder, "utc_offset")) != offset))
            self.assertEqual(told(), before)
            clock = time.strftime("%Y-%m-%d %H:%M:%S", time.gmtime(moment + offset))
            later = time.strftime("%Y-%m-%d %H:", time.gmtime(change + int(value(recorder, "utc_offset"))))
            recorder.control("disc blank dvd")
            recorder.get(f"/manual_archive.cgi?request=archive&destination=cd&ranges={moment}-{change + 1}-0x1-0x0")
            self.assertTrue(becomes_true(lambda: len(recorded(recorder)) > 1))  # the first partition is complete
            self.assertIsNone(not_shown(recorder, {
                f"/recordings.html?time={moment}": f'aria-valuetext="{clock}"',
                "/viewing.html": f"pictures, {clock[:-5]}.* to {later}"}))  # a copy of that very night

    def test_a_damaged_copy_leaves_the_others_to_be_seen(self):
        with Unit() as recorder:
            now = int(time.time())
            self.assertTrue(becomes_true(lambda: all(seconds_shown(recorder, camera, now) for camera in range(1, 5))))
            recorder.control("disc blank dvd")
            wish = f"request=archive&destination=cd&ranges={now}-{now + 1}-0x1-0x0"  # begins another partition
            self.assertTrue(becomes_true(lambda: b"OK" in recorder.get(f"/manual_archive.cgi?{wish}")[2]))
            second = lambda: next(iter(recorded(recorder)[1:]), (0, 0))
            self.assertTrue(becomes_true(lambda: second()[1] > second()[0] + 10))  # with key pictures of all cameras
            recorder.stop()
            put(recorder, {"showing.html": SHOWING, "viewing.html": VIEWING})
            recorder.start()
            self.assertIsNone(not_shown(recorder, {"/viewing.html": "4 pictures, .*left out: cut.PAR"}))

    def test_a_frame_over_the_road_finds_the_cars(self):
        with Unit(*NO_CAMERAS[2:]) as recorder:
            publish(recorder, {"moving.html": MOVING})
            self.assertTrue(becomes_true(lambda: seconds_recorded(recorder) > 20))  # the page begins near the end
            self.assertIsNone(not_shown(recorder, {"/moving.html": r"Something moved there (once|\d+ times), earlier true"}))

    def test_videos_leave_the_browser_connections_for_the_rest(self):
        def under_way():
            return recorder.get("/variable.cgi?variable=films_under_way")[2]
        def read_slowly(film):
            while not ended.wait(0.2) and film.recv(1000):
                pass
        with Unit(*NO_CAMERAS[2:]) as recorder, contextlib.ExitStack() as films:
            publish(recorder, {"fetching.html": FETCHING})
            self.assertTrue(becomes_true(lambda: seconds_recorded(recorder) > 20))  # the page jumps back from the end
            ended = threading.Event()
            for _ in range(2):
                film = films.enter_context(socket.socket())
                film.setsockopt(socket.SOL_SOCKET, socket.SO_RCVBUF, 4096)  # most of it waits at the unit
                film.connect((recorder.address, recorder.port(80)))
                film.sendall(b"GET /replay_pic.cgi?format=asf&seq=1&id=77&time=1 HTTP/1.0\r\n\r\n")
                reader = threading.Thread(target=read_slowly, args=(film,))
                reader.start()
                films.callback(reader.join)
                films.callback(ended.set)
            self.assertTrue(becomes_true(lambda: b"77,77" in under_way()))
            self.assertIsNone(not_shown(recorder, {"/fetching.html": "<pre>2 videos are still on their way"}))
            films.close()
            self.assertTrue(becomes_true(lambda: b"77" not in under_way()))

    def test_a_new_disk_is_prepared_after_a_question(self):
        with tempfile.NamedTemporaryFile() as blank:
            blank.truncate(64 << 20)
            with Unit(*NO_CAMERAS, "--movable-time", "--disk", f"1={blank.name}") as recorder:
                publish(recorder, {"preparing.html": PREPARING})
                recorder.control("disk 0 failing 1")
                recorder.control("disk 0 temperature 41")
                recorder.console("drive check dh0")
                self.assertIsNone(not_shown(recorder, {
                    "/preparing.html": r"(?s)Format Disk 1 \(0.1 GB\)\?.*lost.*Disk 0.*expected to fail soon, 41 °C.*"
                                       r"Disk 1\s.*Ready.*Health: unknown.*Record here.*Disk 1 is ready"}))
                recorder.get("/drv_alloc.cgi?table=drv&action=allocate&auto_create=true&mountpoint=/hdd1")
                recorder.stop()
                recorder.start()
                recorder.control("disk 1 remove")

                def misses_disk_1():
                    recorder.control("time +60")  # it is looked after once a minute
                    return recorder.get("/variable.cgi?variable=drv_alloc_failures")[2].startswith(b"0,1")

                self.assertTrue(becomes_true(misses_disk_1))
                self.assertIsNone(not_shown(recorder, {
                    "/settings/disks.html": "(?s)>A disk that records is missing or fails<.*Disk 1<.*Missing"}))

    def test_a_click_lets_one_hear_a_camera(self):
        with Unit(*NO_CAMERAS[2:], "--microphone", "1=tone") as recorder:
            recorder.stop()
            put(recorder, {"showing.html": SHOWING, "hearing.html": HEARING})
            recorder.start()
            recorder.console("svars aud_rec_mask[0] 1")
            self.assertIsNone(not_shown(recorder, {"/hearing.html": "live sound.*recorded sound.* from 0 s on"}))

    def test_an_account_that_lacks_a_camera_finds_only_its_password(self):
        def account(name, cameras, *options):
            password = hashlib.md5(f"{name}:Web:secret".encode()).hexdigest()
            asked = f"realm=Web&username={name}&password={password}&livecams={cameras}&replaycams={cameras}&format=csv"
            return curl(recorder, "/useradmin.cgi", "-d", asked, *options)
        with Unit(*SMALL_CAMERAS) as recorder:
            publish(recorder)
            self.assertTrue(becomes_true(lambda: has_recorded_all(recorder)))
            self.assertEqual(account("owner", "f" * 16), (200, b"OK"))
            self.assertEqual(account("guard", "3", "--digest", "-u", "owner:secret"), (200, b"OK"))
            self.assertIsNone(not_shown(recorder, {
                "/settings.html": r"(?s)My password.*can't change the unit",
                "/settings/users.html": "can't change the unit",
                "/recordings.html": r'(?s)class="keeps" hidden.*',
                "/events.html": r'(?s)<span class="state">The site is not set<.*value="1">Camera 1</option>'
                                r'<option value="2">Camera 2</option></select>',
            }, login="guard:secret@"))

    def test_accounts_of_one_person_change_and_go_as_one(self):
        with Unit(*NO_CAMERAS) as recorder:
            publish(recorder, {"own.html": OWN_PASSWORD, "adding.html": ADDING, "going.html": GOING})
            for realm, user, cameras, *other in (
                    ("Web", "owner", "f" * 16), ("Web", "boss", "f" * 16), ("Web", "guard", "1"), ("FTP", "guard", ""),
                    ("Telnet", "guard", "", "other"), ("Telnet", "owner", ""), ("Admin+FTP", "owner", "")):
                word = "".join(other) or "secret"
                password = hashlib.md5(f"{user}:{realm.replace('+', ' ')}:{word}".encode()).hexdigest()
                asked = f"realm={realm}&username={user}&password={password}&livecams={cameras}&replaycams={cameras}"
                curl(recorder, "/useradmin.cgi", "-d", asked, "--digest", "-u", "owner:secret")
            self.assertIsNone(not_shown(recorder, {"/own.html": ">Changed, but not for Telnet and SSH: "}, login="guard:secret@"))
            with ftplib.FTP() as files:
                files.connect(recorder.address, recorder.port(21), PATIENCE)
                files.login("guard", "new")
            self.assertIsNone(not_shown(recorder, {"/adding.html": "<pre>viewer has been added"}, login="owner:secret@"))
            accounts = curl(recorder, "/userdetails.cgi?realm=Web", "--digest", "-u", "owner:secret")[1]
            self.assertRegex(accounts, b"viewer,0{15}f,0{15}f")
            self.assertEqual(curl(recorder, "/seclog.cgi?n_records=0", "--digest", "-u", "viewer:secret")[0], 403)
            self.assertIsNone(not_shown(recorder, {"/going.html": "<pre>gone"}, login="owner:secret@"))
            left = [curl(recorder, f"/userdetails.cgi?realm={realm}", "--digest", "-u", "boss:secret")[1]
                    for realm in ("Web", "Telnet", "Admin+FTP")]
            self.assertEqual([b"owner" in users for users in left], [False] * 3)
            self.assertIn(b"boss", left[0])

    def test_two_windows_undo_nothing_of_each_other(self):
        with Unit(*SMALL_CAMERAS) as recorder:
            publish(recorder, {"twice.html": TWICE, "removing.html": REMOVING})
            self.assertTrue(becomes_true(lambda: recorder.get("/variable.cgi?variable=drawn_cams")[2].startswith(b"15")))
            self.assertIsNone(not_shown(recorder, {
                "/twice.html": "alarm_mode 96\nwebcam_mask 3\noverride_rec_cam 4294967292\nsms_enable 258",
                "/removing.html": "left 0,3,0,0"}))

    def test_the_lamp_tells_what_is_wrong(self):
        slow = "Pictures are lost: this machine is too slow"  # which a busy one tells, too
        def shown(settings, *causes):
            recorder.get(f"/settings.frm?{settings}&NOCACHE=1")
            lamp = f'class="lamp"[^>]*>({slow}|{causes[0]})<.*class="all"{"" if causes[1:] else "[^>]*"}>'
            each = "".join(f"<a [^>]*>{cause}</a>" for cause in causes)
            self.assertIsNone(shows_not({"/settings.html": f'{lamp}<.*class="card">(<a [^>]*>{slow}</a>)?{each}'}))
        with Unit(*SMALL_CAMERAS, "--movable-time") as recorder, contextlib.ExitStack() as browser:
            publish(recorder)
            shows_not = browser.enter_context(opened(recorder))
            recorder.control("time +120")  # before, a mail may wait for its server
            recorder.get("/settings.frm?smtp_dial_profile=ETHER&smtp_recipient=a@x.org&smtp_mail_server=127.0.0.1:1&NOCACHE=1")
            recorder.console("\x1bM\\MAILTEST")
            mail = "Mail doesn't arrive: the server doesn't answer"
            shown("", mail)
            recorder.control("camera 2 none")
            shown("c_title[1]=Shop", "Shop gives no picture", mail)
            self.assertIsNone(shows_not({"/settings/cameras.html": '(?s)href="/settings/cameras.html">Shop .*>No picture: '}))
            recorder.control("camera 3 none")
            failed = "Shop and 1 more give no picture", mail
            shown("global_rec_rate=25,0,0", *failed)  # the site isn't set
            shown("global_rec_rate=0,0,0", "Nothing is recorded, not even at an alarm", *failed)
            shown("unset_rec_cam=0,0", *failed)  # nobody wants any recording
            recorder.get("/settings.frm?cam_mode[4]=3&ip_cam_url[4]=127.0.0.9&NOCACHE=1")
            self.assertIsNone(shows_not({"/settings/motion.html?camera=5": "doesn't look for motion"}))

    def test_nothing_is_called_recorded_that_no_disk_takes(self):
        with Unit(*SMALL_CAMERAS) as recorder, contextlib.ExitStack() as browser:
            publish(recorder)
            shows_not = browser.enter_context(opened(recorder))
            self.assertIsNone(shows_not({"/": 'class="recorded"'}))
            recorder.control("disk 0 remove")
            self.assertIsNone(shows_not({
                "/": r'(?s)^(?!.*class="recorded").*class="lamp"[^>]*>Not recording: there is no disk<.*class="date">20',
                "/settings/disks.html": "(?s)Disk 0<.*Missing"}))
            recorder.control("disk 0 insert")
            self.assertIsNone(shows_not({"/": 'class="recorded"'}))
            recorder.get("/drv_alloc.cgi?table=drv&action=deallocate&mountpoint=/hdd0")
            self.assertIsNone(shows_not(dict.fromkeys(
                ("/settings/disks.html", "/recordings.html"), "No disk is used for recordings")))

    def assert_open_page_tells(self, words, recorder, change):
        """Makes the change while a page is open that says that the unit records."""
        def change_it():
            self.assertTrue(becomes_true(lambda: b"seen" in recorder.get("/variable.cgi?variable=site_id")[2]))
            change()
        changing = threading.Thread(target=change_it)
        changing.start()
        self.assertIsNone(not_shown(recorder, {"/leaving.html": f"<pre>[^<]*{words}"}))
        changing.join()

    def test_a_unit_that_has_gone_records_no_more(self):
        with Unit(*NO_CAMERAS[2:]) as recorder:
            publish(recorder, {"leaving.html": LEAVING})
            self.assert_open_page_tells("The unit doesn't answer", recorder, recorder.kill)

    def test_a_window_that_was_forgotten_hears_of_changes_again(self):
        web = pathlib.Path(__file__).resolve().parents[2] / "web"
        with Unit(*NO_CAMERAS[2:]) as recorder:
            publish(recorder, {
                "leaving.html": LEAVING, "sleeping.html": SLEEPING,
                "places.js": (web / "sharing.js").read_bytes().replace(b"Date.now()", b"arguments[1].now"),
                "sharing.js": (web / "sharing.js").read_bytes().replace(b"SILENCE = 90_000", b"SILENCE = 10"),
                "unit.js": (web / "unit.js").read_bytes().replace(b"ALIVE = 20_000", b"ALIVE = 200")})
            self.assert_open_page_tells("there is no disk", recorder, lambda: recorder.control("disk 0 remove"))
            self.assertIsNone(not_shown(recorder, {"/sleeping.html": "true,true,true,true, then false"}))

    def test_what_was_typed_outlives_its_page(self):
        with Unit(*NO_CAMERAS) as recorder:
            publish(recorder, {"typing.html": TYPING})
            cameras = "&".join(f"ip_cam_url[{place}]=127.0.0.9&cam_mode[{place}]=3" for place in (4, 5))
            recorder.get(f"/settings.frm?{cameras}&ip_cam_type_user[0]=anna&NOCACHE=1")
            self.assertIsNone(not_shown(recorder, {"/typing.html": "site_id alarm_mode ip_cam_type_user c_title"}))
            # The second camera has a log-in of its own now, with the name that stood in its field.
            self.assertIn(b'"JPEG","MJPEG","JPEG_6"', recorder.get("/variable.cgi?variable=ip_cams")[2])

    def test_a_new_camera_has_nothing_of_a_removed_one(self):
        def set_all(recorder, **settings):
            recorder.get("/settings.frm?" + "&".join(f"{name}={value}" for name, value in settings.items()) + "&NOCACHE=1")
        garage = {"ip_cam_url[4]": "127.0.0.9", "ip_cam_type_user[0]": "admin"}
        with Unit(*SMALL_CAMERAS) as recorder:
            publish(recorder, {"adding.html": ADDING_CAMERA})
            set_all(recorder, **garage)
            self.assertIsNone(not_shown(recorder, {"/adding.html": 'camera 6 at "", log-ins ""<'}))
            others = {f"ip_cam_url[{index}]": "127.0.0.9" for index in range(5, 32)}
            set_all(recorder, **{"cam_mode[5]": 0}, **garage, **others)  # there is no number left that never had a camera
            self.assertIsNone(not_shown(recorder, {"/adding.html": 'camera 5 at "", log-ins ""<'}))

    def test_removed_cameras_come_last(self):
        with Unit(*SMALL_CAMERAS) as recorder:
            publish(recorder)
            self.assertTrue(becomes_true(lambda: has_recorded_all(recorder)))
            recorder.get("/settings.frm?cam_mode[0]=0&NOCACHE=1")
            self.assertIsNone(not_shown(recorder, {"/recordings.html": r'(?s)id="camera4".*id="camera1"',
                                                   "/events.html": r'value="4".*value="1">Camera 1</option></select>'}))

    def test_what_is_chosen_reaches_all_that_it_takes(self):
        with Unit(*NO_CAMERAS) as recorder:
            publish(recorder, {"changing.html": CHANGING, "renewing.html": RENEWING})
            recorder.get("/settings.frm?cam_mode[5]=4&ip_cam_url[5]=127.0.0.9&NOCACHE=1")
            for realm in "FTP", "Admin%20FTP":  # one log-in serves both
                recorder.get(f"/useradmin.cgi?realm={realm}&username=anna&password=old")
            self.assertIsNone(not_shown(recorder, {"/changing.html": re.escape(CHANGED), "/renewing.html": "<pre>changed"}))
            with ftplib.FTP() as files:
                files.connect(recorder.address, recorder.port(21), PATIENCE)
                self.assertRaises(ftplib.error_perm, files.login, "anna", "old")
                files.login("anna", "new")

    def test_rules_of_the_firewall_arrive_whole(self):
        with Unit(*NO_CAMERAS) as recorder:
            publish(recorder, {"rules.html": RULES})
            self.assertIsNone(not_shown(recorder, {"/rules.html": "161,39001,0 161,39000,0|161,39000,0 161,39001,0"}))

    def test_a_word_of_a_till_becomes_an_alarm(self):
        till = b"[till]\nport=9001\npath=/tool/spipe/text01\ninput_format=text\ndelim=10\ntotal_field_size=99\npersistent=1\n"
        with Unit(*SMALL_CAMERAS) as recorder:
            recorder.stop()
            put(recorder, {"showing.html": SHOWING, "choosing.html": CHOOSING, "etc/daemons.ini": till})
            recorder.start()
            recorder.get("/settings.frm?alarm_title[4]=Drawer&NOCACHE=1")
            self.assertIsNone(not_shown(recorder, {"/choosing.html": "<pre>chosen"}))
            self.assertIn("alarm_camera[4] = 2", recorder.console("svars alarm_camera[4]"))
            for line, alarms in (b"TEA 2.40\n", 0), (b"NO SALE\n", 1):
                with recorder.connect(9001) as connection:
                    connection.sendall(line)
                text = line.decode().split()[0]
                self.assertTrue(becomes_true(lambda: text.encode() in recorder.get(f"/display_text.cgi?text={text}")[2]))
                self.assertTrue(becomes_true(lambda: recorder.get("/events.cgi")[2].count(b"Drawer") == alarms))

    def test_a_lens_moves_as_long_as_a_button_is_held(self):
        with Unit(*NO_CAMERAS) as recorder:
            publish(recorder, {"padding.html": PADDING})
            self.assertIsNone(not_shown(recorder, {"/padding.html": "Zoom out -8, Zoom in 8, Zoom out -8"}))

    def test_saved_means_that_the_unit_has_kept_it(self):
        with Unit(*NO_CAMERAS) as recorder:
            publish(recorder, {"saving.html": SAVING})
            self.assertIsNone(not_shown(recorder, {"/saving.html": re.escape(SAVED)}))


if __name__ == "__main__":
    unittest.main()
