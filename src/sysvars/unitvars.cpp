#include "sysvars/unitvars.h"

#include "board/chips/contacts.h"
#include "board/chips/sensors.h"
#include "board/memory.h"
#include "drives/drives.h"
#include "hub/config.h"
#include "os/heap.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "sysvars/engmode.h"
#include "unit/rtcvar.h"
#include "unit/zoneinputs.h"

#include <algorithm>
#include <mutex>

unit_settings unit;

namespace {

std::atomic<void (*)(mask64 closed)> relay_follower;

void switch_relays() {
    static std::mutex lock; // the last who asks finds all that is wanted
    std::lock_guard guard(lock);
    const mask64 closed = unit.relay_close_mask.get();
    relays_set(closed);
    if (const auto follow = relay_follower.load()) {
        follow(closed);
    }
}

void drive_relays(int contact, bool closed) {
    const mask64 allowed = unit.relay_contacts.get();
    const mask64 wanted = contact < 0 ? allowed : allowed & mask64::only(contact);
    if (wanted.empty()) {
        log_printf(LOG_DEBUG, "MAIN: contact %d not enabled, relay_contacts = 0x%s\n", contact,
                   mask64_to_hex(allowed).c_str());
        return;
    }
    closed ? unit.relay_close_mask.add(wanted) : unit.relay_close_mask.remove(wanted);
    switch_relays();
    sysvar_changed("relay_close_mask");
}

uint32_t relay_word(int half) {
    return unit.relay_close_mask[half];
}

void drive_relay_word(int half, uint32_t contacts, bool closed) {
    for (int contact : half ? mask64(0, contacts) : mask64(contacts, 0)) {
        drive_relays(contact, closed);
    }
}

void create_relay_variables() {
    create_sysvars<SV_SYSTEM>({
        {"relay_contacts", unit.relay_contacts, ~mask64()},
        {"relay_close_mask", unit.relay_close_mask, SV_NO_STORE, switch_relays},
        {"relay_enable", unit.relay_enable, 0},
        {"relay_extern", unit.relay_extern, 0},
        {"relay_close", sv_get([] { return relay_word(0); }, [](uint32_t n) { relay_contact_on(int(n)); }),
         SV_NO_STORE},
        {"relay_open", sv_get([] { return ~relay_word(0); }, [](uint32_t n) { relay_contact_off(int(n)); }),
         SV_NO_STORE},
        {"relay_close64", // these two take masks
         sv_get_array(2, relay_word,
                      [](int half, uint32_t contacts) { drive_relay_word(half, contacts, true); }),
         SV_NO_STORE},
        {"relay_open64",
         sv_get_array(
             2, [](int half) { return ~relay_word(half); },
             [](int half, uint32_t contacts) { drive_relay_word(half, contacts, false); }),
         SV_NO_STORE},
    });
    create_sysvars<SV_ZONES>({
        {"relay_follow_contact_val", unit.relay_follow_contact_val, 0},
        {"relay_follow_msec", unit.relay_follow_msec, 0},
        {"relay_follow_trigger", unit.relay_follow_trigger, 0},
    });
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
        create_sysvar(SV_SYSTEM, {name, sv_get_text([&text = text] { return text; }), SV_NO_STORE});
    }
}

// "RAM_test": so many MiB of free memory are written and read back; then it holds 0, or -1 for a fault.
std::atomic<int32_t> memory_test;

void test_memory() {
    const size_t wanted = size_t(memory_test) << 20;
    const size_t size = std::min(wanted, heap_statistics().largest_free / 2); // others need some too
    const size_t words = size / sizeof(uint32_t);
    auto* memory = static_cast<volatile uint32_t*>(OS_MEM_ALLOC(size));
    bool good = memory || size == 0;
    for (const uint32_t pattern : {0x55555555u, 0xAAAAAAAAu}) {
        for (size_t word = 0; good && word < words; ++word) {
            memory[word] = pattern ^ uint32_t(word);
        }
        for (size_t word = 0; good && word < words; ++word) {
            good = memory[word] == (pattern ^ uint32_t(word));
        }
    }
    OS_MEM_FREE(const_cast<uint32_t*>(memory));
    memory_test = good ? 0 : -1;
}

sv_storage measured(sensor which) {
    return sv_get([which] { return uint32_t(sensor_read(which)); });
}

