#include "commands/filecommands.h"

#include "base/text.h"
#include "commands/console.h"
#include "drives/diskmonitor.h"
#include "drives/formatdrive.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "fs/wholefile.h"
#include "hub/cmdline.h"
#include "os/clock.h"
#include "os/os.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <functional>

namespace {

constexpr size_t COPY_BUFFER = 256 * 1024;

using words = std::vector<std::string>;

void report(const std::string& path) {
    console_printf("%s: %s\r\n", path.c_str(), sys::error_text(sys::error()));
}

bool is_folder(const std::string& path) {
    sys::file_status status;
    return sys::stat(path.c_str(), &status) == 0 && status.mode & sys::mode_directory;
}

bool has_pattern(const std::string& path) {
    return path.find_first_of("*?") != std::string::npos;
}

std::string folder_of(const std::string& path) {
    const size_t slash = path.rfind('/');
    return slash == 0 || slash == std::string::npos ? "/" : path.substr(0, slash);
}

std::string inside(const std::string& folder, std::string_view name) {
    return folder + (folder.ends_with('/') ? "" : "/") + std::string(name);
}

// Calls for the file itself, or for each file that matches. False when there is none.
bool each_file(const std::string& path, const std::function<void(const std::string&)>& function) {
    if (!has_pattern(path)) {
        function(path);
        return true;
    }
    words files;
    FS_DSTAT search;
    for (int found = fs_findfirst(search, path.c_str()); found == 0; found = fs_findnext(search)) {
        const std::string file = inside(folder_of(path), search.name);
        if (!(search.status.mode & sys::mode_directory) && !holds_secrets(file)) {
            files.push_back(file);
        }
    }
    for (const std::string& file : files) {
        function(file);
    }
    return !files.empty();
}

void print_entry(const FS_DSTAT& entry) {
    const std::string stamp = local_time_text(int32_t(entry.status.modified), "%d/%m/%Y %H:%M");
    if (entry.status.mode & sys::mode_directory) {
        console_printf("%s  %15s  %s\r\n", stamp.c_str(), "<DIR>", entry.name.c_str());
    } else {
        console_printf("%s  %15s  %s\r\n", stamp.c_str(),
                       u64_format_grouped(uint64_t(entry.status.size), ',').c_str(), entry.name.c_str());
    }
}

void command_dir(const words& line) {
    std::string path;
    if (!file_command_path(line.size() > 1 ? line[1] : ".", path)) {
        return;
    }
    console_printf("Directory of %s\r\n\r\n", path.c_str());
    FS_DSTAT search;
    int files = 0;
    int folders = 0;
    uint64_t bytes = 0;
    const std::string pattern = is_folder(path) ? inside(path, "*") : path;
    for (int found = fs_findfirst(search, pattern.c_str()); found == 0; found = fs_findnext(search)) {
        print_entry(search);
        const bool folder = search.status.mode & sys::mode_directory;
        ++(folder ? folders : files);
        bytes += folder ? 0 : uint64_t(search.status.size);
    }
    if (sys::error() != sys::enoent || files + folders == 0) {
        if (files + folders == 0 && is_folder(path)) {
            console_printf("Empty\r\n");
        } else {
            report(path);
        }
        return;
    }
    console_printf("\r\n%d files, %s bytes, %d directories\r\n", files,
                   u64_format_grouped(bytes, ',').c_str(), folders);
    if (const int64_t space = fs_get_free_space(path.c_str()); space >= 0) {
        console_printf("%s bytes free\r\n", u64_format_grouped(uint64_t(space), ',').c_str());
    }
}

void command_cd(const words& line) {
    if (line.size() > 1 && sys::chdir(line[1].c_str()) != 0) {
        return report(line[1]);
    }
    char folder[256];
    console_printf("%s\r\n", sys::getcwd(folder, sizeof folder) ? folder : "/");
}

void command_type(const words& line) {
    std::string path;
    if (!file_command_path(line[1], path)) {
        return;
    }
    const int file = sys::open(path.c_str(), sys::open_read);
    if (file < 0) {
        return report(line[1]);
    }
    char buffer[4096];
    ssize_t got;
    char last = 0;
    while ((got = sys::read(file, buffer, sizeof buffer)) > 0) {
        for (ssize_t at = 0; at < got; ++at) { // a terminal wants CR LF
            if (buffer[at] == '\n' && last != '\r') {
                std::fputc('\r', OS_THREAD_STDOUT_GET());
            }
            last = buffer[at];
            std::fputc(last, OS_THREAD_STDOUT_GET());
        }
    }
    if (got < 0) {
        report(line[1]);
    }
    console_printf("\r\n");
    sys::close(file);
}

enum class copied { whole, not_created, not_read, not_written };

copied copy_data(int from, int to, uint64_t& bytes) {
    std::string buffer(COPY_BUFFER, '\0');
    ssize_t got;
    while ((got = sys::read(from, buffer.data(), buffer.size())) > 0) {
        const ssize_t written = sys::write(to, buffer.data(), size_t(got));
        if (written != got) {
            sys::set_error(written < 0 ? sys::error() : int(sys::enospc));
            return copied::not_written;
        }
        bytes += uint64_t(got);
    }
    return got == 0 ? copied::whole : copied::not_read;
}

// Closes the source.
copied copy_to(const std::string& target, int from, uint64_t& bytes) {
    const std::string written = place_to_write(target);
    const int to = sys::open(written.c_str(), sys::open_write | sys::open_create | sys::open_truncate);
    const copied result = to >= 0 ? copy_data(from, to, bytes) : copied::not_created;
    const int error = sys::error();
    sys::close(from);
    const bool closed = to >= 0 && sys::close(to) == 0;
    if (result != copied::whole) {
        sys::set_error(error);
    }
    const bool is_whole = to >= 0 && finish_writing(written, target, result == copied::whole && closed);
    return result == copied::whole && !is_whole ? copied::not_written : result;
}

void copy_file(const std::string& source, const std::string& target) {
    if (equal_without_case(source, target)) {
        console_printf("%s: can't be copied onto itself\r\n", source.c_str());
        return;
    }
    const int from = sys::open(source.c_str(), sys::open_read);
    if (from < 0) {
        console_printf("Can't open input file %s\r\n", source.c_str());
        return;
    }
    const auto start = os_clock::now();
    uint64_t bytes = 0;
    switch (copy_to(target, from, bytes)) {
    case copied::whole: {
        const auto time = std::chrono::duration_cast<std::chrono::seconds>(os_clock::now() - start);
        console_printf("%s => %s\r\n%llu bytes copied in %u seconds\r\n", source.c_str(), target.c_str(),
                       static_cast<unsigned long long>(bytes), unsigned(time.count()));
        break;
    }
    case copied::not_created:
        console_printf("Can't create output file %s\r\n", target.c_str());
        break;
    case copied::not_read:
        console_printf("Error reading input file, %s\r\n", sys::error_text(sys::error()));
        break;
    case copied::not_written:
        console_printf("Error writing output file, %s\r\n", sys::error_text(sys::error()));
    }
}

using pair_function = void (*)(const std::string& source, const std::string& target);

void for_each_pair(const words& line, pair_function function) {
    std::string source;
    std::string target;
    if (!file_command_path(line[1], source) || !file_command_path(line.size() > 2 ? line[2] : ".", target)) {
        return;
    }
    const bool into_folder = is_folder(target);
    if (has_pattern(source) && !into_folder) {
        console_printf("%s: not a directory\r\n", target.c_str());
        return;
    }
    const bool any = each_file(source, [&](const std::string& file) {
        function(file, into_folder ? inside(target, file.substr(file.rfind('/') + 1)) : target);
    });
    if (!any) {
        console_printf("%s: no files\r\n", line[1].c_str());
    }
}

void command_copy(const words& line) {
    for_each_pair(line, copy_file);
}

void command_rename(const words& line) {
    for_each_pair(line, [](const std::string& source, const std::string& target) {
        if (leads_to_secrets(source)) {
            sys::set_error(sys::eacces);
            report(source);
        } else if (sys::rename(source.c_str(), target.c_str()) != 0) {
            report(source);
        }
    });
}

void command_del(const words& line) {
    std::string path;
    if (!file_command_path(line[1], path) ||
        (has_pattern(path) && !console_ask(("Delete all files " + path + "?").c_str()))) {
        return;
    }
    const bool any = each_file(path, [](const std::string& file) {
        if (sys::unlink(file.c_str()) != 0) {
            report(file);
        }
    });
    if (!any) {
        console_printf("%s: no files\r\n", line[1].c_str());
    }
}

void command_deltree(const words& line) {
    std::string path;
    if (file_command_path(line[1], path) &&
        console_ask(("Delete " + path + " with all that is in it?").c_str()) &&
        fs_deltree(path.c_str()) != 0) {
        report(path);
    }
}

void command_mkdir(const words& line) {
    std::string path;
    if (file_command_path(line[1], path) && sys::mkdir(path.c_str(), sys::mode_all_permissions) != 0) {
        report(path);
    }
}

void command_rmdir(const words& line) {
    std::string path;
    if (file_command_path(line[1], path) && sys::rmdir(path.c_str()) != 0) {
        report(path);
    }
}

void command_mount(const words& line) {
    if (line.size() >= 3) {
        if (sys::mount(line[1].c_str(), line[2].c_str(), line.size() > 3 ? line[3].c_str() : "FAT") != 0) {
            report(line[1]);
        }
        return;
    }
    console_printf("Name            Filesystem      Device          \r\n===========================\r\n");
    for (const fs_mount_info& mount : fs_get_mounts()) {
        console_printf("%-16s%-16s%-16s\r\n", mount.path.c_str(), mount.type.c_str(), mount.device.c_str());
    }
}

void command_umount(const words& line) {
    if (sys::umount(line[1].c_str()) != 0) {
        report(line[1]);
    }
}

void command_format(const words& line) {
    const std::string question = "All data on " + line[1] + " will be lost. Continue?";
    if (!console_ask(question.c_str())) {
        return;
    }
    const std::string device = str_copy_upper(line[1]);
    const bool is_drive =
        line.size() == 2 && !drive_path(device).empty(); // which is partitioned as it should be
    if (const int error = is_drive ? format_medium(device)
                                   : fs_format(device.c_str(), line.size() > 2 ? line[2].c_str() : "FAT")) {
        sys::set_error(error);
        return report(line[1]);
    }
    console_printf("Formatted\r\n");
    if (is_drive && is_digit(device.back())) {
        usb_mon_post_event(device, true);
    }
}

void command_free(const words& line) {
    for (const fs_mount_info& mount : fs_get_mounts(line.size() > 1 ? line[1] : "*")) {
        const int64_t total = fs_get_total_size(mount.path.c_str());
        const int64_t space = fs_get_free_space(mount.path.c_str());
        if (total > 0) {
            console_printf("%-12s %18s bytes, %18s free\r\n", mount.path.c_str(),
                           u64_format_grouped(uint64_t(total), ',').c_str(),
                           u64_format_grouped(uint64_t(std::max<int64_t>(space, 0)), ',').c_str());
        }
    }
}

void command_sync(const words&) {
    sys::sync();
}

void command_help(const words&);

struct command_row {
    const char* name;
    void (*run)(const words& line);
    size_t least_words;
    const char* usage;
};

constexpr command_row commands[] = {
    {"?", command_help, 1, "                            this list"},
    {"CD", command_cd, 1, " [directory]                show or change the current directory"},
    {"COPY", command_copy, 2, " file(s) [file|directory]   copy files"},
    {"DEL", command_del, 2, " file(s)                    delete files"},
    {"DELTREE", command_deltree, 2, " directory                  delete a directory with all that is in it"},
    {"DIR", command_dir, 1, " [directory|file(s)]        list a directory"},
    {"FORMAT", command_format, 2, " device [type]              format a drive"},
    {"FREE", command_free, 1, " [drive]                    show the space on the drives"},
    {"MKDIR", command_mkdir, 2, " directory                  make a directory"},
    {"MOUNT", command_mount, 1, " [device path [type]]       list the drives, or mount one"},
    {"RENAME", command_rename, 3, " file(s) file|directory     rename or move files"},
    {"RMDIR", command_rmdir, 2, " directory                  remove an empty directory"},
    {"SYNC", command_sync, 1, "                            write all data to the drives"},
    {"TYPE", command_type, 2, " file                       show a file"},
    {"UMOUNT", command_umount, 2, " path                       unmount a drive"},
};

void command_help(const words&) {
    for (const command_row& command : commands) {
        console_printf("   %-8s%s\r\n", command.name, command.usage);
    }
}

} // namespace

bool file_command_path(const std::string& argument, std::string& path) {
    if (const int error = fs_canonical_path(argument.c_str(), path)) {
        sys::set_error(error);
    } else if (holds_secrets(path)) {
        sys::set_error(sys::eacces);
    } else {
        return true;
    }
    report(argument);
    return false;
}

int file_command_run(const tn_session& session) {
    const words line = cmd_words(session.line);
    if (line.empty()) {
        return 0;
    }
    for (const command_row& command : commands) {
        if (equal_without_case(line[0], command.name)) {
            if (line.size() < command.least_words) {
                console_printf("Usage: %s%s\r\n", command.name, command.usage);
            } else {
                tn_log_line(session, "", session.line);
                command.run(line);
            }
            return 0;
        }
    }
    return -1;
}

bool file_copy_silent(const std::string& source, const std::string& target) {
    const int from = sys::open(source.c_str(), sys::open_read);
    uint64_t bytes = 0;
    return from >= 0 && copy_to(target, from, bytes) == copied::whole;
}
