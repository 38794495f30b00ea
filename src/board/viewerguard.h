#pragma once

// The library that serves the monitor's viewers divides by what they send: the size of a pixel or of a part
// of the screen, or how much smaller they want it. It gets only messages that it can stand.

#include <functional>

inline constexpr int VIEWER_PATIENCE = 120; // seconds with one that doesn't read: its network may come back

struct guarded_connection {
    int library = -1;                  // the end that the library takes, or -1 with errno
    std::function<void()> end = [] {}; // sends the viewer away, at once
};
guarded_connection viewer_guard(int connection, int width, int height);
