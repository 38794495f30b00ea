#include "unit/serial.h"

#include "base/format.h"
#include "board/options.h"
#include "drivers/uart.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "unit/bootloader.h"
#include "unit/records.h"

#include <algorithm>
#include <strings.h>

namespace {

struct usage_row {
    const char* name;
    const char* stored; // in the boot record, which holds 8 characters of it
    int compared;       // of these, so many tell the usage
};

constexpr usage_row usages[SERIAL_USAGES] = {
    {"Disabled", "Disabled", 8},
    {"Debug", "Debug", 5},
    {"PPP", "PPP", 3},
    {"Telemetry", "Telem", 5},
    {"Enhanced Communicator", "EnhCom", 6},
    {"General Purpose", "General Purpose", 7},
    {"DAL100", "DAL100", 6},
    {"DAL200", "DAL200", 6},
    {"Text In Image", "Text-in-image", 4},
    {"", "RUD Remote Control", 3},
    {"LED Box", "LED Box", 3},
    {"Retail Solutions", "Retail Solutions", 6},
    {"Radar", "Radar", 5},
    {"Microbus ANPR", "Microbus ANPR", 3},
    {"Telematics", "Telematics", 6},
};

constexpr const char* parities[] = {"none", "odd", "even"};
constexpr const char* handshakes[] = {"none", "hware", "sware"};
constexpr const char* interfaces[] = {"Serial RS232", "Serial RS485", "Serial RS422"};

const sv_limits BAUD_RATES = sv_within(110, 1000000);
const sv_limits DATA_BITS = sv_within(7, 8);
const sv_limits STOP_BITS = sv_within(1, 2);

constexpr int NAMED_PORTS = 4;    // the boot record names their usage
constexpr int RECORDED_PORTS = 3; // and keeps the line settings of these
constexpr int PPP_PORTS = 2;
constexpr int ALWAYS_SENDING = 17; // the transmit-enable mode of a line with one sender
constexpr serial_usage default_usages[NAMED_PORTS] = {SERIAL_DEBUG, SERIAL_PPP, SERIAL_DISABLED,
                                                      SERIAL_TELEMETRY};
constexpr uint32_t ALL_USAGES = (1 << SERIAL_USAGES) - 1;
constexpr uint32_t ALARM_UNITS = 1 << SERIAL_DAL100 | 1 << SERIAL_DAL200;

sv_array<int32_t, SERIAL_PORTS> baud_rates;
sv_array<int32_t, SERIAL_PORTS> data_bits;
sv_array<int32_t, SERIAL_PORTS> stop_bits;
sv_array<int32_t, SERIAL_PORTS> parity;
sv_array<int32_t, SERIAL_PORTS> handshake;
sv_array<int32_t, SERIAL_PORTS> port_types;
sv_array<int32_t, SERIAL_PORTS> port_interfaces;
sv_array<int32_t, SERIAL_PORTS> port_directions;
sv_array<uint32_t, SERIAL_PORTS> allowed_usages;
sv_array<uint32_t, SERIAL_PORTS> allowed_interfaces;
std::atomic<uint32_t> ports_present;
std::atomic<int32_t> port_set;
std::atomic<int32_t> port_test;

std::atomic<uint32_t> ppp_ports;

bool present(int port) {
    return port >= 1 && port <= SERIAL_PORTS && ser_set_ports() >> (port - 1) & 1;
}

bool allowed(int port, int usage) {
    return allowed_usages[size_t(port - 1)] >> usage & 1;
}

template <size_t N> int index_of(const char* const (&names)[N], const char* name, int otherwise) {
    const auto found = std::find_if(std::begin(names), std::end(names),
                                    [&](const char* row) { return strcasecmp(row, name) == 0; });
    return found == std::end(names) ? otherwise : int(found - names);
}

// The row that agrees over the most letters: "Telematics" begins like "Telemetry".
int usage_from_name(const std::string& name) {
    int best = -1;
    for (int usage = 0; usage < SERIAL_USAGES; ++usage) {
        const usage_row& row = usages[usage];
        if (strncasecmp(name.c_str(), row.stored, size_t(row.compared)) == 0 &&
            (best < 0 || row.compared > usages[best].compared)) {
            best = usage;
        }
    }
    return best;
}

int recorded_usage(int port, const boot_data& boot) {
    if (port > NAMED_PORTS) {
        return boot.serial_mode[port] < SERIAL_USAGES ? boot.serial_mode[port] : int(SERIAL_DISABLED);
    }
    const std::string name = field_text(boot.serial_usage[port - 1]);
    log_printf(LOG_DEBUG, "SER_SET: port %d, EEPROM serial usage %s\n\r", port, name.c_str());
    const int usage = usage_from_name(name);
    if (usage >= 0 && allowed(port, usage)) {
        return usage;
    }
    const serial_usage usual = default_usages[port - 1];
    log_printf(LOG_DEBUG, "SER_SET: setting port %d to default (%s)\n\r", port, usages[usual].name);
    return usual;
}

void take_default_settings() {
    const boot_data boot = boot_data_in_force();
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        const size_t i = size_t(port - 1);
        baud_rates[i] = 115200;
        data_bits[i] = 8;
        stop_bits[i] = 1;
        parity[i] = handshake[i] = 0;
        port_types[i] = recorded_usage(port, boot);
    }
}

