import { element, line, saveAndTell } from "/form.js";
import { decode, pictures } from "/pictures.js";
import { askPictures, keep, variables } from "/unit.js";

const MOST = 32;
const UNUSED = "0", OWN = "2", NETWORK = "3", OTHER_UNIT = "4"; // cam_mode
const SOURCES = { [UNUSED]: "Not used", [OWN]: "An input of this unit", [NETWORK]: "A camera on the network",
    [OTHER_UNIT]: "A camera of another unit" };
const NAMES = ["c_title", "cam_mode", "live_cam", "ip_cam_url", "ip_cam_port", "ip_cam_number", "ip_cam_type",
    "ip_cam_fps", "ip_cams", "ip_cam_type_user", "ipc_recode_mask", "drawn_cams", "cam_fail_mask",
    "sync_level"]; // the last has a value for each input

// Where its pictures come from decides what else there is to say. "[]" stands for the camera, "{}" for its kind.
const FIELDS = {
    [NETWORK]: [
        { variable: "ip_cam_url[]", name: "Address of its pictures", placeholder: "10.0.0.7/snap.jpg",
            sentence: "As its manual gives it for a single picture (JPEG) or a stream of them (MJPEG).",
            refuses: (value, camera) => value.startsWith("rtsp:")
                ? `For RTSP start the unit with --camera ${camera}=${value}, and choose “An input of this unit” here.`
                : /^(\w+:\/\/)?[^/]*@/.test(value) && "Name and password have their own fields below." },
        { variable: "ip_cam_port[]", name: "Port", least: 0, most: 65535, sentence: "0: the usual one, 80." },
        { variable: "ip_cam_number[]", name: "Number of the camera there", least: 1, most: 32,
            sentence: "For kinds whose address asks for it." },
        { variable: "ip_cam_fps[]", name: "Pictures a second", least: 1, most: 30 },
        { variable: "ip_cam_type[]", name: "Kind", kinds: true,
            sentence: "All cameras of a kind have the same log-in. The file ETC/IP_CAMS.INI of the unit can name more kinds." },
        { variable: "ip_cam_type_user{}", name: "Log in as", sentence: "Only if the camera asks for a name and a password." },
        { variable: "ip_cam_type_password{}", name: "Password", secret: true },
        { recodes: true, name: "Motion, and recordings that take little room",
            sentence: "The unit compresses its pictures itself, as those of its own inputs, which is more work for it." },
    ],
    [OTHER_UNIT]: [
        { variable: "ip_cam_url[]", name: "Address of the unit", placeholder: "10.0.0.8" },
        { variable: "ip_cam_number[]", name: "Number of the camera there", least: 1, most: 32 },
    ],
};

const bit = camera => 2 ** ((camera - 1) & 31);

// The mask as it is now: another page may have changed it.
async function recode(camera, on, outcome) {
    const [low, high] = (await variables(["ipc_recode_mask"])).get("ipc_recode_mask").map(Number);
    return saveAndTell("ipc_recode_mask", `${(on ? low | bit(camera) : low & ~bit(camera)) >>> 0},${high}`, outcome);
}

function refuse(reason, outcome) {
    outcome.className = "bad";
    outcome.textContent = reason;
}

// All cameras of a kind have one log-in: one that needs another gets a kind of its own. Resolves to the kind's place.
async function ownKind(camera, outcome) {
    const values = await variables(NAMES);
    const kinds = values.get("ip_cams").filter(Boolean), chosen = values.get("ip_cam_type");
    const kindOf = index => kinds.includes(chosen[index]) ? chosen[index] : kinds[0];
    const kind = kindOf(camera - 1);
    const isShared = values.get("cam_mode").some((mode, index) =>
        mode === NETWORK && index !== camera - 1 && values.get("ip_cam_url")[index] && kindOf(index) === kind);
    if (!isShared) {
        return kinds.indexOf(kind);
    }
    const own = `${kind.replace(/_\d+$/, "")}_${camera}`;
    await saveAndTell(`ip_cam_type[${camera - 1}]`, own, outcome);
    return (await variables(["ip_cams"])).get("ip_cams").filter(Boolean).indexOf(own);
}

