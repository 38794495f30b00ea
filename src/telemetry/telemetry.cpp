#include "telemetry/telemetry.h"

#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/notify.h"
#include "telemetry/commands.h"
#include "telemetry/manager.h"
#include "telemetry/pipe.h"
#include "telemetry/protocols.h"
#include "telemetry/sender.h"
#include "telemetry/telemetrycgi.h"
#include "unit/serial.h"

#include <array>
#include <vector>

namespace {

constexpr int CAMERAS = 64; // in the saved settings
constexpr auto RETRY = std::chrono::seconds(1);
constexpr const char* LINE_SETTINGS[] = {"baudrate", "databits",   "stopbits",
                                         "parity",   "port_iface", "port_direction"};

sv_array<int32_t, CAMERAS> camera_protocols;
sv_array<int32_t, SERIAL_PORTS> port_protocols; // in force while the port's use is telemetry
sv_mask coax_cameras, rs485_cameras;
std::atomic<int32_t> wanted_offset;
std::atomic<int32_t> matrix_monitor, queue, port_number, port_mode, delay, single_port; // kept for scripts

soon_task& configuration = *new soon_task;
std::array<std::atomic<bool>, SERIAL_PORTS + 1> are_back; // ports whose cameras must be told again

// What can be chosen
std::vector<int>& available = *new std::vector<int>;

sv_storage of_available(uint32_t (*value)(const tlm_protocol_t& protocol)) {
    return sv_get_array(int(available.size()), [value](int index) {
        return value(tlm_protocols[size_t(available[size_t(index)])]);
    });
}

// How many positions a camera can have its home among
uint32_t home_positions(int protocol) {
    const tlm_positions positions = tlm_positions_of(protocol);
    return protocol != 0 && positions.first == 1 ? uint32_t(positions.last) : 0;
}

int wanted_protocol(int port) {
    if (!tlm_may_use(port)) {
        return 0;
    }
    const int protocol = port_protocols[size_t(port - 1)];
    return tlm_is_available(protocol) && tlm_protocols[size_t(protocol)].link != tlm_link::ip ? protocol : 0;
}

// False while somebody else has the port.
bool switch_port(int port, int& served, int wanted) {
    if (tlm_set_port(port, wanted) != TLM_SUCCESS) {
        return false;
    }
    log_printf(
        LOG_DEBUG, "TLM_DRV: tlm_conf() switching port %d to telemetry %s, protocol now %s, previously %s\n",
        port, wanted ? "ON" : "OFF", tlm_protocols[size_t(wanted)].name, tlm_protocols[size_t(served)].name);
    if (wanted == 0) {
        log_printf(LOG_DEBUG, "TLM_DRV: Releasing serial channel %d from telemetry\n", port);
        tlm_close_port(port);
        sysvar_changed("telm_open_ports");
    }
    served = wanted;
    return true;
}

std::string line_of(int port) {
    std::string line;
    for (const std::string name : LINE_SETTINGS) {
        std::string value;
        find_sysvar_value((name + "[" + std::to_string(port - 1) + "]").c_str(), value);
        line += value + " ";
    }
    return line;
}

bool configure_port(int port) {
    static std::array<int, SERIAL_PORTS + 1> served{};
    static std::array<std::string, SERIAL_PORTS + 1>& lines = *new std::array<std::string, SERIAL_PORTS + 1>;
    int& protocol = served[size_t(port)];
    const int wanted = wanted_protocol(port);
    const std::string line = line_of(port);
    if (std::exchange(lines[size_t(port)], line) != line && protocol != 0) {
        switch_port(port, protocol, 0); // its cameras hear their stops as they heard all before
    }
    const bool is_back = are_back[size_t(port)].exchange(false) && wanted != 0;
    const bool is_lost = tlm_open_ports().has(port) && !tlm_may_use(port); // since a program opened it
    return (!is_back && !is_lost && wanted == protocol) || switch_port(port, protocol, wanted);
}

bool configure_ports() {
    bool all = true;
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        all = configure_port(port) && all;
    }
    return all;
}

void configure_cameras() {
    for (int number = 1; number <= MAX_CAMERAS; ++number) {
        const camera_number camera(number);
        const int wanted = camera_protocols[camera.index()];
        if (wanted == tlm_get_camera_state(camera).protocol) {
            continue;
        }
        log_printf(LOG_DEBUG, "TLM_DRV: tlm_conf() switching telemetry to type %s for camera %d\n",
                   tlm_protocols[size_t(wanted)].name, number);
        tlm_change_protocol(camera, TLM_BY_SETTINGS, wanted);
    }
}

