#pragma once

// A connection to a network camera: asks for an address and reads the pictures that come from there, one, or
// one after the other for as long as the camera sends.

#include "pictures/picture.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

// The header is filled for a picture that comes with one; else it is a whole JPEG file, and the version is 0.
struct camera_item {
    pic_struct header{};
    std::string text; // of the header
    std::vector<uint8_t> data;
};

class camera_connection {
  public:
    camera_connection();
    ~camera_connection();

    // Returns when the camera has ended, when `take` returns false, or when it was stopped. The answer says
    // what went wrong, as people read it; it is empty when pictures came. A raw stream is one JPEG file
    // behind the other, without anything that tells their lengths.
    std::string read(const std::string& address, bool is_raw, const std::function<bool(camera_item&)>& take);
    void stop(); // from any thread

  private:
    struct answer_head;
    bool read_head(answer_head& head);
    bool read_part(const answer_head& server, camera_item& item);
    bool read_packet(camera_item& item);
    bool read_exactly(std::vector<uint8_t>& data, size_t size);
    bool read_rest(std::vector<uint8_t>& data);
    bool read_raw(std::vector<uint8_t>& data);
    uint8_t* room(); // for a picture of which only the end will tell how long it is

    const int handle;
    std::atomic<bool> stopped = false;
    std::unique_ptr<uint8_t[]> largest;
};
