#pragma once

// Which unit may use this one's cameras: the one that "ip_stream_locked_mac" names, or else the first that
// asks, until its pictures end.

#include "peers/protocol.h"

void peer_owner_init(); // registers the settings

int ip_stream_mac_check(const mac_address& mac); // 1 when it may

// The same for a command, which also says where its sender is.
bool peer_owner_admit(const mac_address& mac, uint32_t address);

bool peer_owner_is_at(uint32_t address); // that of the owner's last command

// While one of these lives, pictures go to the owner, whose clock this unit follows. The last one releases
// the unit.
class peer_session {
  public:
    peer_session();
    ~peer_session();
    peer_session(const peer_session&) = delete;
    peer_session& operator=(const peer_session&) = delete;
};
