#pragma once

// The pictures of another unit over one transport: "/stream/ip/HOST" or "/stream/udp/HOST". While somebody
// has that stream open, the link is connected, again and again if need be, and the other unit knows what is
// wanted of it.

#include "os/clock.h"
#include "os/task.h"
#include "peers/blocks.h"
#include "peers/protocol.h"
#include "pictures/picture.h"
#include "streams/stream.h"
#include "video/cameraflow.h"
#include "video/cameras.h"

#include <array>
#include <map>
#include <set>
#include <span>
#include <string>
#include <vector>

class peer_link {
  public:
    peer_link(std::string host, stream_type type);

    // What the streams call
    void open(stream_record& stream);
    void close();
    int request(const stream_request_record& wanted);

    bool wants(camera_number camera);
    bool brings_pictures(); // so the other unit can be reached, although commands get lost on a full line
    void sources_changed(); // the numbers that the cameras have at the other unit
    void sounds_changed();  // that somebody here wants to hear

    const std::string host;
    const stream_type type;

  private:
    struct wanted_stream {
        stream_request_record request{};
        uint32_t asked_camera = 0; // what the other unit was last asked for; 0: nothing
        uint16_t count = 0;        // of requests
        bool due = false;
        bool heard = false;             // it was asked for with its sound
        os_clock::time_point last_sign; // of a picture, or of the request
        os_clock::time_point last_picture;
        uint32_t gap = 0; // flags of the next picture, when some before it are missing
        camera_flow flow;
    };
    using stream_key = std::pair<uint32_t, uint32_t>; // camera of this unit, stream number

    bool is_wanted();
    void receive(); // the link's thread
    void read_connection(uint32_t address);
    void read_datagrams(uint32_t address);
    void pause(os_clock::duration time);
    void set_connected(bool connected, bool pictures_came = true);
    bool has_consent();
    void take_document(const pic_struct& header, std::span<const uint8_t> message);
    void take_motion(const pic_struct& header, std::span<const uint8_t> result);
    void take_activity(const pic_struct& header, std::span<const uint8_t> result);
    void take_analytics(const pic_struct& header, std::span<const uint8_t> result);
    void take_sound(const pic_struct& header, std::span<const uint8_t> content);
    std::set<int> cameras_like(uint32_t camera);
    void deliver(std::vector<uint8_t>& message, os_clock::duration patience);
    std::vector<uint32_t> cameras_of(uint32_t camera, uint32_t number);
    bool comes_too_fast(const stream_key& key, size_t size);
    bool put(std::vector<uint8_t>& message, os_clock::duration patience);
    void miss_pictures();
    uint32_t take_gap(const stream_key& key);
    void note_gap(const stream_key& key, uint32_t flags);

    soon_task::duration send_requests();
    os_clock::duration longest_silence(const wanted_stream& wanted) const;
    bool has_pictures(uint32_t camera) const;
    void mark_silent();
    void tell_failures();
    bool send_next();
    bool hand_over(const stream_key& from, uint32_t asked_camera);
    void tell_fault(const std::string& fault);

    std::mutex lock;
    std::condition_variable changed;
    stream_record* stream = nullptr;
    bool connected = false;
    std::map<stream_key, wanted_stream> streams;
    soon_task requests;
};
