#include "peers/commands.h"

#include "base/utf8.h"
#include "net/socket.h"
#include "os/log.h"
#include "unit/records.h"

#include <algorithm>
#include <span>

namespace {

constexpr int CONNECT_MS = 2500; // a first packet that is lost comes again after a second
constexpr int ANSWER_MS = 4000;

template <class T> std::string_view bytes(const T& record) {
    return {reinterpret_cast<const char*>(&record), sizeof record};
}

bool receive_all(int socket, std::span<char> answer) {
    while (!answer.empty()) {
        const ssize_t size = socket_receive(socket, answer.data(), answer.size(), ANSWER_MS);
        if (size <= 0) {
            return false;
        }
        answer = answer.subspan(size_t(size));
    }
    return true;
}

// The other unit hangs up when it has done what needs no answer. What comes next doesn't overtake it then.
bool is_taken(int socket) {
    char nothing = 0;
    return socket_receive(socket, &nothing, 1, ANSWER_MS) == 0;
}

int exchange(const std::string& host, peer_command_type type, std::string_view body, std::span<char> answer) {
    uint32_t address = 0;
    if (net_resolve(host.c_str(), address) != resolve_status::found) {
        log_printf(LOG_DEBUG, "IP_STREAMS: Error resolving host '%s'\r\n", host.c_str());
        return -1;
    }
    const int socket = socket_connect({address, PEER_COMMAND_PORT}, CONNECT_MS);
    if (socket < 0) {
        return -1;
    }
    const peer_command head{type, uint32_t(body.size()), PEER_MAGIC};
    const std::string_view pieces[] = {bytes(head), body};
    const bool done = socket_send_pieces(socket, pieces, ANSWER_MS) > 0 &&
                      (answer.empty() ? is_taken(socket) : receive_all(socket, answer));
    if (!done) {
        log_printf(LOG_DEBUG, "IP_STREAMS: no answer from '%s'\n", host.c_str());
        socket_abandon(socket);
        return -1;
    }
    socket_close(socket);
    return 0;
}

int ask(const std::string& host, peer_command_type type, std::string_view body, peer_camera& told) {
    peer_text_reply reply;
    if (exchange(host, type, body, reply) != 0) {
        return -1;
    }
    told.capability.assign(reply.begin(), std::ranges::find(reply, '\0'));
    told.comes_from_here = told.capability.empty() && reply[1] == REFUSED_CIRCLE[1];
    return 0;
}

} // namespace

peer_sender own_sender() {
    const cal_data unit = cal_data_in_force();
    peer_sender sender{};
    std::ranges::copy(unit.eth0_mac, sender.mac.begin());
    return sender;
}

int ip_stream_request(const std::string& host, const stream_request_record& request, peer_camera& told) {
    return ask(host, IP_STREAMS_STREAM_REQ, bytes(peer_stream_request{request, own_sender()}), told);
}

int ip_stream_capability_request(const std::string& host, int camera, peer_camera& told) {
    const peer_capability_request asked{uint32_t(camera), own_sender()};
    return ask(host, IP_STREAMS_CAPABILITY_REQ, bytes(asked), told);
}

int ip_stream_set_activity(const std::string& host, peer_activity_setup setup) {
    setup.sender = own_sender();
    return exchange(host, IP_STREAMS_SETUP_ACTIVITY, bytes(setup), {});
}

int ip_stream_set_vmd(const std::string& host, peer_motion_setup setup) {
    setup.sender = own_sender();
    return exchange(host, IP_STREAMS_SETUP_VMD, bytes(setup), {});
}

int ip_stream_send_text(const std::string& host, int camera, std::string_view text) {
    constexpr size_t LONGEST = PEER_LONGEST_COMMAND - sizeof(peer_text) - 1 - sizeof(peer_sender);
    text = utf8_cut(text, LONGEST);
    const peer_text head{{}, uint16_t(camera - 1), uint16_t(text.size()), 0};
    std::string body(bytes(head));
    body.append(text).append(1, '\0').append(bytes(own_sender()));
    return exchange(host, IP_STREAMS_TEXT_IN_IMAGE, body, {});
}
