#include "archive/discdrive.h"

#include "archive/disccommands.h"
#include "archive/isofs.h"
#include "base/bytes.h"
#include "base/errors.h"
#include "board/chips/discbay.h"
#include "board/chips/scsicodes.h"
#include "disks/scsi.h"
#include "os/clock.h"
#include "os/log.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <span>
#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr int UNIT_CLASS = 4; // of names "CD%d"
constexpr int QUICK = 20000;  // ms
constexpr int SLOW = 240000;
constexpr auto PAUSE = 500ms;
constexpr uint32_t MOST_BLOCKS = 32; // of a command: what every port of the host takes

class disc_drive : public device_driver {
  public:
    disc_drive(std::shared_ptr<scsi_device> transport, int unit_number, std::string device_name)
        : device(std::move(transport)), lun(unit_number), name(std::move(device_name)) {
        media = {0, DISC_BLOCK, MEDIA_BLOCK_READABLE};
        media.flags |= device->units[size_t(lun)].removable ? uint32_t(MEDIA_REMOVABLE) : 0;
    }

    int start();
    void tell_gone() { is_gone = true; }

    int open() override;
    int64_t read(int64_t position, void* buffer, size_t size, int) override {
        return transfer(SCSI_READ, position, static_cast<uint8_t*>(buffer), size);
    }
    int64_t write(int64_t position, const void* data, size_t size, int) override {
        return transfer(SCSI_WRITE, position, static_cast<uint8_t*>(const_cast<void*>(data)), size);
    }
    int64_t ioctl(uint32_t command, void* argument) override;

  private:
    int command(scsi_request& request);
    int command(std::initializer_list<uint8_t> block, int length, int timeout = SLOW,
                std::span<uint8_t> data = {}, bool to_drive = false, int32_t* moved = nullptr);
    int send_once(scsi_request& request);
    int read_sense(const scsi_request& failed);
    int judge_sense(const scsi_request& failed, const uint8_t* sense);
    int judge_readiness(uint8_t qualifier);
    int disc_has_gone(int otherwise);
    void go_offline(const char* reason);

    int check_alive();
    int check_loaded();
    int check_format();
    int read_profile();
    int read_capacity();
    int get_page(uint8_t page, std::span<uint8_t> buffer, size_t& place);
    int read_abilities();
    int set_parameters(const write_parameters& wanted);
    int set_speed(disc_speed& speed);
    int erase(bool whole);
    int act(uint32_t word, void* argument);
    int64_t transfer(scsi_command code, int64_t position, uint8_t* buffer, size_t size);
    bool is_usable() const { return answers && !is_offline && !is_gone; }

    const std::shared_ptr<scsi_device> device;
    const int lun;
    const std::string name;
    std::atomic<bool> is_gone = false;

    // Guarded by the transport's lock
    media_information media;
    bool answers = false;
    bool is_offline = false;
    uint16_t read_speed = 0; // kB/s
    uint16_t write_speed = 0;
};

// Commands and what their sense data means

void disc_drive::go_offline(const char* reason) {
    if (!std::exchange(is_offline, true)) {
        log_printf(LOG_DEBUG, "SCSI_CDRW: %s - unit %s switched offline\n", reason, name.c_str());
    }
}

int disc_drive::disc_has_gone(int otherwise) {
    if (!(media.flags & MEDIA_LOADED)) {
        return otherwise;
    }
    media.flags &= ~uint32_t(MEDIA_LOADED);
    media.loaded = DISC_UNKNOWN;
    return DRIVE_MEDIUM_REMOVED;
}

int disc_drive::judge_readiness(uint8_t qualifier) {
    switch (qualifier) {
    case 0:
    case 2: {
        scsi_request start = {.block = {SCSI_START_STOP, 0, 0, 0, 3}, .timeout_ms = SLOW, .lun = lun};
        scsi_send_command(*device, start);
        return DRIVE_BUSY;
    }
    case 1:
        return DRIVE_BECOMING_READY;
    case 4:
    case 7:
    case 8:
        return DRIVE_BUSY;
    default:
        return disc_has_gone(DRIVE_NO_MEDIUM);
    }
}

