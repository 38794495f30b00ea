#pragma once

// Settings and states of the unit as a whole. The modules that act on them read them here.

#include "hub/sysvar.h"

struct unit_settings {
    // Alarms
    sv_text<32, 32> alarm_title;
    std::atomic<int32_t> alm_address = 0;
    sv_array<uint32_t, 2> alm_active = {};
    sv_array<int32_t, 32> alm_rec_duration = {};
    std::atomic<int32_t> alm_responder = 0;
    std::atomic<int32_t> alm_sense = 0;
    std::atomic<int32_t> alm_test = 0;

    // Relays: masks of two words, the lower half first
    sv_array<uint32_t, 2> relay_contacts = {~0u, ~0u}; // those that may be driven
    sv_array<uint32_t, 2> relay_close_mask = {};       // those that are closed
    std::atomic<int32_t> relay_enable = 0;
    std::atomic<int32_t> relay_extern = 0;
    std::atomic<int32_t> relay_follow_contact_val = 0;
    std::atomic<int32_t> relay_follow_msec = 0;
    std::atomic<int32_t> relay_follow_trigger = 0;

    // Logs
    std::atomic<uint32_t> log_filesize = 102400;
    std::atomic<uint32_t> log_dir_limit = 104857600; // bytes
    std::atomic<uint32_t> user_logging_enable = 0;
    std::atomic<uint32_t> warn_min_free_heap = 0;

    // Text messages
    std::atomic<int32_t> sms_enable = 0;
    std::atomic<int32_t> sms_port = 0;
    std::atomic<int32_t> sms_signal = 0;
    std::atomic<int32_t> sms_berr = 0;
    sv_text<32, 2> sms_callback;
    sv_text<32> sms_destination;
    sv_text<128> sms_dest_url;
    sv_text<32> sms_password;
    sv_text<12> sms_pin_no;
    sv_text<32> sms_service_centre;

    // The unit, its user and its picture
    std::atomic<uint32_t> features = 0;
    std::atomic<int32_t> force_engmode = 0;
    std::atomic<int32_t> hide_mouse_cursor = 0;
    std::atomic<int32_t> language = 0;
    std::atomic<int32_t> pan_speed = 0;
    std::atomic<int32_t> tilt_speed = 0;
    std::atomic<int32_t> script_disable = 0;
    sv_text<32> script_language;
    std::atomic<uint32_t> dropped_img_requests = 0;
    std::atomic<int32_t> system_current_pps = 0;
    sv_text<132> response;
    sv_text<132> mci_response;
    sv_array<int32_t, 256> user_data = {};
    sv_text<80> user_type;
    sv_text<16> workgroup;
    sv_text<50> pc_app_sw_version;
    sv_text<250> download_file_list;
};

extern unit_settings unit;

void unitvars_init();

// Relay contact n, counted from 0; below 0 stands for all.
void relay_contact_on(int contact);
void relay_contact_off(int contact);
