// What "M\ENQUIRE\..." answers. Settings of the site are shown as they will be, the factory's as they are.

#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "commands/mci.h"
#include "commands/mcigroups.h"
#include "hub/command.h"
#include "hub/config.h"
#include "hub/sysvarlist.h"
#include "unit/records.h"
#include "unit/rtcvar.h"
#include "unit/serial.h"

#include <algorithm>

namespace {

using handler = std::function<int(const mci_message&)>;

constexpr size_t LONGEST_VALUE = 2047;

int dial_ports(const boot_data& boot) {
    return int(std::size(boot.dial));
}

// Values without an argument

struct item {
    const char* name;
    std::string (*value)(const boot_data& boot, const cal_data& cal);
};

template <auto FIELD> std::string boot_text(const boot_data& boot, const cal_data&) {
    return field_text(boot.*FIELD);
}
template <auto FIELD> std::string boot_address(const boot_data& boot, const cal_data&) {
    return address_text(boot.*FIELD);
}
template <auto FIELD> std::string cal_text(const boot_data&, const cal_data& cal) {
    return field_text(cal.*FIELD);
}
template <auto FIELD> std::string cal_number(const boot_data&, const cal_data& cal) {
    return std::to_string(cal.*FIELD);
}

constexpr item pending_items[] = {
    {"APPLICATION", boot_text<&boot_data::application>},
    {"ARC_HOST", boot_text<&boot_data::arc_host>},
    {"ARC_ID", boot_text<&boot_data::arc_id>},
    {"ARC_PROFILE", boot_text<&boot_data::arc_profile>},
    {"SYSTEM", boot_text<&boot_data::site_id>},
    {"TIMEZONE", boot_text<&boot_data::timezone>},
    {"USERNAME", cal_text<&cal_data::user_name>},
    {"BASE_IP", boot_address<&boot_data::ppp_ip>},
    {"DNS_PRI", boot_address<&boot_data::dns_primary>},
    {"DNS_SEC", boot_address<&boot_data::dns_secondary>},
    {"ARC_PORT", [](const boot_data& boot, const cal_data&) { return std::to_string(boot.arc_port); }},
    {"ACCOUNT",
     [](const boot_data& boot, const cal_data&) {
         const std::string account = field_text(boot.account);
         return strprintf("%3.3s\\%3.3s", account.c_str(), account.size() > 3 ? account.c_str() + 3 : "");
     }},
};

constexpr item items_in_force[] = {
    {"PRODCODE", boot_text<&boot_data::product_code>},
    {"FIRST_CAL", cal_text<&cal_data::first_cal>},
    {"LAST_CAL", cal_text<&cal_data::last_cal>},
    {"OPERATOR_ID", cal_text<&cal_data::operator_id>},
    {"PCB_SNUM", cal_text<&cal_data::pcb_serial>},
    {"SNUM", cal_text<&cal_data::serial_no>},
    {"TEST_JIG", cal_text<&cal_data::test_jig>},
    {"TEST_STAGE", cal_number<&cal_data::test_stage>},
    {"CAL_COUNTER", cal_number<&cal_data::cal_counter>},
    {"SYS_CAMS", cal_number<&cal_data::cameras>},
    {"SPOT_MON",
     [](const boot_data& boot, const cal_data&) { return std::to_string(int8_t(boot.spot_monitor)); }},
    {"BOARD_REV",
     [](const boot_data&, const cal_data& cal) { return std::string(1, char('A' + (cal.build_opt1 & 7))); }},
    {"BUILD_OPT", [](const boot_data&,
                     const cal_data& cal) { return strprintf("%02X%02X", cal.build_opt1, cal.build_opt0); }},
    {"STANDARD", [](const boot_data&,
                    const cal_data& cal) { return std::string(cal.video_standard == 1 ? "NTSC" : "PAL"); }},
    {"BS8418", [](const boot_data& boot,
                  const cal_data&) { return std::string(boot.advanced_alarms ? "ENABLED" : "DISABLED"); }},
    {"RAW_ALARM", [](const boot_data& boot,
                     const cal_data&) { return std::string(boot.raw_alarm ? "ENABLED" : "BS4737"); }},
    {"FSTORE",
     [](const boot_data& boot, const cal_data&) {
         constexpr const char* names[] = {"NONE", "T2FM", "C5FM", "C6FM"};
         return std::string(names[boot.fstore < std::size(names) ? boot.fstore : 0]);
     }},
};

int show_pin(const mci_message&) {
    return mci_answer("PIN", field_text(cal_data_in_force().pin_number));
}

int show_mode(const mci_message&) {
    constexpr const char* names[] = {"ENCODER_MODE", "CONSOLE_MODE", "DVR_MODE", "NVR_MODE"};
    const uint8_t mode = boot_data_in_force().fstore;
    return mci_answer("MODE", mode < std::size(names) ? names[mode] : "UNKNOWN");
}

int show_termination(const mci_message&) {
    return mci_answer("TERM",
                      strprintf("%08X%08X", rtcvar_get(RTC_TERMINAL_HIGH), rtcvar_get(RTC_TERMINAL_LOW)));
}

int show_ethernet_mask(const mci_message&) {
    const uint32_t enabled = boot_data_pending().ether_mask;
    std::string ports;
    for (int port = 0; port < config.ethernet_ports; ++port) {
        ports += enabled >> port & 1 ? "\\eth" + std::to_string(port) : "";
    }
    console_printf("\033P\\ETHER_MASK%s\r\n", ports.c_str());
    return 0;
}

int show_drive(const mci_message& message) {
    const std::string name = *mci_get_field(message, 2);
    const mci_drive_role* role = mci_find_drive_role(name);
    return mci_answer(name, field_text(boot_data_pending().*role->name));
}

// Values of a port

struct port_limits {
    int first;
    int last;
    const char* outside = "OUT OF RANGE";
    int outside_result = 3;
    int argument = 2; // that the refusals name
};

// Shows the value of the port that the message names.
handler of_port(port_limits (*limits)(), int (*show)(int port), bool takes_eth = false) {
    return [=](const mci_message& message) {
        const port_limits allowed = limits();
        const auto text = mci_get_field(message, 3);
        if (!text) {
            return mci_missing(allowed.argument);
        }
        const bool has_eth = takes_eth && text->starts_with("ETH");
        const auto port = leading_number(has_eth ? text->substr(3) : *text);
        if (!port) {
            return mci_invalid(allowed.argument, 2, "NOT A NUMBER");
        }
        if (*port < allowed.first || *port > allowed.last) {
            return mci_invalid(allowed.argument, allowed.outside_result, allowed.outside);
        }
        return show(*port);
    };
}

port_limits ethernet_ports() {
    return {0, config.ethernet_ports - 1};
}

template <auto FIRST, auto SECOND> int show_address(const char* name, int port) {
    const boot_data boot = boot_data_pending();
    return mci_answer(name, port == 0 ? "eth0\\" + address_text(boot.*FIRST)
                                      : "eth1\\" + address_text(boot.*SECOND));
}

int show_ip(int port) {
    return show_address<&boot_data::eth0_ip, &boot_data::eth1_ip>("ETHER_IP", port);
}

int show_gateway(int port) {
    return show_address<&boot_data::eth0_gateway, &boot_data::eth1_gateway>("GATEWAY", port);
}

int show_subnet(int port) {
    return show_address<&boot_data::eth0_subnet, &boot_data::eth1_subnet>("SUBNET", port);
}

int show_mac(int port) {
    const cal_data cal = cal_data_pending();
    const auto& mac = port == 0 ? cal.eth0_mac : cal.eth1_mac;
    return mci_answer("MAC_ID", strprintf("eth%d\\%02X\\%02X\\%02X\\%02X\\%02X\\%02X", port != 0, mac[0],
                                          mac[1], mac[2], mac[3], mac[4], mac[5]));
}

int show_line_mode(int port) {
    constexpr int speeds[] = {1, 10, 100, 1000};
    const uint32_t mode = boot_data_pending().ether_mask >> (8 + 3 * port) & 7;
    return mci_answer("ETHER_PORT", mode == 0 ? std::to_string(port) + "\\Autonegotiation"
                                              : strprintf("%d\\%dBaseT\\%s-duplex", port, speeds[mode & 3],
                                                          mode & 4 ? "Full" : "Half"));
}

int show_phone(int port) {
    return mci_answer("PHONE",
                      std::to_string(port) + "\\" + field_text(boot_data_pending().dial[port - 1].phone));
}

int show_arc_address(int port) {
    return mci_answer("ARC_IP",
                      std::to_string(port) + "\\" + address_text(boot_data_pending().dial[port - 1].arc_ip));
}

int show_serial_mode(int port) {
    return mci_answer("SERIAL_MODE",
                      std::to_string(port) + "\\" + ser_mode_name(boot_data_pending().serial_mode[port]));
}

int show_modem(const mci_message& message) {
    const auto text = mci_get_field(message, 3);
    if (!text) {
        return mci_missing(2);
    }
    const auto port = mci_com_port(*text, 2);
    if (!port) {
        return mci_invalid(1, 2, "NOT A NUMBER");
    }
    const boot_data boot = boot_data_pending();
    if (*port < 1 || *port > dial_ports(boot) || !(ser_set_ports() >> (*port - 1) & 1)) {
        return mci_invalid(1, 3, "PORT NOT ENABLED");
    }
    return mci_answer("MODEM", "COM" + std::to_string(*port) + "\\" + field_text(boot.dial[*port - 1].modem));
}

int show_variable(const mci_message& message) {
    const auto name = mci_get_field(message, 3, 30);
    if (!name) {
        return mci_missing(1);
    }
    const sysvar* variable = find_sysvar(*name);
    std::string value;
    if (!variable || find_sysvar_value(name->c_str(), value) != 0) {
        return mci_refuse(2, "UNKNOWN VARIABLE");
    }
    return mci_answer("SYS_VAR",
                      *name + "\\" +
                          (variable->hidden() ? "Non-Echo variable" : value.substr(0, LONGEST_VALUE)));
}

} // namespace