int disc_drive::judge_sense(const scsi_request& failed, const uint8_t* sense) {
    const uint8_t key = sense[2] & 0x0F;
    const uint8_t code = sense[12];
    const uint8_t qualifier = sense[13];
    switch (key) {
    case 0:
        return DRIVE_OK;
    case 3:
        return DRIVE_MEDIUM_ERROR;
    case 5:
        return scsi_refusal("SCSI_CDRW", "drive " + name, failed, sense);
    case 7:
        media.flags |= DISC_CLOSED;
        return DRIVE_PROTECTED;
    case 8:
    case 13:
        return DRIVE_MEDIUM_FULL;
    }
    const bool goes_by_code = key == 1 || key == 2 || key == 4 || key == 6 || key == 11;
    if (const auto status = scsi_sense_status(code, qualifier); goes_by_code && status) {
        return *status;
    }
    switch (goes_by_code ? code : 0) {
    case 0x04:
        return judge_readiness(qualifier);
    case 0x0C:
        return DRIVE_WRITE_ERROR;
    case 0x11:
        return DRIVE_READ_ERROR;
    case 0x1A:
        return DRIVE_BAD_PARAMETER;
    case 0x27:
        media.flags |= DISC_CLOSED;
        return DRIVE_PROTECTED;
    case 0x28:
        ++media.changes;
        media.flags |= MEDIA_LOADED;
        media.loaded = DISC_JUST_LOADED;
        check_format();
        log_printf(LOG_DEBUG, "SCSI_CDRW: Drive %s, disk now ready\n", name.c_str());
        return DRIVE_NEW_MEDIUM;
    case 0x29:
        if (answers) {
            check_loaded();
        }
        log_printf(LOG_ERROR, "SCSI_CDRW: Drive %s, power on or device reset\n", name.c_str());
        return DRIVE_RESET;
    case 0x3A: {
        const int status = disc_has_gone(DRIVE_NO_MEDIUM);
        if (status == DRIVE_MEDIUM_REMOVED) {
            log_printf(LOG_ERROR, "SCSI_CDRW: Drive %s, disk removed from drive\n", name.c_str());
        }
        return status;
    }
    case 0x5A:
        return DRIVE_RESET;
    }
    log_printf(LOG_DEBUG, "SCSI_CDRW: Drive %s, sense 0x%X 0x%X 0x%X\n", name.c_str(), key, code, qualifier);
    return goes_by_code ? DRIVE_OTHER_SENSE : DRIVE_FAULT;
}

int disc_drive::read_sense(const scsi_request& failed) {
    uint8_t sense[18] = {};
    scsi_request request;
    for (int attempt = 0;; ++attempt) {
        request = {.block = {SCSI_REQUEST_SENSE, 0, 0, 0, sizeof sense},
                   .count = sizeof sense,
                   .timeout_ms = QUICK,
                   .lun = lun,
                   .buffer = sense};
        if (scsi_send_command(*device, request) != 0) {
            return DRIVE_SILENT;
        }
        if (request.status != SCSI_CHECK_CONDITION || attempt == 5) {
            break;
        }
        os_sleep_for(PAUSE);
    }
    const uint8_t response = sense[0] & 0x7F;
    if (request.status != SCSI_GOOD) {
        return DRIVE_FAULT;
    }
    if (response == 0x71) {
        return DRIVE_DEFERRED;
    }
    if (response != 0x70) {
        go_offline("Invalid sense data error code received");
        return DRIVE_SILENT;
    }
    return judge_sense(failed, sense);
}

int disc_drive::send_once(scsi_request& request) {
    if (const int error = scsi_send_command(*device, request)) {
        return error == sys::einval ? DRIVE_BAD_COMMAND : error == sys::enxio ? DRIVE_GONE : DRIVE_SILENT;
    }
    switch (request.status) {
    case SCSI_GOOD:
        return DRIVE_OK;
    case SCSI_CHECK_CONDITION:
        return read_sense(request);
    case SCSI_BUSY:
        return DRIVE_BUSY;
    case SCSI_NOT_RESPONDING:
        go_offline("CD drive not responding");
        return DRIVE_SILENT;
    case SCSI_TIMED_OUT:
        go_offline("Timeout on CD drive operation");
        return DRIVE_SILENT;
    default:
        log_printf(LOG_DEBUG, "SCSI_CDRW: Unexpected status 0x%X from CD drive %s\n", request.status,
                   name.c_str());
        return DRIVE_FAULT;
    }
}

