#include "unit/records.h"

#include "base/format.h"
#include "board/chips/flash.h"
#include "drivers/rtc.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "os/log.h"
#include "os/task.h"
#include "unit/bootloader.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <chrono>
#include <mutex>
#include <utility>
#include <vector>

notice<> records_defaulted("boot record has its defaults");

namespace {

using namespace std::chrono_literals;

constexpr auto GATHER_TIME = 1s; // edits that follow each other are saved together

template <class T> struct record {
    T in_force;
    T pending;
    bool requested = false;
};

std::mutex records_lock;
record<boot_data> boot;
record<cal_data> cal;
bool calibration_counted; // a save that is tried again is still the same calibration

std::mutex save_lock; // one save at a time, outside records_lock
soon_task saver;

// Takes what is pending; the request comes back when flash refuses it.
template <class T> int save(record<T>& kept, int (*store)(const T*), const char* name, const char* failure) {
    T copy;
    {
        std::lock_guard guard(records_lock);
        kept.requested = false;
        kept.in_force = copy = kept.pending;
    }
    const int result = store(&copy);
    if (result < 0) {
        std::lock_guard guard(records_lock);
        kept.requested = true;
        log_printf(LOG_ERROR, "%s", failure);
        return -1;
    }
    log_printf(LOG_ERROR, result == 0 ? "MCI: %s data updated\r\n" : "MCI: %s data not changed\r\n", name);
    return 0;
}

int save_boot() {
    log_printf(LOG_DEBUG, "MCI: boot update requested\n");
    return save(boot, eeprom_save_boot_data, "boot", "MCI: ----FAILED TO SAVE BOOT DATA----\r\n");
}

int save_cal() {
    log_printf(LOG_DEBUG, "MCI: cal update requested\n");
    {
        const std::string date = utc_time_text(rtc_seconds(), "%d%m%Y");
        std::lock_guard guard(records_lock);
        if (!calibration_counted) {
            ++cal.pending.cal_counter;
            set_field(cal.pending.last_cal, date);
            if (!cal.pending.first_cal[0]) {
                set_field(cal.pending.first_cal, date);
            }
        }
        calibration_counted = true;
    }
    const int result = save(cal, eeprom_save_cal_data, "cal", "MCI: ----FAILED TO SAVE CAL DATA----\r\n");
    std::lock_guard guard(records_lock);
    calibration_counted = result != 0;
    return result;
}

soon_task::duration save_records() {
    static growing_pause pause(GATHER_TIME, 60s);
    if (mci_save_now() != 0) {
        return pause.after_failure();
    }
    pause.reset();
    return soon_task::DONE;
}

void save_at_stop() {
    mci_save_now();
}

template <class T> T copy_of(const T& record) {
    std::lock_guard guard(records_lock);
    return record;
}

void print_addresses(const char* port, const ip4_bytes& ip, const ip4_bytes& subnet,
                     const ip4_bytes& gateway) {
    log_printf(LOG_DEBUG, "EEPROM: %s ip %s\n", port, address_text(ip).c_str());
    log_printf(LOG_DEBUG, "EEPROM: %s subnet %s\n", port, address_text(subnet).c_str());
    log_printf(LOG_DEBUG, "EEPROM: %s gateway %s\n", port, address_text(gateway).c_str());
}

void print_mac(const char* port, const uint8_t (&mac)[6]) {
    log_printf(LOG_DEBUG, "EEPROM: %s mac address %02X %02X %02X %02X %02X %02X\n", port, mac[0], mac[1],
               mac[2], mac[3], mac[4], mac[5]);
}

void print_boot_loader() {
    constexpr const char* lines[][2] = {
        {"bootp_my_ip", "EEPROM: Redboot IP address %s\n"},
        {"bootp_my_ip_mask", "EEPROM: Redboot IP subnet %s\n"},
        {"bootp_my_gateway_ip", "EEPROM: Redboot gateway %s\n"},
    };
    std::string value;
    for (const auto& [key, line] : lines) {
        value = "0.0.0.0";
        boot_setting_get(key, value);
        log_printf(LOG_DEBUG, line, value.c_str());
    }
    value = "false";
    boot_setting_get("bootp", value);
    log_printf(LOG_DEBUG, "EEPROM: Redboot bootp %s\n", value == "true" ? "TRUE" : "FALSE");
}

} // namespace

void records_load() {
    log_printf(LOG_DEBUG, "MAIN: get cal_eeprom\n");
    eeprom_get_cal_data(&cal.in_force);
    log_printf(LOG_DEBUG, "MAIN: get boot_eeprom\n");
    if (eeprom_get_boot_data(&boot.in_force) < 0) {
        log_printf(LOG_DEBUG, "MAIN: No boot data, setting defaults\n");
    }
    if (eeprom_modified()) {
        eeprom_save_cal_block();
    }
    cal.pending = cal.in_force;
    boot.pending = boot.in_force;
}

boot_data boot_data_in_force() {
    return copy_of(boot.in_force);
}

cal_data cal_data_in_force() {
    return copy_of(cal.in_force);
}

