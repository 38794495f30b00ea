#include "disks/drivemgr.h"

#include "base/errors.h"
#include "base/text.h"
#include "disks/device.h"
#include "disks/smart.h"
#include "hub/command.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "unit/eventlog.h"

#include <algorithm>
#include <list>
#include <mutex>
#include <sstream>
#include <vector>

notice<const std::string&, uint32_t> drive_changed("drive changed");
notice<bool> drive_alarm_raised("drive alarm");
notice<const std::string&> drive_mail_wanted("drive mail");

namespace {

constexpr int PASS_TICKS = 6000;
constexpr int ASLEEP_CHECK_PERIOD = 120; // passes
constexpr uint32_t SELECTABLE =
    DRIVE_SMART_EXCEEDED | DRIVE_ERROR | DRIVE_CONDITION_5 | DRIVE_CONDITION_6 | DRIVE_TOO_HOT;

std::atomic<int32_t> drive_active_timeout, drive_alarm, drive_notify, drive_standby;
std::atomic<int32_t> drive_temp_thresh, enclosure_temp_thresh;
sv_text<80> maintainer, maintainer_name;

struct drive {
    std::string name;
    uint32_t state = DRIVE_PRESENT;
    uint32_t wanted = DRIVE_ENABLED | DRIVE_AWAKE;
    bool smart_enabled = true;
    bool smart_valid = false;
    bool check_due = true;
    int temperature = -1; // unknown
    int users = 0;        // who ask for it to stay awake
    int idle = 0;
    int asleep = 0;
    int64_t moved = 0; // bytes, at the last pass
    smart_data smart;
};

OS_EVENT_FLAG event;
std::recursive_mutex lock; // the drives
std::list<drive> drives;

struct change {
    std::string name;
    uint32_t before, state;
};
std::vector<change> changes;

void set_bit(uint32_t& state, uint32_t bit, bool on) {
    state = on ? state | bit : state & ~bit;
}

void note_change(const drive& d, uint32_t before) {
    if (d.state != before) {
        changes.push_back({d.name, before, d.state});
    }
}

drive* find_drive(const std::string& name) {
    auto found = std::find_if(drives.begin(), drives.end(),
                              [&](const drive& d) { return equal_without_case(d.name, name); });
    return found == drives.end() ? nullptr : &*found;
}

void set_awake(drive& d, const open_device& disk, bool awake) {
    disk.ioctl(awake ? IOC_WAKE : IOC_STANDBY);
    set_bit(d.state, DRIVE_AWAKE, awake);
}

// State changes

std::string condition_text(uint32_t state) {
    struct row {
        uint32_t bit;
        const char* text;
    };
    static constexpr row rows[] = {{DRIVE_SMART_EXCEEDED, "expected to fail"},
                                   {DRIVE_ERROR, "device error"},
                                   {DRIVE_CONDITION_5, "status condition 1"},
                                   {DRIVE_CONDITION_6, "status condition 2"},
                                   {DRIVE_TOO_HOT, "over temperature"}};
    std::string text;
    for (const row& r : rows) {
        if (state & r.bit) {
            text += (text.empty() ? "" : ", ") + std::string(r.text);
        }
    }
    return text.empty() ? "restored" : text;
}

void raise_alarm(bool failed) {
    log_printf(LOG_DEBUG, failed ? "DRIVE_MGR: New Disk failure\n" : "DRIVE_MGR: Disk restored\n");
    drive_alarm_raised.tell(failed);
}

void send_mail(const std::string& name, uint32_t state) {
    drive_mail_wanted.tell(drive_title(name) + ": " + condition_text(state));
}

void set_standby(const std::string& name, bool standby, uint32_t& state) {
    std::lock_guard guard(lock);
    open_device disk;
    drive* d = find_drive(name);
    if (!d || disk.open(name) != 0) {
        return;
    }
    set_bit(d->wanted, DRIVE_ENABLED | DRIVE_AWAKE, !standby);
    set_bit(d->state, DRIVE_ENABLED, !standby);
    set_awake(*d, disk, !standby);
    state = d->state;
}

void tell_change(change d) {
    const uint32_t changed = (d.state ^ d.before) & SELECTABLE;
    const bool failed = d.state & changed;
    if (changed & uint32_t(drive_alarm)) {
        raise_alarm(failed);
    }
    if (changed & uint32_t(drive_notify)) {
        send_mail(d.name, d.state);
    }
    if (changed & uint32_t(drive_standby)) {
        set_standby(d.name, failed, d.state);
    }
    if (changed && failed) {
        set_last_critical_warning((d.name + " " + condition_text(d.state)).c_str());
    }
    drive_changed.tell(d.name, d.state);
}

// What changed under the lock is told without it: those who hear of it call back.
void tell_changes() {
    std::vector<change> told;
    {
        std::lock_guard guard(lock);
        told.swap(changes);
    }
    for (const change& d : told) {
        tell_change(d);
    }
}

// Health

void read_smart(drive& d, const open_device& disk) {
    d.temperature = -1;
    const int64_t result = disk.ioctl(IOC_READ_SMART, &d.smart);
    d.smart_valid = result >= 0;
    if (!d.smart_valid) {
        log_printf(LOG_DEBUG, "DRIVE_MGR: SMART ioctl fail [%s] on drivename <%s>\r\n",
                   sys::error_text(int(-result)), d.name.c_str());
        d.smart_enabled = result != -sys::enosupp;
        return;
    }
    for (const smart_attribute& attribute : smart_attributes(d.smart)) {
        if (attribute.id == 194) {
            d.temperature = attribute.raw[0];
        }
    }
    if (drive_temp_thresh > 0 && d.temperature > drive_temp_thresh) {
        d.state |= DRIVE_TOO_HOT;
    }
}

void check_health(drive& d, const open_device& disk) {
    d.check_due = false;
    const int64_t status = disk.ioctl(IOC_SMART_STATUS);
    const bool exceeded = status == -sys::einval;
    if (status < 0 && !exceeded) {
        log_printf(LOG_DEBUG, "DRIVE_MGR: ioctl error for device %s, %s\n", d.name.c_str(),
                   sys::error_text(int(-status)));
    }
    set_bit(d.state, DRIVE_SMART_EXCEEDED, exceeded);
    set_bit(d.state, DRIVE_ERROR, status < 0 && !exceeded);
    const int64_t enclosure = disk.ioctl(IOC_DRIVE_TEMPERATURE);
    set_bit(d.state, DRIVE_TOO_HOT, enclosure_temp_thresh > 0 && enclosure > enclosure_temp_thresh);
    set_bit(d.state, DRIVE_CONDITION_6, disk.ioctl(IOC_DRIVE_CONDITION_6) > 0);
    set_bit(d.state, DRIVE_CONDITION_5, disk.ioctl(IOC_DRIVE_CONDITION_5) > 0);
    if (d.smart_enabled) {
        read_smart(d, disk);
    }
}

// One pass

void count_idle_time(drive& d, const open_device& disk) {
    disk_statistics statistics;
    disk.ioctl(IOC_GET_STATISTICS, &statistics);
    const int64_t moved = statistics.read_bytes + statistics.written_bytes;
    const int timeout = drive_active_timeout;
    d.idle = moved != d.moved ? 0 : std::min(d.idle + 1, timeout);
    d.moved = moved;
    const bool awake = d.state & DRIVE_AWAKE;
    const bool stay_awake = d.users > 0 || timeout == 0 || d.idle < timeout;
    if (stay_awake && !awake) {
        set_awake(d, disk, true);
        d.check_due = true;
    } else if (!stay_awake && awake) {
        set_awake(d, disk, false);
        d.asleep = 0;
    } else if (!awake && ++d.asleep >= ASLEEP_CHECK_PERIOD) {
        set_awake(d, disk, true);
        d.check_due = true;
        d.asleep = 0;
    }
}

void check_drive(drive& d) {
    open_device disk;
    if (int error = disk.open(d.name)) {
        log_printf(LOG_DEBUG, "DRIVE_MGR: Unable to open device %s, %s\n", d.name.c_str(),
                   sys::error_text(error));
        return;
    }
    const int64_t power = disk.ioctl(IOC_POWER_STATE);
    if (power < 0) {
        return;
    }
    const uint32_t before = d.state;
    set_bit(d.state, DRIVE_AWAKE, power > 0);
    set_bit(d.state, DRIVE_ENABLED, d.wanted & DRIVE_ENABLED);
    const bool enabled = d.wanted & DRIVE_ENABLED;
    const bool look_again = !enabled && ++d.asleep >= ASLEEP_CHECK_PERIOD; // it may have cooled, or recovered
    if (enabled) {
        count_idle_time(d, disk);
    } else if (look_again) {
        d.asleep = 0;
        set_awake(d, disk, true);
    }
    if (d.check_due || (d.state & DRIVE_AWAKE)) {
        check_health(d, disk);
    }
    if (look_again) {
        set_awake(d, disk, false);
    }
    note_change(d, before);
}

bool is_watched(uint32_t type) {
    const uint32_t bus = type & DEVICE_BUS_MASK;
    return bus == DEVICE_BUS_IDE || bus == DEVICE_BUS_IDE2 || bus == DEVICE_BUS_NETWORK;
}

void check_drives() {
    std::vector<fs_device_info> present = fs_device_list(DEVICE_ANY_DISK, true);
    std::erase_if(present, [](const fs_device_info& device) { return !is_watched(device.type); });
    std::lock_guard guard(lock);
    for (const fs_device_info& device : present) {
        if (!find_drive(device.name)) {
            log_printf(LOG_DEBUG, "DRIVE_MGR: add_drive %s\n", device.name.c_str());
            drives.emplace_front().name = device.name;
        }
    }
    for (auto d = drives.begin(); d != drives.end();) {
        const bool is_present =
            std::any_of(present.begin(), present.end(),
                        [&](const fs_device_info& device) { return device.name == d->name; });
        if (is_present) {
            check_drive(*d++);
            continue;
        }
        const uint32_t before = d->state;
        d->state = DRIVE_ERROR;
        note_change(*d, before);
        d = drives.erase(d);
    }
}

void manage_drives() {
    for (;;) {
        check_drives();
        tell_changes();
        uint32_t value;
        OS_EVENT_FLAG_TIMEDWAIT(&event, 1, OS_FLAG_ANY | OS_FLAG_CLEAR, &value, PASS_TICKS);
    }
}

void device_changed(const fs_device_info&, bool) {
    drive_mgr_check_now();
}

// The console command

void print_usage() {
    console_printf("Usage:-\r\n");
    console_printf("drive <cmd> <data> <drive>\r\n");
    console_printf("\tcmd option - SMART, ENABLE, DISABLE, SLEEP, WAKE, CHECK, IO\r\n");
    console_printf("\tdrive option - dh0, dh5 etc\r\n");
    console_printf("\toptional data parameter only used with IO command\r\n");
}

void show_smart(drive& d, const open_device& disk) {
    const int64_t result = disk.ioctl(IOC_READ_SMART, &d.smart);
    if (result < 0) {
        console_printf("SMART ioctl fail %s\r\n", sys::error_text(int(-result)));
        return;
    }
    d.smart_valid = true;
    smart_print(d.smart, d.state & DRIVE_SMART_EXCEEDED);
}

void check_now(drive& d, const open_device& disk) {
    const uint32_t before = d.state;
    check_health(d, disk);
    note_change(d, before);
}

void raw_io(drive& d, const open_device& disk, uint32_t data) {
    console_printf("IO for drive %s\r\n", d.name.c_str());
    uint32_t written = data, read = 0;
    disk.ioctl(IOC_REGISTER_WRITE, &written);
    disk.ioctl(IOC_REGISTER_READ, &read);
    console_printf("Check drive %x %x\r\n", written, read);
    check_now(d, disk);
}

void run_request(drive& d, const open_device& disk, const std::string& request, uint32_t data) {
    const char* name = d.name.c_str();
    if (request == "SMART") {
        show_smart(d, disk);
    } else if (request == "ENABLE" || request == "DISABLE") {
        const bool enable = request == "ENABLE";
        console_printf(enable ? "Enable drive %s\r\n" : "Disable drive %s\r\n", name);
        set_bit(d.wanted, DRIVE_ENABLED, enable);
        drive_mgr_check_now();
    } else if (request == "SLEEP" || request == "WAKE") {
        const bool wake = request == "WAKE";
        console_printf(wake ? "Wake drive %s\r\n" : "Sleep drive %s\r\n", name);
        set_awake(d, disk, wake);
        d.idle = wake ? 0 : int(drive_active_timeout);
    } else if (request == "CHECK") {
        console_printf("Check drive %s\r\n", name);
        check_now(d, disk);
        console_printf("Check result : %d\r\n", int(d.state));
    } else if (request == "IO") {
        raw_io(d, disk, data);
    } else {
        console_printf("Error: unknown command %s\r\n", request.c_str());
        print_usage();
    }
}

// "drive <cmd> <data> <drive>": the words behind the command are known by their form.
void run_drive_command(tn_session& session) {
    std::istringstream words(tn_cmd_arguments(session));
    std::string request, name = "DH0";
    uint32_t data = 0;
    words >> request;
    request = str_copy_upper(request);
    for (std::string word; words >> word;) {
        const bool is_name =
            word.size() > 2 && toupper(word[0]) == 'D' && isalpha(word[1]) && toupper(word[1]) > 'F';
        if (is_name) {
            name = word;
        } else {
            data = uint32_t(strtoul(word.c_str(), nullptr, 16));
        }
    }
    std::lock_guard guard(lock);
    drive* d = find_drive(name);
    if (!d) {
        console_printf("Error: failed to find drive %s\r\n", name.c_str());
        return;
    }
    open_device disk;
    if (disk.open(d->name) != 0) {
        console_printf("Unable to open drive %s\r\n", name.c_str());
        return;
    }
    run_request(*d, disk, request.empty() ? "SMART" : request, data);
}

void drive_command(tn_session& session) {
    run_drive_command(session);
    tell_changes();
}

} // namespace

