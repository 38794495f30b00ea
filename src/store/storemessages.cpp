#include "store/storemessages.h"

#include "base/text.h"
#include "commands/filecommands.h"
#include "commands/mci.h"
#include "drives/allocation.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "os/log.h"
#include "store/maintenance.h"
#include "store/timelist.h"
#include "store/writing.h"
#include "sysvars/forms.h"
#include "unit/eventlog.h"

#include <algorithm>

namespace {

constexpr int FLUSH_MS = 1000;

// What one of these messages is about: field n has to be one of the words.
template <size_t N>
int take_choice(const mci_message& message, int argument, const char* const (&words)[N], int& choice) {
    const auto text = mci_get_field(message, size_t(argument) + 1, 22);
    if (!text) {
        return mci_missing(argument);
    }
    const auto word =
        std::ranges::find_if(words, [&](const char* row) { return equal_without_case(row, *text); });
    choice = int(word - words);
    return word == std::end(words) ? mci_invalid(argument, 1) : 0;
}

constexpr const char* MEDIA[] = {"USB", "CD"};

int no_copy() {
    return mci_refuse(1, "ERROR COPYING");
}

// The first USB drive that isn't the unit's own; or refuses, and returns the result.
int take_usb_drive(std::string& drive) {
    const auto free =
        std::ranges::find_if(usb_names, [](const char* name) { return drv_alloc_get(name) == 0; });
    if (free == usb_names.end()) {
        return mci_refuse(1, "ERROR ALL USB ARE ALLOCATED");
    }
    drive = *free;
    return fs_get_mounts(drive).empty() ? mci_refuse(1, "ERROR NO USB") : 0;
}

int copy_form_file(const mci_message& message) {
    constexpr const char* actions[] = {"SAVE", "RESTORE"};
    int medium;
    int action;
    int result = take_choice(message, 1, MEDIA, medium);
    result = result ? result : take_choice(message, 2, actions, action);
    if (result != 0) {
        return result;
    }
    std::string drive;
    if (medium != 0) {
        return no_copy(); // there is no disc writer
    }
    if ((result = take_usb_drive(drive))) {
        return result;
    }
    const std::string file = drive + "/master.sfm";
    if ((action == 0 ? write_form_file(file.c_str()) : restore_form_file(file.c_str())) != 0) {
        return no_copy();
    }
    const bool restarts = action != 0 && mci_get_field(message, 4, 22) == "SHUTDOWN";
    return restarts ? mci_stop_unit(mci_stop::restart, false) : mci_ok();
}

std::vector<std::string> log_files() {
    std::vector<std::string> files;
    for (const char* pattern : {"archive.txt", "connect.txt", "dbglog.txt", "download.txt", "log.txt",
                                "request.txt", "security.txt", "sendmail.txt", "user-log-*.txt"}) {
        FS_DSTAT found;
        for (int error = fs_findfirst(found, (std::string("/logdrive/logs/") + pattern).c_str()); error == 0;
             error = fs_findnext(found)) {
            files.push_back(found.name);
        }
        fs_findclose(found);
    }
    return files;
}

int back_up_logs(const mci_message& message) {
    constexpr const char* actions[] = {"SAVE"};
    constexpr const char* contents[] = {"LOG"};
    int medium;
    int only;
    for (int argument = 1; argument <= 3; ++argument) {
        if (message.fields.size() < size_t(argument) + 2) {
            return mci_missing(argument);
        }
    }
    int result = take_choice(message, 1, MEDIA, medium);
    result = result ? result : take_choice(message, 2, actions, only);
    result = result ? result : take_choice(message, 3, contents, only);
    if (result != 0) {
        return result;
    }
    std::string drive;
    if (medium != 0) {
        return no_copy();
    }
    if ((result = take_usb_drive(drive))) {
        return result;
    }
    errlog_lines.flush(FLUSH_MS);
    user_log_lines.flush(FLUSH_MS);
    const bool copied = std::ranges::all_of(log_files(), [&](const std::string& file) {
        return file_copy_silent("/logdrive/logs/" + file, drive + "/" + file);
    });
    return copied ? mci_ok() : no_copy();
}

int clear_video(const mci_message& message) {
    std::string mode;
    if (const int result = mci_take_word(message, mode)) {
        return result;
    }
    const bool only = equal_without_case(mode, "ONLY");
    const bool restarts = equal_without_case(mode, "RESET");
    if (!only && !restarts && !equal_without_case(mode, "SYSTEM")) {
        return mci_invalid(1, 3);
    }
    log_printf(LOG_DEBUG, "Re-initialising video control files\r\n");
    log_printf(LOG_DEBUG, "Shutting down video recording.....\n");
    recording_ends();
    fs_await_closed_writes(); // an open partition would stay
    log_printf(LOG_DEBUG, "Video recording stopped\r\n");
    for (const realm_facts& realm : fs_get_realms()) {
        fs_reinitialise_realm(realm.path);
    }
    if (only) {
        log_printf(LOG_DEBUG, "The system must be re-started to record again\r\n");
        return 0;
    }
    return mci_stop_unit(restarts ? mci_stop::restart : mci_stop::off);
}

} // namespace

void store_messages_init() {
    mci_add(mci_table::main,
            {{"FORMFILE", copy_form_file}, {"BACKUP", back_up_logs}, {"CLEARVIDEO", clear_video}});
}
