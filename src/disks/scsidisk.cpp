// Disks behind SCSI commands: what their sense data means, when a command is repeated, and when a disk counts
// as offline.

#include "base/bytes.h"
#include "base/errors.h"
#include "board/chips/scsicodes.h"
#include "disks/device.h"
#include "disks/diskstats.h"
#include "disks/quirks.h"
#include "disks/scsi.h"
#include "os/log.h"
#include "os/timerfn.h"

#include <algorithm>
#include <utility>

namespace {

// What a disk can't do or reports differently. The bits are looked up by type, vendor and product,
// or found by test_disk_quirks. Each one makes the driver skip a command or believe other evidence
// for a medium.
enum quirk : uint32_t {
    QUIRK_NO_START_STOP = 2,
    QUIRK_NO_SYNC = 4,
    QUIRK_PRESENT_BY_CAPACITY = 8,
    QUIRK_NO_MODE_SENSE = 16,
};

// Bounds the time execute spends on a busy disk: with pauses of BUSY_WAIT that is about 60
// repeats, fewer when the commands themselves take long.
constexpr int RETRY_TIME = 30000;
constexpr int BUSY_WAIT = 500;
// Compared with media.changes, which is not reset between commands. It ends the repeats for a
// fixed disk that keeps reporting a new medium.
constexpr int MAX_CHANGES = 10;
// The count field of a 10-byte read or write has 16 bits. With blocks of 512 bytes this makes
// 33553920 bytes, which fits the signed 32-bit count of a request.
constexpr uint32_t MAX_BLOCKS = 0xFFFF; // of one command
constexpr int64_t BLOCK = 512;

// Both mean that the disk refused the command itself. Other failures say nothing about what it
// supports and must not set a quirk.
bool is_unsupported(int status) {
    return status == DRIVE_BAD_COMMAND || status == DRIVE_BAD_PARAMETER;
}

// The driver of one logical unit. Public calls check gone, take the transport's lock and keep it
// for the whole operation, while the private methods rely on the caller having it. Commands
// normally go through execute, which repeats them, then send_once and, on a check condition,
// analyse_sense. Analysing can send further commands through execute, so these methods are
// re-entered on the same thread and the lock has to be recursive.
class scsi_disk : public device_driver {
  public:
    // The unit is taken from the member device, because the parameter has been moved from by then.
    // This relies on device being declared before unit.
    scsi_disk(std::shared_ptr<scsi_device> transport, int unit_number, std::string device_name,
              uint32_t type_word)
        : device(std::move(transport)), lun(unit_number), name(std::move(device_name)), type(type_word),
          unit(device->units[size_t(lun)]) {}

    int start();
    // Takes no lock, so detaching doesn't wait for a running command. A call that has already
    // passed its check of gone carries on; later ones get ENXIO.
    void tell_gone() { gone = true; }

    int open() override;
    // ioctl returns errors as negative numbers, close as positive ones.
    int close() override { return int(-ioctl(IOC_SYNC_CACHE, nullptr)); }
    int64_t read(int64_t position, void* buffer, size_t size, int) override {
        return transfer(SCSI_READ, position, static_cast<uint8_t*>(buffer), size);
    }
    int64_t write(int64_t position, const void* data, size_t size, int) override {
        // A request has one buffer pointer for both directions, hence the cast. For writes
        // move_blocks makes the count negative, which marks the buffer as the source.
        return transfer(SCSI_WRITE, position, static_cast<uint8_t*>(const_cast<void*>(data)), size);
    }
    int64_t ioctl(uint32_t command, void* argument) override;

