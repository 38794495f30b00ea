#pragma once

// What a viewer sees of a camera that gives no picture.

#include "pictures/picture.h"

#include <string>
#include <string_view>

// A whole JPEG with the text of the header and the reason: "camfail.jpg" of the application drive.
std::string camfail_picture(const pic_struct& header, std::string_view header_text);
