#include "peers/server.h"

#include "base/format.h"
#include "base/text.h"
#include "hub/sysvar.h"
#include "net/daemon.h"
#include "net/socket.h"
#include "os/clock.h"
#include "os/log.h"
#include "peers/owner.h"
#include "peers/serving.h"
#include "peers/udpserver.h"
#include "pictures/addtext.h"
#include "pictures/cameraxml.h"
#include "pictures/picture.h"
#include "video/cameras.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <optional>

namespace {

using namespace std::chrono_literals;

constexpr int COMMAND_MS = 4000;
constexpr auto OWNER_PATIENCE = 20s; // until a command tells who has connected

sv_mask motion_cameras; // ip_stream_vmd_enable
std::atomic<int32_t> setup_is_locked;

struct command {
    const daemon_connection& connection;
    std::span<const uint8_t> body;

    template <class T> const T& as() const { return *reinterpret_cast<const T*>(body.data()); }
    peer_sender sender(size_t size) const { // at the end of a command of this size
        peer_sender found{};
        std::memcpy(&found, body.data() + size - sizeof found, sizeof found);
        return found;
    }
};

bool is_camera(uint32_t number) {
    return number >= 1 && number <= uint32_t(camera_count());
}

void reply(const command& to, std::string_view text) {
    peer_text_reply answer{};
    text.copy(answer.data(), answer.size() - 1);
    socket_send(to.connection.socket, answer.data(), answer.size(), COMMAND_MS);
}

// What is told of a camera; nothing when the unit that asks can't have it. Two units that showed each other
// the same one would send "no picture" round and round.
std::string tell_capability(const command& to, uint32_t number) {
    const bool is_there = is_camera(number);
    const bool is_circle =
        is_there && peer_camera_is_of(camera_number(int(number)), to.connection.peer.address);
    const std::string capability = is_there && !is_circle ? get_camconfig(camera_number(int(number))) : "";
    reply(to, is_circle ? std::string_view(REFUSED_CIRCLE, 2) : capability);
    return capability;
}

void answer_stream_request(const command& from) {
    stream_request_record request = from.as<peer_stream_request>().request;
    request.state &= ~STREAM_RESEND;
    const bool sound = request.server_camera >= 1 && request.server_camera <= uint32_t(MAX_CAMERAS) &&
                       get_stream_class(int(std::min(request.stream, uint32_t(STREAM_COUNT)))) == 1;
    const std::string capability = tell_capability(from, sound ? request.source_camera : 0);
    log_printf(LOG_DEBUG, "IP_STREAMS: camera %d->%d, stream %d, state %d, flags 0x%08X%s\n",
               int(request.server_camera), int(request.source_camera), int(request.stream),
               int(request.state), request.flags, capability.empty() ? ", refused" : "");
    if (capability.empty() && request.state != STREAM_CLOSE) { // it may have been switched off meanwhile
        return;
    }
    const bool by_datagrams = request.flags & STREAM_UDP;
    serving_request(by_datagrams ? peer_transport::udp : peer_transport::tcp, request);
    if (by_datagrams) {
        udp_server_client(from.connection.peer.address);
    }
}

void answer_capability_request(const command& from) {
    tell_capability(from, from.as<peer_capability_request>().camera);
}

void answer_keep_alive(const command& from) {
    if (socket_send(from.connection.socket, "", 1, COMMAND_MS) == 1) {
        udp_server_client(from.connection.peer.address);
    }
}

void take_text(const command& from) {
    const auto& text = from.as<peer_text>();
    if (setup_is_locked || !is_camera(text.channel + 1u)) {
        return;
    }
    const auto* start = reinterpret_cast<const char*>(from.body.data() + sizeof text);
    const std::string_view lines(start, text.length);
    for (const std::string_view line : str_split(lines.substr(0, lines.find('\0')), "\r\n")) {
        if (!line.empty()) {
            text_add_line(text.channel, std::string(line) + '\n');
        }
    }
}

// "name=camera,number,number..."; the variable's own limits hold.
template <class T> void set_array(const std::string& name, uint32_t camera, const T& numbers) {
    std::string text = std::to_string(camera);
    for (const auto number : numbers) {
        text += ',' + std::to_string(number);
    }
    set_sysvar(name.c_str(), text.c_str());
}

void set_element(const char* name, uint32_t camera, uint32_t value) {
    set_sysvar(strprintf("%s[%u]", name, camera - 1).c_str(), std::to_string(value).c_str());
}

void take_activity_setup(const command& from) {
    const auto& setup = from.as<peer_activity_setup>();
    if (!setup_is_locked && is_camera(setup.camera)) {
        set_array("act_mask" + std::to_string(setup.camera), setup.camera, setup.mask);
        set_element("act_actions", setup.camera, setup.enable);
        set_element("act_sensitivity", setup.camera, setup.sensitivity);
    }
}

void watch_motion() {
    vmd_set_cameras_for_units(motion_cameras.get());
}

void take_motion_setup(const command& from) {
    const auto& setup = from.as<peer_motion_setup>();
    if (!setup_is_locked && is_camera(setup.camera)) {
        set_array("vmd_chan" + std::to_string(setup.camera), setup.camera, setup.zones);
        motion_cameras.put(int(setup.camera), setup.enable != 0);
        watch_motion();
        sysvar_changed("ip_stream_vmd_enable");
    }
}

struct command_row {
    peer_command_type type;
    size_t size; // at least
    void (*answer)(const command& from);
    bool with_text; // its sender waits for a text, also when it is refused
};
constexpr command_row commands[] = {
    {IP_STREAMS_STREAM_REQ, sizeof(peer_stream_request), answer_stream_request, true},
    {IP_STREAMS_CAPABILITY_REQ, sizeof(peer_capability_request), answer_capability_request, true},
    {IP_STREAMS_KEEP_ALIVE, sizeof(peer_sender), answer_keep_alive, false},
    {IP_STREAMS_TEXT_IN_IMAGE, sizeof(peer_text) + 1 + sizeof(peer_sender), take_text, false},
    {IP_STREAMS_SETUP_ACTIVITY, sizeof(peer_activity_setup), take_activity_setup, false},
    {IP_STREAMS_SETUP_VMD, sizeof(peer_motion_setup), take_motion_setup, false},
};

// How long a command is; of a text, which says so itself, exactly.
bool has_size(const command_row& row, const command& from, size_t& size) {
    size = row.size;
    if (from.body.size() < size) {
        return false;
    }
    size += row.type == IP_STREAMS_TEXT_IN_IMAGE ? from.as<peer_text>().length : 0;
    return row.type != IP_STREAMS_TEXT_IN_IMAGE || from.body.size() == size;
}

bool receive_all(int socket, std::span<uint8_t> to) {
    while (!to.empty()) {
        const ssize_t size = socket_receive(socket, to.data(), to.size(), COMMAND_MS);
        if (size <= 0) {
            return false;
        }
        to = to.subspan(size_t(size));
    }
    return true;
}

void serve_command(daemon_connection& connection) {
    peer_command head{};
    alignas(uint32_t) std::array<uint8_t, PEER_LONGEST_COMMAND> body;
    if (!receive_all(connection.socket, {reinterpret_cast<uint8_t*>(&head), sizeof head}) ||
        head.magic != PEER_MAGIC || head.size > body.size() ||
        !receive_all(connection.socket, std::span(body).first(head.size))) {
        log_printf(LOG_DEBUG, "IP_STREAMS: Received unexpected request size %d\n", int(head.size));
        return;
    }
    const auto row = std::ranges::find(commands, head.type, &command_row::type);
    if (row == std::end(commands)) {
        return;
    }
    const command from{connection, std::span(body).first(head.size)};
    size_t size = 0;
    if (!has_size(*row, from, size)) {
        log_printf(LOG_DEBUG, "IP_STREAMS: invalid message size, type %d, header.size %d != %d\n",
                   int(head.type), int(head.size), int(size));
    } else if (peer_owner_admit(from.sender(size).mac, connection.peer.address)) {
        row->answer(from);
        return;
    }
    if (row->with_text) {
        reply(from, "");
    }
}

class tcp_line : public peer_line {
  public:
    explicit tcp_line(int socket) : connection(socket, INT32_MAX, INT32_MAX, PEER_PATIENCE) {}

