#pragma once

// "telemetry.cgi" moves a camera from a page:
//
//     cam                     which one
//     page, step              a random number of the page's own, and one that rises with each of its requests
//     pan, tilt, zoom, focus  the whole movement that is wanted now, from -15 (left, down, out, near) to 15
//     preset, store, clear    the number of a preset
//     menu                    "open", "close", or "select" what is marked in the camera's own menu
//
// A movement ends 1.5 seconds after the last request for it, whatever has become of the page. The answer has
// the status text, the camera's protocol and preset, and whether motion detection is off. Without "step"
// nothing is moved.
//
// An account that lacks cameras moves those that it sees, and goes to the positions that the answer names:
// what lies beyond them, storing, clearing and menus change the camera for everybody.

void telemetry_cgi_init();
