#pragma once

// Single pictures of a camera as JPEG files. Each call returns 0, or -1.

#include <cstdint>
#include <string>

// A live one, in the size of a profile: "hi", "med", "lo".
int record_alarm_pic(int camera, const std::string& path, const std::string& resolution,
                     const std::string& alarm_text = "");
int record_pic(int camera, const std::string& drive, const std::string& name); // "/drive/name"

// A recorded one: the nearest within so many seconds of the time, or the first with the alarm text in so many
// seconds from then on.
int record_stored_pic(int camera, const std::string& path, int32_t time, int window,
                      const std::string& alarm_text = "");
int delete_stored_pic(const std::string& path);
