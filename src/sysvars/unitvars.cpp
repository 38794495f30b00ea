#include "sysvars/unitvars.h"

#include "drives/drives.h"
#include "hub/config.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "sysvars/engmode.h"
#include "unit/rtcvar.h"

unit_settings unit;

namespace {

struct number_row {
    const char* name;
    std::atomic<int32_t>& value;
    uint32_t flags = 0;
};

struct text_row {
    const char* name;
    sv_text_store& text;
    uint32_t flags = 0;
};

const number_row numbers[] = {
    {"alm_address", unit.alm_address},
    {"alm_responder", unit.alm_responder},
    {"alm_sense", unit.alm_sense},
    {"alm_test", unit.alm_test, SV_NO_STORE},
    {"force_engmode", unit.force_engmode},
    {"hide_mouse_cursor", unit.hide_mouse_cursor},
    {"language", unit.language},
    {"pan_speed", unit.pan_speed},
    {"relay_enable", unit.relay_enable},
    {"relay_extern", unit.relay_extern},
    {"script_disable", unit.script_disable},
    {"sms_berr", unit.sms_berr, SV_NO_STORE},
    {"sms_enable", unit.sms_enable},
    {"sms_port", unit.sms_port},
    {"sms_signal", unit.sms_signal, SV_NO_STORE},
    {"system_current_pps", unit.system_current_pps, SV_READ_ONLY | SV_NO_STORE},
    {"tilt_speed", unit.tilt_speed},
};

const text_row texts[] = {
    {"RESPONSE", unit.response, SV_NO_STORE},
    {"alarm_title", unit.alarm_title},
    {"download_file_list", unit.download_file_list},
    {"mci_response", unit.mci_response, SV_NO_STORE},
    {"pc_app_sw_version", unit.pc_app_sw_version},
    {"script_language", unit.script_language},
    {"sms_callback", unit.sms_callback},
    {"sms_dest_url", unit.sms_dest_url},
    {"sms_destination", unit.sms_destination},
    {"sms_password", unit.sms_password, SV_NO_ECHO},
    {"sms_pin_no", unit.sms_pin_no, SV_NO_ECHO},
    {"sms_service_centre", unit.sms_service_centre},
    {"user_type", unit.user_type},
    {"workgroup", unit.workgroup},
};

void drive_relays(int contact, bool closed) {
    const uint64_t allowed = uint64_t(unit.relay_contacts[1]) << 32 | unit.relay_contacts[0];
    const uint64_t wanted = contact < 0 ? allowed : contact < 64 ? uint64_t(1) << contact & allowed : 0;
    if (wanted == 0) {
        log_printf(LOG_DEBUG, "MAIN: contact %d not enabled, relay_contacts = 0x%llx\n", contact,
                   (unsigned long long)allowed);
        return;
    }
    for (int half = 0; half < 2; ++half) {
        const uint32_t bits = uint32_t(wanted >> 32 * half);
        closed ? unit.relay_close_mask[half] |= bits : unit.relay_close_mask[half] &= ~bits;
    }
    sysvar_changed("relay_close_mask");
}

uint32_t relay_word(int half) {
    return unit.relay_close_mask[half];
}

void drive_relay_word(int half, uint32_t contacts, bool closed) {
    for (int bit = 0; bit < 32; ++bit) {
        if (contacts >> bit & 1) {
            drive_relays(32 * half + bit, closed);
        }
    }
}

void create_relay_variables() {
    create_sysvar("relay_contacts", unit.relay_contacts, 0, SV_SYSTEM);
    create_sysvar("relay_close_mask", unit.relay_close_mask, SV_NO_STORE, SV_SYSTEM);
    create_sysvar("relay_follow_contact_val", unit.relay_follow_contact_val, 0, SV_ZONES);
    create_sysvar("relay_follow_msec", unit.relay_follow_msec, 0, SV_ZONES);
    create_sysvar("relay_follow_trigger", unit.relay_follow_trigger, 0, SV_ZONES);
    create_sysvar_getter(
        "relay_close", [] { return relay_word(0); }, [](uint32_t contact) { relay_contact_on(int(contact)); },
        SV_NO_STORE, SV_SYSTEM);
    create_sysvar_getter(
        "relay_open", [] { return ~relay_word(0); },
        [](uint32_t contact) { relay_contact_off(int(contact)); }, SV_NO_STORE, SV_SYSTEM);
    create_sysvar_array_getter( // these two take masks
        "relay_close64", relay_word,
        [](int half, uint32_t contacts) { drive_relay_word(half, contacts, true); }, 2, SV_NO_STORE,
        SV_SYSTEM);
    create_sysvar_array_getter(
        "relay_open64", [](int half) { return ~relay_word(half); },
        [](int half, uint32_t contacts) { drive_relay_word(half, contacts, false); }, 2, SV_NO_STORE,
        SV_SYSTEM);
}

// What pages show about the program and its maker
void create_notices() {
    static const std::pair<const char*, std::string> notices[] = {
        {"zq_copyright", config.product_name + " " + config.version},
        {"copyright_date", "2026"},
        {"qj_copyright", ""},
        {"lumo_copyright", ""},
        {"notice_1", "Notice1"},
        {"notice_2", "Notice2"},
        {"notice_3", "Notice3"},
        {"loader_ver", engmode_loader_version().version},
    };
    for (const auto& [name, text] : notices) {
        create_sysvar_text_getter(
            name, [&text = text] { return text; }, SV_NO_STORE, SV_SYSTEM);
    }
}

void create_battery_variables() {
    create_sysvar_getter("sticky_boot_count", rtcvar_take_boot_count, {}, SV_STICKY | SV_NO_STORE, SV_SYSTEM);
    create_sysvar_getter("sticky_drive_fail", rtcvar_take_drive_fail, {}, SV_STICKY | SV_NO_STORE, SV_SYSTEM);
    create_sysvar_text_getter("sticky_cam_fail_string", rtcvar_take_cam_fail_string, SV_STICKY | SV_NO_STORE,
                              SV_SYSTEM);
    create_sysvar_getter("vibration_lo", rtcvar_get_vibration_lo, rtcvar_clear_vibration_lo, SV_NO_STORE,
                         SV_SYSTEM);
    create_sysvar_getter("vibration_hi", rtcvar_get_vibration_hi, rtcvar_clear_vibration_hi, SV_NO_STORE,
                         SV_SYSTEM);
}

void create_state_variables() {
    static const uint32_t state = SV_READ_ONLY | SV_NO_STORE;
    create_sysvar_getter(
        "system_up_state", [] { return uint32_t(system_up_state()); }, {}, state, SV_SYSTEM);
    create_sysvar_text_getter(
        "safemode", [] { return std::string(safe_mode_text(safe_mode())); }, state, SV_SYSTEM);
    create_sysvar_getter("ms", timerfn_now, {}, state, SV_SYSTEM);
    create_sysvar_text_getter(
        "log_filename", [] { return log_drive.get() + "/logs/log.txt"; }, state, SV_SYSTEM);
    create_sysvar_text_getter(
        "log_backup", [] { return log_drive.get() + "/logs/bak.txt"; }, state, SV_SYSTEM);
    create_sysvar("dropped_img_requests", unit.dropped_img_requests, state, SV_INST);
}

} // namespace

