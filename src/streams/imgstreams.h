#pragma once

// The receiving side of camera streams: one thread reads the pictures of every open stream and hands them to
// the distribution. A request of img_stream_request() goes into the stream that brings the camera's pictures.
// The first user of a camera's stream opens it, the last one closes it; a request that could not be sent, or
// whose camera has moved to another stream, is sent again.

#include "base/cameranumber.h"

#include <cstdint>
#include <string_view>

void img_streams_init();

// Below "/stream". Own inputs come through "/local/image"; whoever brings in another camera tells its stream,
// or nothing when there is none any more.
void img_stream_set_path(camera_number camera, std::string_view path);

// Instead of a picture: viewers and recorder hear that there is none, and find the reason at the camera.
void img_stream_tell_failure(camera_number camera, uint32_t stream);
