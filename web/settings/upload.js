import { cameraTicks, element } from "/form.js";

async function show(main) {
    main.append(element("div", { className: "card" }, element("h2", { textContent: "Cameras" }),
        ...await cameraTicks("webcam_mask")));
}

export default {
    name: "Picture upload",
    sentence: "Puts fresh pictures onto an FTP server, for a web page that shows how it looks now.",
    part: "events",
    words: "ftp server picture snapshot website web page webcam still",
    fields: [
        { variable: "webcam_state", name: "Now", tells: state => state || "Off" },
        { variable: "webcam_enable", name: "Upload pictures", choices: { 0: "Off", 1: "On" },
            sentence: "Of the cameras that are ticked below." },
        { variable: "webcam_server", name: "Server",
            sentence: "Its name or address, and its port if that isn't 21: ftp.example.com:2121." },
        { variable: "webcam_username", name: "User" },
        { variable: "webcam_password", name: "Password", secret: true },
        { variable: "webcam_dir", name: "Folder",
            sentence: "On the server; it is made if need be. Empty: where the log-in leads." },
        { variable: "webcam_file", name: "Files begin with", sentence: "With “yard” camera 3 is yard03.jpg." },
        { variable: "webcam_interval", name: "Every", unit: "seconds", least: 1, most: 86400 },
        { variable: "webcam_resolution", name: "Size", choices: { 0: "Small", 1: "Medium", 2: "Large" } },
        { variable: "webcam_options", name: "Each time", choices: { 0: "One camera, in turn", 2: "All cameras",
            1: "One camera, in turn; stay connected", 3: "All cameras; stay connected" } },
        { variable: "webcam_no_ping", name: "The server answers no echoes", choices: { 0: "Off", 1: "On" } },
    ],
    show,
};
