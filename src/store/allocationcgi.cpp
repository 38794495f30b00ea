#include "store/allocationcgi.h"

#include "base/format.h"
#include "base/text.h"
#include "disks/partition.h"
#include "drives/allocation.h"
#include "drives/drives.h"
#include "drives/usbnames.h"
#include "fs/fileapi.h"
#include "hub/cgi.h"
#include "os/log.h"
#include "store/maintenance.h"
#include "store/realmsetup.h"

namespace {

constexpr web_argument asked[] = {
    {"table", "usb"},   {"action", "alloctable"}, {"mountpoint"},           {"alloctype", "video"},
    {"res_mountpoint"}, {"format", "csv"},        {"auto_create", "false"}, {"record_domain", "1"},
};

struct request {
    std::string mount;
    std::string new_name; // for a USB drive
    uint32_t use = 0;
    bool makes_realm = false;
    domain_number domain = domain_number::primary;
};

int64_t mebibytes(int64_t bytes) {
    return std::max<int64_t>(bytes, 0) >> 20;
}

int64_t usb_capacity(const usb_drive& drive) {
    partition_info info;
    int64_t bytes = 0;
    if (read_partitions(drive.device, info) == 0) {
        for (const partition_entry& entry : info.entries) {
            bytes += entry.size;
        }
    }
    return bytes > 0 ? bytes : fs_get_total_size(drive.mount.c_str());
}

std::string list_uses(const std::vector<drive_allocation>& drives) {
    std::string text;
    for (const drive_allocation& drive : drives) {
        text += strprintf("%s, %d, %u\n", drive.mount.c_str(),
                          check_drive_mounted(drive.mount.substr(1)) == 0, drive.uses);
    }
    return text;
}

std::string list_usb_uses(const request&) {
    std::vector<drive_allocation> drives;
    for (const char* name : usb_names) {
        drives.push_back({name, drv_alloc_get(name)});
    }
    return list_uses(drives);
}

std::string list_fixed_uses(const request&) {
    return list_uses(drv_alloc_table());
}

std::string list_usb_drives(const request&) {
    std::string text;
    for (const usb_drive& drive : mounted_usb_drives()) {
        std::string reserved;
        read_config_string(drive.device, reserved);
        text += strprintf("%s,%lld,%s\n", reserved.c_str(),
                          static_cast<long long>(mebibytes(usb_capacity(drive))), drive.mount.c_str());
    }
    return text;
}

std::string list_fixed_drives(const request&) {
    std::string text;
    for (const drive_allocation& drive : drv_alloc_table()) {
        const char* mount = drive.mount.c_str();
        text += strprintf("%s,%lld,%s\n", mount, static_cast<long long>(mebibytes(fs_get_total_size(mount))),
                          mount);
    }
    return text;
}

std::string allocate(const request& wanted) {
    std::lock_guard guard(realm_setup); // or the store would make the realm in its own way first
    const int result = drv_allocate(wanted.mount, wanted.use);
    if (result == 1) {
        recording_ends();
        if (is_usb_name(wanted.mount)) {
            usb_reserve(wanted.mount, wanted.mount);
        }
        if (wanted.makes_realm) {
            fs_add_full_realm(wanted.mount + "/video", 0, 0, wanted.domain);
        }
    }
    return std::to_string(result);
}

std::string deallocate(const request& wanted) {
    if (wanted.use & DRIVE_FOR_VIDEO) {
        fs_give_up_drive(wanted.mount);
    }
    std::lock_guard guard(realm_setup);
    const bool had_it = drv_alloc_get(wanted.mount) & wanted.use;
    const int result = drv_dealloc(wanted.mount, wanted.use);
    if (had_it && result == 1) {
        recording_ends();
        fs_blank_realm(wanted.mount + "/video");
    }
    return std::to_string(result);
}

std::string reserve(const request& wanted) {
    const int result = usb_reserve(wanted.mount, wanted.new_name);
    if (result == 1) {
        recording_ends();
    }
    return std::to_string(result);
}

struct action_row {
    const char* name;
    std::string (*run_usb)(const request& wanted);
    std::string (*run_fixed)(const request& wanted);
};
constexpr action_row actions[] = {
    {"alloctable", list_usb_uses, list_fixed_uses},
    {"physdevs", list_usb_drives, list_fixed_drives},
    {"allocate", allocate, allocate},
    {"deallocate", deallocate, deallocate},
    {"reserve", reserve, nullptr},
};

int drv_alloc_cgi(web_answer& to, const web_query<asked>& ask) {
    if (equal_without_case(ask["format"], "html")) {
        return to.html("<html>\n<head>\n\t<script language=\"Javascript\">\n");
    }
    const bool is_usb = equal_without_case(ask["table"], "usb");
    std::string answer;
    for (const action_row& row : actions) {
        const auto run = is_usb ? row.run_usb : row.run_fixed;
        if (run && equal_without_case(ask["action"], row.name) && equal_without_case(ask["format"], "csv")) {
            log_printf(LOG_DEBUG, "DRV_ALLOC: alloc cgi called for [%s]\n", row.name);
            answer = run({str_copy_lower(ask["mountpoint"]), str_copy_lower(ask["res_mountpoint"]),
                          drive_use_named(ask["alloctype"]), equal_without_case(ask["auto_create"], "true"),
                          domain_number(ask.number("record_domain", 1, RECORD_DOMAINS))});
        }
    }
    return to.text(answer);
}

} // namespace

void drv_alloc_cgi_init() {
    web_cgi_register("drv_alloc.cgi", drv_alloc_cgi);
}