boot_data boot_data_pending() {
    return copy_of(boot.pending);
}

cal_data cal_data_pending() {
    return copy_of(cal.pending);
}

bool boot_data_unsaved() {
    return copy_of(boot.requested);
}

bool cal_data_unsaved() {
    return copy_of(cal.requested);
}

void boot_data_edit(const std::function<void(boot_data&)>& change) {
    std::lock_guard guard(records_lock);
    change(boot.pending);
    boot.requested = true;
    saver.run_within(GATHER_TIME);
}

void boot_address_set(ip4_bytes boot_data::*field, uint32_t address) {
    constexpr std::pair<ip4_bytes boot_data::*, const char*> boot_loader_keys[] = {
        {&boot_data::eth0_ip, "bootp_my_ip"},
        {&boot_data::eth0_gateway, "bootp_my_gateway_ip"},
        {&boot_data::eth0_subnet, "bootp_my_ip_mask"},
    };
    boot_data_edit([=](boot_data& data) { store_be(data.*field, address); });
    for (const auto& [known, key] : boot_loader_keys) {
        if (known == field) {
            ip4_bytes bytes;
            store_be(bytes, address);
            redboot_set_config_ip(key, bytes);
        }
    }
    if (field == &boot_data::eth0_ip) {
        redboot_set_bootp(address >> 24 == 0);
    }
}

void cal_data_edit(const std::function<void(cal_data&)>& change) {
    std::lock_guard guard(records_lock);
    change(cal.pending);
    cal.requested = true;
    saver.run_within(GATHER_TIME);
}

int mci_save_init() {
    stop_hook_add("MCI_save", save_at_stop);
    return saver.start("MCI_save", save_records) ? 0 : -1;
}

void mci_wake_save_task() {
    saver.run_soon();
}

int mci_save_now() {
    std::lock_guard saving(save_lock);
    const bool boot_wanted = copy_of(boot.requested);
    const bool cal_wanted = copy_of(cal.requested);
    const int boot_result = boot_wanted ? save_boot() : 0;
    const int cal_result = cal_wanted ? save_cal() : 0;
    return boot_result | cal_result;
}

int records_factory_default() {
    std::unique_lock saving(save_lock);
    boot_data defaults;
    board_default_boot_data(&defaults);
    cal_data calibration;
    {
        std::lock_guard guard(records_lock);
        boot = {defaults, defaults, false};
        set_field(cal.pending.user_name, "");
        cal.in_force = calibration = cal.pending;
        cal.requested = false;
    }
    const int boot_result = eeprom_save_boot_data(&defaults);
    const int cal_result = eeprom_save_cal_data(&calibration);
    saving.unlock();
    records_defaulted.tell();
    return boot_result < 0 || cal_result < 0 ? -1 : 0;
}

void prceeprm_set_video_standard(unsigned standard) {
    if (standard > 1) {
        log_printf(LOG_DEBUG, "PRCEEPRM: Ignoring illegal video standard: %u\n", standard);
        return;
    }
    std::lock_guard saving(save_lock);
    cal_data copy;
    {
        std::lock_guard guard(records_lock);
        if (cal.in_force.video_standard == standard) {
            return;
        }
        cal.in_force.video_standard = cal.pending.video_standard = uint8_t(standard);
        copy = cal.in_force;
    }
    eeprom_save_cal_data(&copy);
}

void eeprom_print_production_data() {
    const cal_data unit = cal_data_in_force();
    const boot_data site = boot_data_in_force();
    log_printf(LOG_DEBUG, "%s", eeprom_report().c_str());
    log_printf(LOG_DEBUG, "EEPROM: Production/Calibration data\n");
    log_printf(LOG_DEBUG, "EEPROM: ===========================\n");
    log_printf(LOG_DEBUG, "EEPROM:\tmachine serial %s\n", field_text(unit.serial_no).c_str());
    log_printf(LOG_DEBUG, "EEPROM:\tpcb serial %s\n", field_text(unit.pcb_serial).c_str());
    log_printf(LOG_DEBUG, "EEPROM: cameras %d\n", unit.cameras);
    log_printf(LOG_DEBUG, "EEPROM: video standard %d\n", unit.video_standard);
    print_mac("eth0", unit.eth0_mac);
    if (config.ethernet_ports > 1) {
        print_mac("eth1", unit.eth1_mac);
    }
    log_printf(LOG_DEBUG, "EEPROM: Configuration data\n");
    log_printf(LOG_DEBUG, "EEPROM: ==================\n");
    log_printf(LOG_DEBUG, "EEPROM: site name %s\n", field_text(site.site_id).c_str());
    print_addresses("eth0", site.eth0_ip, site.eth0_subnet, site.eth0_gateway);
    if (config.ethernet_ports > 1) {
        print_addresses("eth1", site.eth1_ip, site.eth1_subnet, site.eth1_gateway);
    }
    log_printf(LOG_DEBUG, "EEPROM: base_ip %s\n", address_text(site.ppp_ip).c_str());
    log_printf(LOG_DEBUG, "EEPROM: application %s.OUT\n", field_text(site.application).c_str());
    print_boot_loader();
}