int disc_drive::command(scsi_request& request) {
    request.lun = lun;
    auto end = os_clock::now() + (media.loaded == DISC_DVD ? 900s : 120s);
    for (bool was_deferred = false;;) {
        const int status = send_once(request);
        if (status == DRIVE_BUSY) {
            os_sleep_for(PAUSE);
        } else if (status == DRIVE_RESET || (status == DRIVE_DEFERRED && !was_deferred)) {
            was_deferred = status == DRIVE_DEFERRED;
            end = os_clock::now() + 120s;
        } else {
            return status;
        }
        if (os_clock::now() >= end) {
            return status;
        }
    }
}

int disc_drive::command(std::initializer_list<uint8_t> block, int length, int timeout,
                        std::span<uint8_t> data, bool to_drive, int32_t* moved) {
    scsi_request request;
    std::ranges::copy(block, request.block.begin());
    request.length = length;
    request.count = to_drive ? -int32_t(data.size()) : int32_t(data.size());
    request.timeout_ms = timeout;
    request.buffer = data.data();
    const int status = command(request);
    if (moved) {
        *moved = request.actual;
    }
    return status;
}

// What is in the drive

int disc_drive::read_profile() {
    uint8_t reply[8] = {};
    int32_t moved = 0;
    const int status =
        command({DISC_GET_CONFIGURATION, 0, 0, 0, 0, 0, 0, 0, sizeof reply}, 10, QUICK, reply, false, &moved);
    media.reserved = 0;
    media.loaded = DISC_CD;
    if (status == DRIVE_OK && moved == int32_t(sizeof reply)) {
        const uint16_t profile = load_be<uint16_t>(reply + 6);
        const bool is_dvd =
            (profile >= 0x10 && profile <= 0x16) || profile == 0x1A || profile == 0x1B || profile == 0x2B;
        media.reserved = profile;
        media.loaded = is_dvd ? DISC_DVD : profile >= 0x08 && profile <= 0x0A ? DISC_CD : DISC_UNKNOWN;
        log_printf(LOG_DEBUG, "check_media_format: current_profile_value = 0x%X\n", profile);
        return DRIVE_OK;
    }
    const int mode =
        command({SCSI_MODE_SENSE_10, 8, 5, 0, 0, 0, 0, 0, sizeof reply}, 10, QUICK, reply, false, &moved);
    if (mode != DRIVE_OK) {
        log_printf(LOG_DEBUG,
                   "SCSI_CDRW: check_media_format - MODESENSE10 failed (status = %d, act_bytes = %d)\n", mode,
                   moved);
    } else if (reply[2] == 0x41) {
        media.loaded = DISC_DVD;
    }
    return DRIVE_OK;
}

// A blank disc tells its room, a written one what is on it.
int disc_drive::read_capacity() {
    uint8_t reply[36] = {};
    int32_t moved = 0;
    media.capacity = 0;
    media.block_size = DISC_BLOCK;
    const bool is_writable = (media.flags & (DISC_CLOSED | DISC_IS_BLANK)) == DISC_IS_BLANK;
    if (!is_writable) {
        const int status = command({SCSI_READ_CAPACITY}, 10, SLOW, {reply, 8}, false, &moved);
        if (status != DRIVE_OK) {
            go_offline("check_media_format request capacity fail");
            return status;
        }
        media.block_size = std::max<uint32_t>(load_be<uint32_t>(reply + 4), 1);
        media.capacity = (int64_t(load_be<uint32_t>(reply)) + 1) * media.block_size;
        return status;
    }
    const int status =
        command({DISC_READ_TRACK, 1, 0, 0, 0, 1, 0, 0, sizeof reply}, 10, QUICK, reply, false, &moved);
    if (status != DRIVE_OK || moved != int32_t(sizeof reply)) {
        go_offline("check_media_format READ TRACK INFO fail");
        return status;
    }
    media.capacity = int64_t(load_be<uint32_t>(reply + 16)) * DISC_BLOCK;
    return status;
}

