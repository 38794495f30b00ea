export default {
    name: "Disks",
    sentence: "The drives of the unit.",
    fields: [
        { variable: "disk_string", name: "Drives in use", tells: names => names.replaceAll(",", ", ") },
        { variable: "drive_temp_thresh", name: "Too hot above", unit: "°C", least: 0, most: 100,
            sentence: "0: never." },
    ],
};
