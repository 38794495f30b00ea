#include "netcams/cameraconnection.h"

#include "base/text.h"
#include "net/socket.h"
#include "net/url.h"
#include "netcams/cameratypes.h"
#include "os/clock.h"

#include <algorithm>

namespace {

constexpr size_t LARGEST = 8 << 20;                // of a picture
constexpr auto SILENCE = std::chrono::seconds(10); // in which a camera that sends has sent no picture

// Of those that people type; anybody may have written it.
bool is_address(std::string_view text) {
    constexpr size_t LONGEST = 200;
    return !text.empty() && text.size() <= LONGEST && std::ranges::none_of(text, [](char c) {
        return c <= ' ' || c > '~' || c == '<' || c == '>' || c == '"';
    });
}

std::string reason(int status, const std::string& elsewhere) {
    return status == 0         ? "the camera doesn't answer"
           : status == 401     ? "the camera refuses the log-in, or asks for one"
           : status == 403     ? "the log-in may not see the pictures"
           : status == 404     ? "the camera doesn't know the address"
           : status / 100 == 3 ? "the camera sends its pictures at another address" +
                                     (is_address(elsewhere) ? ": " + elsewhere : "")
                               : "the camera answers with error " + std::to_string(status);
}

} // namespace

camera_connection::camera_connection() : handle(url_new()) {}

camera_connection::~camera_connection() {
    close_url(handle);
}

void camera_connection::stop() {
    stopped = true; // even if it is only about to connect
    url_ioctl(handle, URL_ABORT);
}

bool camera_connection::read_raw(std::vector<uint8_t>& data) {
    if (!room) {
        room = std::make_unique_for_overwrite<uint8_t[]>(LARGEST);
    }
    const ssize_t size = url_recv_until_pair(handle, room.get(), 0xFF, 0xD9, LARGEST);
    data.assign(room.get(), room.get() + std::max<ssize_t>(size, 0));
    return size > 0;
}

std::string camera_connection::read(const std::string& address, bool is_raw,
                                    const std::function<bool(received_item&)>& take) {
    if (const std::string_view scheme = address_scheme(address); !scheme.empty() && scheme != "http") {
        return "its address would have to begin with http, not with " + std::string(scheme);
    }
    const std::string host(address_host(address));
    const std::string_view path = address_without_scheme(address).substr(host.size());
    uint32_t known;
    if (net_resolve(host.substr(0, host.find(':')).c_str(), known) != resolve_status::found) {
        return "there is no host of this name";
    }
    if (stopped) {
        return "";
    }
    if (open_url(handle, host, std::string(path.substr(path.starts_with('/')))) != 0) {
        int status = 0;
        url_ioctl(handle, URL_STATUS, &status);
        refused = status == 401 || status == 403;
        return reason(status, url_sent_on_to(handle));
    }
    received_answer answer(handle);
    if (!answer.read_head()) {
        return "the camera sends nothing";
    }
    bool any = false;
    auto last = os_clock::now();
    while (!stopped) {
        if (os_clock::now() - last > SILENCE) {
            return "the camera sends no pictures";
        }
        received_item item;
        const bool complete = is_raw ? read_raw(item.data) : answer.read_next(item);
        if (!complete) {
            return !any                               ? "there is no picture at this address"
                   : os_clock::now() - last > SILENCE ? "the camera sends no more pictures"
                                                      : "";
        }
        const bool is_jpeg = item.data.size() > 2 && item.data[0] == 0xFF && item.data[1] == 0xD8;
        if (item.header.version != 0 || is_jpeg) {
            any = true;
            last = os_clock::now();
            if (!take(item)) {
                return "";
            }
        }
        if (answer.is_single() && !is_raw) {
            return any ? "" : "there is no picture at this address";
        }
    }
    return "";
}