int disc_drive::check_format() {
    read_profile();
    uint8_t disc[32] = {};
    int32_t moved = 0;
    int status =
        command({DISC_READ_INFORMATION, 0, 0, 0, 0, 0, 0, 0, sizeof disc}, 10, SLOW, disc, false, &moved);
    if (status != DRIVE_OK || moved < 4) {
        media.flags = (media.flags | DISC_CLOSED) & ~uint32_t(DISC_IS_BLANK);
        go_offline("check_media_format get disc info fail");
        return status;
    }
    log_printf(LOG_DEBUG, "SCSI_CDRW: check_media_format - disc information\n");
    const auto put = [&](uint32_t flag, bool on) {
        media.flags = on ? media.flags | flag : media.flags & ~flag;
    };
    put(DISC_ERASABLE, disc[2] & 0x10);
    put(DISC_IS_BLANK, (disc[2] & 3) == 0);
    put(DISC_CLOSED, disc[2] & 0x0A);
    const bool is_blank_cd =
        media.loaded == DISC_CD && media.flags & DISC_IS_BLANK && !(media.flags & DISC_CLOSED);
    if (is_blank_cd) {
        const int64_t frames = (disc[21] * 60 + disc[22]) * 75 + disc[23] - 150;
        media.capacity = frames * DISC_BLOCK;
        media.block_size = DISC_BLOCK;
    } else {
        status = read_capacity();
    }
    log_printf(LOG_DEBUG, "SCSI_CDRW: check_media_format - block count = %d, block size = %d\n",
               int(media.capacity / media.block_size), int(media.block_size));
    return status;
}

int disc_drive::check_loaded() {
    const int status = command({SCSI_TEST_UNIT_READY}, 6, QUICK);
    if (status == DRIVE_OK) {
        answers = true;
        if (media.flags & MEDIA_LOADED) {
            return DRIVE_OK;
        }
        media.flags |= MEDIA_LOADED;
        ++media.changes;
        return check_format();
    }
    if (status != DRIVE_NEW_MEDIUM) {
        media.capacity = 0;
        media.block_size = DISC_BLOCK;
        media.loaded = DISC_UNKNOWN;
        media.flags &= ~uint32_t(MEDIA_LOADED);
    }
    if (drive_is_dead(status)) {
        go_offline("check_media_loaded, drive fail");
    } else {
        answers = true;
    }
    return status;
}

int disc_drive::check_alive() {
    uint8_t reply[36] = {};
    const int status = command({SCSI_INQUIRY, 0, 0, 0, sizeof reply}, 6, QUICK, reply);
    if (drive_is_dead(status) || (reply[0] & 0x0F) != 5) {
        log_printf(LOG_ERROR, "SCSI_CDRW: check_disk_alive, drive %s inquiry fail, dstat = %d\n",
                   name.c_str(), status);
        go_offline("inquiry fail");
        return DRIVE_SILENT;
    }
    if (std::exchange(is_offline, false)) {
        log_printf(LOG_ERROR, "SCSI_CDRW: drive %s - drive back on-line\n", name.c_str());
    }
    return DRIVE_OK;
}

// Settings of the drive

int disc_drive::get_page(uint8_t page, std::span<uint8_t> buffer, size_t& place) {
    int32_t moved = 0;
    const auto size = uint16_t(buffer.size());
    const int status = command({SCSI_MODE_SENSE_10, 8, page, 0, 0, 0, 0, uint8_t(size >> 8), uint8_t(size)},
                               10, QUICK, buffer, false, &moved);
    if (status != DRIVE_OK) {
        return status;
    }
    place = 8 + load_be<uint16_t>(&buffer[6]);
    if (moved < 10 || place + 2 > size_t(moved) || ((buffer[place] ^ page) & 0x3F)) {
        log_printf(LOG_DEBUG, "SCSI_CDRW: drive %s get_mode_page, invalid data for mode page 0x%X\n",
                   name.c_str(), page);
        return DRIVE_OTHER_SENSE;
    }
    std::ranges::fill(buffer.subspan(size_t(moved)), 0);
    return DRIVE_OK;
}

