#include "archive/archivesettings.h"

#include "archive/job.h"
#include "base/errors.h"
#include "base/path.h"
#include "board/chips/discbay.h"
#include "drives/allocation.h"
#include "fs/mounts.h"
#include "hub/config.h"
#include "net/ftp.h"
#include "net/netmgr.h"
#include "os/log.h"

#include <algorithm>

sv_array<uint32_t, 2> arch_status;
sv_text<128> ftp_server;
sv_text<32> ftp_username, ftp_password;
sv_text<132> ftp_srv_drive;
sv_text<64> ftp_directory, ftp_server_home;
std::atomic<uint32_t> ftp_srv_port, ftp_telnet_port;
std::atomic<uint32_t> ftp_eth_timeout, ftp_addr_max_retry;
std::atomic<uint32_t> ftp_download_status;
std::atomic<uint32_t> ftp_last_action;
std::atomic<uint32_t> ftp_last_health, ftp_health_frequency;
std::atomic<uint32_t> ftp_record_override, ftp_record_override_time;
std::atomic<uint32_t> ftp_disable_auto_events;
std::atomic<uint32_t> ftp_data_options;
sv_text<256> ftp_user_local_folder, ftp_user_remote_folder;
std::atomic<uint32_t> ftp_timed, ftp_schedule = 60, ftp_poll;
std::atomic<int32_t> arch_dest;
std::atomic<uint32_t> ftp_step;
std::atomic<int32_t> cont_last_video, cont_force_seconds, cont_threshold, cont_files_to_do;
sv_text<132> cd_srv_drive("CD0:");
sv_text<13> cd_directory, drive_directory;

namespace {

std::atomic<uint32_t> ftp_options; // no unit here is switched off by a schedule, which one bit would ignore
sv_text<132> drive_root;
sv_text<132> chosen_root; // what was chosen last, not by a person

// A person's drive for archives: the first that is plugged in and has no other use
std::string free_usb_drive() {
    const auto is_free = [](const char* name) { return drv_alloc_get(name) == 0; };
    const auto is_there = [&](const char* name) { return is_free(name) && !fs_get_mounts(name).empty(); };
    auto found = std::ranges::find_if(usb_names, is_there);
    found = found == usb_names.end() ? std::ranges::find_if(usb_names, is_free) : found;
    if (found == usb_names.end()) {
        log_printf(LOG_DEBUG, "DOWNLOAD: no free usb devices, use defaults\n");
        return usb_names[0];
    }
    return *found;
}

sv_storage with_slashes(sv_text_store& text) {
    return sv_get_text([&] { return text.get(); },
                       [&](std::string_view value) {
                           std::string path(value);
                           std::ranges::replace(path, '\\', '/');
                           text.set(path);
                       });
}

} // namespace

void download_set_usb_archive_drive() {
    if (drive_root.get() == chosen_root.get()) {
        chosen_root.set(free_usb_drive() + "/arch");
        drive_root.set(chosen_root.get());
    }
}

std::string archive_drive_root() {
    download_set_usb_archive_drive();
    return drive_root.get();
}

bool archive_drive_is_there() {
    return !fs_get_mounts(path_root(drive_root.get())).empty();
}

std::string archive_system_name() {
    std::string name = net_system_name_get();
    const auto suits = [](char c) {
        return std::isalnum(uint8_t(c)) ||
               std::string_view(" !#$%&'()+,-.=@_").find(c) != std::string_view::npos;
    };
    std::ranges::replace_if(
        name, [&](char c) { return !suits(c); }, '_');
    const bool is_name = name.find_first_not_of(". ") != name.npos;
    return is_name ? name : config.product_name;
}

std::string archive_local_folder(archive_place place) {
    const std::string folder = place == archive_place::ftp    ? ftp_directory.get()
                               : place == archive_place::disc ? cd_directory.get()
                                                              : drive_directory.get();
    return path_cat("/datadrive", folder);
}

void archive_settings_init() {
    download_set_usb_archive_drive();
    create_sysvars<SV_SYSTEM>({
        {"arch_status", arch_status, SV_NO_STORE},
        {"arch_dest", arch_dest, 0},
        {"ftp_poll", ftp_poll, 900},
        {"ftp_options", ftp_options, 0},
        {"ftp_download_status", ftp_download_status, 0, SV_READ_ONLY | SV_NO_STORE},
        {"ftp_sem_status", ftp_step, 0},
        {"ftp_idebug", ftp_idebug, 0},
        {"ftp_download_last_action", ftp_last_action, 0, SV_READ_ONLY | SV_NO_STORE},
        {"ftp_server_home", ftp_server_home},
        {"ftp_telnet_port", ftp_telnet_port, 23, sv_within(1, 65535)},
        {"ftp_timed", ftp_timed, 3},
        {"ftp_eth_timeout", ftp_eth_timeout, 60},
        {"ftp_addr_max_retry", ftp_addr_max_retry, 3},
        {"cd_srv_drive", with_slashes(cd_srv_drive)},
        {"cd_directory", cd_directory, "dload/events"},
        {"disc_image_folder", sv_get_text(disc_bay_folder), SV_READ_ONLY | SV_NO_STORE},
        {"drive_srv_drive", with_slashes(drive_root)},
        {"drive_directory", drive_directory, "dload/events"},
        {"cont_arch_percent_threshold", cont_threshold, 30},
        {"cont_arch_files_to_do", cont_files_to_do, 0, SV_READ_ONLY},
        {"ftp_data_options", ftp_data_options, 0},
        {"ftp_user_local_folder", ftp_user_local_folder},
        {"ftp_user_remote_folder", ftp_user_remote_folder, "/"},
        {"ftp_rec_override", ftp_record_override, 0},
        {"ftp_rec_override_time", ftp_record_override_time, 1800},
        {"ftp_disable_auto_events", ftp_disable_auto_events, 0},
    });
    if (config.recorder) {
        create_sysvars<SV_SYSTEM>({
            {"ftp_last_health", ftp_last_health, 0, SV_READ_ONLY | SV_NO_STORE},
            {"ftp_health_frequency", ftp_health_frequency, 0},
        });
    }
}
