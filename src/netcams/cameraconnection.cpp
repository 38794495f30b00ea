#include "netcams/cameraconnection.h"

#include "base/bytes.h"
#include "base/number.h"
#include "base/text.h"
#include "net/socket.h"
#include "net/url.h"
#include "netcams/cameratypes.h"
#include "os/clock.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr size_t LARGEST = 8 << 20; // of a picture
constexpr size_t LONGEST_LINE = 1024;
constexpr int MOST_LINES = 100;                    // of a head
constexpr auto SILENCE = std::chrono::seconds(10); // in which a camera that sends has sent no picture

enum packet_type : uint8_t { PACKET_PICTURE = 0, PACKET_JPEG = 1 };

// What stands behind "KEY=", quoted or not
std::string parameter(std::string_view text, std::string_view key) {
    const size_t at = str_copy_lower(text).find(key);
    if (at == std::string::npos) {
        return "";
    }
    std::string value(str_trimmed(text.substr(at + key.size())));
    value.resize(std::min(value.find(';'), value.size()));
    str_strip_set(value, "\" ");
    return value;
}

std::string reason(int status) {
    return status == 0         ? "the camera doesn't answer"
           : status == 401     ? "the camera refuses the log-in, or asks for one"
           : status == 403     ? "the log-in may not see the pictures"
           : status == 404     ? "the camera doesn't know the address"
           : status / 100 == 3 ? "the camera sends its pictures at another address"
                               : "the camera answers with error " + std::to_string(status);
}

} // namespace

struct camera_connection::answer_head {
    std::string type;
    std::string boundary;
    std::optional<size_t> length;
};

camera_connection::camera_connection() : handle(url_new()) {}

camera_connection::~camera_connection() {
    close_url(handle);
}

void camera_connection::stop() {
    stopped = true; // even if it is only about to connect
    url_ioctl(handle, URL_ABORT);
}

// Lines up to an empty one. What stands before the first header, such as a boundary, is passed over.
bool camera_connection::read_head(answer_head& head) {
    bool any = false;
    char buffer[LONGEST_LINE];
    for (int lines = 0; lines < MOST_LINES; ++lines) {
        const ssize_t size = url_recv_until(handle, buffer, '\n', sizeof buffer);
        if (size <= 0) {
            return false;
        }
        const std::string_view line = str_trimmed({buffer, size_t(size)});
        const size_t colon = line.find(':');
        if (line.empty() && any) {
            return true;
        }
        if (colon == line.npos || line.starts_with("--")) {
            continue;
        }
        any = true;
        const std::string_view key = line.substr(0, colon);
        const std::string_view value = str_trimmed(line.substr(colon + 1));
        if (equal_without_case(key, "Content-type")) {
            head.type = str_copy_lower(value.substr(0, value.find(';')));
            head.boundary = parameter(value, "boundary=");
        } else if (equal_without_case(key, "Content-length") || equal_without_case(key, "DataLen")) {
            head.length = leading_number<size_t>(value);
        }
    }
    return false;
}

bool camera_connection::read_exactly(std::vector<uint8_t>& data, size_t size) {
    if (size > LARGEST) {
        return false;
    }
    data.resize(size);
    return url_read(handle, data.data(), size) == ssize_t(size);
}

bool camera_connection::read_rest(std::vector<uint8_t>& data) {
    data.clear();
    for (;;) {
        const size_t before = data.size();
        data.resize(std::min(before + (64 << 10), LARGEST));
        const ssize_t got =
            before < LARGEST ? url_read(handle, data.data() + before, data.size() - before) : -1;
        if (got <= 0 || before + size_t(got) < data.size()) {
            data.resize(before + size_t(std::max<ssize_t>(got, 0)));
            return !data.empty() && data.size() < LARGEST;
        }
    }
}

bool camera_connection::read_raw(std::vector<uint8_t>& data) {
    const ssize_t size = url_recv_until_pair(handle, room(), 0xFF, 0xD9, LARGEST);
    data.assign(room(), room() + std::max<ssize_t>(size, 0));
    return size > 0;
}

uint8_t* camera_connection::room() {
    if (!largest) {
        largest = std::make_unique_for_overwrite<uint8_t[]>(LARGEST);
    }
    return largest.get();
}

bool camera_connection::read_part(const answer_head& server, camera_item& item) {
    answer_head head;
    if (!read_head(head)) {
        return false;
    }
    if (head.length) {
        return read_exactly(item.data, *head.length);
    }
    // Without a length the next boundary ends it. Some name it with the lines that stand in front of it.
    const std::string boundary = server.boundary.starts_with("--") ? server.boundary : "--" + server.boundary;
    const ssize_t size = url_recv_until_string(handle, reinterpret_cast<char*>(room()), LARGEST, boundary);
    if (size < ssize_t(boundary.size())) {
        return false;
    }
    item.data.assign(room(), room() + size - boundary.size());
    return true;
}

// A type, a zero and the length; then a JPEG file, or a picture as units keep it.
bool camera_connection::read_packet(camera_item& item) {
    uint8_t separator[6];
    if (url_read(handle, separator, sizeof separator) != ssize_t(sizeof separator) ||
        !read_exactly(item.data, load_be<uint32_t>(separator + 2))) {
        return false;
    }
    if (separator[0] != PACKET_PICTURE) {
        item.data.resize(separator[0] == PACKET_JPEG ? item.data.size() : 0);
        return true;
    }
    pic_struct& header = item.header;
    const size_t room = item.data.size();
    if (room < sizeof header) {
        return false;
    }
    std::memcpy(&header, item.data.data(), sizeof header);
    pic_header_ntoh(&header);
    if (header.version != PIC_VERSION || header.start_offset > room - sizeof header || header.size < 0 ||
        size_t(header.size) != room - sizeof header - header.start_offset) {
        header = {};
        item.data.clear(); // one that contradicts itself
        return true;
    }
    const auto text = item.data.begin() + sizeof header;
    item.text.assign(text, text + header.start_offset);
    item.data.erase(item.data.begin(), text + header.start_offset);
    return true;
}

std::string camera_connection::read(const std::string& address, bool is_raw,
                                    const std::function<bool(camera_item&)>& take) {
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
        return reason(status);
    }
    answer_head head;
    if (!read_head(head)) {
        return "the camera sends nothing";
    }
    const bool in_parts = !head.boundary.empty();
    const bool in_packets = head.type == "video/kwvbinary";
    bool any = false;
    auto last = os_clock::now();
    while (!stopped) {
        if (os_clock::now() - last > SILENCE) {
            return "the camera sends no pictures";
        }
        camera_item item;
        const bool complete = is_raw        ? read_raw(item.data)
                              : in_parts    ? read_part(head, item)
                              : in_packets  ? read_packet(item)
                              : head.length ? read_exactly(item.data, *head.length)
                                            : read_rest(item.data);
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
        if (!in_parts && !in_packets && !is_raw) {
            return any ? "" : "there is no picture at this address";
        }
    }
    return "";
}
