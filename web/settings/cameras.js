const SOURCES = ["not used", "an input of this unit", "an input of this unit", "a camera on the network",
    "a camera of another unit"];

export default {
    name: "Cameras",
    sentence: "Names of the cameras, and size and quality of their pictures.",
    each: { variable: "c_title", mask: "sys_cam_mask", name: "Camera" },
    fields: [
        { variable: "c_title[]", name: "Name", sentence: "Stands below its picture and in recordings." },
        { variable: "cam_mode[]", name: "Source", tells: mode => SOURCES[mode] },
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
};
