// Saving, defaults and the status screen of the boot and calibration records.

#include "base/format.h"
#include "commands/mci.h"
#include "commands/mcigroups.h"
#include "hub/command.h"
#include "hub/config.h"
#include "sysvars/forms.h"
#include "unit/records.h"
#include "unit/serial.h"

#include <algorithm>

namespace {

int save(const mci_message&) {
    if (!boot_data_unsaved() && !cal_data_unsaved()) {
        return mci_refuse(0, "NOTHING TO SAVE, ALREADY SAVED");
    }
    mci_wake_save_task();
    return mci_ok("QUEUED");
}

int write_form(const mci_message&) {
    schedule_update_svars();
    return mci_ok();
}

int reset_eeprom(const mci_message&) {
    if (eeprom_reset_device() != 0) {
        return mci_refuse(1, "FAILED TO CLEAR EEPROM");
    }
    mci_ok();
    return 1; // the help screen tells what may have to be set up again
}

int restore_defaults(const mci_message&) {
    return records_factory_default() == 0 ? mci_ok() : mci_refuse(0, "FAILED TO SAVE CAL DATA");
}

int save_calibration(const mci_message&) {
    if (!cal_data_unsaved()) {
        return mci_refuse(0, "NOTHING TO SAVE");
    }
    return mci_save_now() == 0 ? mci_ok() : mci_refuse(0, "FAILED TO SAVE CAL DATA");
}

// The status screen: each value as it is in force, and in parentheses as it will be.

void print_pair(const char* name, const std::string& value, const std::string& pending) {
    console_printf("%s: %s (%s)\r\n", name, value.c_str(), pending.c_str());
}

struct unit_records {
    const boot_data boot = boot_data_in_force();
    const boot_data new_boot = boot_data_pending();
    const cal_data cal = cal_data_in_force();
    const cal_data new_cal = cal_data_pending();