void mci_enquiries_init() {
    for (const item& item : pending_items) {
        mci_add(mci_table::enquire,
                {{item.name, [&item](const mci_message&) {
                      return mci_answer(item.name, item.value(boot_data_pending(), cal_data_pending()));
                  }}});
    }
    for (const item& item : items_in_force) {
        mci_add(mci_table::enquire,
                {{item.name, [&item](const mci_message&) {
                      return mci_answer(item.name, item.value(boot_data_in_force(), cal_data_in_force()));
                  }}});
    }
    for (const char* name : {"APPDRIVE", "DATADRIVE", "FTPDRIVE", "NVRDRIVE", "TEMPDRIVE", "WEBDRIVE"}) {
        mci_add(mci_table::enquire, {{name, show_drive}});
    }
    if (config.recorder) {
        mci_add(mci_table::enquire, {{"MODE", show_mode}});
    }
    const auto line_modes = [] { return port_limits{0, config.ethernet_ports - 1, "OUT_OF_RANGE", 2}; };
    const auto phones = [] { return port_limits{1, dial_ports({})}; };
    const auto centres = [] { return port_limits{1, dial_ports({}), "OUT OF RANGE", 3, 3}; };
    const auto serial_ports = [] { return port_limits{1, SERIAL_PORTS}; };
    mci_add(mci_table::enquire, {{"PIN_NUM", show_pin},
                                 {"TERM", show_termination},
                                 {"ETHER_MASK", show_ethernet_mask},
                                 {"ETHER_IP", of_port(ethernet_ports, show_ip, true)},
                                 {"GATEWAY", of_port(ethernet_ports, show_gateway, true)},
                                 {"SUBNET", of_port(ethernet_ports, show_subnet, true)},
                                 {"MAC_ID", of_port(ethernet_ports, show_mac, true)},
                                 {"ETHER_PORT", of_port(line_modes, show_line_mode)},
                                 {"PHONE", of_port(phones, show_phone)},
                                 {"ARC_IP", of_port(centres, show_arc_address)},
                                 {"SERIAL_MODE", of_port(serial_ports, show_serial_mode)},
                                 {"MODEM", show_modem},
                                 {"SYS_VAR", show_variable}});
}
