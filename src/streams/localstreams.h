#pragma once

// The pictures of the local codec: starts and stops an encoder session for each camera and stream number that
// is asked for, and writes its pictures into "/stream/local/image".

void local_streams_init();