void log_later_port(int port, int usage) {
    constexpr std::pair<int, const char*> texts[] = {{SERIAL_DEBUG, " DEBUG"},
                                                     {SERIAL_GENERAL, " GENERAL PURPOSE"},
                                                     {SERIAL_TEXT_IN_IMAGE, " EPOS"},
                                                     {SERIAL_RETAIL, " RETAIL SOLUTION"}};
    const auto found =
        std::find_if(std::begin(texts), std::end(texts), [&](const auto& row) { return row.first == usage; });
    log_printf(LOG_DEBUG, "SER_SET: setting port %d to %s\n", port,
               found == std::end(texts) ? " (not configured)" : found->second);
}

serial_data settings_of(int port) {
    const size_t i = size_t(port - 1);
    serial_data settings = {uint32_t(baud_rates[i]), uint32_t(data_bits[i]), uint32_t(stop_bits[i]), "", ""};
    set_field(settings.parity, parities[std::clamp(parity[i].load(), 0, 2)]);
    set_field(settings.handshake, handshakes[std::clamp(handshake[i].load(), 0, 2)]);
    return settings;
}

void settings_changed(int index) {
    if (index < 0 || index >= RECORDED_PORTS) {
        return;
    }
    const serial_data settings = settings_of(index + 1);
    const serial_data recorded = boot_data_pending().serial[index];
    if (memcmp(&settings, &recorded, sizeof settings) != 0) {
        log_printf(LOG_DEBUG, "SER_SET: save baudrate for %d in EEPROM\n", index + 1);
        boot_data_edit([&](boot_data& boot) { boot.serial[index] = settings; });
    }
}

void type_changed(int index) {
    const int port = index + 1;
    std::atomic<int32_t>& type = port_types[size_t(index)];
    if (!allowed(port, type)) {
        log_printf(LOG_DEBUG, "SER_SET: Invalid %s port COM%d\n", usages[type].name, port);
        type = SERIAL_DISABLED;
    }
    const int usage = type;
    const boot_data boot = boot_data_pending();
    const bool renamed =
        port <= NAMED_PORTS && usage_from_name(field_text(boot.serial_usage[index])) != usage;
    if (!renamed && boot.serial_mode[port] == usage) {
        return;
    }
    log_printf(LOG_DEBUG, "SER_SET: set port %d to %s in EEPROM\n", port, usages[usage].name);
    boot_data_edit([&](boot_data& pending) {
        pending.serial_mode[port] = uint8_t(usage);
        if (renamed) {
            set_field(pending.serial_usage[index], usages[usage].stored);
        }
    });
    if (usage == SERIAL_DEBUG) {
        redboot_set_debug_port(port, uint32_t(baud_rates[size_t(index)]));
    }
}

// The first two ports have a second set of names for the same settings.
sv_storage same_number(const char* name, sv_array<int32_t, SERIAL_PORTS>& values, int port) {
    const std::string element = strprintf("%s[%d]", name, port - 1);
    return sv_get(
        [&values, port] { return uint32_t(values[size_t(port - 1)]); },
        [element](uint32_t number) { set_sysvar(element.c_str(), std::to_string(number).c_str()); });
}

