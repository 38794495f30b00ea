#include "drives/usbcommands.h"

#include "base/text.h"
#include "drives/allocation.h"
#include "drives/usbnames.h"
#include "fs/mounts.h"
#include "hub/cmdline.h"
#include "hub/command.h"

#include <algorithm>

namespace {

using words = std::vector<std::string>;

words arguments(const tn_session& session) {
    words given = cmd_words(tn_cmd_arguments(session));
    if (!given.empty()) {
        given[0] = str_copy_lower(given[0]);
    }
    return given;
}

std::string device_at(const std::string& mount) {
    const std::vector<usb_drive> drives = mounted_usb_drives();
    const auto drive = std::ranges::find(drives, mount, &usb_drive::mount);
    return drive == drives.end() ? "" : drive->device;
}

bool is_known(const std::string& mount) {
    const bool known = !device_at(mount).empty();
    if (!known) {
        console_printf("Mount point %s is not recognised\r\n", mount.c_str());
    }
    return known;
}

// USB_ALLOC and USB_DEALLOC
void change_use(const tn_session& session, int (*change)(const std::string& mount, uint32_t use),
                const char* word) {
    const words given = arguments(session);
    const uint32_t use = given.size() > 1 ? drive_use_named(given[1]) : 0;
    if (use == 0) {
        console_printf("Usage: usb_%s <drive_name> <video/appdrive>\r\n", word);
        return;
    }
    const std::string& mount = given[0];
    if (is_usb_name(mount) && change(mount, use) == 1) {
        console_printf("Successfully %sated usb drive %s\r\n", word, mount.c_str());
    } else {
        console_printf("Failed to %sate usb drive %s - reason\r\n", word, mount.c_str());
    }
}

void usb_alloc(tn_session& session) {
    change_use(session, drv_allocate, "alloc");
}

void usb_dealloc(tn_session& session) {
    change_use(session, drv_dealloc, "dealloc");
}

void usb_reserve_command(tn_session& session) {
    const words given = arguments(session);
    if (given.size() < 2) {
        console_printf("%s",
                       given.empty() ? "Usage: usb_reserve <mount_point> <reserved_mount_point>\r\n" : "");
        return;
    }
    const std::string name = str_copy_lower(given[1]);
    if (const int result = usb_reserve(given[0], name); result == 1) {
        console_printf("Successfully reserved usb drive %s\r\n", name.c_str());
    } else {
        console_printf("Failed to reserve usb drive %s - reason = %d\r\n", name.c_str(), result);
    }
}

void usb_writeconf(tn_session& session) {
    const words given = arguments(session);
    if (given.size() < 2) {
        console_printf("Usage: usb_writeconf <mount point> <string>\r\n");
    } else if (is_known(given[0])) {
        console_printf("Writing config string %s to device %s\r\n", given[1].c_str(),
                       device_at(given[0]).c_str());
        if (write_config_string(given[0], given[1]) != 0) {
            console_printf("Could not write config string %s\r\n", given[1].c_str());
        }
    }
}

void usb_readconf(tn_session& session) {
    const words given = arguments(session);
    if (given.empty()) {
        console_printf("Usage: usb_readconf <mount point>\r\n");
    } else if (is_known(given[0])) {
        const std::string device = device_at(given[0]);
        std::string text;
        console_printf("Reading config string from device %s\r\n", device.c_str());
        if (read_config_string(device, text) == 0) {
            console_printf("Got config string %s from mount point %s\r\n", text.c_str(), given[0].c_str());
        } else {
            console_printf("Could not read config string from device %s\r\n", device.c_str());
        }
    }
}

void usb_delconf(tn_session& session) {
    const words given = arguments(session);
    if (given.empty()) {
        console_printf("Usage: usb_delconf <mount point>\r\n");
    } else if (is_known(given[0])) {
        const std::string device = device_at(given[0]);
        console_printf("Deleting config string from device %s\r\n", device.c_str());
        if (delete_config_string(given[0]) == 0) {
            console_printf("Successfully erased config string from mount point %s\r\n", given[0].c_str());
        } else {
            console_printf("Error deleting config string from device %s\r\n", device.c_str());
        }
    }
}

void usb_list(tn_session&) {
    const std::vector<usb_drive> drives = mounted_usb_drives();
    console_printf("NO.\tDEVICE\tMOUNT POINT\tALLOC\r\n");
    for (const char* name : usb_names) {
        const auto drive = std::ranges::find(drives, name, &usb_drive::mount);
        const std::string uses = drive_uses_text(drv_alloc_get(name));
        if (drive != drives.end()) {
            console_printf("%d\t%s\t%s\t\t%s\r\n", drive->number, drive->device.c_str(), name,
                           uses.empty() ? "NONE" : uses.c_str());
        } else if (!uses.empty()) {
            console_printf("??\t???\t%s\t\t%s\r\n", name, uses.c_str());
        }
    }
}

void usb_remount_command(tn_session& session) {
    const words given = arguments(session);
    if (given.empty()) {
        console_printf("Usage: usb_remount <mount point>\r\n");
    } else if (is_known(given[0])) {
        usb_remount(given[0]);
    }
}

void usb_physdevs(tn_session&) {
    console_printf("\r\n[ Available in File System ]\r\n");
    for (const fs_mount_info& mount : fs_get_mounts("/UD*")) {
        console_printf("\t{%s}\t\r\n", str_copy_lower(mount.path).c_str());
    }
    console_printf("\r\n[ Available in USB Dev Table ]\r\n");
    for (const usb_drive& drive : mounted_usb_drives()) {
        console_printf("\t{%s}\t\r\n", drive.mount.c_str());
    }
    console_printf("\r\n\r\n");
}

} // namespace

void usb_commands_init() {
    tn_cmd_add("USB_ALLOC", usb_alloc, "Allocate USB drive for application drive or video storage\r\n");
    tn_cmd_add("USB_DEALLOC", usb_dealloc, "Deallocate USB drive as application drive or video storage\r\n");
    tn_cmd_add("USB_RESERVE", usb_reserve_command, "Reserve a USB device for a fixed mount point\r\n");
    tn_cmd_add("USB_WRITECONF", usb_writeconf, "Directly write a USB config string\r\n");
    tn_cmd_add("USB_READCONF", usb_readconf, "Directly read a USB config string\r\n");
    tn_cmd_add("USB_DELCONF", usb_delconf, "Delete a USB config string\r\n");
    tn_cmd_add("USB_LIST", usb_list, "Show all USB info\r\n");
    tn_cmd_add("USB_REMOUNT", usb_remount_command, "Remount a USB device\r\n");
    tn_cmd_add("USB_PHYSDEVS", usb_physdevs, "List all available drives\r\n");
}