// Its input, and what a change of it does
function control(field, camera, values) {
    if (field.recodes) {
        const checked = Boolean(values.get("ipc_recode_mask")[0] >>> (camera - 1) & 1);
        const input = element("input", { type: "checkbox", checked });
        return [input, outcome => recode(camera, input.checked, outcome)];
    }
    const kinds = values.get("ip_cams").filter(Boolean);
    const at = field.variable.endsWith("{}") ? Math.max(kinds.indexOf(values.get("ip_cam_type")[camera - 1]), 0) : camera - 1;
    const name = field.variable.slice(0, -2);
    const input = field.kinds
        ? element("select", {}, ...kinds.map(kind => new Option(kind.replaceAll("_", " "), kind)))
        : element("input", field.most ? { type: "number", min: field.least, max: field.most }
            : field.secret ? { type: "password", autocomplete: "new-password" }
            : { placeholder: field.placeholder ?? "", autocapitalize: "off", autocomplete: "off", spellcheck: false });
    input.value = values.get(name)?.[at] || input.options?.[0]?.value || "";
    return [input, async outcome => {
        const refusal = field.refuses?.(input.value.trim(), camera);
        const place = field.variable.endsWith("{}") ? await ownKind(camera, outcome) : at;
        return refusal ? refuse(refusal, outcome) : saveAndTell(`${name}[${place}]`, input.value.trim(), outcome);
    }];
}

function row(field, input, change) {
    const outcome = element("output");
    input.addEventListener("change", () => change(outcome));
    return line(field, element("span", { className: "value" }, input), outcome);
}

// One camera: its live picture, or why there is none, and where it comes from
class Source {
    constructor() {
        this.list = element("div");
        this.canvas = element("canvas", { width: 704, height: 576 });
        this.canvas.style.cssText = "width: 100%; max-width: 30rem";
        this.fault = element("p", { className: "bad" });
        this.picker = element("select", { ariaLabel: "Camera" });
        this.picker.addEventListener("change", () => this.load(this.picker.value));
        this.add = element("button", { type: "button", textContent: "Add a camera" });
        this.add.addEventListener("click", () => this.load(this.free));
        this.drawn = element("p", { className: "card" });
        this.box = element("div", { className: "card settings" },
            line({ name: "Camera" }, element("span", { className: "value" }, this.picker), this.add),
            element("div", { style: "text-align: center" }, this.canvas, this.fault), this.list);
    }

    async load(chosen) {
        this.values = await variables(NAMES);
        const live = Number(this.values.get("live_cam")[0]);
        const numbers = Array.from({ length: MOST }, (_, index) => index + 1);
        const used = this.used = numbers.filter(camera => live >>> (camera - 1) & 1);
        this.free = numbers.find(camera => !used.includes(camera));
        this.add.hidden = !this.free;
        const titles = this.values.get("c_title");
        const wanted = Number(chosen ?? new URLSearchParams(location.search).get("camera"));
        const camera = used.includes(wanted) || wanted === this.free ? wanted : used[0] ?? this.free;
        this.picker.replaceChildren(...used.map(number => new Option(`${number}: ${titles[number - 1]}`, number)),
            ...used.includes(camera) ? [] : [new Option(`${camera}: new`, camera)]);
        this.picker.value = camera;
        this.showDrawn(used);
        this.show();
    }

    // A new unit's drawn streets have served once there is a real camera.
    showDrawn(used) {
        const mask = Number(this.values.get("drawn_cams")[0]);
        const drawn = used.filter(camera => mask >>> (camera - 1) & 1);
        const outcome = element("output");
        const remove = element("button", { type: "button", className: "plain", textContent: "Remove them" });
        remove.addEventListener("click", async () => {
            const modes = this.values.get("cam_mode").map((mode, index) => drawn.includes(index + 1) ? UNUSED : mode);
            if (await saveAndTell("cam_mode", modes.join(), outcome)) {
                this.load();
            }
        });
        this.drawn.replaceChildren(drawn.length === 1 ? "One camera shows" : `${drawn.length} cameras show`,
            " a drawn street, with which the unit was tried. ", remove, " ", outcome);
        const failed = Number(this.values.get("cam_fail_mask")[0]);
        this.drawn.hidden = !drawn.length || used.every(camera => drawn.includes(camera) || failed >>> (camera - 1) & 1);
    }