template <size_t N>
sv_storage same_choice(const char* name, const char* const (&names)[N],
                       sv_array<int32_t, SERIAL_PORTS>& values, int port) {
    const std::string element = strprintf("%s[%d]", name, port - 1);
    return sv_get_text([&names, &values, port] { return names[size_t(values[size_t(port - 1)])]; },
                       [&names, element](std::string_view text) {
                           const int index = index_of(names, std::string(text).c_str(), 0);
                           set_sysvar(element.c_str(), std::to_string(index).c_str());
                       });
}

sv_storage same_usage(int port) {
    return sv_get_text([=] { return usages[port_types[size_t(port - 1)]].stored; },
                       [=](std::string_view text) {
                           set_sysvar(strprintf("port_type[%d]", port - 1).c_str(),
                                      std::to_string(usage_from_name(std::string(text))).c_str());
                       });
}

void create_other_names(int port) {
    const auto name = [port](const char* setting) { return strprintf("port%d_%s", port, setting); };
    create_sysvars<SV_SERIAL>({
        {name("baud"), same_number("baudrate", baud_rates, port), SV_NO_STORE, BAUD_RATES},
        {name("nbits"), same_number("databits", data_bits, port), SV_NO_STORE, DATA_BITS},
        {name("stop"), same_number("stopbits", stop_bits, port), SV_NO_STORE, STOP_BITS},
        {name("parity"), same_choice("parity", parities, parity, port), SV_NO_STORE,
         sv_one_of_texts({std::begin(parities), std::end(parities)})},
        {name("hand"), same_choice("handshake", handshakes, handshake, port), SV_NO_STORE,
         sv_one_of_texts({std::begin(handshakes), std::end(handshakes)})},
        {name("type"), same_usage(port), SV_NO_STORE,
         sv_test{[](const std::string& usage) { return usage_from_name(usage) >= 0; }}},
    });
}

void apply_all_ports(std::string_view) {
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        ser_set_apply_port(port);
    }
}

void records_are_new() {
    take_default_settings();
    for (int index = 0; index < RECORDED_PORTS; ++index) {
        settings_changed(index);
    }
    for (const char* name : {"baudrate", "databits", "stopbits", "parity", "handshake", "port_type"}) {
        sysvar_changed(name);
    }
}

void create_name_lists() {
    static sv_text<24, SERIAL_USAGES> usage_names;
    for (int usage = 0; usage < SERIAL_USAGES; ++usage) {
        usage_names.set(usages[usage].name, usage);
    }
    create_sysvar(SV_SERIAL, {"port_function", usage_names, SV_READ_ONLY});

    constexpr std::pair<const char*, const char* const*> lists[] = {
        {"port_parity", parities}, {"port_flow_control", handshakes}, {"port_interface", interfaces}};
    static sv_text<16, 3> texts[std::size(lists)];
    for (size_t list = 0; list < std::size(lists); ++list) {
        for (int i = 0; i < texts[list].count(); ++i) {
            texts[list].set(lists[list].second[i], i);
        }
        create_sysvar(SV_SERIAL, {lists[list].first, texts[list], SV_READ_ONLY});
    }
}

} // namespace

void ser_set_init() {
    ports_present = config.serial_ports & ((1 << SERIAL_PORTS) - 1);
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        allowed_usages[size_t(port - 1)] = ALL_USAGES & ~(port <= PPP_PORTS ? ALARM_UNITS : 1u << SERIAL_PPP);
        allowed_interfaces[size_t(port - 1)] = (1 << std::size(interfaces)) - 1;
    }
    take_default_settings();
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        const int usage = port_types[size_t(port - 1)];
        if (port <= NAMED_PORTS) {
            ppp_ports |= usage == SERIAL_PPP ? 1u << (port - 1) : 0;
        } else {
            log_later_port(port, usage);
        }
    }
}

void ser_set_assign_usages() {
    for (int port = NAMED_PORTS + 1; port <= SERIAL_PORTS; ++port) {
        std::atomic<int32_t>& type = port_types[size_t(port - 1)];
        if (!allowed(port, type) || ALARM_UNITS >> type & 1) {
            type = SERIAL_DISABLED;
        }
        if (type != SERIAL_DISABLED && present(port)) {
            log_printf(LOG_DEBUG, "SER_SET: port %d = %s\n", port, usages[type].name);
        }
    }
}

