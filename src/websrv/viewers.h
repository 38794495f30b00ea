#pragma once

// Room for viewers of pictures. When it is short, the address that has most of it makes room for others.

#include <cstdint>

inline constexpr int MOST_VIEWERS = 512;

class viewer_place {
  public:
    // May end another viewer's connection.
    viewer_place(int socket, uint32_t address);
    ~viewer_place(); // before the socket is closed
    viewer_place(const viewer_place&) = delete;
    viewer_place& operator=(const viewer_place&) = delete;

    explicit operator bool() const { return taken; } // false: there is no room for this one

  private:
    const int socket;
    bool taken = false;
};
