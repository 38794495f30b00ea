#pragma once

// The monitor at the video output. On this machine it is a window of any VNC viewer, at the socket
// "monitor.sock" in the data folder. A viewer that connects plugs the monitor in; some seconds after the last
// one has left it is pulled out again. "monitor" of board.sock does so too.

#include <cstdint>
#include <functional>
#include <string>

struct screen_events { // on the monitor's own threads, which nobody may keep waiting
    std::function<void()> plugged;
    std::function<void(uint32_t key, bool down)> key; // by its number in X11
    std::function<void(const std::string& line)> log;
};

struct screen_area {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
};

// Pixels are blue, green, red and an unused byte. False, with a sentence, when there is no socket.
bool screen_start(const std::string& name, int width, int height, screen_events events, std::string& problem);

bool screen_is_plugged();
void screen_connect(std::function<void(bool plugged)> cable); // the chip at its other end
std::string screen_socket();                                  // where viewers find it

// The area takes these pixels, which begin with its own first one; the pitch counts pixels.
void screen_show(const screen_area& area, const uint32_t* pixels, int pitch);
