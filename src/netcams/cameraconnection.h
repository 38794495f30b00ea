#pragma once

// A connection to a network camera: asks for an address and reads the pictures that come from there, one, or
// one after the other for as long as the camera sends.

#include "pictures/packets.h"

#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <vector>

class camera_connection {
  public:
    camera_connection();
    ~camera_connection();

    // Returns when the camera has ended, when `take` returns false, or when it was stopped. The answer says
    // what went wrong, as people read it; it is empty when pictures came. A raw stream is one JPEG file
    // behind the other, without anything that tells their lengths. An item is a whole JPEG file, or a picture
    // that came with its header.
    std::string read(const std::string& address, bool is_raw,
                     const std::function<bool(received_item&)>& take);
    void stop();                                // from any thread
    bool is_refused() const { return refused; } // the log-in, or for want of one

  private:
    bool read_raw(std::vector<uint8_t>& data);

    const int handle;
    std::atomic<bool> stopped = false;
    bool refused = false;
    std::unique_ptr<uint8_t[]> room; // for a raw picture
};