void create_measurements() {
    const int inputs = std::clamp(config.cameras, 1, MAX_INPUTS);
    create_sysvars<SV_SYSTEM>({
        {"sync_level", sv_part(unit.sync_level, 0, inputs), 0},
        {"sync_level0", sv_part(unit.sync_level0, 0, inputs), 0},
        {"sync_level1", sv_part(unit.sync_level1, 0, inputs), 0},
        {"RAM_test", memory_test, 0, sv_within(0, 1024), SV_NO_STORE | SV_MAY_WAIT, test_memory},
        {"reclaim_heap", sv_action([](std::string_view) { memory_give_back(); }), SV_NO_STORE},
    });
    for (const char* name : {"calerror0", "calerror1", "calerror2", "calerror3"}) {
        create_sysvar(SV_SYSTEM,
                      {name, sv_get([] { return 0u; }), SV_NO_STORE}); // digital inputs don't drift
    }
    if (config.contacts > 0) {
        create_sysvars<SV_SYSTEM>({
            {"battery", measured(SENSOR_BATTERY), SV_NO_STORE},
            {"supply", measured(SENSOR_SUPPLY), SV_NO_STORE},
            {"temperature", measured(SENSOR_TEMPERATURE), SV_NO_STORE},
        });
    }
}

void create_states() {
    create_sysvars<SV_SYSTEM>({
        {"sticky_boot_count", sv_get(rtcvar_take_boot_count), SV_STICKY | SV_NO_STORE},
        {"sticky_drive_fail", sv_get(rtcvar_take_drive_fail), SV_STICKY | SV_NO_STORE},
        {"sticky_cam_fail_string", sv_get_text(rtcvar_take_cam_fail_string), SV_STICKY | SV_NO_STORE},
        {"vibration_lo", sv_get(rtcvar_get_vibration_lo, rtcvar_clear_vibration_lo), SV_NO_STORE},
        {"vibration_hi", sv_get(rtcvar_get_vibration_hi, rtcvar_clear_vibration_hi), SV_NO_STORE},
        {"system_up_state", sv_get([] { return uint32_t(system_up_state()); }), SV_NO_STORE},
        {"safemode", sv_get_text([] { return std::string(safe_mode_text(safe_mode())); }), SV_NO_STORE},
        {"ms", sv_get(timerfn_now), SV_NO_STORE},
        {"log_filename", sv_get_text([] { return log_drive.get() + "/logs/log.txt"; }), SV_NO_STORE},
        {"log_backup", sv_get_text([] { return log_drive.get() + "/logs/bak.txt"; }), SV_NO_STORE},
        {"system_current_pps", unit.system_current_pps, SV_READ_ONLY | SV_NO_STORE},
    });
    create_sysvar(SV_INST, {"dropped_img_requests", unit.dropped_img_requests, SV_READ_ONLY | SV_NO_STORE});
}

} // namespace

void unitvars_init() {
    create_sysvars<SV_SYSTEM>({
        {"RESPONSE", unit.response, SV_NO_STORE},
        {"alarm_title", unit.alarm_title},
        {"alm_active", unit.alm_active, SV_NO_STORE},
        {"alm_address", unit.alm_address, 0},
        {"alm_rec_duration", unit.alm_rec_duration, 0, sv_within(0, INT32_MAX)},
        {"alm_sense", unit.alm_sense, 0, zones_evaluate},
        {"alm_test", unit.alm_test, 0, SV_NO_STORE},
        {"download_file_list", unit.download_file_list},
        {"features", unit.features, 0},
        {"force_engmode", unit.force_engmode, 0, sv_on_off},
        {"hide_mouse_cursor", unit.hide_mouse_cursor, 0, sv_on_off},
        {"language", unit.language, 0},
        {"log_dir_limit", unit.log_dir_limit, 104857600, sv_within(1 << 20, UINT32_MAX)}, // bytes
        {"log_filesize", unit.log_filesize, 102400, sv_within(1024, UINT32_MAX)},
        {"mci_response", unit.mci_response, SV_NO_STORE},
        {"pan_speed", unit.pan_speed, 0},
        {"pc_app_sw_version", unit.pc_app_sw_version},
        {"script_disable", unit.script_disable, 0},
        {"script_language", unit.script_language},
        {"sms_dest_url", unit.sms_dest_url},
        {"sms_destination", unit.sms_destination},
        {"sms_enable", unit.sms_enable, 0},
        {"tilt_speed", unit.tilt_speed, 0},
        {"user_data", unit.user_data, 0},
        {"user_type", unit.user_type},
        {"warn_min_free_heap", unit.warn_min_free_heap, 0},
    });
    create_relay_variables();
    create_states();
    create_measurements();
    create_notices();
}

void relay_contact_on(int contact) {
    drive_relays(contact, true);
}

void relay_contact_off(int contact) {
    drive_relays(contact, false);
}

void relays_follow(void (*follower)(mask64 closed)) {
    relay_follower = follower;
    switch_relays();
}
