// What all windows of a browser share, which has only six connections to the unit: the one by which they hear of
// changes, and those that last for pictures, of which enough must be left for everything else.

import { changes } from "/unit.js";

const PLACES = 4; // for pictures
const REST = 1000; // ms, before a connection that was lost is begun again
const SILENCE = 90_000; // ms: a window that says nothing for so long is gone

const windows = new Map(); // by their ports: { names: what they watch, hasPlace: for pictures, heard }
const known = new Map(); // the latest values
let connection = null;

const watched = () => [...new Set([...windows.values()].flatMap(({ names }) => names))];

function tell(port, names, values) {
    const wanted = new Map([...values].filter(([name]) => names.includes(name)));
    if (wanted.size) {
        port.postMessage({ values: wanted });
    }
}

// A refusal, such as for want of a log-in, is for the windows to see to.
function giveUp() {
    windows.forEach((_, port) => port.postMessage({ failed: true }));
    windows.clear();
}

async function follow() {
    while (watched().length) {
        connection = Object.assign(new AbortController(), { names: watched() });
        const { names, signal } = connection;
        await changes(names, signal, values => {
            values.forEach((value, name) => known.set(name, value));
            windows.forEach((window, port) => tell(port, window.names, values));
        }).catch(({ status }) => status && giveUp());
        if (!signal.aborted) {
            known.clear(); // they may change meanwhile
            await new Promise(resolve => setTimeout(resolve, REST));
        }
    }
    connection = null;
}

function renew() {
    const names = watched();
    if (!connection) {
        follow();
    } else if (!names.length || names.some(name => !connection.names.includes(name))) {
        connection.abort();
    }
}

function hear(port, { names, isAlive, hasPlace = false, wantsPlace, wasAway }) {
    const now = Date.now();
    windows.forEach(({ heard }, other) => now - heard > SILENCE && windows.delete(other));
    const window = windows.get(port) ?? { names: [], hasPlace };
    windows.set(port, Object.assign(window, { heard: now }));
    if (wantsPlace) {
        window.hasPlace = false;
        window.hasPlace = [...windows.values()].filter(({ hasPlace }) => hasPlace).length < PLACES;
        port.postMessage({ place: window.hasPlace });
    } else if (wasAway) {
        connection?.abort();
    } else if (names?.length) {
        if (!isAlive || !window.names.length) { // one that slept has been forgotten
            window.names = names;
            tell(port, names, known);
            renew();
        }
    } else if (names) { // nobody sees it any more
        windows.delete(port);
        renew();
    }
}

self.onconnect = ({ ports: [port] }) => {
    port.onmessage = ({ data }) => hear(port, data);
};
