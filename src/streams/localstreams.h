#pragma once

#include "pictures/picture.h"

// The pictures of the local codec: starts and stops an encoder session for each camera and stream number that
// is asked for, and writes its pictures into "/stream/local/image".

void local_streams_init();

// Lines of "Key: value" that a picture carries behind its header, filled up so that its data begin at a
// multiple of four. They may add flags to the header.
std::string stream_header_text(pic_struct& header, uint32_t frame_number);