    show() {
        const camera = this.camera = Number(this.picker.value);
        const live = Number(this.values.get("live_cam")[0]) >>> (camera - 1) & 1;
        const mode = live ? this.values.get("cam_mode")[camera - 1].replace("1", OWN) : UNUSED;
        this.isUsed = mode !== UNUSED;
        history.replaceState(null, "", `?camera=${camera}`);
        this.canvas.hidden = true;
        this.fault.textContent = "";
        this.connection ? this.connection.abort() : keep(connection => this.follow(connection));
        const source = element("select", {}, ...Object.entries(SOURCES)
            .filter(([value]) => value !== OWN || camera <= [this.values.get("sync_level")].flat().length)
            .map(([value, name]) => new Option(name, value)));
        source.value = mode;
        const title = element("input", { value: this.values.get("c_title")[camera - 1], maxLength: 30 });
        this.list.replaceChildren(
            row({ name: "Name", sentence: "Stands below its picture and in recordings." }, title,
                async outcome => {
                    if (await saveAndTell(`c_title[${camera - 1}]`, title.value.trim(), outcome) && live) {
                        this.picker.selectedOptions[0].textContent = `${camera}: ${title.value.trim()}`;
                    }
                }),
            row({ name: "Where its pictures come from" }, source, async outcome => {
                const isNew = source.value === NETWORK && !this.values.get("ip_cam_url")[camera - 1];
                if (await saveAndTell(`cam_mode[${camera - 1}]`, source.value, outcome) &&
                    (!isNew || await recode(camera, true, outcome))) {
                    this.load(camera);
                }
            }),
            ...(FIELDS[mode] ?? []).map(field => {
                const [input, change] = control(field, camera, this.values);
                return row(field, input, async outcome => await change(outcome) && field.kinds && this.load(camera));
            }));
    }

    async follow(connection) {
        this.connection = connection;
        const camera = this.camera;
        if (!this.isUsed) {
            return;
        }
        const answer = await askPictures(`/display_pic.cgi?cam=${camera}&fields=0&res=med&repcamfail=1`, connection.signal);
        for await (const picture of pictures(answer)) {
            if (picture.camera !== this.camera) {
                return;
            }
            this.fault.textContent = picture.fault ? `No picture: ${picture.fault}.` : "";
            if (this.canvas.hidden && !picture.fault && this.drawn.hidden) { // it may be the first real one
                this.values = await variables(NAMES);
                this.showDrawn(this.used);
            }
            this.canvas.hidden = Boolean(picture.fault);
            const image = await decode(picture.jpeg);
            Object.assign(this.canvas, { width: image.width, height: image.height });
            this.canvas.getContext("2d").drawImage(image, 0, 0);
            image.close();
        }
    }
}

export default {
    name: "Cameras",
    sentence: "Where each camera's pictures come from, and their size and quality.",
    part: "cameras",
    words: "add camera new ip network rtsp onvif source name title resolution quality size bit rate codec " +
        "video h264 mpeg4 jpeg fps",
    fields: [
        { title: "All cameras: large pictures" },
        { variable: "trans_rate[0]", name: "Pictures a second", least: 1, most: 60 },
        { variable: "trans_size[0]", name: "Size of a picture", unit: "bytes", least: 5000, most: 500000,
            sentence: "More shows finer details and takes more of the line." },
        { title: "All cameras: small pictures" },
        { variable: "trans_rate[1]", name: "Pictures a second", least: 1, most: 60 },
        { variable: "trans_size[1]", name: "Size of a picture", unit: "bytes", least: 5000, most: 500000 },
        { title: "All cameras: video for players and other units" },
        { variable: "trans_codec[3]", name: "Kind", choices: { 3: "MPEG-4", 4: "H.264" } },
        { variable: "trans_bit_rate[3]", name: "Data rate", unit: "kbit/s", least: 64, most: 50000 },
    ],
    show(main) {
        const source = new Source();
        main.querySelector(".card").before(source.drawn, source.box);
        source.load();
    },
};
