#pragma once

// The driver of disc drives: "CD0" and so on in the device table.

void disc_drives_start(); // before anybody looks for a disc
