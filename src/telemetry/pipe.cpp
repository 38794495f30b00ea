#include "telemetry/pipe.h"

#include "base/files.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "hub/userlog.h"
#include "os/log.h"
#include "os/thread.h"
#include "telemetry/manager.h"

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

namespace {

constexpr const char* PIPE = "/tool/spipe/tlm";
constexpr size_t LONGEST_LINE = 1023;
constexpr uint32_t THIS_UNIT = 0x7F000001;

struct client {
    uint32_t address;
    int source;
    camera_number camera;
};

// By its address, since its port changes. Of more than are counted, the one that was silent the longest gives
// way.
client& find_client(uint32_t address) {
    constexpr size_t MOST = 256;
    static std::vector<client>& clients = *new std::vector<client>; // the latest is the last
    auto known = std::ranges::find(clients, address, &client::address);
    if (known == clients.end() && clients.size() < MOST) {
        const int source = address == THIS_UNIT ? int(TLM_BY_KEYS) : tlm_client(int(clients.size()) + 1);
        clients.push_back({address, source, {}});
        return clients.back();
    }
    if (known == clients.end()) {
        known = clients.begin();
        *known = {address, known->source, {}};
    }
    std::rotate(known, known + 1, clients.end());
    return clients.back();
}

struct command {
    char letter;
    int value;
    uint32_t address;
    int port;
};

int run(const client& from, char letter, int value) {
    constexpr int USUAL_SPEED = 10;
    const camera_number camera = from.camera;
    const int source = from.source;
    const int action = value > 0 ? TLM_SWITCH_ON : TLM_SWITCH_OFF;
    switch (letter) {
    case 'm':
        return motion_control(camera, source, uint32_t(value));
    case 'p':
        return tlm_speed_control(camera, source, TLM_PAN_SPEED, value);
    case 't':
        return tlm_speed_control(camera, source, TLM_TILT_SPEED, value);
    case 'z':
        return tlm_speed_control(camera, source, TLM_ZOOM_SPEED, value ? value : USUAL_SPEED);
    case 'f':
        return tlm_speed_control(camera, source, TLM_FOCUS_SPEED, value ? value : USUAL_SPEED);
    case 'g':
        return tlm_preset(camera, source, value, TLM_GO_TO);
    case 's':
        return tlm_preset(camera, source, value, TLM_STORE);
    case 'c':
        return tlm_preset(camera, source, value, TLM_CLEAR);
    case 'a':
        return tlm_aux_control(camera, source, TLM_SWITCH_ON, value);
    case 'b':
        return tlm_aux_control(camera, source, TLM_SWITCH_OFF, value);
    case 'r':
        return tlm_patrol(camera, source, action, std::max(value, 0));
    case 'y':
        return tlm_autopan(camera, source, action, std::max(value, 0));
    case 'd':
    case 'e':
        return tlm_operate(camera, source, tlm_op::define_zone, value, letter == 'e');
    case 'o':
        return tlm_operate(camera, source, tlm_op::select_monitor, value);
    }
    return TLM_UNSUPPORTED;
}

void take(const command& asked) {
    constexpr std::string_view SPEEDS = "ptzf";
    client& from = find_client(asked.address);
    log_printf(LOG_DEBUG, "TLM_DRV command (%c) from IP:%s, Port:%d, (client_id %04x, cam %d)\n",
               asked.letter, ip4_text(asked.address).c_str(), asked.port, from.source, from.camera.number());
    if (asked.letter == '*') {
        from.camera = camera_number(asked.value);
        return;
    }
    if (!from.camera.is_valid()) {
        log_printf(LOG_DEBUG, "TLM_DRV: Discarding command. No camera selected\r\n");
        return;
    }
    const bool stood = tlm_get_camera_state(from.camera).motion == 0;
    const int result = run(from, asked.letter, asked.value);
    if (result != TLM_SUCCESS) {
        log_printf(LOG_DEBUG, "TLM_DRV: Telemetry Command Error, cam %d. %s\r\n", from.camera.number(),
                   tlm_status_text(result));
    } else if (SPEEDS.find(asked.letter) == SPEEDS.npos && stood) {
        user_log(user_log_category::telemetry, "", "camera %d telemetry changed by %s:%d",
                 from.camera.number(),
                 asked.address == THIS_UNIT ? ip4_text(asked.address).c_str() : "remote user", asked.port);
    }
}

void take_line(std::string_view line) {
    int64_t numbers[4] = {};
    for (int64_t& number : numbers) {
        const auto taken = take_number<int64_t>(line);
        const bool is_last = &number == std::end(numbers) - 1;
        if (!taken || (!is_last && !line.starts_with(','))) {
            log_printf(LOG_DEBUG, "TLM_DRV: ERROR Bad data format in telemetry pipe\n");
            return;
        }
        number = *taken;
        line.remove_prefix(is_last ? 0 : 1);
    }
    take({char(numbers[0]), int(numbers[1]), uint32_t(numbers[2]), int(numbers[3])});
}

void read_pipe() {
    const int pipe = sys::open(PIPE, sys::open_read);
    std::string text;
    char piece[1024];
    for (ssize_t size; (size = sys::read(pipe, piece, sizeof piece)) > 0;) {
        text.append(piece, size_t(size));
        for (size_t end; (end = text.find('\n')) != text.npos; text.erase(0, end + 1)) {
            if (const std::string_view line = str_trimmed(std::string_view(text).substr(0, end));
                !line.empty()) {
                take_line(line);
            }
        }
        if (text.size() > LONGEST_LINE) {
            text.clear();
        }
    }
    log_printf(LOG_ERROR, "TLM_DRV: failed to open pipe %s for telemetry\n", PIPE);
}

} // namespace

void telemetry_pipe_start() {
    zqthread_create("TLM_IO", read_pipe);
}

void telem_send_commands(std::string_view keys) {
    static std::mutex& lock = *new std::mutex; // for these, which are one keyboard
    static std::string& typed = *new std::string;
    static camera_number camera;
    std::lock_guard guard(lock);
    for (const char key : keys) {
        if (key == '*') {
            typed.clear();
        }
        typed += typed.size() < 8 ? std::string(1, key) : "";
        if (typed.size() != 4 || typed[0] != '*' || !is_digit(typed[2]) || !is_digit(typed[3])) {
            continue;
        }
        const int number = (typed[2] - '0') * 10 + typed[3] - '0';
        if (typed[1] == '2') {
            camera = camera_number(number);
        } else if (typed[1] == '9') {
            tlm_preset(camera, TLM_BY_KEYS, number, TLM_GO_TO);
        }
    }
}
