#include "archive/mediamessages.h"

#include "archive/burnfiles.h"
#include "archive/cdrw.h"
#include "archive/isoimage.h"
#include "base/format.h"
#include "base/number.h"
#include "base/path.h"
#include "base/text.h"
#include "commands/filecommands.h"
#include "commands/mci.h"
#include "drives/allocation.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "hub/command.h"
#include "os/log.h"
#include "sysvars/forms.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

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

enum medium_choice { USB, CD };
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

// What lies here only for a moment holds passwords, as the settings do.
bool save_form_on_disc() {
    const std::string form = "/appdrive/frm_data/master.tmp";
    const bool burnt =
        write_form_file(form.c_str()) == 0 && file_op_burn_cd({form}, {"CD0:/master.sfm"}, "CONFIG");
    sys::unlink(form.c_str());
    if (burnt) {
        log_printf(LOG_DEBUG, "MCI: OK copying file to cd\n");
    }
    return burnt;
}

bool restore_form_from_disc() {
    constexpr const char* MOUNT = "/!sfm_restore";
    if (!cdrw_media_present("CD0") || sys::mount("CD0", MOUNT, "ISO9660") != 0) {
        return false;
    }
    const bool restored = restore_form_file(path_cat(MOUNT, "master.sfm").c_str()) == 0;
    sys::umount(MOUNT);
    return restored;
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
    if (medium == USB && (result = take_usb_drive(drive))) {
        return result;
    }
    const std::string file = drive + "/master.sfm";
    const bool done = medium == CD  ? action == 0 ? save_form_on_disc() : restore_form_from_disc()
                       : action == 0 ? write_form_file(file.c_str()) == 0
                                    : restore_form_file(file.c_str()) == 0;
    if (!done) {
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

bool burn_logs() {
    std::vector<std::string> sources;
    std::vector<std::string> targets;
    for (const std::string& file : log_files()) {
        sources.push_back("/logdrive/logs/" + file);
        targets.push_back("CD0:/" + file);
    }
    return file_op_burn_cd(sources, targets, "LOG");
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
    if (medium == USB && (result = take_usb_drive(drive))) {
        return result;
    }
    errlog_lines.flush(FLUSH_MS);
    user_log_lines.flush(FLUSH_MS);
    if (medium == CD) {
        return burn_logs() ? mci_ok() : no_copy();
    }
    const bool copied = std::ranges::all_of(log_files(), [&](const std::string& file) {
        return file_copy_silent("/logdrive/logs/" + file, drive + "/" + file);
    });
    return copied ? mci_ok() : no_copy();
}

// Tests of the writer

constexpr const char* DRIVE = "CD0:";
constexpr const char* TEST_FILE = "/hdd0/test.txt";

bool write_repeated(const std::string& path, const std::function<std::string(int)>& line, int lines) {
    const int file = sys::open(path.c_str(), sys::open_write | sys::open_create | sys::open_truncate);
    bool written = file >= 0;
    std::string piece;
    for (int i = 0; i < lines && written; ++i) {
        piece += line(i);
        if (piece.size() > 100'000 || i == lines - 1) {
            written = sys::write(file, piece.data(), piece.size()) == ssize_t(piece.size());
            piece.clear();
        }
    }
    return file >= 0 && sys::close(file) == 0 && written;
}

int burn_test_disc() {
    console_printf("CREATING TEST FILE <%s> FOR ISO IMAGE\r\n", TEST_FILE);
    if (!write_repeated(
            TEST_FILE, [](int) { return " <CDtest>  <CDtest> "; }, 100'000)) {
        sys::unlink(TEST_FILE);
        return mci_refuse(1, "TEST FAILED (FILE CREATION)");
    }
    console_printf("CREATING ISO IMAGE\r\n");
    const bool burnt = file_op_burn_cd({TEST_FILE}, {"CD0:/test.txt"}, "TEST");
    sys::unlink(TEST_FILE);
    return burnt ? mci_ok() : mci_refuse(1, "TEST FAILED");
}

int list_disc() {
    const int mounted = iso_mount(DRIVE);
    long files = 0;
    uint64_t bytes = 0;
    FS_DSTAT found;
    for (int error = fs_findfirst(found, "/CD0/*"); error == 0; error = fs_findnext(found)) {
        const bool is_folder = found.status.mode & sys::mode_directory;
        console_printf("%-32.32s %s %7d %s\r\n", found.name.c_str(), is_folder ? "<DIR>" : "     ",
                       int(found.status.size),
                       utc_time_text(found.status.modified, "%d-%b-%y %H:%M").c_str());
        files += !is_folder;
        bytes += is_folder ? 0 : uint64_t(found.status.size);
    }
    fs_findclose(found);
    if (mounted == 0) {
        iso_umount(DRIVE);
    }
    console_printf("\t%ld file(s)\t%s bytes\r\n", files, u64_format_grouped(bytes, ',').c_str());
    return mci_ok();
}

int test_disc(const mci_message&) {
    disc_media media;
    {
        const open_device drive = cdrw_open(DRIVE);
        if (!drive) {
            console_printf("Invalid CD drive %s\n", DRIVE);
            return mci_ok();
        }
        if (cdrw_check_media(drive, media) != 0 || !media.is_present) {
            return mci_refuse(1, "TEST FAILED (CD or MEDIA ERROR)");
        }
    }
    return media.is_blank ? burn_test_disc() : list_disc();
}

// Files of numbered lines, so many megabytes
int add_test_files(iso_image* image, int megabytes) {
    constexpr int LINES = 100'000; // of 10 bytes: a megabyte
    int result = ISO_OK;
    for (int i = 0; i < megabytes && result == ISO_OK; ++i) {
        const std::string name = strprintf("CDtest%03d.tmp", i);
        const std::string path = "/datadrive/TEMP/" + name;
        fs_mktree(path.c_str());
        const bool written = write_repeated(
            path, [&](int line) { return strprintf("%09d\n", i * LINES + line); }, LINES);
        result =
            written ? iso_image_add_file(image, path, name, iso_source::temporary) : int(ISO_NO_TEMP_COPY);
        if (result != ISO_OK) {
            sys::unlink(path.c_str());
        }
    }
    return result;
}

void test_writer(tn_session& session) {
    const int megabytes = std::clamp(leading_number(tn_cmd_arguments(session)).value_or(1), 1, 600);
    const open_device drive = cdrw_open(DRIVE);
    disc_media media;
    int status = cdrw_check_media(drive, media);
    if (status == 0 && media.is_present && !media.is_blank && media.is_erasable) {
        status = cdrw_blank(drive);
        status = status ? status : cdrw_check_media(drive, media);
    }
    if (status != 0 || !media.takes_image()) {
        console_printf("CD TEST STATUS => %s\r\nUnable to continue\r\n",
                       status ? cdrw_status_text(status)
                              : iso_error_text(media.is_present ? ISO_PROTECTED : ISO_NO_DISC));
        return;
    }
    cdrw_lock_media(drive, true);
    const iso_image_pointer image = iso_image_start("Test_Burn", media.blocks * 2, "/datadrive");
    int result = image ? add_test_files(image.get(), megabytes) : int(ISO_NO_TEMP_SPACE);
    result = result ? result : iso_image_burn(image.get(), DRIVE);
    result = result ? result : iso_image_verify(image.get(), DRIVE);
    cdrw_lock_media(drive, false);
    console_printf("CD TEST STATUS => %s\r\n%s", iso_error_text(result), result ? "Test failed\r\n" : "");
}

} // namespace

void media_messages_init() {
    mci_add(mci_table::main, {{"FORMFILE", copy_form_file}, {"BACKUP", back_up_logs}, {"TESTCD", test_disc}});
    tn_cmd_add("TESTCD", test_writer, "[megabytes] Write a test disc and read it again");
}
