#include "peers/udpstatus.h"

#include "alarms/alarmoutputs.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "disks/device.h"
#include "disks/drivemgr.h"
#include "drives/diskmonitor.h"
#include "hub/cgi.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "net/udpdevice.h"
#include "os/log.h"
#include "os/task.h"
#include "os/thread.h"
#include "pictures/profiles.h"
#include "unit/records.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <iterator>
#include <mutex>
#include <set>
#include <vector>

namespace {

constexpr uint32_t IBUS = 1;
constexpr uint16_t USUAL_PORT = 22000;
constexpr int QUERY_ANSWER = 11;
constexpr size_t HEAD_SIZE = 22;
constexpr size_t LARGEST_QUERY = 128;
constexpr size_t CHECKSUM_SIZE = 3;

std::atomic<uint32_t> udp_status_enabled, udp_status_idebug, udp_status_protocol;
std::atomic<uint32_t> udp_status_local_port, udp_status_port;
sv_text<128> udp_status_ip;
std::atomic<uint32_t> udp_status_startup, udp_status_interval, udp_status_interval_secs;
std::atomic<uint32_t> udp_status_requests, udp_status_instant_action;
std::atomic<int32_t> udp_status_dvr_id;
sv_text<32, 2> udp_status_protocol_labels;

// What a packet is about
struct subject {
    enum { unit, camera, disk } kind = unit;
    int number = 1;
    std::string device{}; // of a disk
};

std::vector<subject> all_subjects() {
    std::vector<subject> all = {{}};
    for (const int camera : safe_get_live_cam_mask()) {
        all.push_back({subject::camera, camera});
    }
    int number = 0;
    for (const fs_device_info& disk : fs_device_list(DEVICE_ANY_DISK | DEVICE_FIXED, true)) {
        const uint32_t bus = disk.type & DEVICE_BUS_MASK;
        if (bus != DEVICE_BUS_RAM && bus != DEVICE_BUS_FLASH) { // the unit's own memory
            all.push_back({subject::disk, ++number, disk.name});
        }
    }
    return all;
}

std::mutex failed_lock;
std::set<std::string> failed_drives;

void note_drive(const std::string& drive, uint32_t state) {
    constexpr uint32_t FAULTS =
        DRIVE_SMART_EXCEEDED | DRIVE_ERROR | DRIVE_CONDITION_5 | DRIVE_CONDITION_6 | DRIVE_TOO_HOT;
    std::lock_guard guard(failed_lock);
    if (state & FAULTS) {
        failed_drives.insert(drive);
    } else {
        failed_drives.erase(drive);
    }
}

bool has_failed(const std::string& drive) {
    std::lock_guard guard(failed_lock);
    return failed_drives.contains(drive);
}

// What is there

std::string describe_unit() {
    const std::string version = config.version.substr(0, config.version.find(')'));
    const std::string end = version.size() < config.version.size() ? ")" : "";
    return "DEV_TYPE=DVR\tDEV_ID=1\tMANUF=KORVANE_TESSUL\tSERIALNO=" +
           field_text(cal_data_in_force().serial_no) + "\tMODEL=" + config.product_name +
           "\tFW_VER=" + version + end + ";" + config.boot_version + "\tFREE_TEXT=";
}

std::string describe_camera(camera_number camera) {
    const auto setting = [camera](profile_setting which) {
        return get_profile_setting(which, camera, STREAM_RECORD);
    };
    constexpr const char* sizes[] = {"", "PICT_SIZE=2CIF\t", "PICT_SIZE=CIF\t", "PICT_SIZE=QCIF\t"};
    const auto size = size_t(setting(PROFILE_RESOLUTION));
    const int interval = setting(PROFILE_INTERVAL);
    const int codec = setting(PROFILE_CODEC);
    const std::string quality =
        codec == 0 ? strprintf("%dKBJ", setting(PROFILE_TARGET_SIZE) / 1000)
                   : strprintf("%dKBPS%c", setting(PROFILE_BIT_RATE), codec == 3 ? 'M' : 'H');
    return strprintf("DEV_TYPE=CAMERA\tDEV_ID=%d\t%sFRAME_RATE=%d\tQUALITY=%s", camera.number(),
                     size < std::size(sizes) ? sizes[size] : "", interval > 0 ? 1000 / interval : 0,
                     quality.c_str());
}

std::string describe_disk(const subject& disk) {
    open_device device;
    media_information medium;
    if (device.open(disk.device) == 0) {
        device.ioctl(IOC_GET_MEDIAINFO, &medium);
    }
    return strprintf("DEV_TYPE=DISK\tDEV_ID=%d\tDISK_SIZE=%.1fGB", disk.number,
                     double(medium.capacity) / 1e9);
}

std::string describe(const subject& what) {
    return what.kind == subject::unit     ? describe_unit()
           : what.kind == subject::camera ? describe_camera(camera_number(what.number))
                                          : describe_disk(what);
}

std::string list_of_all() {
    const std::vector<subject> all = all_subjects();
    std::string cameras, disks;
    for (const subject& each : all) {
        if (each.kind == subject::camera) {
            cameras += strprintf("CAMERA;%d;", each.number);
        } else if (each.kind == subject::disk) {
            disks += strprintf(";DISK;%d", each.number);
        }
    }
    return strprintf("SYSTEM_NAME=DVR1\tDEV_CNT=%d\tDEV_LIST=%sDVR;%d%s\t", int(all.size()), cameras.c_str(),
                     int(udp_status_dvr_id), disks.c_str());
}

// How it is

struct condition {
    const char* status = "NOFAULT";
    std::string text{};
};

// Why the unit has started is told once.
condition unit_condition() {
    static std::atomic<bool> told = false;
    std::string code;
    if (told.exchange(true) || find_sysvar_value("restart_var", code) != 0 || code == "0") {
        return {};
    }
    return {"MINOR", "RESTART" + code};
}

condition condition_of(const subject& what) {
    switch (what.kind) {
    case subject::unit:
        return unit_condition();
    case subject::camera:
        return camfail_get_mask().has(what.number)                  ? condition{"MAJOR", "CAM_FAIL"}
               : alarm_wishes(camera_wish::masked).has(what.number) ? condition{"MAJOR", "CAM_MASKED"}
                                                                    : condition();
    default:
        return has_failed(what.device) ? condition{"MAJOR", "DISK_FAIL"} : condition();
    }
}

std::string tell_condition(const subject& what) {
    constexpr const char* kinds[] = {"DVR", "CAMERA", "DISK"};
    const condition now = condition_of(what);
    return strprintf("DEV_TYPE=%s\tDEV_ID=%d\tDEV_STATUS=%s\tDEV_STATUS_TEXT=%s\t", kinds[what.kind],
                     what.number, now.status, now.text.c_str());
}

// Packets

// The usual port is that of a unit; another one is meant as it stands.
bool send_to(const std::string& host, std::string_view text) {
    ip_endpoint to = {0, uint16_t(udp_status_port)};
    const int socket = net_resolve(host.c_str(), to.address) == resolve_status::found ? socket_udp(0) : -1;
    const auto send = to.port == USUAL_PORT ? socket_send_to : socket_reply;
    const bool sent = socket >= 0 && send(socket, text.data(), text.size(), to) >= 0;
    socket_close(socket);
    return sent;
}

void send_packet(const ibus_packet& packet) {
    const std::string host = udp_status_ip.get();
    if (host.empty()) {
        log_printf(LOG_DEBUG, "UDP_STATUS: no destination address specified\n");
        return;
    }
    const std::string text = ibus_compile(packet);
    if (udp_status_idebug) {
        log_printf(LOG_DEBUG, "UDP_STATUS: %s\n", text.c_str());
    }
    if (!send_to(host, text)) {
        log_printf(LOG_DEBUG, "UDP_STATUS: abort send, failed to open socket: %s\n", host.c_str());
    }
}

void send_now(int type, int trigger, std::string content) {
    send_packet(
        {local_time_text(time_current_secs(), "%Y%m%d%H%M%S"), trigger ? trigger : type, std::move(content)});
}

enum packet_type { DESCRIPTION = 1, LIST = 2, CONDITION = 3 };

void send_all(packet_type type, int trigger = 0) {
    if (type == LIST) {
        send_now(type, trigger, list_of_all());
        return;
    }
    for (const subject& each : all_subjects()) {
        send_now(type, trigger, type == DESCRIPTION ? describe(each) : tell_condition(each));
    }
}

void send_everything(int trigger = 0) {
    for (const packet_type type : {DESCRIPTION, LIST, CONDITION}) {
        send_all(type, trigger);
    }
}

void answer_query(int query) {
    constexpr int EVERYTHING = 4;
    constexpr int TEST = 99;
    if (query >= DESCRIPTION && query <= CONDITION) {
        send_all(packet_type(query), QUERY_ANSWER);
    } else if (query == EVERYTHING) {
        send_everything(QUERY_ANSWER);
    } else if (query == TEST) {
        log_printf(LOG_DEBUG, "UDP_STATUS: Sending hard coded packet simulation\n");
        send_packet(
            {"20101216091104", CONDITION, "DEV_TYPE=DVR\tDEV_ID=1\tDEV_STATUS=NOFAULT\tDEV_STATUS_TEXT=\t"});
    }
}

// What has to be sent, and when

bool speaks_ibus() {
    return udp_status_protocol == IBUS;
}

soon_task& sender = *new soon_task;
soon_task& reminder = *new soon_task;
std::atomic<bool> startup_waits = true;
std::atomic<bool> web_waits = false;
std::atomic<int> query_waits = 0;

// What is sent earlier is lost, or misses a disk.
bool is_up() {
    constexpr int UP = 10;
    uint32_t own;
    return system_up_state() >= UP && net_link_addr_get("ethernet", own) && disk_monitor_wait(0);
}

soon_task::duration send_what_waits() {
    if (!is_up()) {
        return std::chrono::seconds(1);
    }
    if (startup_waits.exchange(false) && udp_status_startup && speaks_ibus()) {
        send_all(DESCRIPTION);
        send_all(LIST);
    }
    if (web_waits.exchange(false) && speaks_ibus()) {
        send_everything();
    }
    if (const int query = query_waits.exchange(0); query > 0 && speaks_ibus()) {
        answer_query(query);
    }
    return soon_task::DONE;
}

soon_task::duration interval() {
    return udp_status_interval ? soon_task::duration(std::chrono::seconds(udp_status_interval_secs))
                               : soon_task::DONE;
}

soon_task::duration send_conditions() {
    if (udp_status_interval && speaks_ibus()) {
        send_all(CONDITION);
    }
    return interval();
}

void change_interval() {
    if (udp_status_interval) {
        reminder.run_after(interval());
    }
}

[[noreturn]] void udp_status_receive_task() {
    constexpr std::chrono::milliseconds PAUSE{100}; // each query has many answers
    for (;;) {
        const std::unique_ptr<tool_device> input =
            udp_open(strprintf("udp/%u", uint32_t(udp_status_local_port)).c_str(), 0);
        char packet[1024];
        for (ssize_t size; input && (size = input->read(packet, sizeof packet)) >= 0; os_sleep_for(PAUSE)) {
            const std::optional<int> query = ibus_read_query({packet, size_t(size)});
            if (!query || !speaks_ibus()) {
                log_printf(LOG_DEBUG, "UDP_STATUS: error, unhandled receive request\n");
            } else if (udp_status_instant_action) {
                answer_query(*query);
            } else {
                query_waits = *query;
                sender.run_soon();
            }
        }
        os_sleep_for(std::chrono::seconds(5)); // the port is taken
    }
}

constexpr web_argument asked[] = {{"send", "true"}};

int udp_status_cgi(web_answer& to, const web_query<asked>&) {
    if (!udp_status_instant_action) {
        web_waits = true;
        sender.run_soon();
    } else if (speaks_ibus()) {
        send_everything();
    }
    return to.text("1");
}

int checksum(std::string_view text) {
    int sum = 0;
    for (const char character : text) {
        sum += static_cast<signed char>(character);
    }
    return 255 - sum % 256;
}

} // namespace