  private:
    int execute(scsi_request& request);
    int send_once(scsi_request& request);
    int analyse_sense(const scsi_request& failed);
    int analyse_code(uint8_t code, uint8_t qualifier);
    int not_ready(uint8_t qualifier);
    int medium_missing();
    int simple(scsi_command command, uint8_t option = 0);
    void switch_offline(const char* reason);
    bool check_disk_alive();
    int check_media_format();
    int check_media_loaded();
    int read_capacity();
    void test_disk_quirks();
    void store_quirks();
    int wake();
    int standby();
    int64_t transfer(scsi_command command, int64_t position, uint8_t* buffer, size_t size);
    int64_t move_blocks(scsi_command command, int64_t first, int64_t left, uint8_t* buffer, int& status);

    // Keeps the transport's device alive as long as the driver, and with it the entry that unit
    // refers to.
    const std::shared_ptr<scsi_device> device;
    const int lun;
    const std::string name;
    const uint32_t type;
    const scsi_unit& unit;
    // Atomic because it is set and read outside the lock.
    std::atomic<bool> gone = false;

    // Guarded by the transport's lock
    uint32_t quirks = 0;
    // Set once the drive has answered check_media_loaded, even without a medium, and not cleared
    // afterwards. Until then transfer refuses to work.
    bool usable = false;
    // Set by standby even if the disk knows no stop command; wake clears it.
    bool sleeping = false;
    // Makes the next open probe the drive again. It doesn't block transfers, and only
    // check_disk_alive clears it.
    bool offline = false;
    // Tells start that the quirks need saving, which has to wait until the lock is released.
    bool has_new_quirks = false;
    // A block_size of 0 means that the capacity couldn't be read, and transfer then fails. A
    // capacity of 0 with a block size means that there is no medium.
    media_information media = {0, BLOCK, MEDIA_BLOCK_READABLE | MEDIA_BLOCK_WRITABLE};
    // The latest sense data, kept for the log lines of not_ready. Deferred errors don't change
    // them.
    uint8_t sense_key = 0, sense_code = 0, sense_qualifier = 0;
    disk_counters counters;
};

void scsi_disk::switch_offline(const char* reason) {
    // Only the change to offline is logged, not each further failure.
    if (!offline) {
        log_printf(LOG_DEBUG, "SCSI_DISK: %s - disk %s switched offline\n", reason, name.c_str());
    }
    offline = true;
}

int scsi_disk::send_once(scsi_request& request) {
    request.lun = lun;
    // execute sends the same request again, so what the last attempt left must be cleared.
    request.status = 0;
    request.actual = 0;
    if (int error = scsi_send_command(*device, request)) {
        // EINVAL counts as a refused command, which lets the quirk tests treat it like a refusal
        // by the disk. ENXIO is also what scsi_send_command gives for a unit number out of range.
        return error == sys::einval ? DRIVE_BAD_COMMAND : error == sys::enxio ? DRIVE_GONE : DRIVE_SILENT;
    }
    switch (request.status) {
    case SCSI_GOOD:
        return DRIVE_OK;
    case SCSI_BUSY:
        return DRIVE_BUSY;
    case SCSI_CHECK_CONDITION:
        // The reason has to be fetched by a second command before anything else is sent to the
        // unit; the lock held by the caller sees to that.
        return analyse_sense(request);
    case SCSI_NOT_RESPONDING:
        switch_offline("Disk drive not responding");
        return DRIVE_SILENT;
    case SCSI_TIMED_OUT:
        switch_offline("Timeout on disk drive operation");
        return DRIVE_SILENT;
    }
    log_printf(LOG_DEBUG, "SCSI_DISK: Unexpected status 0x%X from device %s\n", request.status, name.c_str());
    return DRIVE_FAULT;
}

// Repeats a command while the disk is busy, was reset or has just got another medium.
int scsi_disk::execute(scsi_request& request) {
    // A deferred error belongs to an earlier command, so the present one is repeated, but only
    // once.
    bool deferred_before = false;
    uint32_t deadline = timerfn_deadline(RETRY_TIME);
    for (;;) {
        const int status = send_once(request);
        switch (status) {
        case DRIVE_BUSY:
            // Checked after the attempt, so a command is sent at least once.
            if (timerfn_expired(deadline)) {
                return status;
            }
            timerfn_sleep(BUSY_WAIT);
            continue;
        case DRIVE_RESET:
            // A disk that was reset may be busy for a while, so it gets the full time again.
            deadline = timerfn_deadline(RETRY_TIME);
            continue;
        case DRIVE_NEW_MEDIUM:
            // With a removable medium the caller must learn of the change, as blocks and capacity
            // are now others. A fixed disk can't have got another medium, so the command is
            // repeated until the counter passes MAX_CHANGES.
            if (unit.removable) {
                return status;
            }
            if (media.changes > MAX_CHANGES) {
                return DRIVE_FAULT;
            }
            continue;
        case DRIVE_DEFERRED:
            if (deferred_before) {
                return status;
            }
            deferred_before = true;
            continue;
        }
        // Reached by each status without a case above, success included; the continue statements
        // belong to the loop, not to the switch.
        return status;
    }
}

int scsi_disk::analyse_sense(const scsi_request& failed) {
    uint8_t sense[18] = {};
    scsi_request request = {.block = {SCSI_REQUEST_SENSE, 0, 0, 0, sizeof sense},
                            .count = sizeof sense,
                            .lun = lun,
                            .buffer = sense};
    // Sent directly and not by execute: a check condition on this command would otherwise lead
    // back here.
    if (scsi_send_command(*device, request) != 0) {
        return DRIVE_SILENT;
    }
    if (request.status != SCSI_GOOD) {
        log_printf(LOG_DEBUG, "SCSI_DISK: Device %s, error in REQUEST SENSE execution, scb.status 0x%X\n",
                   name.c_str(), request.status);
        return DRIVE_FAULT;
    }
    // The top bit only tells whether the information field is valid, so 0xF0 and 0x70 are the same
    // response.
    const uint8_t response = sense[0] & 0x7F;
    if (response == 0x71) {
        return DRIVE_DEFERRED;
    }
    if (response != 0x70) {
        switch_offline("Invalid sense data error code received");
        log_printf(LOG_DEBUG, "SCSI_DISK: error code = 0x%2.2X\n", response);
        return DRIVE_SILENT;
    }
    sense_key = sense[2] & 0x0F;
    sense_code = sense[12];
    sense_qualifier = sense[13];
    switch (sense_key) {
    // No sense key means that there was no error to report, so the command counts as done.
    case 0:
        return DRIVE_OK;
    case 3:
    case 8:
        return DRIVE_MEDIUM_ERROR;
    case 5:
        // Needs the refused command, not the sense request, since its command code is logged.
        return scsi_refusal("SCSI_DISK", "device " + name, failed, sense);
    case 7:
        media.flags |= MEDIA_WRITE_PROTECTED;
        return DRIVE_PROTECTED;
    // These keys are too general; the additional code decides. A recovered error with code 0x17 or
    // 0x18, for example, ends as DRIVE_OK.
    case 1:
    case 2:
    case 4:
    case 6:
    case 11:
        return analyse_code(sense_code, sense_qualifier);
    }
    log_printf(LOG_DEBUG, "SCSI_DISK: Device %s, sense 0x%X 0x%X 0x%X\n", name.c_str(), sense_key, sense_code,
               sense_qualifier);
    return DRIVE_FAULT;
}

int scsi_disk::not_ready(uint8_t qualifier) {
    switch (qualifier) {
    case 1:
        return DRIVE_BECOMING_READY;
    case 0:
    case 2: {
        // The disk waits for a start command. It is sent without execute, whose repeats would end
        // up here again, and its result is ignored: DRIVE_BUSY makes the outer execute pause and
        // repeat the original command, which then shows whether the start helped.
        scsi_request start = {.block = {SCSI_START_STOP, 0, 0, 0, 1}, .lun = lun};
        scsi_send_command(*device, start);
        return DRIVE_BUSY;
    }
    case 4:
    case 7:
        return DRIVE_BUSY;
    }
    // Such a disk says "not ready" although it can be read, so the answer is not taken as a
    // missing medium.
    if (quirks & QUIRK_PRESENT_BY_CAPACITY) {
        return DRIVE_OK;
    }
    log_printf(LOG_DEBUG, "SCSI_DISK: Drive %s, sense 0x%X 0x%X 0x%X\n", name.c_str(), sense_key, sense_code,
               sense_qualifier);
    // Clearing the flag makes the removal a single event: the first answer is
    // DRIVE_MEDIUM_REMOVED, and later ones are DRIVE_NO_MEDIUM until a medium is loaded.
    const bool was_loaded = media.flags & MEDIA_LOADED;
    media.flags &= ~uint32_t(MEDIA_LOADED);
    return was_loaded ? DRIVE_MEDIUM_REMOVED : DRIVE_NO_MEDIUM;
}

int scsi_disk::medium_missing() {
    // For these disks the capacity decides. It must exceed 512 bytes: a last block of 0 with
    // 512-byte blocks gives exactly 512 and doesn't count as a medium.
    if ((quirks & QUIRK_PRESENT_BY_CAPACITY) && read_capacity() == DRIVE_OK && media.capacity > BLOCK) {
        return DRIVE_OK;
    }
    if (!(media.flags & MEDIA_LOADED)) {
        return DRIVE_NO_MEDIUM;
    }
    media.flags &= ~uint32_t(MEDIA_LOADED);
    log_printf(LOG_DEBUG,
               unit.removable ? "SCSI_DISK: Drive %s, disk removed from drive\n"
                              : "SCSI_DISK: Drive %s, fixed disk shows medium removed?\n",
               name.c_str());
    return DRIVE_MEDIUM_REMOVED;
}

int scsi_disk::analyse_code(uint8_t code, uint8_t qualifier) {
    // The shared table comes first. The codes below need the driver because they change its state
    // or send commands.
    if (const auto status = scsi_sense_status(code, qualifier)) {
        return *status;
    }
    switch (code) {
    case 0x04:
        return not_ready(qualifier);
    case 0x27:
        media.flags |= MEDIA_WRITE_PROTECTED;
        return DRIVE_PROTECTED;
    case 0x28:
        // The state is brought up to date before the status goes back, so that a repeated or later
        // command already works with the block size and capacity of the new medium.
        ++media.changes;
        media.flags |= MEDIA_LOADED;
        check_media_format();
        log_printf(LOG_DEBUG, "SCSI_DISK: Drive %s, disk now ready\n", name.c_str());
        return DRIVE_NEW_MEDIUM;
    case 0x29:
        log_printf(LOG_DEBUG, "SCSI_DISK: Drive %s, power on or device reset\n", name.c_str());
        return DRIVE_RESET;
    case 0x3A:
        return medium_missing();
    case 0x5A:
        // Only these two qualifiers change the write protection. Any other still returns
        // DRIVE_RESET, which makes execute send the command again.
        if (qualifier == 2 || qualifier == 3) {
            const bool protect = qualifier == 2;
            media.flags = protect ? media.flags | MEDIA_WRITE_PROTECTED
                                  : media.flags & ~uint32_t(MEDIA_WRITE_PROTECTED);
            log_printf(LOG_DEBUG, "SCSI_DISK: Drive %s, operator selected write %s\n", name.c_str(),
                       protect ? "protect" : "permit");
        }
        return DRIVE_RESET;
    }
    log_printf(LOG_DEBUG, "SCSI_DISK: Device %s, sense 0x%X 0x%X 0x%X\n", name.c_str(), sense_key, code,
               qualifier);
    return DRIVE_OTHER_SENSE;
}

// A command without data; option goes into its fifth byte.
int scsi_disk::simple(scsi_command command, uint8_t option) {
    // The command code gives the length: codes below 0x20 have 6 bytes, and the ones used here
    // from 0x20 up have 10. START STOP UNIT (0x1B) is thus short and SYNCHRONIZE CACHE (0x35)
    // long.
    scsi_request request = {.block = {command, 0, 0, 0, option}, .length = command >= 0x20 ? 10 : 6};
    return execute(request);
}

bool scsi_disk::check_disk_alive() {
    uint8_t reply[36];
    scsi_request inquiry = {
        .block = {SCSI_INQUIRY, 0, 0, 0, sizeof reply}, .count = sizeof reply, .buffer = reply};
    // An inquiry needs no medium, so an empty drive is still alive. Its data is not looked at,
    // only whether an answer came.
    if (drive_is_dead(execute(inquiry))) {
        switch_offline("check_disk_alive, inquiry fail");
        return false;
    }
    if (offline) {
        offline = false;
        log_printf(LOG_DEBUG, "SCSI_DISK: disk %s - %s\n", name.c_str(), "drive back on-line");
    }
    return true;
}

int scsi_disk::read_capacity() {
    uint8_t reply[8] = {};
    scsi_request request = {
        .block = {SCSI_READ_CAPACITY}, .length = 10, .count = sizeof reply, .buffer = reply};
    const int status = execute(request);
    if (status == DRIVE_OK && request.actual == sizeof reply) {
        media.block_size = load_be<uint32_t>(reply + 4);
        // The reply holds the number of the last block, not the count. A last block of 4194303
        // with 512 bytes each gives 4194304 * 512 = 2147483648 bytes. The 1 is added in 64 bits,
        // so that 0xFFFFFFFF doesn't wrap to 0.
        media.capacity = int64_t(media.block_size) * (int64_t(load_be<uint32_t>(reply)) + 1);
        return DRIVE_OK;
    }
    media.capacity = 0;
    // Without a block size transfer answers ENXIO and never divides by it.
    media.block_size = 0;
    if (status != DRIVE_NEW_MEDIUM) {
        log_printf(LOG_DEBUG,
                   "SCSI_DISK: drive %s check_media_format, read capacity fail dstat = %d act_bytes = %d\n",
                   name.c_str(), status, request.actual);
    }
    // A good status with too short a reply must not look like success, so it becomes DRIVE_FAULT.
    return status ? status : int(DRIVE_FAULT);
}

int scsi_disk::check_media_format() {
    if (!(quirks & QUIRK_NO_MODE_SENSE)) {
        uint8_t reply[12] = {};
        scsi_request request = {
            .block = {SCSI_MODE_SENSE, 0, 0x3F, 0, sizeof reply}, .count = sizeof reply, .buffer = reply};
        // The 4 bytes of the header are enough: bit 7 of byte 2 is the write protection. Pages
        // that follow are asked for but not used.
        const bool answered = execute(request) == DRIVE_OK && request.actual >= 4;
        const bool is_protected = answered && (reply[2] & 0x80);
        media.flags = (media.flags & ~uint32_t(MEDIA_WRITE_PROTECTED)) |
                      (is_protected ? uint32_t(MEDIA_WRITE_PROTECTED) : 0);
        if (!answered) {
            // From now on the disk isn't asked again and counts as writable until sense data say
            // otherwise.
            quirks |= QUIRK_NO_MODE_SENSE;
            store_quirks();
        }
    }
    return read_capacity();
}

int scsi_disk::check_media_loaded() {
    wake();
    // Starts as DRIVE_NO_MEDIUM only to enter the loop. A changed medium is reported once and then
    // goes away, so asking again gives the real state; five tries are the limit.
    int status = DRIVE_NO_MEDIUM;
    for (int tries = 0; tries < 5 && (status == DRIVE_NO_MEDIUM || status == DRIVE_NEW_MEDIUM); ++tries) {
        status = simple(SCSI_TEST_UNIT_READY);
    }
    if (drive_is_dead(status)) {
        switch_offline("check_media_loaded, drive fail");
        return status;
    }
    usable = true;
    const bool by_capacity = status != DRIVE_OK && (quirks & QUIRK_PRESENT_BY_CAPACITY);
    if (status != DRIVE_OK && !by_capacity) {
        media.flags &= ~uint32_t(MEDIA_LOADED);
        media.capacity = 0;
        // The normal block size is put back, not 0: transfer then finds 0 blocks behind any
        // position and moves nothing, instead of failing with ENXIO.
        media.block_size = BLOCK;
        return status;
    }
    // Format and capacity are read only when the medium is new or its capacity unknown, so
    // repeated calls cost little more than the ready test.
    if ((media.flags & MEDIA_LOADED) && media.capacity > 0) {
        return DRIVE_OK;
    }
    ++media.changes;
    media.flags |= MEDIA_LOADED;
    return check_media_format();
}

void scsi_disk::store_quirks() {
    device_quirks_add(type, unit.vendor, unit.product, quirks);
    has_new_quirks = true;
}

// Finds out what an unknown disk doesn't support.
void scsi_disk::test_disk_quirks() {
    // Old quirks would hide the commands that are to be tried. Bits that check_media_loaded finds
    // on the way are kept, since the rest only adds to them.
    quirks = 0;
    check_media_loaded();
    log_printf(LOG_DEBUG, "SCSI_DISK: test_disk_quirks %s, media flags = 0x%X, loaded = %s\n", name.c_str(),
               media.flags, media.flags & MEDIA_LOADED ? "TRUE" : "FALSE");
    // The disk claims to have no medium. If its first block can be read all the same, its ready
    // test can't be relied on, and the medium is judged by capacity from now on.
    if (!(media.flags & MEDIA_LOADED)) {
        uint8_t block[BLOCK];
        scsi_request request = {
            .block = {SCSI_READ, 0, 0, 0, 0, 0, 0, 0, 1}, .length = 10, .count = BLOCK, .buffer = block};
        quirks |= execute(request) == DRIVE_OK ? uint32_t(QUIRK_PRESENT_BY_CAPACITY) : 0;
    }
    int status = simple(SCSI_START_STOP, 0);
    // The start is sent only after a successful stop, and leaves the disk running again.
    status = status == DRIVE_OK ? simple(SCSI_START_STOP, 1) : status;
    if (is_unsupported(status)) {
        quirks |= QUIRK_NO_START_STOP;
    } else if (status != DRIVE_OK) {
        log_printf(LOG_DEBUG, "SCSI_DISK: test_disk_quirks %s, START/STOP UNIT failed, dstat %d\n",
                   name.c_str(), status);
    }
    status = simple(SCSI_SYNCHRONIZE_CACHE);
    if (is_unsupported(status)) {
        quirks |= QUIRK_NO_SYNC;
    } else if (status != DRIVE_OK) {
        log_printf(LOG_DEBUG, "SCSI_DISK: test_disk_quirks %s, SYNC CACHE failed, dstat %d\n", name.c_str(),
                   status);
    }
    store_quirks();
    // The quirks found may change the verdict: a disk with QUIRK_PRESENT_BY_CAPACITY counts as
    // loaded only in this second check.
    check_media_loaded();
}

int scsi_disk::start() {
    std::unique_lock guard(device->lock);
    media.flags |= unit.removable ? uint32_t(MEDIA_REMOVABLE) : 0;
    // Anything but 0 means that this model isn't known yet and has to be tested.
    if (device_quirks_lookup(type, unit.vendor, unit.product, quirks) != 0) {
        test_disk_quirks();
    }
    const int status = check_media_loaded();
    const bool save = std::exchange(has_new_quirks, false);
    guard.unlock(); // a volume that is written may wait for this disk
    if (save) {
        device_quirks_save("/appdrive");
    }
    // A missing medium is no error, so an empty drive gets installed too. Only a drive that
    // doesn't answer properly is turned away.
    return drive_is_dead(status) ? int(sys::eio) : 0;
}

int scsi_disk::standby() {
    // If the stop command is refused, the quirk is learnt here and wake won't send a start either.
    if (!(quirks & QUIRK_NO_START_STOP) && is_unsupported(simple(SCSI_START_STOP, 0))) {
        quirks |= QUIRK_NO_START_STOP;
    }
    sleeping = true;
    return 0;
}

int scsi_disk::wake() {
    // Does nothing for a disk that wasn't put to sleep, so it can be called before each operation.
    if (sleeping && !(quirks & QUIRK_NO_START_STOP)) {
        simple(SCSI_START_STOP, 1);
    }
    sleeping = false;
    return 0;
}

int scsi_disk::open() {
    if (gone) {
        return sys::enxio;
    }
    std::lock_guard guard(device->lock);
    wake();
    // The short way for a disk that has worked so far. Otherwise the inquiry must clear offline
    // before the medium is checked. Opening succeeds without a medium.
    if (usable && !offline) {
        return 0;
    }
    return check_disk_alive() && !drive_is_dead(check_media_loaded()) ? 0 : int(sys::eio);
}

int64_t scsi_disk::ioctl(uint32_t command, void* argument) {
    if (gone) {
        return -sys::enxio;
    }
    std::lock_guard guard(device->lock);
    switch (command) {
    case IOC_CHECK_ALIVE:
        return check_disk_alive() ? 0 : -sys::enxio;
    case IOC_SYNC_CACHE:
        wake();
        // A disk that can't flush reports success, otherwise each close of it would fail.
        return quirks & QUIRK_NO_SYNC ? 0 : -map_device_error(simple(SCSI_SYNCHRONIZE_CACHE));
    case IOC_STANDBY:
        return standby();
    case IOC_WAKE:
        return wake();
    case IOC_GET_MEDIAINFO:
        *static_cast<media_information*>(argument) = media;
        return 0;
    case IOC_GET_STATISTICS:
        *static_cast<disk_statistics*>(argument) = counters.read();
        return 0;
    case IOC_GET_DRIVEINFO: {
        auto& drive = *static_cast<drive_information*>(argument);
        drive = {};
        drive.type = type;
        // copy adds no terminating NUL. The structure was zeroed before and one byte is left free,
        // so long names are cut but still end properly.
        unit.vendor.copy(drive.vendor, sizeof drive.vendor - 1);
        unit.product.copy(drive.product, sizeof drive.product - 1);
        unit.revision.copy(drive.revision, sizeof drive.revision - 1);
        return 0;
    }
    case IOC_TEST_QUIRKS:
        test_disk_quirks();
        *static_cast<quirk_report*>(argument) = {type, quirks, 0};
        return 0;
    }
    return -sys::enotsup;
}

int64_t scsi_disk::transfer(scsi_command command, int64_t position, uint8_t* buffer, size_t size) {
    if (gone) {
        return -sys::enxio;
    }
    std::lock_guard guard(device->lock);
    if (!usable || media.block_size == 0) {
        return -sys::enxio;
    }
    wake();
    const int64_t first = position / media.block_size;
    // Limits the transfer to the end of the medium. With 1048576 bytes in blocks of 512, position
    // 1048064 is block 2047 and 1 block is left, so a request for 4096 bytes moves 512. Past the
    // end the result is 0, not a negative number.
    const int64_t behind = std::max<int64_t>(0, media.capacity / media.block_size - first);
    const int64_t blocks = std::min(int64_t(size / media.block_size), behind);
    int status = DRIVE_OK;
    const int64_t done = counters.count(command == SCSI_WRITE,
                                        [&] { return move_blocks(command, first, blocks, buffer, status); });
    // Bytes already moved win over an error: the caller gets the shorter count, and an error
    // number only if nothing was moved.
    return done > 0 || status == DRIVE_OK ? done : -map_device_error(status);
}

// The bytes moved until all blocks were or a command failed.
int64_t scsi_disk::move_blocks(scsi_command command, int64_t first, int64_t left, uint8_t* buffer,
                               int& status) {
    const int64_t block_size = media.block_size;
    int64_t total = 0;
    while (left > 0 && status == DRIVE_OK) {
        // Large requests are split: 100000 blocks go as 65535 and then 34465.
        const uint32_t count = uint32_t(std::min<int64_t>(left, MAX_BLOCKS));
        const int32_t bytes = int32_t(count * block_size);
        scsi_request request = {.block = {command},
                                .length = 10,
                                .count = command == SCSI_WRITE ? -bytes : bytes,
                                .timeout_ms = 120000,
                                .buffer = buffer + total};
        // The block number goes into bytes 2 to 5 and the count into bytes 7 and 8, both with the
        // high byte first.
        store_be(&request.block[2], uint32_t(first));
        store_be(&request.block[7], uint16_t(count));
        status = execute(request);
        // Only whole blocks count as moved, so position and remainder stay on block borders.
        const int64_t moved = request.actual / block_size;
        total += moved * block_size;
        first += moved;
        left -= moved;
        // A short transfer ends the loop even if the status is good. The transport must report
        // actual as a positive number for writes too, because it is compared with bytes.
        if (request.actual != bytes) {
            log_printf(LOG_DEBUG,
                       "SCSI_DISK: Disk %s, %s - start_block %u requested byte count %d not equal to "
                       "actual %d\n",
                       name.c_str(), command == SCSI_WRITE ? "write" : "read", uint32_t(first), bytes,
                       request.actual);
            break;
        }
    }
    return total;
}

} // namespace

