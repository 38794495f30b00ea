#pragma once

// The settings and states of archiving.

#include "hub/sysvar.h"

#include <string>

enum archive_status_word : uint32_t { // arch_status[1]
    ARCHIVE_RUNS = 0x10000,
    ARCHIVE_VERIFIES = 0x80000,
    ARCHIVE_ENDED = 0x200000, // with its archive_result
};
extern sv_array<uint32_t, 2> arch_status;

// The FTP server
extern sv_text<128> ftp_server;
extern sv_text<32> ftp_username, ftp_password;
extern sv_text<132> ftp_srv_drive;
extern sv_text<64> ftp_directory, ftp_server_home;
extern std::atomic<uint32_t> ftp_srv_port, ftp_telnet_port;
extern std::atomic<uint32_t> ftp_eth_timeout, ftp_addr_max_retry; // seconds; attempts
extern std::atomic<uint32_t> ftp_download_status;                 // 0 idle, 1 busy, -1 failed
extern std::atomic<uint32_t> ftp_last_action;                     // 1 failure, 2 success
extern std::atomic<uint32_t> ftp_last_health, ftp_health_frequency;
extern std::atomic<uint32_t> ftp_record_override, ftp_record_override_time;
extern std::atomic<uint32_t> ftp_disable_auto_events;

enum ftp_data_option : uint32_t {
    FTP_SEND_DATA = 1,
    FTP_SEND_USER_FOLDER = 2,
    FTP_DELETE_DATA = 4,
    FTP_DELETE_USER_FOLDER = 8,
};
extern std::atomic<uint32_t> ftp_data_options;
extern sv_text<256> ftp_user_local_folder, ftp_user_remote_folder;

// What goes by itself
enum archive_mode : uint32_t {
    ARCHIVE_ALWAYS = 0,
    ARCHIVE_DAILY = 1,
    ARCHIVE_POLLED = 2,
    ARCHIVE_CONTINUOUS = 5, // others: only what is asked for
};
extern std::atomic<uint32_t> ftp_timed, ftp_schedule, ftp_poll;
extern std::atomic<int32_t> arch_dest; // holds back what goes by itself
extern std::atomic<uint32_t> ftp_step; // of the archive loop, for diagnosis
extern std::atomic<int32_t> cont_last_video, cont_force_seconds, cont_threshold, cont_files_to_do;

// Discs and drives
extern sv_text<132> cd_srv_drive;
extern sv_text<13> cd_directory, drive_directory;
std::string archive_drive_root(); // "/udd0/arch"
bool archive_drive_is_there();

std::string archive_system_name(); // as the name of a folder or disc

void archive_settings_init(); // those that only stand there; archiver_init() brings the others