    size_t kept() override { return queued - connection.sent_bytes(); }
    line_load load() override {
        const size_t unsent = connection.unsent_bytes(), left = connection.sent_bytes() - unsent;
        return {queued - left, left};
    }
    void send(std::shared_ptr<const push_message> block, bool ahead) override {
        queued += block->header.size();
        for (const std::string_view piece : block->pieces) {
            queued += piece.size();
        }
        if (ahead) {
            connection.send_ahead(std::move(block));
        } else {
            connection.send(std::move(block));
        }
    }
    bool has_ended(int timeout_ms) { return connection.wait_end(timeout_ms); }

  private:
    push_connection connection;
    std::atomic<size_t> queued = 0;
};

// The owner that connects again has lost the connection before, which may not know it yet.
std::mutex session_lock;
std::atomic<int> newest_session = 0;

// While it waits it makes room for others, like whoever waits for a client.
bool comes_from_owner(const daemon_connection& connection) {
    const auto end = os_clock::now() + OWNER_PATIENCE;
    while (!peer_owner_is_at(connection.peer.address)) {
        if (os_clock::now() >= end || socket_wait(connection.socket, SOCKET_GONE, 100) != 0) {
            return false;
        }
    }
    return true;
}

void serve_pictures(daemon_connection& connection) {
    if (!comes_from_owner(connection)) {
        log_printf(LOG_DEBUG, "IP_STREAMS: no command from the unit that wants pictures\n");
        return;
    }
    const peer_session owned(connection.peer.address);
    const int session = ++newest_session; // which ends the last one: nobody else comes in between
    std::lock_guard guard(session_lock);
    tcp_line line(connection.socket);
    log_printf(LOG_DEBUG, "IP_STREAMS: stream_write_task() connected\n");
    serving_begin(peer_transport::tcp, line);
    while (!line.has_ended(1000) && session == newest_session && peer_owner_is_at(connection.peer.address)) {
        serving_follow(peer_transport::tcp);
    }
    serving_end(peer_transport::tcp);
}

} // namespace

void peer_server_init() {
    peer_owner_init();
    create_sysvar(SV_VMD, {"ip_stream_vmd_enable", motion_cameras, watch_motion});
    create_sysvar(SV_NETWORK, {"ip_stream_setup_lock", setup_is_locked, 0, sv_on_off});
    udp_server_init();
    camera_described.listen(serving_tell);
    motion_found.listen(serving_tell_motion);
    daemon_serve("unit_commands", serve_command);
    daemon_serve("unit_pictures", serve_pictures);
}
