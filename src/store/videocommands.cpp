#include "store/videocommands.h"

#include "base/errors.h"
#include "commands/console.h"
#include "commands/filecommands.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "hub/cmdline.h"
#include "hub/command.h"
#include "hub/config.h"
#include "os/log.h"
#include "store/maintenance.h"
#include "store/realmsetup.h"
#include "store/timelist.h"
#include "store/writing.h"
#include "sysvars/engmode.h"

#include <vector>

namespace {

constexpr size_t PIECE = 1 << 20;

void clear_video_command(tn_session&) {
    if (console_ask("This will destroy all recorded video on the system. Are you sure ?")) {
        console_printf("Re-initialising video control files\r\n");
        forget_all_video();
        console_printf("Video recording stopped\r\nThe system must be re-started to record again\r\n");
    }
}

// "/hdd1" of "hdd1" and "/hdd1/video"; empty for what is no path
std::string drive_of(const std::string& argument) {
    std::string path;
    return file_command_path(argument, path) ? path.substr(0, path.find('/', 1)) : "";
}

// Recordings are read straight from their device, so each lies there in one run.
bool copy_file(const std::string& from, const std::string& to, int64_t size) {
    console_printf("Copying file %s to %s\r\n", from.c_str(), to.c_str());
    fs_mktree(to.c_str());
    sys::unlink(to.c_str());
    if (size > 0 && create_contiguous(to.c_str(), size) == 0) {
        return false;
    }
    const int source = sys::open(from.c_str(), sys::open_read);
    const int target = sys::open(to.c_str(), sys::open_write | sys::open_create);
    std::vector<char> piece(PIECE);
    ssize_t length = source >= 0 && target >= 0 ? 1 : -1;
    while (length > 0 && (length = sys::read(source, piece.data(), piece.size())) > 0) {
        if (sys::write(target, piece.data(), size_t(length)) != length) {
            length = -1;
        }
    }
    sys::close(source);
    return sys::close(target) == 0 && length == 0;
}

bool copy_tree(const std::string& from, const std::string& to) {
    constexpr int MINUTES = 15;
    std::vector<std::string> folders;
    bool copied = true;
    FS_DSTAT entry;
    for (int found = fs_findfirst(entry, (from + "/*").c_str()); copied && found == 0;
         found = fs_findnext(entry)) {
        engmode_restart_minutes(&MINUTES); // not while there is more to copy
        if (!(entry.status.mode & sys::mode_directory)) {
            copied = copy_file(from + "/" + entry.name, to + "/" + entry.name, entry.status.size);
        } else if (entry.name != "." && entry.name != "..") {
            folders.push_back("/" + entry.name);
        }
    }
    fs_findclose(entry);
    for (const std::string& folder : folders) {
        copied = copied && copy_tree(from + folder, to + folder);
    }
    return copied;
}

void copy_video_command(tn_session& session) {
    const std::vector<std::string> words = cmd_words(session.line);
    if (words.size() < 3) {
        console_printf("Error: must specify source & destination drives: copy_video <src> <dest> \r\n");
        return;
    }
    const std::string from = drive_of(words[1]), to = drive_of(words[2]);
    if (from.empty() || to.empty()) {
        return;
    }
    if (from == to) {
        console_printf("Error: source & destination drives must be different\r\n");
        return;
    }
    if (to == "/hdd0") {
        console_printf("Re-initialising video control files\r\n");
        forget_all_video();
        console_printf("Video recording stopped\r\n");
    }
    console_printf("Copying from <%s/video> to <%s/video>\r\n", from.c_str(), to.c_str());
    if (copy_tree(from + "/video", to + "/video")) {
        console_printf("Finished\r\n");
    } else {
        console_printf("Copy returned error %d\r\n", sys::failure());
    }
}

} // namespace

void forget_all_video() {
    recording_ends();
    fs_await_closed_writes(); // an open partition would stay
    log_printf(LOG_DEBUG, "Video recording stopped\r\n");
    for (const realm_facts& realm : fs_get_realms()) {
        fs_reinitialise_realm(realm.path);
    }
}

void video_commands_init() {
    tn_cmd_add_exact("CLEARVIDEO", clear_video_command, "Forget all recorded video");
    if (safe_mode() != SAFE_MODE_OFF) {
        tn_cmd_add("COPY_VIDEO", copy_video_command, "Copy video directory from drive to drive\r\n");
    }
}
