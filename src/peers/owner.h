#pragma once

// Which unit may use this one's cameras: the one that was let in, or else, while the pages have no accounts,
// the first that asks, until its pictures end.

#include "base/cameranumber.h"
#include "peers/protocol.h"

void peer_owner_init(); // registers the settings

int ip_stream_mac_check(const mac_address& mac, uint32_t address); // 1 when it is the owner

// For a command: its sender becomes the owner when it may, and else can be let in on the page "Network".
bool peer_owner_admit(const mac_address& mac, uint32_t address);

bool peer_owner_is_at(uint32_t address); // that of the owner's last command

bool peer_camera_is_of(camera_number camera, uint32_t unit); // this unit shows it, and gets it from there

// While one of these lives, pictures go to the owner, whose clock this unit follows. The last one releases
// the unit.
class peer_session {
  public:
    explicit peer_session(uint32_t address);
    ~peer_session();
    peer_session(const peer_session&) = delete;
    peer_session& operator=(const peer_session&) = delete;

  private:
    const uint32_t address;
};
