import { cameraTicks, element } from "/form.js";
import { duration, reach, recorded, whyNone } from "/timeline.js";
import { LocalTime, variables } from "/unit.js";

const STATES = 3; // of the site: here they all get the same rate

const CODECS = { 0: "JPEG", 3: "MPEG-4", 4: "H.264" };

const warns = values => ["global_rec_rate", "global_alm_rec_rate"].every(name => values.get(name)?.[0] === "0")
    && "Nothing is recorded, not even at an alarm";

const erasing = days => Number(days) > 0 && `Erase all recordings that are older than ${days} days, protected ones too?`;

async function show(main) {
    const [parts, values] = await Promise.all([recorded(0, 2 ** 31 - 2),
        variables(["vid_storage", "record_trouble", "record_shortage", "utc_offsets", "current_julian"])]);
    const card = element("div", { className: "card" }, element("h2", { textContent: "How far back it reaches" }));
    if (parts.length) {
        const { first, last } = reach(parts, Number(values.get("current_julian")));
        const when = new LocalTime(values.get("utc_offsets")).text(first);
        card.append(element("p", {}, `${duration(last - first)}, from `, element("a", {
            href: `/recordings.html?time=${first}`, textContent: when.slice(0, 16).replace("T", " ") }), "."));
    } else {
        card.append(element("p", { textContent: whyNone(values.get("record_trouble")) }));
    }
    const gigabytes = Math.round(Number(values.get("vid_storage")) / 100) / 10;
    const shortage = values.get("record_shortage");
    card.append(element("p", { className: "quiet", textContent: shortage ? `${shortage}: the oldest pictures make room.`
        : gigabytes ? `There is room for ${gigabytes} GB; when it is full, the oldest pictures make room.` : "" }));
    main.querySelector("h1").nextElementSibling.after(card);
    main.append(element("div", { className: "card" }, element("h2", { textContent: "Cameras that are recorded" }),
        element("p", {}, "The page ", element("a", { href: "/settings/site.html", textContent: "When nobody is there" }),
            " says when that is, such as at night or at weekends."),
        element("p", { className: "quiet", textContent: "While people are there" }), ...await cameraTicks("unset_rec_cam"),
        element("p", { className: "quiet", textContent: "When nobody is there" }),
        ...await cameraTicks("set_rec_cam", "override_rec_cam"),
        element("p", { className: "quiet", textContent: "An alarm records its cameras without a tick, too: from some seconds "
            + "before it where “At an alarm” has pictures a second of its own, else from its beginning." })));
}

export default {
    name: "Recording",
    sentence: "What is recorded, how well, and how long it stays.",
    part: "cameras",
    words: "record recorder storage days how long keep back retention fps frame rate protect schedule hours night weekends " +
        "space erase delete privacy",
    fields: [
        { title: "At rest" },
        { variable: "global_rec_rate", copies: STATES, name: "Pictures a second", least: 0, most: 60, warns,
            sentence: "0: none." },
        { variable: "rec_codec[0]", name: "Kind", choices: CODECS },
        { variable: "rec_bit_rate[0]", name: "Data rate", unit: "kbit/s", least: 64, most: 50000,
            sentence: "Of each camera of 704×576; full HD takes five times as much. Half of it reaches back twice as far." },
        { title: "At an alarm" },
        { variable: "global_alm_rec_rate", copies: STATES, name: "Pictures a second", least: 0, most: 60, warns,
            sentence: "0: as at rest." },
        { variable: "rec_bit_rate[1]", name: "Data rate", unit: "kbit/s", least: 64, most: 50000 },
        { title: "How long it stays" },
        { variable: "max_video_age", name: "Erase after", unit: "days", least: 0, most: 3650, asks: erasing,
            sentence: "What is older goes once a day, protected or not. 0: it stays until newer pictures need its room." },
        { title: "Protected recordings" },
        { variable: "max_prot_part_percent", name: "Room for them", unit: "%", least: 0, most: 100,
            sentence: "Of the whole. What is protected isn't replaced by newer pictures." },
    ],
    show,
};
