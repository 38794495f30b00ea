#pragma once

// Settings and states of the unit as a whole. The modules that act on them read them here.

#include "hub/sysvar.h"

inline constexpr int MAX_INPUTS = 32;

struct unit_settings {
    // Alarms
    sv_text<32, 32> alarm_title;
    std::atomic<int32_t> alm_address;
    sv_mask alm_active;
    sv_array<int32_t, 32> alm_rec_duration;
    std::atomic<int32_t> alm_sense; // a bit for each contact that is wired with end-of-line resistors
    std::atomic<int32_t> alm_test;

    sv_mask relay_contacts;   // those that may be driven
    sv_mask relay_close_mask; // those that are closed
    std::atomic<int32_t> relay_enable;
    std::atomic<int32_t> relay_extern;
    std::atomic<int32_t> relay_follow_contact_val;
    std::atomic<int32_t> relay_follow_msec;
    std::atomic<int32_t> relay_follow_trigger;

    // By camera input
    sv_array<int16_t, MAX_INPUTS> sync_level;
    sv_array<int16_t, MAX_INPUTS> sync_level0;
    sv_array<int16_t, MAX_INPUTS> sync_level1;

    // Logs
    std::atomic<uint32_t> log_filesize;
    std::atomic<uint32_t> log_dir_limit;
    std::atomic<uint32_t> warn_min_free_heap;

    // Text messages
    std::atomic<int32_t> sms_enable;
    sv_text<32> sms_destination;
    sv_text<128> sms_dest_url;

    // The unit, its user and its picture
    std::atomic<uint32_t> features;
    std::atomic<int32_t> force_engmode;
    std::atomic<int32_t> hide_mouse_cursor;
    std::atomic<int32_t> language;
    std::atomic<int32_t> pan_speed;
    std::atomic<int32_t> tilt_speed;
    std::atomic<int32_t> script_disable;
    sv_text<32> script_language;
    std::atomic<uint32_t> dropped_img_requests;
    std::atomic<int32_t> system_current_pps;
    sv_text<132> response;
    sv_text<1025> mci_response; // URL-encoded
    sv_array<int32_t, 256> user_data;
    sv_text<80> user_type;
    sv_text<50> pc_app_sw_version;
    sv_text<250> download_file_list;
};

extern unit_settings unit;

void unitvars_init();

// Relay contacts 1 and up: first the unit's own. 0 is none, below 0 stands for all.
void relay_contact_on(int contact);
void relay_contact_off(int contact);

// Called after relays were switched, one call at a time, with all that are closed. It must not wait.
void relays_follow(void (*follower)(mask64 closed));
