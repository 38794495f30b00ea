#pragma once

// The pictures of the local codec: starts and stops an encoder session for each camera and stream number that
// is asked for, and writes its pictures into "/stream/local/image".

#include "pictures/streamrequest.h"

void local_streams_init();
int stream_request(const stream_request_record& request); // 0
