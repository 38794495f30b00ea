#pragma once

#include "pictures/picture.h"

#include <string>
#include <string_view>

// Live pictures for browsers and other clients: one JPEG, or one part after the other for as long as the
// client stays.

void live_pictures_init(); // registers display_pic.cgi, and imgtext.cgi for the pictures' text alone

// What stands before video data of this size in a pushed answer: the picture's lines, and the data's kind.
std::string video_part_head(const pic_struct& header, std::string_view header_text, size_t size);
