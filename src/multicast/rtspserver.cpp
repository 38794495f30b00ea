#include "multicast/rtspserver.h"

#include "base/format.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "multicast/announcer.h"
#include "multicast/groups.h"
#include "net/daemon.h"
#include "net/socket.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>

namespace {

constexpr size_t LARGEST_REQUEST = 32768;
constexpr size_t LONGEST_FIELD = 127;
constexpr camera_number CAMERA(1);
constexpr const char* USUAL_SESSION = "1";

// The value of a header line; nothing when there is none.
std::optional<std::string> rtsp_get_field(std::string_view name, std::string_view request) {
    for (const std::string_view line : str_split(request, "\n")) {
        const size_t colon = line.find(':');
        if (colon != line.npos && equal_without_case(str_trimmed(line.substr(0, colon)), name)) {
            return std::string(str_trimmed(line.substr(colon + 1)).substr(0, LONGEST_FIELD));
        }
    }
    return {};
}

struct rtsp_connection {
    std::string date;
    int cseq = 0; // of the latest request that had one

    std::string field(const char* name, std::string_view request) const {
        return rtsp_get_field(name, request).value_or("");
    }
    std::string refusal(const char* status) const {
        return strprintf("RTSP/1.0 %s\r\nCSeq: %d\r\nDate: %s\r\n\r\n", status, cseq, date.c_str());
    }
};

// Each answers a request that has an address; empty when it lacks something else.

std::string answer_options(const rtsp_connection& client, std::string_view request) {
    if (!rtsp_get_field("CSeq", request)) {
        return {};
    }
    return strprintf("RTSP/1.0 200 OK\r\nCSeq: %d\r\nDate: %s\r\n"
                     "Public: OPTIONS, DESCRIBE, SETUP, TEARDOWN, PLAY, PAUSE\r\n\r\n",
                     client.cseq, client.date.c_str());
}

std::string answer_describe(const rtsp_connection& client, std::string_view request) {
    if (!rtsp_get_field("CSeq", request) && !rtsp_get_field("Accept", request)) {
        return {};
    }
    const std::string sdp = mcast_sdp(CAMERA, time_current_secs());
    return strprintf("RTSP/1.0 200 OK\r\nCseq: %d\r\nContent-length: %d\r\nDate: %s\r\n"
                     "Content-Type: application/sdp\r\n\r\n",
                     client.cseq, int(sdp.size()), client.date.c_str()) +
           sdp;
}

std::string answer_setup(const rtsp_connection& client, std::string_view request) {
    const std::optional<std::string> transport = rtsp_get_field("Transport", request);
    if (!transport || !rtsp_get_field("CSeq", request)) {
        return {};
    }
    if (transport->find("RTP/AVP") == std::string::npos ||
        transport->find("multicast") == std::string::npos) {
        return client.refusal("461 Unsupported Transport"); // players then ask for multicast
    }
    const mcast_group group = mcast_group_of(CAMERA);
    return strprintf("RTSP/1.0 200 OK\r\nCseq: %d\r\nDate: %s\r\n"
                     "Transport: RTP/AVP;multicast;destination=%s;client_port=%d;server_port=%d;port=%d\r\n"
                     "Session: %s\r\n\r\n",
                     client.cseq, client.date.c_str(), ip4_text(group.address).c_str(), group.port,
                     group.port, group.port,
                     rtsp_get_field("Session", request).value_or(USUAL_SESSION).c_str());
}

std::string answer_play(const rtsp_connection& client, std::string_view request) {
    mcast_received(CAMERA); // players report only once they have got something
    return strprintf("RTSP/1.0 200 OK\r\nCseq: %d\r\nDate: %s\r\nRange: %s\r\nSession: %s\r\n\r\n",
                     client.cseq, client.date.c_str(), client.field("Range", request).c_str(),
                     client.field("Session", request).c_str());
}

std::string answer_teardown(const rtsp_connection& client, std::string_view request) {
    return rtsp_get_field("CSeq", request) ? strprintf("RTSP/1.0 200 OK\r\nCseq: %d\r\n\r\n", client.cseq)
                                           : std::string();
}

constexpr struct {
    std::string_view name;
    std::string (*answer)(const rtsp_connection& client, std::string_view request);
    bool tells_of_camera = false;
} methods[] = {
    {"OPTIONS", answer_options}, {"DESCRIBE", answer_describe, true}, {"SETUP", answer_setup, true},
    {"PLAY", answer_play, true}, {"TEARDOWN", answer_teardown},
};

bool is_sent(camera_number camera) {
    return mcast_receivers_mask().has(camera) || mcast_active_mask().has(camera);
}

std::string answer_to(rtsp_connection& client, std::string_view request) {
    if (const auto number = rtsp_get_field("CSeq", request)) {
        client.cseq = leading_number(*number).value_or(0);
    }
    const std::string_view line = request.substr(0, request.find('\r'));
    const std::string_view method = line.substr(0, line.find(' '));
    const auto known = std::ranges::find(methods, method, &std::remove_reference_t<decltype(*methods)>::name);
    std::string answer;
    if (known != std::end(methods) && line.find("RTSP/1.0") != line.npos &&
        (!known->tells_of_camera || is_sent(CAMERA))) {
        answer = known->answer(client, request);
    }
    return answer.empty() ? client.refusal("404 Stream Not Found") : answer;
}

// Takes the next request off what has come. False when the client has left or sends no end.
bool receive_request(int socket, std::string& waiting, std::string& request) {
    constexpr std::string_view END = "\r\n\r\n";
    size_t end;
    while ((end = waiting.find(END)) == std::string::npos) {
        char piece[4096];
        const ssize_t received =
            waiting.size() < LARGEST_REQUEST ? socket_receive(socket, piece, sizeof piece) : 0;
        if (received <= 0) {
            return false;
        }
        waiting.append(piece, size_t(received));
    }
    request = waiting.substr(0, end);
    waiting.erase(0, end + END.size());
    return true;
}

void rtsp_server(daemon_connection& connection) {
    rtsp_connection client;
    client.date = utc_time_text(time_current_secs(), "%a %b %d %H:%M:%S %Y");
    std::string waiting;
    std::string request;
    while (receive_request(connection.socket, waiting, request)) {
        const std::string answer = answer_to(client, request);
        if (socket_send(connection.socket, answer.data(), answer.size()) < 0) {
            return;
        }
    }
}

} // namespace

void rtsp_server_init() {
    daemon_serve("rtsp", rtsp_server);
}
