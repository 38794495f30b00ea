#pragma once

// The library that serves the monitor's viewers divides by what they send: the size of a pixel or of a part
// of the screen, or how much smaller they want it. It gets only messages that it can stand.

// The end of the viewer's connection that the library takes, or -1 with errno
int viewer_guard(int connection, int width, int height);
