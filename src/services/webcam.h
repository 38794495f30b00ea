#pragma once

// Puts fresh pictures of some cameras onto an FTP server again and again, always under the same names, so
// that a web page there shows how it looks now. The settings "webcam_..." tell which, where and how often.

void webcam_init();  // the settings
void webcam_start(); // once the cameras run