std::string ibus_compile(const ibus_packet& packet) {
    const std::string text =
        strprintf("01%s%02d%04d\t%s\t", packet.timestamp.c_str(), packet.message_type,
                  int(packet.content.size() + 2 + CHECKSUM_SIZE), packet.content.c_str());
    return text + strprintf("%03d", checksum(text));
}

std::optional<int> ibus_read_query(std::string_view packet) {
    constexpr struct {
        std::string_view word;
        int code;
    } queries[] = {{"01", 1}, {"02", 2}, {"03", 3}, {"ALL", 4}, {"99", 99}};
    constexpr std::string_view KEY = "QUERY=";

    const std::vector<std::string_view> parts = str_split(packet, "\t");
    if (parts.size() < 3 || parts[0].size() != HEAD_SIZE || parts[1].size() > LARGEST_QUERY ||
        parts[2].size() > CHECKSUM_SIZE) {
        log_printf(LOG_DEBUG, "UDP_STATUS: first packet chunk size incorrect, got %d, wanted %d\n",
                   int(parts[0].size()), int(HEAD_SIZE));
        return {};
    }
    const size_t length = parts[1].size() + parts[2].size() + 2;
    const std::string_view summed = packet.substr(0, HEAD_SIZE + parts[1].size() + 2);
    if (whole_number<size_t>(parts[0].substr(HEAD_SIZE - 4)) != length ||
        whole_number(parts[2]) != checksum(summed) || !parts[1].starts_with(KEY)) {
        log_printf(LOG_DEBUG, "UDP_STATUS: packet parse error, validation failed\n");
        return {};
    }
    const std::string_view word = parts[1].substr(KEY.size());
    const auto known = std::ranges::find_if(
        queries, [&](const auto& query) { return equal_without_case(query.word, word); });
    return known == std::end(queries) ? 0 : known->code;
}

