import { element, inputLine, line, saveAllAndTell, saveAndTell, withBit } from "/form.js";
import { decode, pictures } from "/pictures.js";
import { askPictures, has, keep, latest, variables } from "/unit.js";

const MOST = 32;
const RECODED = "ipc_recode_mask[0]";
const UNUSED = "0", OWN = "2", NETWORK = "3", OTHER_UNIT = "4"; // cam_mode
const SOURCES = { [UNUSED]: "Not used", [OWN]: "An input of this unit", [NETWORK]: "A camera on the network",
    [OTHER_UNIT]: "A camera of another unit" };
const KINDS = ["cam_mode", "ip_cam_url", "ip_cams", "ip_cam_type", "ip_cam_type_user"];
const NAMES = [...KINDS, "c_title", "live_cam", "ip_cam_port", "ip_cam_number", "ip_cam_fps", "ipc_recode_mask", "drawn_cams",
    "cam_fail_mask", "sync_level"]; // the last has a value for each input

// Where its pictures come from decides what else there is to say. "[]" stands for the camera. With RTSP nothing is said of
// JPEG, nor of kinds when the unit has only the usual ones.
const FIELDS = {
    [NETWORK]: [
        { variable: "ip_cam_url[]", name: "Address of its pictures", placeholder: "rtsp://10.0.0.7/stream", takesLogin: true,
            sentence: "As its manual gives it for RTSP, JPEG or MJPEG, such as 10.0.0.7/snap.jpg." },
        { variable: "ip_cam_port[]", name: "Port", least: 0, most: 65535, sentence: "0: the usual one." },
        { variable: "ip_cam_number[]", name: "Number of the camera there", least: 1, most: 32, ofKind: true,
            sentence: "For kinds whose address asks for it." },
        { variable: "ip_cam_fps[]", name: "Pictures a second", least: 1, most: 30, ofJpeg: true },
        { variable: "ip_cam_type[]", name: "Kind", kinds: true, ofKind: true,
            sentence: "How it gives its pictures. The file ETC/IP_CAMS.INI of the unit can name more kinds." },
        { login: "ip_cam_type_user", name: "Log in as", sentence: "Only if the camera asks for a name and a password." },
        { login: "ip_cam_type_password", name: "Password", secret: true },
        { recodes: true, name: "Motion, and recordings that take little room", ofJpeg: true,
            sentence: "The unit compresses its pictures itself, as those of its own inputs, which is more work for it." },
    ],
    [OTHER_UNIT]: [
        { variable: "ip_cam_url[]", name: "Address of the unit", placeholder: "10.0.0.8" },
        { variable: "ip_cam_number[]", name: "Number of the camera there", least: 1, most: 32 },
    ],
};

const recode = (camera, on) => ({ [RECODED]: withBit(RECODED, 2 ** (camera - 1), on)(latest) });

// Kinds of network cameras. All cameras of a kind have one log-in, but "JPEG_3" is as "JPEG", and for camera 3 alone.
const kinds = () => latest.get("ip_cams").filter(Boolean);
const hasOwnKinds = () => kinds().some(kind => !/^M?JPEG(_\d+)?$/.test(kind));
const kindOf = camera => kinds().find(kind => kind === latest.get("ip_cam_type")[camera - 1]) ?? kinds()[0];

function modelOf(kind) {
    const [, model, camera] = kind.match(/^(.*)_(\d+)$/) ?? [];
    return camera <= MOST && kinds().includes(model) ? model : kind;
}

const isAlone = camera => !latest.get("cam_mode").some((mode, index) => mode === NETWORK && index !== camera - 1
    && latest.get("ip_cam_url")[index] && kindOf(index + 1) === kindOf(camera));

// The unit would show a removed camera's log-in to whatever stands at a new one's address.
function withoutLogin(camera) {
    const place = kinds().indexOf(kindOf(camera));
    return isAlone(camera) ? { [`ip_cam_type_user[${place}]`]: "", [`ip_cam_type_password[${place}]`]: "" } : {};
}