int disc_drive::read_abilities() {
    uint8_t buffer[40] = {};
    size_t place = 0;
    const int status = get_page(0x2A, buffer, place);
    const bool is_whole = status == DRIVE_OK && place + 22 <= sizeof buffer && buffer[place + 1] >= 20;
    read_speed = is_whole ? load_be<uint16_t>(&buffer[place + 14]) : 0;
    write_speed = is_whole ? load_be<uint16_t>(&buffer[place + 20]) : 0;
    return status == DRIVE_BAD_PARAMETER || status == DRIVE_BAD_COMMAND || status == DRIVE_OTHER_SENSE
               ? 0
               : status;
}

// Only what can be changed is set.
int disc_drive::set_parameters(const write_parameters& wanted) {
    uint8_t buffer[72] = {};
    size_t place = 0;
    if (const int status = get_page(0x45, buffer, place)) {
        return status;
    }
    if (place + wanted.size() > sizeof buffer) {
        log_printf(LOG_DEBUG,
                   "SCSI_CDRW: drive %s set_write_parameters, invalid write parameters page data\n",
                   name.c_str());
        return DRIVE_OTHER_SENSE;
    }
    constexpr size_t HEADER = 8;
    std::memmove(buffer + HEADER, buffer + place, wanted.size());
    std::memset(buffer, 0, HEADER);
    uint8_t* page = buffer + HEADER;
    page[0] &= 0x3F;
    for (size_t i = 2; i < wanted.size(); ++i) {
        page[i] &= wanted[i];
    }
    page[2] |= 0x40; // goes on after the buffer ran empty
    const auto size = std::min<size_t>(page[1] + 10u, sizeof buffer);
    return command({SCSI_MODE_SELECT_10, 0x10, 0, 0, 0, 0, 0, 0, uint8_t(size)}, 10, SLOW, {buffer, size},
                   true);
}

int disc_drive::set_speed(disc_speed& speed) {
    const auto kilobytes = [](uint16_t factor, uint16_t now) {
        return factor == 0 ? now : uint16_t((uint32_t(factor * 1411.2) + 4) / 8);
    };
    const uint16_t read = kilobytes(speed.read, read_speed);
    const uint16_t write = kilobytes(speed.write, write_speed);
    int status = command(
        {DISC_SET_SPEED, 0, uint8_t(read >> 8), uint8_t(read), uint8_t(write >> 8), uint8_t(write)}, 12);
    status = status ? status : read_abilities();
    const auto factor = [](uint16_t kilobytes) { return uint16_t((kilobytes * 10 + 882) / 1764); };
    speed = {factor(read_speed), factor(write_speed)};
    return status;
}