int scsi_disk_install(const std::shared_ptr<scsi_device>& device, int lun) {
    if (device->bus.type != DEVICE_BUS_USB && device->bus.type != DEVICE_BUS_SCSI) {
        return sys::enodev;
    }
    scsi_unit& unit = device->units[size_t(lun)];
    const bool usb = device->bus.type == DEVICE_BUS_USB;
    // USB disks take the next free number. Others are named by their place: unit 2 at handle 3
    // gives 2 * 16 + 3 = 35, printed in hex as "DS23".
    const int number = usb ? fs_device_unit_alloc(1) : (lun & 7) * 16 + (device->bus.handle & 7);
    if (number < 0) {
        return sys::enfile;
    }
    char name[16];
    snprintf(name, sizeof name, usb ? "DU%d" : "DS%x", number);
    const uint32_t type = device->bus.type | DEVICE_ANY_DISK |
                          (unit.removable ? uint32_t(DEVICE_REMOVABLE) : uint32_t(DEVICE_FIXED));
    auto disk = std::make_shared<scsi_disk>(device, lun, name, type);
    // Runs before the disk gets into the device table, so nobody can open it before its quirks and
    // capacity are known.
    int error = disk->start();
    error = error ? error : fs_device_install(name, type, uint16_t(number), disk);
    if (error) {
        // Only USB numbers were allocated, so only they are given back.
        if (usb) {
            fs_device_unit_free(number, 1);
        }
        return error;
    }
    // Name and callback are set only after success; scsi_detach uses them to tell which units have
    // a driver.
    unit.device = name;
    // The pointer must be weak: the disk owns the device, whose unit holds this callback, and a
    // shared pointer would close the circle so that neither was ever freed.
    unit.gone = [disk = std::weak_ptr(disk), usb, number] {
        if (auto driver = disk.lock()) {
            driver->tell_gone();
        }
        if (usb) {
            fs_device_unit_free(number, 1);
        }
    };
    return 0;
}