// A kind for this camera alone, with all that stands in the fields
function ownLogin(camera, inputs) {
    const own = `${modelOf(kindOf(camera))}_${camera}`;
    const place = kinds().includes(own) ? kinds().indexOf(own) : kinds().length; // the unit makes it there
    if (place === latest.get("ip_cams").length) {
        throw new Error("The unit has no room for one more log-in.");
    }
    return { ...Object.fromEntries(Object.entries(inputs).map(([name, { value }]) => [`${name}[${place}]`, value])),
        [`ip_cam_type[${camera - 1}]`]: own };
}

// Where another camera has the same kind, this one gets its own.
const loginOf = (camera, changed, inputs) =>
    isAlone(camera) || kindOf(camera) === `${modelOf(kindOf(camera))}_${camera}`
        ? { [`${changed}[${kinds().indexOf(kindOf(camera))}]`]: inputs[changed].value }
        : ownLogin(camera, inputs);

// The log-in that somebody has typed into an address, where it could be read for ever, and the rest of it. It is meant for
// this camera alone.
function loginIn(address) {
    const [, scheme, user, password, place] = address.match(/^((?:\w+:\/\/)?)([^/:]*):?([^/]*)@(.*)$/) ?? [];
    try {
        return place && { user: decodeURIComponent(user), password: decodeURIComponent(password), place: scheme + place };
    } catch { // such as a lone "%", which the unit understands where it is
        return null;
    }
}

function fillKinds(select, camera) {
    const now = kindOf(camera);
    select.replaceChildren(...kinds().filter(kind => kind === now || kind === modelOf(kind)).map(kind =>
        new Option(modelOf(kind).replaceAll("_", " ") + (kind === modelOf(kind) ? "" : ", log-in of its own"), kind)));
    select.value = now;
}

