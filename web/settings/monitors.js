import { element, line } from "/form.js";
import { LocalTime, change, has, membersOf, save, variables, watch } from "/unit.js";

const LAYOUTS = 10; // of a mode, as the unit counts them
const SEGMENTS = 24; // of a layout
const SMALL = { width: 352, height: 288 }; // what "med" brings
const LOOK = 5000; // ms between two looks at the pictures
const SHAPE = ["vo_layout_top_left_x", "vo_layout_top_left_y", "vo_layout_width", "vo_layout_height"];
const HIDDEN = "********"; // what the unit shows in place of a password

const KINDS = { own: "A camera of this unit", recorded: "Its recordings", unit: "A camera of another unit", nothing: "Nothing" };

// The unit keeps a text for each rectangle. This is what it means.
function understand(text = "") {
    const value = key => text.match(new RegExp(`[?&,]${key}=([^&]*)`))?.[1];
    const camera = Number(value("cam")) || 1;
    if (!text) {
        return { kind: "nothing", camera };
    }
    if (text.includes("imgtext.cgi")) {
        return { kind: "own", camera };
    }
    if (/^(localhost|127\.0\.0\.1)\/.*replay_pic/.test(text)) {
        return { kind: "recorded", camera, time: Number(value("time")) || 0 };
    }
    const login = text.match(/^slaveip=([^,]*),/)?.[1].split(";") ?? [text.split("/")[0]];
    return { kind: "unit", camera, address: login[0], user: login[1] ?? "", password: login[2] ?? "" };
}

const sizeFor = ({ width, height }) => width > SMALL.width || height > SMALL.height ? "hi" : "med";
const SOUND = "audmode=inline"; // with the pictures, and not to a port of its own

function write({ kind, camera, time, address, user, password }, area) {
    const size = sizeFor(area);
    return {
        nothing: "",
        own: `localhost/imgtext.cgi?cam=${camera}`,
        recorded: `localhost/replay_pic.cgi?control=play&time=${time}&audio=on&${SOUND}&cam=${camera}`,
        unit: user ? `slaveip=${address};${user};${password},res=${size}&audio=1&${SOUND}&cam=${camera}`
            : `${address}/display_pic.cgi?res=${size}&audio=1&${SOUND}&cam=${camera}`,
    }[kind];
}

async function keep(segment, text) {
    const name = `connections[${segment}]`;
    await change(name, text);
    const kept = (await variables(["connections"])).get("connections")[segment];
    if (kept !== text.replace(/^(slaveip=[^;,]*;[^;,]*;)[^,]+/, `$1${HIDDEN}`)) {
        throw new Error("The unit hasn't kept this.");
    }
}

function readLayouts(values) {
    const list = name => [values.get(name)].flat().map(Number);
    const mode = list("vo_active_config")[0];
    const counts = list("vo_layout_segments");
    const shapes = SHAPE.map(list);
    return {
        width: list("vo_active_width")[mode],
        height: list("vo_active_height")[mode],
        layouts: Array.from({ length: list("vo_layout_count")[mode] }, (_, index) => {
            const layout = mode * LAYOUTS + index;
            return Array.from({ length: counts[layout] }, (_, segment) => {
                const [x, y, width, height] = shapes.map(shape => shape[layout * SEGMENTS + segment]);
                return { x, y, width, height };
            });
        }),
    };
}

// What a rectangle shows: asked in a dialog, which resolves to nothing when it is closed without a choice. Cameras that were
// removed still have recordings.
function ask(source, { names, known, live }, zone) {
    const field = (type, value, properties = {}) => element("input", { type, value, ...properties });
    const kind = element("select", {}, ...Object.entries(KINDS).map(([value, text]) => new Option(text, value)));
    const own = element("select");
    const time = field("datetime-local", zone.text(source.time || Date.now() / 1000 - 60).slice(0, 16), { required: true });
    const address = field("text", source.address ?? "", { required: true, pattern: "[^ ,;\\/?&]+", placeholder: "10.0.0.7" });
    const camera = field("number", source.camera, { min: 1, max: 32 });
    const user = field("text", source.user ?? "", { autocomplete: "off", pattern: "[^,;&]*", maxLength: 31 });
    const password = field("password", source.password ?? "", { autocomplete: "new-password", pattern: "[^,;&]*", maxLength: 31 });
    kind.value = source.kind;
    for (const whose of [address, user]) { // the unit keeps a hidden password only for the same account
        whose.addEventListener("input", () => {
            password.value = password.value === HIDDEN ? "" : password.value;
        });
    }
    const rows = [
        [["own", "recorded"], line({ name: "Camera" }, own)],
        [["recorded"], line({ name: "From", sentence: "The unit's time. It plays from there on." }, time)],
        [["unit"], line({ name: "Address of the unit" }, address)],
        [["unit"], line({ name: "Number of its camera" }, camera)],
        [["unit"], line({ name: "Log-in name", sentence: "Empty: it asks for none." }, user)],
        [["unit"], line({ name: "Password" }, password)],
    ];
    const fit = () => rows.forEach(([kinds, row]) => {
        row.hidden = !kinds.includes(kind.value);
        row.querySelector("input, select").disabled = row.hidden;
        const chosen = Number(own.value || source.camera);
        const isShown = number => source.kind === "own" && number === source.camera;
        own.replaceChildren(...known.filter(number => kind.value === "recorded" || has(live, number) || isShown(number))
            .map(number => new Option(names[number - 1], number, false, number === chosen)));
    });
    kind.addEventListener("change", fit);
    fit();
    const cancel = element("button", { type: "button", className: "plain", textContent: "Cancel" });
    const form = element("form", { method: "dialog" }, element("h2", { textContent: "What is shown here" }),
        line({ name: "Show" }, kind), ...rows.map(([, row]) => row),
        element("div", { className: "actions" }, cancel, element("button", { value: "show", textContent: "Show" })));
    const dialog = element("dialog", { className: "card" }, form);
    cancel.addEventListener("click", () => dialog.close());
    document.body.append(dialog);
    dialog.showModal();
    return new Promise(resolve => dialog.addEventListener("close", () => {
        dialog.remove();
        resolve(dialog.returnValue === "show" ? {
            kind: kind.value, camera: Number(kind.value === "unit" ? camera.value : own.value), address: address.value.trim(),
            time: zone.moment(Math.floor(Date.parse(`${time.value}Z`) / 1000)),
            user: user.value.trim(), password: password.value,
        } : undefined);
    }));
}

