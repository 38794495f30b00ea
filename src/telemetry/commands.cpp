#include "telemetry/commands.h"

#include "base/format.h"
#include "base/number.h"
#include "commands/mci.h"
#include "commands/session.h"
#include "drivers/uart.h"
#include "hub/cmdline.h"
#include "os/clock.h"
#include "os/log.h"
#include "telemetry/manager.h"
#include "telemetry/pipe.h"
#include "telemetry/protocols.h"
#include "telemetry/sender.h"

#include <chrono>

namespace {

constexpr int CONTROL_D = 4;
constexpr int LATER = 1000; // ms after which a session looks whether it is to end

void send_keys(tn_session& record) {
    telem_send_commands(tn_cmd_arguments(record));
}

void send_all_keys(tn_session&) {
    console_session* session = console_session::current();
    for (int typed = 0; session && typed != console_session::AT_END && typed != CONTROL_D;) {
        typed = session->next(LATER);
        if (typed > CONTROL_D) {
            telem_send_commands(std::string(1, char(typed)));
        }
    }
}

void switch_debug(tn_session& record) {
    if (const auto on = leading_number(tn_cmd_arguments(record))) {
        tlm_set_debug(*on != 0);
    }
    console_printf("Telemetry debug messages %s\r\n", tlm_get_debug() ? "on" : "off");
}

std::string numbers(mask64 members) {
    std::string text;
    for (const int member : members) {
        text += strprintf("%d, ", member);
    }
    return text;
}

std::string status_report(const tlm_cam_t& camera) {
    const auto way = [&](uint32_t first, const char* text, uint32_t second, const char* other,
                         const char* still) {
        return camera.motion & first ? text : camera.motion & second ? other : still;
    };
    const auto sequence = [](const char* running, int number, const char* inactive) {
        return number != 0 ? strprintf(running, number) : std::string(inactive);
    };
    std::string text = strprintf("Telemetry status for camera %d\nSelected protocol: %d, %s\n",
                                 camera.number.number(), camera.protocol, camera.row->name);
    text += camera.row->driver ? "" : "WARNING protocol command table not assigned\n";
    text += way(TLM_PAN_LEFT, "Panning left, ", TLM_PAN_RIGHT, "Panning right, ", "Panning stopped, ");
    text += strprintf("Pan speed %d,\n", camera.pan_speed);
    text += way(TLM_TILT_UP, "Tilting up, ", TLM_TILT_DOWN, "Tilting down, ", "Tilting stopped, ");
    text += strprintf("Tilt_speed %d\n", camera.tilt_speed);
    text += way(TLM_ZOOM_IN, "Zooming in, ", TLM_ZOOM_OUT, "Zooming out, ", "Zooming stopped, ");
    text += strprintf("Zoom_speed %d\n", camera.zoom_speed);
    text += way(TLM_FOCUS_NEAR, "Focusing near, ", TLM_FOCUS_FAR, "Focusing far, ", "Focusing stopped, ");
    text += strprintf("Focus_speed %d\n", camera.focus_speed);
    text += way(TLM_IRIS_CLOSE, "Irsi closing\n", TLM_IRIS_OPEN, "Iris opening\n", "Iris stopped\n");
    text += sequence("Patrolling sequence number %d\n", camera.patrol, "Patrol inactive\n");
    text += sequence("Autopanning sequence number %d\n", camera.autopan, "Autopan inactive\n");
    text += camera.preset >= 0 ? strprintf("At preset %d\n", camera.preset) : "";
    const uint32_t aux = camera.aux >> 1;
    text += strprintf("Aux states: (%#x) Wipe=%d, Wash=%d, Lamp=%d\nMenu %s\n", aux, aux >> 1 & 1, aux & 1,
                      aux >> 2 & 1, camera.menu_active ? "ON" : "OFF");
    const auto since =
        std::chrono::duration_cast<std::chrono::milliseconds>(os_clock::now() - camera.last_command);
    text += strprintf("Time since last telemetry command accepted: %ld.%03ld sec\n",
                      long(since.count() / 1000), long(since.count() % 1000));
    return text;
}

std::string driver_report(int protocol) {
    const mask64 ports = tlm_ports_of(protocol);
    mask64 cameras;
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        cameras.put(camera, tlm_get_camera_state(camera_number(camera)).protocol == protocol);
    }
    return strprintf(
        "Driver status for protocol %s:\n  Assigned port numbers:    %s\n"
        "  Initialised port numbers: %s\n  Cameras assigned to this protocol:  %s(mask = 0x%08lx)\n",
        tlm_protocols[size_t(protocol)].name, numbers(ports).c_str(),
        numbers(ports & tlm_open_ports()).c_str(), numbers(cameras).c_str(), long(cameras.low));
}

