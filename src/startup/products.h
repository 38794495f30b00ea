#pragma once

#include "hub/config.h"

#include <string>

// What the program is for a product's name: "hxr2" is the recorder, "wmt5" the camera.
product_config product_record(const std::string& product);
