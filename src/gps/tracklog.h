#pragma once

// The vehicle's track as lines of text, kept beside the pictures of its time, or in files of its own on a
// unit that keeps no texts.

#include <cstdint>
#include <string>

void track_log_init();  // settings, and vehiclelog.cgi
void track_log_start(); // once they are read

// Copies what is recorded of a time into "data/NAME" of the data drive, as mapping programs read it. Returns
// the number of lines; 0 also when the name may not be used.
int gps_extract_track(int32_t start, int32_t seconds, const std::string& name);

int64_t gps_track_line_time(const std::string& line, bool& begins_track); // -1: no time that a clock knows