void udp_status_register() {
    udp_status_protocol_labels.set("QJ", 0);
    udp_status_protocol_labels.set("iBus", 1);
    const sv_limits port = sv_within(1, 65535);
    create_sysvars<SV_UDP_STATUS>({
        {"udp_status_enabled", udp_status_enabled, 0, sv_on_off},
        {"udp_status_idebug", udp_status_idebug, 0, sv_on_off},
        {"udp_status_protocol", udp_status_protocol, 0, sv_on_off},
        {"udp_status_local_port", udp_status_local_port, USUAL_PORT, port},
        {"udp_status_port", udp_status_port, USUAL_PORT, port},
        {"udp_status_ip", udp_status_ip},
        {"udp_status_startup", udp_status_startup, 0, sv_on_off},
        {"udp_status_interval", udp_status_interval, 0, sv_on_off, change_interval},
        {"udp_status_interval_secs", udp_status_interval_secs, 300, sv_within(1, 2'000'000), change_interval},
        {"udp_status_requests", udp_status_requests, 0, sv_on_off},
        {"udp_status_instant_action", udp_status_instant_action, 1, sv_on_off},
        {"udp_status_dvr_id", udp_status_dvr_id, 1},
        {"udp_status_protocol_labels", udp_status_protocol_labels, SV_READ_ONLY | SV_NO_STORE},
    });
    drive_changed.listen(note_drive);
}

void udp_status_init() {
    if (!udp_status_enabled) {
        log_printf(LOG_DEBUG, "UDP_STATUS: feature is disabled.\n");
        return;
    }
    log_printf(LOG_DEBUG, "UDP_STATUS: initialising udp status module...\n");
    sender.start("UDP_STATUS_SEND", send_what_waits);
    sender.run_soon();
    reminder.start("UDP_STATUS_TIMER", send_conditions);
    change_interval();
    if (udp_status_requests) {
        zqthread_create("UDP_STATUS_RECV", udp_status_receive_task);
    }
    web_cgi_register("udp_status.cgi", udp_status_cgi);
}
