#pragma once

// Pictures that say why a segment shows no camera, from "/appdrive/webpages/images".

#include <cstdint>

void status_pictures_start();

// After this time, unless a picture of the segment comes first. Without the file the segment becomes black.
void display_jfif(int segment, const char* file, int delay_ms);
void forget_jfif(uint32_t segments); // a bit each: what waits for them is no longer true
