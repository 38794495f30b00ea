#pragma once

// Recorded pictures for browsers and other clients, and the device "/tool/replay_pic" for those inside.

void replay_pictures_init(); // registers replay_pic.cgi, get_reptime.cgi and arc_pic.cgi
void replay_device_init();