int disc_drive::erase(bool whole) {
    if (!(media.flags & MEDIA_LOADED)) {
        return DRIVE_NO_MEDIUM;
    }
    if (!(media.flags & DISC_ERASABLE)) {
        return DRIVE_PROTECTED;
    }
    const int status = command({DISC_BLANK, uint8_t(whole ? 0 : 1)}, 12, whole ? 3'600'000 : 120'000);
    ++media.changes;
    check_format();
    return status;
}

int disc_drive::act(uint32_t word, void* argument) {
    const auto told = [&](const char* what, int status) {
        if (status != DRIVE_OK) {
            log_printf(LOG_DEBUG, "SCSI_CDRW: %s - failed on cdrw_command (%d)\n", what, status);
        }
        return status;
    };
    const auto lock = [&](bool on) {
        const int status = command({SCSI_PREVENT_REMOVAL, 0, 0, 0, on}, 6, QUICK);
        media.flags = on ? media.flags | DISC_LOCKED : media.flags & ~uint32_t(DISC_LOCKED);
        return status;
    };
    switch (word) {
    case IOC_SYNC_CACHE: {
        int status = command({SCSI_SYNCHRONIZE_CACHE, 2}, 10);
        status = status ? status : command({SCSI_TEST_UNIT_READY}, 6);
        ++media.changes;
        const int format = check_format();
        return status ? status : format;
    }
    case DISC_LOCK:
        return lock(true);
    case DISC_UNLOCK:
        return lock(false);
    case DISC_EJECT:
        lock(false);
        return media.flags & MEDIA_REMOVABLE ? command({SCSI_START_STOP, 0, 0, 0, 2}, 6)
                                             : int(DRIVE_BAD_PARAMETER);
    case DISC_OPTIMISE_POWER:
        return !(media.flags & MEDIA_LOADED) ? int(DRIVE_NO_MEDIUM)
               : media.flags & DISC_CLOSED   ? int(DRIVE_PROTECTED)
                                             : command({DISC_CALIBRATE, 1}, 10);
    case DISC_ERASE:
        return erase(*static_cast<uint8_t*>(argument));
    case DISC_RESERVE: {
        uint8_t size[4];
        store_be(size, *static_cast<uint32_t*>(argument));
        return told("Reserve track",
                    command({DISC_RESERVE_TRACK, 0, 0, 0, 0, size[0], size[1], size[2], size[3]}, 10, QUICK));
    }
    case DISC_CLOSE: {
        const auto& closing = *static_cast<disc_closing*>(argument);
        told("Close track", command({DISC_CLOSE_TRACK, 1, uint8_t(closing.session ? 2 : 1), 0,
                                     uint8_t(closing.track >> 8), uint8_t(closing.track)},
                                    10, QUICK));
        ++media.changes;
        return command({SCSI_TEST_UNIT_READY}, 6);
    }
    case DISC_STAMP: {
        uint8_t stamp[22] = {0, 0x14};
        static_cast<std::string*>(argument)->copy(reinterpret_cast<char*>(stamp) + 8, 14);
        return told(
            "send DVD timestamp",
            command({DISC_SEND_STRUCTURE, 0, 0, 0, 0, 0, 0, 0x0F, 0, sizeof stamp}, 12, QUICK, stamp, true));
    }
    case DISC_WRITE_PARAMETERS:
        return set_parameters(*static_cast<write_parameters*>(argument));
    case DISC_CUE_SHEET: {
        auto& sheet = *static_cast<std::vector<uint8_t>*>(argument);
        return command(
            {DISC_SEND_CUE_SHEET, 0, 0, 0, 0, 0, 0, uint8_t(sheet.size() >> 8), uint8_t(sheet.size())}, 10,
            SLOW, sheet, true);
    }
    case DISC_BUFFER_LEVEL: {
        uint8_t reply[12] = {};
        int32_t moved = 0;
        const int status =
            command({DISC_READ_BUFFER, 0, 0, 0, 0, 0, 0, 0, sizeof reply}, 10, QUICK, reply, false, &moved);
        const bool known = status == DRIVE_OK && moved == int32_t(sizeof reply);
        *static_cast<disc_buffer*>(argument) =
            known ? disc_buffer{load_be<uint32_t>(reply + 4), load_be<uint32_t>(reply + 8)} : disc_buffer();
        return status;
    }
    case DISC_SPEED:
        return set_speed(*static_cast<disc_speed*>(argument));
    default:
        return DRIVE_BAD_COMMAND;
    }
}

// The device's calls

int disc_drive::open() {
    std::lock_guard guard(device->lock);
    if (is_usable()) {
        return 0;
    }
    return check_alive() != DRIVE_OK || drive_is_dead(check_loaded()) ? sys::eio : 0;
}

int64_t disc_drive::ioctl(uint32_t word, void* argument) {
    std::lock_guard guard(device->lock);
    if (word == IOC_CHECK_ALIVE) {
        return -map_device_error(check_alive());
    }
    if (word == IOC_GET_MEDIAINFO && !is_gone) {
        check_loaded();
        *static_cast<media_information*>(argument) = media;
        return is_usable() ? 0 : -sys::enxio;
    }
    if (word == IOC_GET_DRIVEINFO) {
        const scsi_unit& unit = device->units[size_t(lun)];
        auto& information = *static_cast<drive_information*>(argument);
        information = {};
        information.type = DEVICE_CLASS_DISC;
        unit.vendor.copy(information.vendor, sizeof information.vendor - 1);
        unit.product.copy(information.product, sizeof information.product - 1);
        unit.revision.copy(information.revision, sizeof information.revision - 1);
        return 0;
    }
    const int status = is_usable() ? act(word, argument) : int(DRIVE_GONE);
    return -(word == DISC_ERASE && status == DRIVE_PROTECTED ? int(sys::eacces) : map_device_error(status));
}

int64_t disc_drive::transfer(scsi_command code, int64_t position, uint8_t* buffer, size_t size) {
    std::lock_guard guard(device->lock);
    if (!is_usable()) {
        return -sys::enxio;
    }
    const int64_t blocks = int64_t(size) / DISC_BLOCK;
    int64_t done = 0;
    while (done < blocks) {
        const auto count = uint32_t(std::min<int64_t>(blocks - done, MOST_BLOCKS));
        scsi_request request;
        request.block[0] = code;
        store_be(&request.block[2], uint32_t(position / DISC_BLOCK + done));
        store_be(&request.block[7], uint16_t(count));
        request.length = 10;
        request.timeout_ms = SLOW;
        request.buffer = buffer + done * DISC_BLOCK;
        request.count = int32_t(count * DISC_BLOCK) * (code == SCSI_WRITE ? -1 : 1);
        const int status = command(request);
        if (request.actual != std::abs(request.count)) {
            log_printf(
                LOG_ERROR, "SCSI_CDRW: Drive %s, %s - requested byte count %d not equal to actual %d\n",
                name.c_str(), code == SCSI_WRITE ? "write" : "read", std::abs(request.count), request.actual);
        }
        const int64_t moved = request.actual / DISC_BLOCK;
        done += moved;
        if (status != DRIVE_OK) {
            return -map_device_error(status);
        }
        if (moved == 0) {
            break;
        }
    }
    return done * DISC_BLOCK;
}

int disc_drive::start() {
    std::lock_guard guard(device->lock);
    const int status = check_loaded();
    return drive_is_dead(status) || drive_is_dead(read_abilities()) ? int(sys::eio) : 0;
}

int install(const std::shared_ptr<scsi_device>& device, int lun) {
    const int number = fs_device_unit_alloc(UNIT_CLASS);
    if (number < 0) {
        log_printf(LOG_DEBUG, "SCSI_CDRW: scsi_cdrw_install, fs alloc devnum fail, %d\n", number);
        return sys::enfile;
    }
    const std::string name = "CD" + std::to_string(number);
    const auto drive = std::make_shared<disc_drive>(device, lun, name);
    scsi_unit& unit = device->units[size_t(lun)];
    const uint32_t type = DEVICE_BLOCK | DEVICE_CLASS_DISC | device->bus.type |
                          (unit.removable ? uint32_t(DEVICE_REMOVABLE) : uint32_t(DEVICE_FIXED));
    int error = drive->start();
    error = error ? error : fs_device_install(name.c_str(), type, uint16_t(number), drive);
    if (error) {
        fs_device_unit_free(number, UNIT_CLASS);
        return error;
    }
    unit.device = name;
    unit.gone = [drive, number] {
        drive->tell_gone();
        fs_device_unit_free(number, UNIT_CLASS);
    };
    return 0;
}

int carry(disc_station& station, scsi_request& request) {
    if (request.count != 0 && !request.buffer) {
        return sys::einval;
    }
    size_t moved = 0;
    const std::span data(static_cast<uint8_t*>(request.buffer), size_t(std::abs(request.count)));
    const auto result = station.command({request.block.data(), size_t(request.length)}, data,
                                        request.count < 0, request.timeout_ms, moved);
    request.actual = int32_t(moved);
    request.status = result == disc_station::gone ? uint32_t(SCSI_NOT_RESPONDING) : uint32_t(result);
    return 0;
}

} // namespace

void disc_drives_start() {
    iso9660_fs_register();
    scsi_disc_drives_set(install);
    std::string problem;
    const std::shared_ptr<disc_station> station = disc_bay_start(problem);
    if (!station) {
        host_say("There is no disc writer: " + problem);
        return;
    }
    scsi_bus bus;
    bus.type = DEVICE_BUS_SCSI;
    bus.transport = [station](scsi_request& request) { return carry(*station, request); };
    static std::shared_ptr<scsi_device> device; // as long as the unit runs
    lun_discover(bus, device);
}
