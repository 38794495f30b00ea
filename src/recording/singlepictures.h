#pragma once

// One picture of a camera, recorded whether the camera is being recorded or not.

#include "pictures/picture.h"

#include <string>

void single_pictures_init();                                  // registers "async_record.cgi"
void single_pictures_start(bool (*add)(IMG_STRUCT* picture)); // to those that are recorded
void single_pictures_stop();

// The type is a profile's name ("hi", "med", "lo"), or "REC" for the way in which the camera is recorded.
void async_record(int camera, const std::string& type, const std::string& text);
