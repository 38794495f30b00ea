#pragma once

// Each camera's multicast group, and who wants its pictures there.

#include "base/mask64.h"
#include "multicast/rtp.h"
#include "os/notice.h"
#include "pictures/streamrequest.h"

#include <cstdint>
#include <functional>
#include <string>

inline constexpr int MCAST_PROFILE = STREAM_HI_MPEG;

struct mcast_group {
    uint32_t address = 0;
    uint16_t port = 0; // of pictures and sound; receivers report to the next one
    int hops = 1;
    std::string interface; // that it leaves by

    bool operator==(const mcast_group&) const = default;
};

void multicast_init_sysvars();

mcast_group mcast_group_of(camera_number camera);
uint32_t mcast_own_address(); // of the unit, as receivers see it
std::string mcast_audio_name();
rtp_audio_codec mcast_audio_format();

mask64 mcast_receivers_mask(); // announced, and sent while somebody receives them
mask64 mcast_active_mask();    // wanted now
bool mcast_is_undescribed(
    camera_number camera); // some receivers may know of its pictures only what these tell
bool mcast_may_hold();     // web clients may use a mcast_hold

void mcast_received(camera_number camera); // somebody receives it: it goes on for 10 seconds

// While it lives, these cameras are sent.
class mcast_hold {
  public:
    explicit mcast_hold(mask64 cameras);
    ~mcast_hold();
    mcast_hold(const mcast_hold&) = delete;
    mcast_hold& operator=(const mcast_hold&) = delete;

  private:
    const mask64 cameras;
};

// Called when settings have changed, or a camera is wanted that wasn't. It must not wait.
extern notice<> mcast_changed;