std::string drive_title(const std::string& name) {
    static constexpr std::pair<char, const char*> kinds[] = {
        {'h', "Disk "}, {'e', "Network disk "}, {'u', "USB drive "}, {'m', "Memory card "}};
    const size_t number = std::min(name.find_first_of("0123456789"), name.size());
    const size_t part = std::min(name.find_first_not_of("0123456789", number), name.size());
    for (const auto& [letter, title] : kinds) {
        if (number < part && (name[1] | 0x20) == letter) { // "DH0" or "/hdd0"
            return title + name.substr(number, part - number) +
                   (part < name.size() ? ", part " + name.substr(part) : "");
        }
    }
    return name;
}

void drive_mgr_start() {
    OS_EVENT_FLAG_CREATE(&event, "drvmgr");
    zqthread_create("drvmgr", manage_drives);
    fs_device_monitor(device_changed, DEVICE_ANY_DISK, true);
    tn_cmd_add("DRIVE", drive_command, "get SMART data\r\n");
}

void drive_mgr_sysvars_init() {
    create_sysvars<SV_DISK>({
        {"drive_active_timeout", drive_active_timeout, 0, sv_within(0, INT32_MAX)},
        {"drive_alarm", drive_alarm, 0, sv_within(0, 255)}, // these three are masks of states
        {"drive_notify", drive_notify, 0, sv_within(0, 255)},
        {"drive_standby", drive_standby, 0, sv_within(0, 255)},
        {"drive_temp_thresh", drive_temp_thresh, 0, sv_within(0, 200)},
        {"enclosure_temp_thresh", enclosure_temp_thresh, 0, sv_within(0, 200)},
        {"maintainer", maintainer},
        {"maintainer_name", maintainer_name},
    });
}

