#include "sysvars/unitvars.h"

#include "board/chips/sensors.h"
#include "drives/drives.h"
#include "hub/config.h"
#include "os/heap.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "sysvars/engmode.h"
#include "unit/rtcvar.h"

#include <algorithm>

std::atomic<uint32_t> dropped_img_requests;
std::atomic<int32_t> force_audio_disabled;

namespace {

constexpr int MAX_INPUTS = 32;

// Nothing in the unit acts on these: pages and programs keep them here.
std::atomic<int32_t> browser_startup_mode, browser_display_mode, browser_switch_mode;
std::atomic<int32_t> default_decoder_mode;
std::atomic<int32_t> force_engmode;
std::atomic<int32_t> hide_mouse_cursor;
std::atomic<int32_t> language;
std::atomic<int32_t> pan_speed;
std::atomic<int32_t> tilt_speed;
sv_array<uint32_t, 2> sys_hres, sys_vres = {576, 480}; // of pictures with 50 and with 60 fields a second
sv_array<int32_t, 256> user_data;
sv_text<80> user_type;
sv_text<50> pc_app_sw_version;
sv_text<250> download_file_list;
std::atomic<uint32_t> warn_min_free_heap;
sv_array<int16_t, MAX_INPUTS> sync_level, sync_level0, sync_level1; // digital inputs have none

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
        {"sync_level", sv_part(sync_level, 0, inputs), 0},
        {"sync_level0", sv_part(sync_level0, 0, inputs), 0},
        {"sync_level1", sv_part(sync_level1, 0, inputs), 0},
        {"RAM_test", memory_test, 0, sv_within(0, 1024), SV_NO_STORE | SV_MAY_WAIT, test_memory},
        {"reclaim_heap", sv_action([](std::string_view) { heap_give_back(); }), SV_NO_STORE},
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
    });
    create_sysvar(SV_INST, {"dropped_img_requests", dropped_img_requests, SV_READ_ONLY | SV_NO_STORE});
}

} // namespace

void unitvars_init() {
    create_sysvars<SV_SYSTEM>({
        {"browser_startup_mode", browser_startup_mode, 0},
        {"browser_display_mode", browser_display_mode, SV_NO_STORE},
        {"browser_switch_mode", browser_switch_mode, 0},
        {"default_decoder_mode", default_decoder_mode, 0, SV_NO_STORE},
        {"download_file_list", download_file_list},
        {"force_audio_disabled", force_audio_disabled, 0, sv_on_off},
        {"force_engmode", force_engmode, 0, sv_on_off},
        {"hide_mouse_cursor", hide_mouse_cursor, 0, sv_on_off},
        {"language", language, 0},
        {"pan_speed", pan_speed, 0},
        {"pc_app_sw_version", pc_app_sw_version},
        {"sys_hres", sys_hres, 704},
        {"sys_vres", sys_vres},
        {"tilt_speed", tilt_speed, 0},
        {"user_data", user_data, 0},
        {"user_type", user_type},
        {"warn_min_free_heap", warn_min_free_heap, 0},
    });
    create_states();
    create_measurements();
    create_notices();
    if (safe_mode() == SAFE_MODE_OFF) { // these are wanted before the others are read
        read_sysvar_from_disk("browser_startup_mode");
        read_sysvar_from_disk("force_audio_disabled");
    }
    browser_display_mode = browser_startup_mode.load();
}