void show_status(tn_session& record) {
    const camera_number camera(leading_number(tn_cmd_arguments(record)).value_or(1));
    if (!camera.is_valid()) {
        console_printf("Cameras are 1 to %d\r\n", MAX_CAMERAS);
        return;
    }
    const tlm_cam_t state = tlm_get_camera_state(camera);
    const std::string text = status_report(state) + driver_report(state.protocol);
    log_printf(LOG_DEBUG, "%s", text.c_str());
    console_printf("%s", text.c_str());
}

// A shell on the other side of a port: lines go there behind the number of their channel, and what comes back
// is shown.

void show_reply(int port) {
    constexpr auto LONGEST = std::chrono::seconds(3);
    constexpr int TICKS = 10;
    const auto end = os_clock::now() + LONGEST;
    std::string line;
    while (os_clock::now() < end) {
        const int byte = cw_uart_getc_timeout(port - 1, TICKS);
        if (byte == '\n') {
            console_printf("\r\n%s", line.c_str());
            line.clear();
        } else if (byte >= 0 && byte != '\r' && line.size() < 1024) {
            line += char(byte);
        }
    }
}

bool send_line(int port, int channel, const std::string& line) {
    const bool sent = tlm_port_write(port, tlm_bytes({channel}) + line);
    if (!sent) {
        log_printf(LOG_DEBUG, "TLM_MGR: Error sending debug command to comms port\r\n");
        console_printf("\r\nCOM%d doesn't serve cameras that move", port);
    }
    return sent;
}

void run_shell(console_session& session, int port, int channel) {
    std::string line;
    while (line != "quit\n") {
        const int typed = session.next(LATER);
        if (typed == console_session::AT_END) {
            return;
        }
        if (typed < 0 || line.size() >= 1024) {
            continue;
        }
        line += char(typed == '\r' ? '\n' : typed);
        if (line.back() == '\n' && line != "quit\n") {
            if (line.size() > 1 && send_line(port, channel, line)) {
                show_reply(port);
            }
            line.clear();
        }
    }
    send_line(port, channel, "\x04\n");
    console_printf("\r\n********************\r\nExiting remote shell\r\n********************\r\n");
}

void remote_shell(tn_session& record) {
    const std::vector<std::string> words = cmd_words(record.line);
    console_session* session = console_session::current();
    if (words.size() < 3 || !session) {
        console_printf("Usage: telem_sh <port> <channel>\r\n"
                       "where <port> is com port 3 or 4 and <channel> is RS485 channel\r\n"
                       "e.g.\r\ntelem_sh 3 1\r\n");
        return;
    }
    const int port = leading_number(words[1]).value_or(0), channel = leading_number(words[2]).value_or(-1);
    if (port != 3 && port != 4) {
        console_printf("Port %d out of range\r\n\r\n", port);
    } else if (channel < 0 || channel > 255) {
        console_printf("Channel %d out of range\r\n\r\n", channel);
    } else {
        console_printf(
            "\r\n**************************************\r\nStarting remote shell (\"quit\" to exit)"
            "\r\n**************************************");
        run_shell(*session, port, channel);
    }
}

int switch_debug_by_message(const mci_message& message) {
    const auto text = mci_get_field(message, 2);
    if (!text) {
        return mci_missing(1);
    }
    const auto on = leading_number(*text);
    if (!on) {
        return mci_invalid(1, 2, "NOT A NUMBER");
    }
    if (*on != 0 && *on != 1) {
        return mci_invalid(1, 3, "OUT OF RANGE");
    }
    tlm_set_debug(*on != 0);
    return mci_ok();
}

} // namespace

void telemetry_commands_init() {
    tn_cmd_add("TLMCMD", send_keys, "Send Telemetry commands to local controller\r\n");
    tn_cmd_add("TLMMODE", send_all_keys, "Send all keys to telemetry, Ctrl-D to quit\r\n");
    tn_cmd_add("TLMDEBUG", switch_debug, "Telemetry debug messages on (1), off (0)\r\n");
    tn_cmd_add("TLM_CAM_STATUS", show_status, "Show a camera's current telemetry context\r\n");
    tn_cmd_add("TELEM_SH", remote_shell, "<port> <channel> Talk to the console of a camera that moves");
    mci_add(mci_table::main, {{"TELM_DEBUG", switch_debug_by_message}});
}