void unitvars_init() {
    for (const number_row& row : numbers) {
        create_sysvar(row.name, row.value, row.flags, SV_SYSTEM);
    }
    for (const text_row& row : texts) {
        create_sysvar(row.name, row.text, row.flags, SV_SYSTEM);
    }
    create_sysvar("alm_active", unit.alm_active, SV_NO_STORE, SV_SYSTEM);
    create_sysvar("alm_rec_duration", unit.alm_rec_duration, 0, SV_SYSTEM);
    create_sysvar("features", unit.features, 0, SV_SYSTEM);
    create_sysvar("log_dir_limit", unit.log_dir_limit, 0, SV_SYSTEM);
    create_sysvar("log_filesize", unit.log_filesize, 0, SV_SYSTEM);
    create_sysvar("user_data", unit.user_data, 0, SV_SYSTEM);
    create_sysvar("user_logging_enable", unit.user_logging_enable, 0, SV_SYSTEM);
    create_sysvar("warn_min_free_heap", unit.warn_min_free_heap, 0, SV_SYSTEM);
    create_relay_variables();
    create_battery_variables();
    create_state_variables();
    create_notices();
}

void relay_contact_on(int contact) {
    drive_relays(contact, true);
}

void relay_contact_off(int contact) {
    drive_relays(contact, false);
}
