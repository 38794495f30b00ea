// Commands about the unit as a whole.

#include "base/files.h"
#include "base/mask64.h"
#include "base/path.h"
#include "base/text.h"
#include "commands/builtin.h"
#include "commands/console.h"
#include "commands/filecommands.h"
#include "commands/session.h"
#include "disks/device.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "hub/cmdline.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "logs/errlog.h"
#include "logs/logfolder.h"
#include "net/socket.h"
#include "os/heap.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "sysvars/forms.h"
#include "sysvars/shared.h"
#include "unit/records.h"
#include "unit/restart.h"
#include "unit/rtcvar.h"

#include <algorithm>
#include <atomic>
#include <mutex>
#include <optional>
#include <utility>

namespace {

constexpr uint32_t ENGINEERING_START = 240; // a reboot count that leads into the engineering mode
constexpr size_t LONGEST_UPLOAD_NAME = 50;

using words = std::vector<std::string>;

void help_command(tn_session&) {
    console_printf(" This engineering server will execute the following commands\r\n \r\n");
    std::vector<tn_command> commands = tn_commands();
    std::sort(commands.begin(), commands.end(),
              [](const tn_command& a, const tn_command& b) { return str_icmp(a.name, b.name) < 0; });
    for (const tn_command& command : commands) {
        if (!*command.help) {
            continue;
        }
        const bool has_line_end = std::strchr(command.help, '\n');
        console_printf("   %-31s %s%s", str_copy_lower(command.name).c_str(), command.help,
                       has_line_end ? "" : "\r\n");
    }
    console_printf(" \r\n The command parser will also respond to MCI commands. To list the\r\n"
                   " available commands type EscM\\HELP \r\n \r\n \r\n");
}

void print_version(const char* what, const char* variable) {
    std::string version;
    if (find_sysvar_value(variable, version) == 0 && !version.empty()) {
        console_printf("%s version %s\r\n", what, version.c_str());
    }
}

void version_command(tn_session&) {
    console_printf("%s, Application version %s\r\n", config.product_name.c_str(), config.version.c_str());
    console_printf("Bootloader version %s\r\n", config.boot_version.c_str());
    print_version("Codec", "codec_version");
    print_version("Framestore", "framestore_version");
    print_version("Webpage", "webpage_version");
}

void runtime_command(tn_session&) {
    const int total = safe_get_total_secs();
    console_printf("Total elapsed runtime %d days, %d hours, %d minutes\r\n", total / 86400,
                   total % 86400 / 3600, total % 3600 / 60);
}

void clear_runtime() {
    if (console_ask("Reset total runtime counter?")) {
        safe_clear_total_secs();
        console_printf("\r\nRuntime reset.\r\n\n");
    }
}

void clear_runtime_command(tn_session&) {
    clear_runtime();
}

void threads_command(tn_session&) {
    OS_THREAD_LIST_PRINT(OS_THREAD_STDOUT_GET());
}

struct heap_reading {
    heap_usage usage;
    uint64_t time;
};
std::mutex heap_reading_lock;
std::optional<heap_reading> last_heap_reading;

void heap_command(tn_session&) {
    const heap_reading now = {heap_statistics(), timerfn_now64()};
    console_printf("Heap memory:\r\n");
    for (const auto& [name, bytes] : {std::pair("Total", now.usage.total), std::pair("Free", now.usage.free),
                                      std::pair("Max", now.usage.largest_free)}) {
        console_printf("\t%s= %dMBytes (0x%08x)\r\n", name, int(bytes >> 20), unsigned(bytes));
    }
    std::optional<heap_reading> before = now;
    {
        std::lock_guard guard(heap_reading_lock);
        std::swap(before, last_heap_reading);
    }
    const int seconds = before ? int((now.time - before->time) / 1000) : 0;
    if (seconds > 0) {
        const int free = int(now.usage.free - before->usage.free);
        const int largest = int(now.usage.largest_free - before->usage.largest_free);
        console_printf("\tHeap change in %ds: Free= %d kB, Max= %d kB\r\n", seconds, free / 1024,
                       largest / 1024);
        console_printf("\tHeap rate of change: Free= %d B/s, Max= %d B/s\r\n", free / seconds,
                       largest / seconds);
    }
}

void logical_names_command(tn_session&) {
    for (const auto& [name, target] : fs_list_lognames()) {
        console_printf("%-16s%-16s\r\n", name.c_str(), target.c_str());
    }
}

void mount_list_command(tn_session&) {
    for (const fs_mount_info& mount : fs_get_mounts()) {
        console_printf("%-16s%-16s%-16s\r\n", mount.path.c_str(), mount.type.c_str(), mount.device.c_str());
    }
}

void driveinfo_command(tn_session& session) {
    const char* argument = tn_cmd_arguments(session);
    const int number = is_digit(*argument) ? std::atoi(argument) : -1;
    if (number < 0 || number > 99) {
        console_printf("Usage: driveinfo 0-99\r\n");
        return;
    }
    const std::string name = "DH" + std::to_string(number);
    open_device disk;
    drive_information drive;
    media_information media;
    disk_geometry geometry;
    if (disk.open(name) != 0 || disk.ioctl(IOC_GET_DRIVEINFO, &drive) != 0 ||
        disk.ioctl(IOC_GET_MEDIAINFO, &media) != 0 || fs_disk_geometry(disk, geometry) != 0) {
        console_printf("Drive %s not found\r\n", name.c_str());
        return;
    }
    console_printf("Disk drive summary for drive %d\r\n", number);
    console_printf("Device name:        %s\r\nModel:              %s %s\r\nRevision:           %s\r\n",
                   name.c_str(), drive.vendor, drive.product, drive.revision);
    console_printf("Serial number:      %s\r\nCapacity:           %.1f GB\r\nBytes per sector:   %u\r\n",
                   drive.serial, double(media.capacity) / 1e9, media.block_size);
    console_printf("Sectors per track:  %u\r\nHeads:              %u\r\nCylinders:          %u\r\n",
                   geometry.sectors_per_track, geometry.heads, geometry.cylinders);
}

void mask_command(tn_session& session) {
    const char* list = tn_cmd_arguments(session);
    if (!*list) {
        console_printf("USAGE: mask <string>\r\n");
        return;
    }
    console_printf("Input %s, output %s\r\n", list, mask64_to_list(mask64_from_list(list)).c_str());
}

// The debug log

void debug_command(tn_session& session) {
    const char* argument = tn_cmd_arguments(session);
    if (*argument) {
        logger_enable_output(str_icmp(argument, "ON") == 0);
    } else {
        console_printf("%s", recent_debug_log().c_str());
    }
}

void logger_command(tn_session& session) {
    log_printf(LOG_DEBUG, "%s\n", session.line);
}

void logfile_command(tn_session& session) {
    const words line = cmd_words(session.line);
    console_printf("Please wait while debug buffer is saved ...\r\n");
    std::string drive = line.size() > 2 ? line[2] : "logdrive";
    drive.erase(0, drive.find_first_not_of('/'));
    const std::string name = line.size() > 1 ? path_file_part(line[1]) : "tn_log.txt";
    if (const std::string path = '/' + drive + "/logs/" + name; is_own_log(path)) {
        console_printf("%s is one of the unit's own logs\r\n", path.c_str());
        return;
    }
    console_printf("%s\r\n", errlog_debug_to_file(name, drive).c_str());
}

// Restart and factory settings

void before_restart(const tn_session& session) {
    std::fflush(OS_THREAD_STDOUT_GET());
    if (session.handle >= 0) {
        socket_finish(session.handle);
    }
    mci_save_now();
}

void reset_command(tn_session& session) {
    before_restart(session);
    system_restart(RESTART_BY_USER);
}

void engmode_command(tn_session& session) {
    before_restart(session);
    rtcvar_set(RTC_REBOOT_COUNT, ENGINEERING_START);
    system_fault_restart(RESTART_BY_USER); // a controlled restart would clear the count
}

void restart_later(int seconds) {
    OS_THREAD_SLEEP(seconds * OS_TICKS_PER_SECOND());
    log_printf(LOG_DEBUG, "TN_CMD: sys_shutdown timer expired, restarting...\n");
    mci_save_now();
    system_restart(RESTART_BY_USER);
}

void shutdown_command(tn_session& session) {
    static std::atomic<bool> pending = false;
    static std::atomic<int> delay = 5;
    if (const char* argument = tn_cmd_arguments(session); *argument) {
        delay = std::clamp(std::atoi(argument), 5, 300);
    }
    if (pending.exchange(true)) {
        return;
    }
    log_printf(LOG_DEBUG, "TN_CMD: sys_shutdown, timeout = %d\n", int(delay));
    console_printf("\r\nSystem shutdown!\r\nRecording halted, system will reboot in %d seconds...\r\n",
                   int(delay));
    const int32_t down = 0;
    system_up_state_update(&down);
    zqthread_create("SHUTDOWN", [] { restart_later(delay); });
}

void factory_command(tn_session&) {
    if (console_ask("This will reset all user non-volatile to factory defaults: Continue?")) {
        console_printf("Clear username \r\n");
        cal_data_edit([](cal_data& data) { set_field(data.user_name, ""); });
        records_factory_default();
        set_default_settings();
        console_printf("Save settings \r\n");
        mci_save_now();
    }
}

void delete_logs() {
    console_printf("Delete logfiles \r\n");
    if (sys::file_status status; sys::stat("/logdrive/logs", &status) != 0) {
        console_printf("Logfiles path %s not found\r\n", "/logdrive/logs");
        return;
    }
    bool deleted = true;
    for (const std::string folder : {"/logdrive/logs/", "/datadrive/logs/"}) {
        FS_DSTAT entry;
        for (int found = fs_findfirst(entry, (folder + "*").c_str()); found == 0;
             found = fs_findnext(entry)) {
            const bool is_file = !(entry.status.mode & sys::mode_directory);
            deleted &= !is_file || sys::unlink((folder + entry.name).c_str()) == 0;
        }
        fs_findclose(entry);
    }
    if (!deleted) {
        console_printf("Failed to delete logfiles, please reset and try again\r\n\n");
    }
}

void default_command(tn_session&) {
    if (console_ask("Reset network settings?")) {
        console_printf("Reset Base IP \r\nReset Ethernet IP \r\n");
        boot_address_set(&boot_data::ppp_ip, 10 << 24 | 1);
        for (const auto address : {&boot_data::eth0_ip, &boot_data::eth0_gateway, &boot_data::eth0_subnet}) {
            boot_address_set(address, 0);
        }
    }
    delete_logs();
    console_printf("Reset Database\r\n");
    set_sysvar("dbase_reset", "0");
    clear_runtime();
    factory_reset.tell();
    mci_save_now();
    console_printf("\r\nThe system is now ready for shipping\r\n\n");
}

void app_load_command(tn_session& session) {
    const words line = cmd_words(session.line);
    if (line.size() < 2 || !console_session::current()) {
        console_printf("Usage: app_load <filename>\r\n");
        return;
    }
    const size_t slash = line[1].find('/', line[1].starts_with('/') ? 1 : 0);
    std::string drive = slash == std::string::npos ? "appdrive" : line[1].substr(0, slash);
    drive.erase(0, drive.find_first_not_of('/'));
    const std::string file = slash == std::string::npos ? line[1] : line[1].substr(slash + 1);
    if (file.size() > LONGEST_UPLOAD_NAME) {
        console_printf("app_load - filename too long %s\n", file.c_str());
        return;
    }
    console_printf("drivename=%s, file=%s\r\n", drive.c_str(), file.c_str());
    if (std::string path; file_command_path("/" + drive + "/" + file, path)) {
        console_session::current()->receive_upload(path);
    }
}

// Operators and scripts know these, but a unit has nothing that they could show.

void no_records_command(tn_session&) {
    console_printf("Please wait, extracting data from video partitions....\r\nNo records found\r\n");
}

void pcmcia_command(tn_session&) {
    console_printf("Select a PCMCIA slot (A - J) ");
    std::fflush(OS_THREAD_STDOUT_GET());
    const int slot = tn_cmd_getc() & ~0x20;
    console_printf(slot < 'A' || slot > 'J' ? "\r\nIllegal socket - select A to J\r\n" : "\r\n");
}

void break_command(tn_session&) {
    console_printf("Break address User Break 0x%X\r\n", 0u);
}

void gdb_port_command(tn_session&) {
    console_printf("not supported\r\n");
}

void alarm_command(tn_session& session) {
    const words line = cmd_words(session.line);
    if (line.size() < 3) {
        console_printf("set alarm - no %s specified\r\n\n", line.size() < 2 ? "alarm" : "action");
    } else {
        console_printf("set alarm %s %s\r\n\n", line[1].c_str(), line[2].c_str());
    }
}

void dome_dload_command(tn_session&) {
    console_printf("Usage 1: dome_dload start <dome_id> <src_filename> <dest_filename>\r\n"
                   "Usage 2: dome_dload resume <dome_id>\r\n"
                   "Usage 3: dome_dload upgrade <dome_id> <dest_filename>\r\n"
                   "Usage 4: dome_dload abort <dome_id>\r\n"
                   "Usage 5: dome_dload progress <dome_id>\r\n");
}

struct command_row {
    const char* name;
    tn_handler handler;
    const char* help;
};

constexpr command_row whole_lines[] = {
    {"HELP", help_command, "This list"},
    {"VERSION", version_command, "Show the versions of the software"},
    {"RUNTIME", runtime_command, "Show the total running time"},
    {"CLEAR RUNTIME", clear_runtime_command, "Set the total running time to nothing"},
    {"THREADS", threads_command, "List the threads"},
    {"HEAP", heap_command, "Show how much memory is free, and what changed since the last time"},
    {"FACTORY", factory_command, "Reset the boot settings to factory defaults"},
    {"DEFAULT", default_command, "Prepare the unit for shipping"},
    {"GPS TRACK", no_records_command, "List recorded positions"},
    {"DATALOG", no_records_command, "List recorded data"},
    {"PCMCIA", pcmcia_command, "Select a card slot"},
    {"BREAK", break_command, "Show where the debugger stopped the unit"},
    {"LOGICAL NAMES", logical_names_command, "List the logical drive names"},
    {"MOUNT LIST", mount_list_command, "List the mounted drives"},
};

constexpr command_row with_arguments[] = {
    {"SHUTDOWN", shutdown_command, "[seconds] Restart the unit after a delay"},
    {"RESET", reset_command, "Restart the unit"},
    {"ENGMODE", engmode_command, "Restart the unit in engineering mode"},
    {"DEBUG", debug_command, "[on|off] Show the recent debug log, or switch its output on or off"},
    {"LOGFILE", logfile_command, "[name [drive]] Save the recent debug log in a file"},
    {"LOGGER", logger_command, "<text> Write a line into the debug log"},
    {"MASK", mask_command, "<list> Show a list of numbers and ranges as the unit understands it"},
    {"DRIVEINFO", driveinfo_command, "<0-99> Show what a hard disk tells about itself"},
    {"GDB_PORT", gdb_port_command, "Set COM port for GDB (indexed from 1)"},
    {"APP_LOAD", app_load_command, "[drive/]<file> Receive a file through this connection"},
    {"ALARM", alarm_command, ""},
    {"DOME_DLOAD", dome_dload_command, ""},
};

} // namespace

void system_commands_init() {
    for (const command_row& row : whole_lines) {
        tn_cmd_add_exact(row.name, row.handler, row.help);
    }
    for (const command_row& row : with_arguments) {
        tn_cmd_add(row.name, row.handler, row.help);
    }
}
