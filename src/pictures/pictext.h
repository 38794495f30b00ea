#pragma once

// The text that a picture carries when it leaves the unit ("Version: 00.02" and more lines), and the JPEG
// headers around it.

#include "pictures/picture.h"

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>

// The text that follows a picture's header in its own buffer
std::string_view pic_header_text(const pic_struct* pic);

std::string build_text_header(const pic_struct& pic, std::string_view header_text); // the lines alone

// Everything in front of JPEG scan data: start, comment with the lines, tables, frame and scan header.
std::string build_pic_text_header(const pic_struct& pic, std::string_view header_text);

// What stands in front of a picture's data in a JPEG file. Of data with headers of their own, as network
// cameras send them, it takes the beginning.
std::string build_jfif_lead(const pic_struct& pic, std::string_view header_text, std::string_view& data);

// A whole JPEG file of a picture's data, which may have its headers or not.
std::string build_jfif_image(const pic_struct& pic, std::string_view header_text,
                             std::span<const uint8_t> data);

std::string build_text_only_jpeg(const pic_struct& pic, std::string_view header_text);

// What modules that know more about a camera add to its pictures: whole lines ("Key: value\r\n") of their
// header text, and flags of their headers. The callback answers from memory: it is called for every picture,
// and holds up the pictures of its camera. What goes beyond 32 KB in all is left out.
struct picture_addition {
    std::string text;
    uint32_t flags = 0;
};
using pic_text_callback = std::function<picture_addition(camera_number camera)>;
void add_pic_text_callback(pic_text_callback callback);
picture_addition additional_picture_text(camera_number camera);

struct export_text {
    int cam;
    int32_t time;
    int utc_offset; // minutes
    std::string locale;
    std::string name;
    uint32_t frame_number;
    std::string more = {}; // whole lines behind the others
};
// The same JPEG with these lines as its only comment; empty when it is no JPEG.
std::string rebuild_jpeg_text_header(std::span<const uint8_t> jpeg, const export_text& text);

// Reads the lines back. The site's name goes into site_id when it isn't null.
void parse_pic_text_header(std::string_view text, pic_struct& pic, std::string* site_id);