void put(sv_mask& mask, mask64 cameras, const char* name) {
    if (mask.get() != cameras) {
        mask = cameras;
        sysvar_changed(name);
    }
}

void update_masks() {
    constexpr int LAST_COAX = 5;
    mask64 coax, others;
    for (int camera = 1; camera <= CAMERAS; ++camera) {
        const int protocol = camera_protocols[size_t(camera - 1)];
        coax.put(camera, protocol >= 1 && protocol <= LAST_COAX);
        others.put(camera, protocol > LAST_COAX);
    }
    put(coax_cameras, coax, "coax_telm_enable_mask");
    put(rs485_cameras, others, "rs485_telm_enable_mask");
}

soon_task::duration configure() {
    const bool all = configure_ports();
    configure_cameras();
    update_masks();
    return all ? soon_task::DONE : RETRY;
}

void list_available() {
    for (int protocol = 0; protocol < TLM_PROTOCOLS; ++protocol) {
        if (tlm_is_available(protocol)) {
            available.push_back(protocol);
            log_printf(LOG_DEBUG, "TLM_DRV: adding protocol '%s', number = %d\n",
                       tlm_protocols[size_t(protocol)].name, protocol);
        }
    }
    sv_text_list& names = *new sv_text_list(30, available.size());
    for (size_t i = 0; i < available.size(); ++i) {
        names.set(tlm_protocols[size_t(available[i])].name, int(i));
    }
    const sv_flag shown = SV_READ_ONLY | SV_NO_STORE;
    create_sysvars<SV_TELEM>({
        {"telm_protocols", sv_get([] { return uint32_t(available.size()); }), shown},
        {"telm_protocol_num",
         sv_get_array(int(available.size()), [](int index) { return uint32_t(available[size_t(index)]); }),
         shown},
        {"telm_protocol_name", names, shown},
        {"telm_protocol_interface", of_available([](const auto& row) { return uint32_t(row.link); }), shown},
        {"telm_protocol_numbering", of_available([](const auto& row) { return uint32_t(row.numbering); }),
         shown},
        {"telm_protocol_positions",
         sv_get_array(int(available.size()),
                      [](int index) { return home_positions(available[size_t(index)]); }),
         shown},
        {"telm_default_iface",
         of_available([](const auto& row) { return uint32_t(row.link == tlm_link::rs485); }), shown},
        {"telm_default_baud", of_available([](const auto& row) { return uint32_t(row.baud); }), shown},
        {"telm_default_data_bits", of_available([](const auto& row) { return uint32_t(row.data_bits); }),
         shown},
        {"telm_default_stop_bits", of_available([](const auto& row) { return uint32_t(row.stop_bits); }),
         shown},
        {"telm_default_parity", of_available([](const auto& row) { return uint32_t(row.parity); }), shown},
        {"telm_open_ports", sv_get([] { return tlm_open_ports().low; }), shown}, // bit 0: COM1
    });
}

} // namespace

void add_telem_sysvars() {
    const auto numbers = sv_within(0, TLM_PROTOCOLS - 1);
    const auto configure_soon = [] { configuration.run_soon(); };
    list_available();
    create_sysvars<SV_TELEM>({
        {"telm_cam_protocol", camera_protocols, numbers, configure_soon},
        {"telm_port_protocol", port_protocols, numbers, configure_soon},
        {"telm_offset", wanted_offset, 0, sv_within(-MAX_CAMERAS, 255),
         [] { tlm_set_offset(wanted_offset); }},
        {"telm_mon", matrix_monitor, [] { tlm_set_matrix_context(matrix_monitor); }},
        {"coax_telm_enable_mask", coax_cameras},
        {"rs485_telm_enable_mask", rs485_cameras},
        {"telemq", queue},
        {"telm_port", port_number},
        {"telm_port_mode", port_mode},
        {"telm_delay", delay},
        {"telm_single_port", single_port},
    });
    telemetry_manager_init();
    telemetry_commands_init();
    telemetry_cgi_init();
}

void telemetry_init() {
    tlm_set_matrix_context(matrix_monitor);
    tlm_set_offset(wanted_offset);
    telemetry_manager_start();
    telemetry_pipe_start();
    configuration.start("TLM_CONF", configure);
    tlm_port_is_back.listen([](int port) {
        are_back[size_t(port)] = true;
        configuration.run_soon();
    });
    sysvar_watch("port_type", [](sysvar&) { configuration.run_soon(); });
    for (const char* name : LINE_SETTINGS) {
        sysvar_watch(name, [](sysvar&) { configuration.run_soon(); });
    }
}