void ser_set_sysvars() {
    create_sysvars<SV_SERIAL>({
        {"baudrate", baud_rates, BAUD_RATES, settings_changed},
        {"databits", data_bits, DATA_BITS, settings_changed},
        {"stopbits", stop_bits, STOP_BITS, settings_changed},
        {"parity", parity, sv_within(0, std::size(parities) - 1), settings_changed},
        {"handshake", handshake, sv_within(0, std::size(handshakes) - 1), settings_changed},
        {"port_type", port_types, sv_within(0, SERIAL_USAGES - 1).otherwise(SERIAL_DISABLED), type_changed},
        {"port_iface", port_interfaces, sv_within(0, std::size(interfaces) - 1)},
        {"port_direction", port_directions},
        {"port_functions", allowed_usages, SV_READ_ONLY},
        {"port_iface_functions", allowed_interfaces, SV_READ_ONLY},
        {"serial_ports", ports_present, SV_READ_ONLY},
        {"port_set", port_set, SV_NO_STORE, [] { ser_set_apply_port(port_set); }},
        {"port_test", port_test, SV_NO_STORE},
        {"set_serial", sv_action(apply_all_ports)},
    });
    create_other_names(1);
    create_other_names(2);
    create_name_lists();
    records_defaulted.listen(records_are_new);
}

int ser_set_get_port(int port, serial_data* settings, int* usage) {
    if (!present(port)) {
        return -1;
    }
    *settings = settings_of(port);
    *usage = port_types[size_t(port - 1)];
    return 0;
}

int ser_set_store_port(int port, const serial_data* settings, int usage) {
    if (!present(port)) {
        return -1;
    }
    const size_t i = size_t(port - 1);
    if (settings) {
        baud_rates[i] = int32_t(settings->baud);
        data_bits[i] = int32_t(settings->data_bits);
        stop_bits[i] = int32_t(settings->stop_bits);
        parity[i] = index_of(parities, field_text(settings->parity).c_str(), parity[i]);
        handshake[i] = index_of(handshakes, field_text(settings->handshake).c_str(), handshake[i]);
    }
    port_types[i] = usage;
    return 0;
}

int ser_set_apply_port(int port) {
    if (!present(port)) {
        return -1;
    }
    log_printf(LOG_DEBUG, "SER_SET: set port %d\n", port);
    const serial_data settings = settings_of(port);
    const int driver = port_interfaces[size_t(port - 1)];
    uint32_t on = 1;
    cw_uart_set_line(port - 1, &settings);
    cw_uart_ioctl(port - 1, driver == 1 ? UART_RS485 : driver == 2 ? UART_RS422 : UART_RS232, &on);
    cw_uart_set_txen_mode(port - 1, driver == 0 ? ALWAYS_SENDING : port_directions[size_t(port - 1)].load());
    return 0;
}

bool ser_set_allowed(int port, int usage) {
    return allowed(port, usage);
}

bool ser_set_may_debug(int port) {
    const int usage = port_types[size_t(port - 1)];
    return usage == SERIAL_DISABLED || usage == SERIAL_DEBUG ||
           (usage == SERIAL_PPP && options.own_network.empty()); // else a modem may be there
}

uint32_t ser_set_ppp_ports() {
    return ppp_ports;
}

uint32_t ser_set_ports() {
    return ports_present;
}

const char* ser_mode_name(int usage) {
    return usage >= 0 && usage < SERIAL_USAGES ? usages[usage].name : "";
}

int ser_mode_from_name(std::string_view name) {
    return usage_from_name(std::string(name));
}

int cw_uart_set_format(int port, uint32_t flags) {
    serial_data settings;
    int usage = 0;
    if (ser_set_get_port(port + 1, &settings, &usage) != 0) {
        return 0;
    }
    settings.data_bits = flags & UART_SEVEN_BITS ? 7 : 8;
    settings.stop_bits = flags & UART_TWO_STOP_BITS ? 2 : 1;
    const char* parity = flags & UART_EVEN ? "even" : "odd";
    set_field(settings.parity, flags & UART_PARITY ? parity : "none");
    ser_set_store_port(port + 1, &settings, usage);
    ser_set_apply_port(port + 1);
    return 1;
}

int cw_uart_set_baud(int port, uint32_t baud) {
    serial_data settings;
    int usage = 0;
    if (ser_set_get_port(port + 1, &settings, &usage) != 0) {
        return 0;
    }
    settings.baud = baud;
    ser_set_store_port(port + 1, &settings, usage);
    ser_set_apply_port(port + 1);
    return 1;
}
