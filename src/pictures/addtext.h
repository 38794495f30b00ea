#pragma once

// Text that belongs to cameras, as tills, card readers and site devices send it. What is written into
// "/tool/spipe/text00" (the first camera), line by line, is shown in the camera's pictures, may raise an
// alarm, and is handed to whoever stores it. A serial port whose usage is "Text In Image" feeds the camera of
// its own number.

#include "os/notice.h"

#include <cstdint>
#include <string>
#include <string_view>

inline constexpr int TEXT_CHANNELS = 34; // the cameras from 0, then two that only modules write to
inline constexpr int TEXT_CHANNEL_GPS = 32;

void addtext_register_sysvars();
void addtext_init(); // once the settings are read

// A line from a module: shown and stored, but no alarm. May wait for the store, seconds at most. False for a
// channel that there isn't.
bool aux_text(int channel, std::string_view text);

bool text_add_line(int channel, std::string_view text); // only shown

// A channel's lines for the header text of a picture. With a hint, the flags tell whether there are new ones.
std::string text_for_picture(int channel, uint32_t& flags, bool with_hint);

struct text_message {
    int32_t time = 0; // since 1970 UTC
    int ms = 0;
    int channel = 0;
    std::string text = {}; // with its line end
};
// Also gets every line that is shown, for pictures that are made elsewhere. It must not wait.
extern notice<int, std::string_view> text_shown; // its channel

extern notice<const text_message&> text_received;
