#include "display/browsermessage.h"

#include "base/bytes.h"
#include "base/files.h"
#include "base/format.h"
#include "display/monitor.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <string>
#include <vector>

namespace {

constexpr const char* PIPE = "/tool/spipe/browser";

struct sent_picture {
    int32_t camera, time;
    uint32_t ms;
    size_t size;
    bool operator==(const sent_picture&) const = default;
};
std::mutex lock;
std::array<sent_picture, MAX_SEGMENTS> last;

} // namespace

int browsermessage_open(int instance) {
    const std::string name = instance == 0 ? PIPE : strprintf("%s%02d", PIPE, instance);
    const int descriptor = sys::open(name.c_str(), sys::open_write);
    log_printf(LOG_DEBUG, "BROWSERMESSAGE: open browser pipe %s returns %d\n", name.c_str(), descriptor);
    return descriptor;
}

// In one piece, so that those of several writers never mix.
int browsermessage_send(int descriptor, browser_message type, std::span<const uint8_t> payload) {
    std::vector<uint8_t> message(8 + payload.size());
    store<uint32_t>(&message[0], type);
    store<uint32_t>(&message[4], uint32_t(payload.size()));
    std::ranges::copy(payload, message.begin() + 8);
    return sys::write(descriptor, message.data(), message.size()) == ssize_t(message.size()) ? 0 : -1;
}

int browsermessage_close(int descriptor) {
    return sys::close(descriptor);
}

int browsermessage_send_picture(int descriptor, int segment, const pic_struct& header,
                                std::span<const uint8_t> data) {
    const sent_picture now{header.cam, header.session_time, header.ms, data.size()};
    std::lock_guard guard(lock);
    if (last[size_t(segment)] == now) {
        return 0;
    }
    std::vector<uint8_t> picture(sizeof header + data.size());
    pic_struct sent = header;
    sent.cam = segment + 1; // who sends it
    sent.size = int32_t(data.size());
    std::memcpy(picture.data(), &sent, sizeof sent);
    std::ranges::copy(data, picture.begin() + sizeof sent);
    const int result = browsermessage_send(descriptor, BROWSER_PICTURE, picture);
    if (result == 0) {
        last[size_t(segment)] = now;
    }
    return result;
}
