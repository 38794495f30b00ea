#pragma once

// The pictures that another unit asks of this one. They come from the distribution like those of any viewer
// and go out under the camera numbers that the other unit gave them. An encoding that exists already is
// shared; one that doesn't is made beside those of this unit.

#include "alarms/vmd.h"
#include "net/push.h"
#include "peers/protocol.h"
#include "peers/turns.h"
#include "pictures/picture.h"

#include <memory>

enum class peer_transport { tcp, udp };

// The way to the other unit. Called on the distributing thread, so it must not wait.
class peer_line {
  public:
    static constexpr size_t MOST_KEPT = 8 << 20; // for breaks of the line

    virtual ~peer_line() = default;
    virtual size_t kept() = 0;    // bytes of what it was given
    virtual line_load load() = 0; // until they have left this machine
    virtual void send(std::shared_ptr<const push_message> block, bool ahead) = 0; // of what waits, if it can

    size_t room(); // for more bytes
    watched_turns turns;
};

// A request that was checked. Its pictures come once there is a line.
void serving_request(peer_transport transport, const stream_request_record& request);

void serving_begin(peer_transport transport, peer_line& line);
void serving_follow(peer_transport transport); // the profiles of this unit, which may have changed
void serving_tell(IMG_STRUCT* document);       // of pictures/cameraxml.h, to whoever shows its camera
void serving_tell_motion(camera_number camera, mask64 triggered, const activity& found); // likewise
void serving_forget(peer_transport transport);                                           // what was asked for
void serving_end(peer_transport transport); // the same; and nobody calls the line
