#pragma once

// The receiving side of camera streams: one thread reads the pictures of every open stream and hands them to
// the distribution. Requests reach it through img_stream_request().

void img_streams_init();