void drive_mgr_check_now() {
    OS_EVENT_FLAG_SET(&event, 1, OS_FLAG_OR);
}

void drive_mgr_keep_awake(const std::string& name, bool hold) {
    std::lock_guard guard(lock);
    drive* d = find_drive(name);
    if (!d) {
        return;
    }
    d->users = std::max(0, d->users + (hold ? 1 : -1));
    if (hold && !(d->state & DRIVE_AWAKE)) {
        drive_mgr_check_now();
    }
}

int drive_mgr_get_smart_attr(const std::string& name, int id, bool raw) {
    std::lock_guard guard(lock);
    const drive* d = find_drive(name);
    if (!d || !d->smart_valid) {
        log_printf(LOG_DEBUG, "DRIVE_MGR: request for SMART data from %s: data not valid\n", name.c_str());
        return -1;
    }
    for (const smart_attribute& attribute : smart_attributes(d->smart)) {
        if (attribute.id == id) {
            const int value = raw ? int(uint32_t(attribute.raw_number())) : attribute.value;
            log_printf(LOG_DEBUG, "DRIVE_MGR: found SMART attr %d for drive %s: value %d\n", id, name.c_str(),
                       value);
            return value;
        }
    }
    return -1;
}

drive_health drive_mgr_health(const std::string& name) {
    std::lock_guard guard(lock);
    const drive* d = find_drive(name);
    return !d               ? drive_health()
           : d->smart_valid ? drive_health{d->state, smart_health(smart_attributes(d->smart)), d->temperature}
                            : drive_health{d->state};
}
