#pragma once

// What each camera tells about itself: an XML document that is kept with the recordings and passed on to
// other units. Whoever brings in a camera from elsewhere sets its document; those of the unit's own cameras
// are written here.

#include "pictures/picture.h"

#include <functional>
#include <string>

void xml_config_init();

void xml_config_set(int camera, const std::string& document); // empty: there is none
std::string xml_config_get(int camera);
std::string xml_config_all(); // one document of all cameras

// Called with each new document, as a picture of its camera whose data are the text. It must not wait, and
// holds the picture when it keeps it.
void xml_config_attach(std::function<void(IMG_STRUCT* document)> reader);