async function show(main) {
    const values = await variables(["c_title", "sys_cam_mask", "live_cam", "utc_offsets", "monitor_socket", "vo_active_config",
        "vo_active_width", "vo_active_height", "vo_layout_count", "vo_layout_segments", ...SHAPE]);
    const zone = new LocalTime(values.get("utc_offsets"));
    const names = values.get("c_title");
    const cameras = { names, known: membersOf(values.get("sys_cam_mask")), live: values.get("live_cam") };
    const { width, height, layouts } = readLayouts(values);
    const outcome = element("output");
    const choice = element("div", { className: "layouts" });
    const wall = element("div", { className: "monitor" });
    let chosen = 0;
    let connections = [];

    const tell = async change => {
        Object.assign(outcome, { className: "quiet", textContent: "…" });
        try {
            await change();
            Object.assign(outcome, { className: "good", textContent: "Saved" });
        } catch (refusal) {
            Object.assign(outcome, { className: "bad", textContent: refusal.message });
        }
    };
    const place = (box, area) => {
        Object.assign(box.style, { left: `${100 * area.x / width}%`, top: `${100 * area.y / height}%`,
            width: `${100 * area.width / width}%`, height: `${100 * area.height / height}%` });
        return box;
    };
    const nameOf = ({ kind, camera, address, time }) =>
        kind === "nothing" ? "Nothing" : kind === "unit" ? `${address}, camera ${camera}`
            : (names[camera - 1] ?? `Camera ${camera}`) + (kind === "own" || !time ? ""
                : `, from ${zone.text(time).slice(0, 16).replace("T", " ")}`);
    const stillOf = ({ kind, camera, address, time }) => ({
        own: `/display_pic.cgi?cam=${camera}&fields=1&res=med`,
        recorded: `/replay_pic.cgi?seq=${(2 ** (camera - 1)).toString(16)}&fields=1&time=${time}`,
        unit: `/display_pic.cgi?slaveip=${encodeURIComponent(address)}&cam=${camera}&fields=1&res=med`,
    }[kind]);

    // A larger rectangle wants larger pictures of other units.
    const choose = layout => tell(async () => {
        await save("layouts[0]", String(layout));
        for (const [segment, area] of layouts[layout].entries()) {
            const text = connections[segment].replace(/\bres=(hi|med)\b/, `res=${sizeFor(area)}`);
            if (text !== connections[segment]) {
                await keep(segment, text);
            }
        }
    });
    const look = () => wall.childNodes.forEach((box, segment) => {
        const picture = box.firstChild;
        const address = stillOf(understand(connections[segment]));
        if (address && !document.hidden) {
            picture.src = `${address}&look=${Date.now()}`;
        }
    });
    const draw = () => {
        choice.replaceChildren(...layouts.map((areas, index) => {
            const drawing = element("button", { type: "button", ariaLabel: `${areas.length} pictures`, ariaPressed: index === chosen },
                ...areas.map(area => place(element("span"), area)));
            drawing.style.aspectRatio = `${width} / ${height}`;
            drawing.addEventListener("click", () => choose(index));
            return drawing;
        }));
        wall.replaceChildren(...(layouts[chosen] ?? []).map((area, segment) => {
            const source = understand(connections[segment]);
            const picture = element("img", { alt: "", hidden: true });
            const name = element("span", { textContent: nameOf(source) });
            const see = has => {
                picture.hidden = !has;
                name.textContent = (has ? "" : "No picture: ") + nameOf(source);
            };
            picture.addEventListener("load", () => see(true));
            picture.addEventListener("error", () => see(false));
            const box = place(element("button", { type: "button" }, picture, name), area);
            box.addEventListener("click", async () => {
                const wanted = await ask(source, cameras, zone);
                if (wanted) {
                    tell(() => keep(segment, write(wanted, area)));
                }
            });
            return box;
        }));
        look();
    };

    wall.style.aspectRatio = `${width} / ${height}`;
    main.querySelector("h1").nextElementSibling.after(
        element("link", { rel: "stylesheet", href: "/settings/monitors.css" }),
        element("p", {}, "On the computer where the unit runs, this opens its monitor: ",
            element("code", { textContent: `vncviewer ${values.get("monitor_socket")}` })),
        element("div", { className: "card" }, choice, wall,
            element("p", { className: "quiet" }, "Click on a picture to show something else there. ", outcome)));
    watch(["layouts", "connections"], changed => {
        chosen = Number([changed.get("layouts") ?? chosen].flat()[0]);
        connections = changed.get("connections") ?? connections;
        draw();
    });
    setInterval(look, LOOK);
}

export default {
    name: "Monitors",
    sentence: "What the unit's own monitor shows, for whoever watches without a browser.",
    part: "cameras",
    words: "screen display tv wall guard layout split quad sixteen hdmi vnc viewer spot",
    fields: [
        { variable: "disp_aspect_conv", name: "Pictures of another shape than their place",
            choices: { 1: "Are shown whole", 2: "Fill it, and lose their edges", 0: "Are stretched" } },
    ],
    show,
};