function inputFor(field, camera) {
    const made = field.kinds ? element("select") : element("input",
        field.recodes ? { type: "checkbox", checked: latest.get("ipc_recode_mask")[0] >>> (camera - 1) & 1 }
            : field.most ? { type: "number", min: field.least, max: field.most }
            : field.secret ? { type: "password", autocomplete: "new-password" }
            : { placeholder: field.placeholder ?? "", autocapitalize: "off", autocomplete: "off", spellcheck: false });
    if (field.kinds) {
        fillKinds(made, camera);
    } else if (field.variable) {
        made.value = latest.get(field.variable.slice(0, -2))[camera - 1];
    } else if (field.login && !field.secret) {
        made.value = latest.get(field.login)[kinds().indexOf(kindOf(camera))];
    }
    return made;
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
        this.add = element("button", { type: "button", textContent: "Add a camera", hidden: true });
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
        const titles = this.values.get("c_title");
        const hadCamera = number => this.values.get("ip_cam_url")[number - 1] || titles[number - 1] !== `Camera ${number}`;
        const free = numbers.filter(camera => !used.includes(camera));
        this.free = free.find(number => !hadCamera(number)) ?? free[0]; // who saw a removed camera doesn't see the new one
        this.add.hidden = !this.free;
        const wanted = Number(chosen ?? new URLSearchParams(location.search).get("camera"));
        const failed = used.find(number => has(this.values.get("cam_fail_mask"), number)); // the lamp leads here
        const camera = numbers.includes(wanted) ? wanted : failed ?? used[0] ?? this.free; // a removed one may come back
        this.picker.replaceChildren(...used.map(number => new Option(`${number}: ${titles[number - 1]}`, number)),
            ...used.includes(camera) ? []
                : [new Option(`${camera}: ${camera === this.free ? "new" : titles[camera - 1]}`, camera)]);
        this.picker.value = camera;
        this.showDrawn(used);
        this.show();
    }

    // A new unit's drawn streets have served once there is a real camera. The mask still has a camera for a second after it
    // got another source.
    showDrawn(used) {
        const mask = Number(this.values.get("drawn_cams")[0]);
        const isDrawn = (mode, index) => mode === OWN && Boolean(mask >>> index & 1);
        const drawn = used.filter(camera => isDrawn(this.values.get("cam_mode")[camera - 1], camera - 1));
        const outcome = element("output");
        const remove = element("button", { type: "button", className: "plain", textContent: drawn.length === 1 ? "Remove it" : "Remove them" });
        remove.addEventListener("click", async () => {
            const modes = values => values.get("cam_mode").map((mode, index) => isDrawn(mode, index) ? UNUSED : mode).join();
            if (await saveAndTell("cam_mode", modes, outcome)) {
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
        this.canvas.hidden = !this.isUsed || Boolean(Number(this.values.get("cam_fail_mask")[0]) >>> (camera - 1) & 1);
        this.canvas.width = this.canvas.width; // clears it: its place is kept for the first picture
        this.fault.textContent = "";
        this.connection ? this.connection.abort() : keep(connection => this.follow(connection));
        const isMissing = !live && this.values.get("cam_mode")[camera - 1] === OWN; // nobody has named this input
        const source = element("select", {}, ...Object.entries(SOURCES)
            .filter(([value]) => value !== OWN || (!isMissing && camera <= [this.values.get("sync_level")].flat().length))
            .map(([value, name]) => new Option(name, value)));
        source.value = mode;
        const title = element("input", { value: this.values.get("c_title")[camera - 1], maxLength: 30 });
        this.list.replaceChildren(
            inputLine({ name: "Name", sentence: "Stands below its picture and in recordings." }, title,
                async outcome => {
                    if (await saveAndTell(`c_title[${camera - 1}]`, title.value.trim(), outcome) && live) {
                        this.picker.selectedOptions[0].textContent = `${camera}: ${title.value.trim()}`;
                    }
                }),
            inputLine({ name: "Where its pictures come from" }, source, async outcome => {
                const isNew = source.value === NETWORK && (camera === this.free || !this.values.get("ip_cam_url")[camera - 1]);
                if (await saveAllAndTell(() => ({ [`cam_mode[${camera - 1}]`]: source.value,
                    ...isNew ? { [`ip_cam_url[${camera - 1}]`]: "", ...withoutLogin(camera), ...recode(camera, true) } : {} }),
                outcome, [...KINDS, "ipc_recode_mask"])) {
                    this.load(camera);
                }
            }),
            ...this.sourceLines(FIELDS[mode] ?? [], camera));
    }

    sourceLines(fields, camera) {
        const inputs = new Map(fields.map(field => [field, inputFor(field, camera)]));
        const logins = Object.fromEntries([...inputs].filter(([{ login }]) => login).map(([{ login }, input]) => [login, input]));
        const save = async (field, input, outcome) => {
            const typed = field.takesLogin && loginIn(input.value.trim());
            if (typed) {
                input.value = typed.place;
                logins.ip_cam_type_user.value = typed.user;
                logins.ip_cam_type_password.value = typed.password;
            }
            if (field.recodes) {
                saveAllAndTell(() => recode(camera, input.checked), outcome, ["ipc_recode_mask"]);
            } else if (field.login || typed) {
                await saveAllAndTell(() => typed
                    ? { ...ownLogin(camera, logins), [`ip_cam_url[${camera - 1}]`]: typed.place }
                    : loginOf(camera, field.login, logins), outcome, KINDS);
                await variables(KINDS);
                inputs.forEach((select, { kinds }) => kinds && fillKinds(select, camera));
            } else if (await saveAndTell(field.variable.replace("[]", `[${camera - 1}]`), input.value.trim(), outcome) && field.kinds) {
                this.load(camera);
            }
        };
        const lines = [...inputs].map(([field, input]) => inputLine(field, input, outcome => save(field, input, outcome)));
        const [address] = inputs.values();
        const hide = () => fields.forEach(({ ofJpeg, ofKind }, index) => lines[index].hidden =
            /^\s*rtsps?:/i.test(address.value) && Boolean(ofJpeg || ofKind && !hasOwnKinds()));
        address?.addEventListener("input", hide);
        hide();
        return lines;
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
        "video h264 mpeg4 jpeg fps rename black dark no branch other unit privacy mask cover hide window neighbour",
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
        main.append(element("p", { className: "quiet", textContent: "No part of a picture can be covered here, such as a "
            + "neighbour’s window: some cameras do that themselves." }));
        return source.load();
    },
};
