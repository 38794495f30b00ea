#pragma once

// Live pictures for browsers and other clients: one JPEG, or one part after the other for as long as the
// client stays.

void live_pictures_init(); // registers display_pic.cgi, and imgtext.cgi for the pictures' text alone
