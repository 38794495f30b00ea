#pragma once

// What is known of each camera: an XML document that is kept with the recordings and passed on to other
// units. It is written here, and replaced when a camera from elsewhere tells more about itself.

#include "os/notice.h"
#include "pictures/picture.h"

#include <functional>
#include <string>

void xml_config_init();

void xml_config_set(camera_number camera, const std::string& document); // empty: there is none
std::string xml_config_get(camera_number camera);
std::string xml_config_all(); // one document of all cameras

// A camera's document as a picture whose data are the text, held once for the caller. Null when there is
// none.
IMG_STRUCT* xml_config_picture(camera_number camera);

// Called with each new document as such a picture. It must not wait, and holds the picture when it keeps it.
extern notice<IMG_STRUCT*> camera_described;