    template <size_t N> void text(const char* name, char (boot_data::*field)[N]) const {
        print_pair(name, field_text(boot.*field), field_text(new_boot.*field));
    }
    void address(const char* name, ip4_bytes boot_data::*field) const {
        print_pair(name, address_text(boot.*field), address_text(new_boot.*field));
    }
};

void print_dial_port(const unit_records& unit, int index, const char* heading) {
    const dial_data& dial = unit.boot.dial[index];
    const dial_data& pending = unit.new_boot.dial[index];
    console_printf("%s\r\n", heading);
    print_pair("        ARC_IP", address_text(dial.arc_ip), address_text(pending.arc_ip));
    print_pair("        PHONE", field_text(dial.phone), field_text(pending.phone));
    print_pair("        MODEM", field_text(dial.modem), field_text(pending.modem));
}

void print_dial_ports(const unit_records& unit) {
    console_printf("PPP Configuration :\r\n");
    unit.address("    BASE_IP", &boot_data::ppp_ip);
    if (ser_set_ppp_ports() & 1) {
        print_dial_port(unit, 1, "    COM1 :");
    }
    if (ser_set_ppp_ports() & 2) {
        print_dial_port(unit, 0, "    COM2 : ");
    }
    print_dial_port(unit, 2, "    PORT3 : ");
}

std::string mac_text(const uint8_t (&mac)[6]) {
    return strprintf("%02X %02X %02X %02X %02X %02X", mac[0], mac[1], mac[2], mac[3], mac[4], mac[5]);
}

struct ethernet_fields {
    uint8_t (cal_data::*mac)[6];
    ip4_bytes boot_data::*gateway;
    ip4_bytes boot_data::*subnet;
    ip4_bytes boot_data::*ip;
};
constexpr ethernet_fields ethernet[] = {
    {&cal_data::eth0_mac, &boot_data::eth0_gateway, &boot_data::eth0_subnet, &boot_data::eth0_ip},
    {&cal_data::eth1_mac, &boot_data::eth1_gateway, &boot_data::eth1_subnet, &boot_data::eth1_ip},
};

constexpr const char* line_modes[] = {
    "    Autonegotiation\r\n",
    "    10BaseT, half-duplex\r\n",
    "    100BaseTX, half-duplex\r\n",
    "    1000BaseT, half-duplex\r\n",
    "",
    "    10BaseT, full-duplex\r\n",
    "    100BaseTX, full-duplex\r\n",
    "    1000BaseTX, full-duplex\r\n",
};

void print_ethernet(const unit_records& unit, int port) {
    const ethernet_fields& fields = ethernet[port];
    if (config.ethernet_ports > 1 && !(unit.boot.ether_mask >> port & 1)) {
        console_printf("Eth%d port disabled. Use escM\\ether_mask to enable it \r\n", port);
        return;
    }
    console_printf("Eth%d Configuration : \r\n", port);
    console_printf("    MAC ID: %s  ( %s )\r\n", mac_text(unit.cal.*fields.mac).c_str(),
                   mac_text(unit.new_cal.*fields.mac).c_str());
    unit.address("    GATEWAY", fields.gateway);
    unit.address("    SUBNET", fields.subnet);
    unit.address("    ETHER_IP", fields.ip);
    console_printf("%s", line_modes[unit.boot.ether_mask >> (8 + 3 * port) & 7]);
}

void print_site(const unit_records& unit) {
    unit.text("SYSTEM", &boot_data::site_id);
    print_pair("APPLICATION", field_text(unit.boot.application) + ".ELF",
               field_text(unit.new_boot.application) + ".ELF");
    unit.text("APPDRIVE", &boot_data::app_drive);
    unit.text("FTPDRIVE", &boot_data::ftp_drive);
    unit.text("NVRDRIVE", &boot_data::nvr_drive);
    unit.text("WEBDRIVE", &boot_data::web_drive);
    unit.text("DATADRIVE", &boot_data::data_drive);
    unit.text("TEMPDRIVE", &boot_data::temp_drive);
    unit.text("PCAPPDRIVE", &boot_data::pc_app_drive);
    unit.text("LOGDRIVE", &boot_data::log_drive);
    unit.text("DBASEDRIVE", &boot_data::dbase_drive);
    unit.text("ACCOUNT", &boot_data::account);
    print_pair("VIDSTD", std::to_string(unit.cal.video_standard),
               std::to_string(unit.new_cal.video_standard));
}

void print_access(const unit_records& unit) {
    constexpr const char* names[] = {"OFF", "OPEN", "PASSWORD", "OPEN"};
    print_pair("SECURITY: Eng Telnet access", names[unit.boot.access >> 2 & 3],
               names[unit.new_boot.access >> 2 & 3]);
    print_pair("SECURITY: Debug port access", names[unit.boot.access & 3], names[unit.new_boot.access & 3]);
}

int show_status(const mci_message&) {
    const unit_records unit;
    console_printf("%s status: current data (user modified)\r\n\r\n", config.product_name.c_str());
    print_dial_ports(unit);
    for (int port = 0; port < std::min(config.ethernet_ports, int(std::size(ethernet))); ++port) {
        print_ethernet(unit, port);
    }
    print_site(unit);
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        if (ser_set_ports() >> (port - 1) & 1) {
            print_pair(("COM" + std::to_string(port)).c_str(), ser_mode_name(unit.boot.serial_mode[port]),
                       ser_mode_name(unit.new_boot.serial_mode[port]));
        }
    }
    print_access(unit);
    print_pair("USERNAME", field_text(unit.cal.user_name), field_text(unit.new_cal.user_name));
    unit.text("ARC_HOST", &boot_data::arc_host);
    unit.text("ARC_ID", &boot_data::arc_id);
    unit.text("ARC_PROFILE", &boot_data::arc_profile);
    console_printf("\r\n");
    if (boot_data_unsaved() || cal_data_unsaved()) {
        console_printf("WARNING:--Some values modifed and not saved--\r\n\n");
    }
    return 0;
}

} // namespace

void mci_record_commands_init() {
    mci_add(mci_table::main, {{"SAVE", save},
                              {"STORE", save},
                              {"WRITEFORM", write_form},
                              {"RESET_EEPROM", reset_eeprom},
                              {"FACTORY", restore_defaults},
                              {"VIDSAVE", save_calibration},
                              {"STATUS", show_status}});
}
