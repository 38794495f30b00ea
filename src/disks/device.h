#pragma once

// The device table: disks, partitions, disc drives and input devices by name ("DH0", "DH0A", "DU1", "DR0").
//
// Calls that return a count or a value return an error number with its sign changed when they fail; calls
// that return int return 0 or an error number.

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Type word: kind, driver flags, bus, class and unit. A field that is 0 in a mask matches everything.
enum device_type : uint32_t {
    DEVICE_BLOCK = 0x10000000,
    DEVICE_CHARACTER = 0x20000000,
    DEVICE_FIXED = 0x04000000,
    DEVICE_REMOVABLE = 0x02000000,
    DEVICE_BUS_MASK = 0x000F0000,
    DEVICE_BUS_IDE = 0x00010000,
    DEVICE_BUS_SCSI = 0x00020000,
    DEVICE_BUS_USB = 0x00040000,
    DEVICE_BUS_NETWORK = 0x00060000,
    DEVICE_BUS_IDE2 = 0x00070000,
    DEVICE_BUS_RAM = 0x00080000,
    DEVICE_BUS_CARD = 0x00090000,
    DEVICE_BUS_FLASH = 0x000F0000,
    DEVICE_CLASS_DISK = 0x00000100,
    DEVICE_CLASS_DISC = 0x00000400, // CD and DVD
    DEVICE_CLASS_INPUT = 0x00000600,
    DEVICE_ANY_DISK = DEVICE_BLOCK | DEVICE_CLASS_DISK,
};
constexpr bool device_is_disk(uint32_t type) {
    return (type & 0x1000FF00) == DEVICE_ANY_DISK;
}

// Command words of devices: direction in bits 29 to 31, argument length, group and number.
enum device_command : uint32_t {
    IOC_CHECK_ALIVE = 0x20000001,
    IOC_DRIVE_CONDITION_6 = 0x20000003,
    IOC_DRIVE_CONDITION_5 = 0x20000004,
    IOC_DRIVE_TEMPERATURE = 0x20000005, // of the enclosure
    IOC_REGISTER_READ = 0x20000006,
    IOC_REGISTER_WRITE = 0x20000007,
    IOC_SYNC_CACHE = 0x20001000, // returns when everything written before it is durable
    IOC_STANDBY = 0x20001004,
    IOC_WAKE = 0x20001005,
    IOC_POWER_STATE = 0x20001009,    // positive while awake
    IOC_SMART_STATUS = 0x2000100A,   // -22: a threshold is exceeded
    IOC_SET_RAM_PAGES = 0x40082200,  // ram_pages
    IOC_SET_WINDOW = 0x40101002,     // device_window; both 0 drop it
    IOC_GET_WINDOW = 0x80101003,     // device_window; {0, size} for a whole disk
    IOC_TEST_QUIRKS = 0x800C0002,    // quirk_report
    IOC_GET_GEOMETRY = 0x80142000,   // disk_geometry; ask fs_disk_geometry, which also derives one
    IOC_GET_MEDIAINFO = 0x80181001,  // media_information, cut to the window
    IOC_GET_STATISTICS = 0x803C2001, // disk_statistics
    IOC_GET_DRIVEINFO = 0x804C0000,  // drive_information
    IOC_READ_SMART = 0xC2082100,     // smart_data; 201 without SMART
};

enum media_flag : uint32_t {
    MEDIA_REMOVABLE = 1,
    MEDIA_LOADED = 2,
    MEDIA_WRITE_PROTECTED = 8,
    MEDIA_BLOCK_READABLE = 0x10000000,
    MEDIA_BLOCK_WRITABLE = 0x20000000,
};

struct media_information {
    int64_t capacity = 0; // bytes
    uint32_t block_size = 512;
    uint32_t flags = 0;
    uint16_t changes = 0;
    uint16_t loaded = 0; // 1 with MEDIA_LOADED
    uint32_t reserved = 0;
};

struct device_window {
    int64_t start = 0; // bytes on the physical disk
    int64_t size = 0;
};

struct disk_geometry {
    int64_t sectors = 0;
    uint32_t cylinders = 0;
    uint32_t heads = 0;
    uint32_t sectors_per_track = 0;
    uint8_t media = 0xF8;
};

struct drive_information {
    uint32_t type = 0; // the low 16 bits tell how a medium is formatted
    uint32_t unit = 0;
    char vendor[10] = "";
    char product[26] = "";
    char revision[10] = "";
    char serial[22] = "";
};

// As a drive tells it: 30 attributes of 12 bytes from byte 2 on.
struct smart_data {
    uint32_t request[2] = {};
    std::array<uint8_t, 512> data{};
};

struct disk_statistics {
    int64_t read_bytes = 0;
    int64_t written_bytes = 0;
    uint32_t age_ms = 0;
    uint32_t reads = 0;
    uint32_t writes = 0;
    uint32_t read_busy_us = 0;
    uint32_t write_busy_us = 0;
};

struct quirk_report {
    uint32_t type = 0;
    uint32_t quirks = 0;
    uint32_t reserved = 0;
};

struct ram_pages {
    int32_t count = 0;
    int32_t size = 0; // bytes
};

// What a driver does for its device. Positions are bytes from the start of the physical device; whole blocks
// are moved. Calls come from several threads at once.
class device_driver {
  public:
    virtual ~device_driver() = default;
    virtual int open() { return 0; }  // the first open
    virtual int close() { return 0; } // the last close
    virtual int64_t read(int64_t position, void* buffer, size_t size, int timeout_ms) = 0;
    virtual int64_t write(int64_t position, const void* data, size_t size, int timeout_ms) = 0;
    virtual int64_t ioctl(uint32_t command, void* argument);
};

int fs_device_install(const char* name, uint32_t type, uint16_t unit, std::shared_ptr<device_driver> driver);
int fs_device_remove(const char* name); // with its duplicates; whoever has it open gets EACCES from now on
int fs_device_duplicate(const char* new_name, const char* existing); // a partition: same disk, own window

// An open device. Positions count from the start of its window, which also ends reads and writes.
struct device_entry;
class open_device {
  public:
    open_device() = default;
    open_device(open_device&& other) noexcept : entry(std::move(other.entry)) {}
    open_device& operator=(open_device&& other) noexcept;
    ~open_device() { close(); }

    int open(std::string_view name); // ENODEV when there is none
    int close();
    explicit operator bool() const { return bool(entry); }
    const char* name() const;
    uint32_t type() const;

    int64_t read(int64_t position, void* buffer, size_t size, int timeout_ms = -1) const;
    int64_t write(int64_t position, const void* data, size_t size, int timeout_ms = -1) const;
    int64_t ioctl(uint32_t command, void* argument = nullptr) const;

  private:
    std::shared_ptr<device_entry> entry;
};

int fs_disk_geometry(const open_device& device, disk_geometry& geometry);
int fs_get_phys_devname(const char* name, std::string& physical);

struct fs_device_info {
    std::string name;
    std::string parent; // empty for a physical device
    uint32_t type = 0;
    uint16_t unit = 0;
    int open_count = 0;
};
std::vector<fs_device_info> fs_device_list(uint32_t type_mask, bool physical_only);

// Called for every matching device that is there, comes (true) or goes (false). It must not wait, nor install
// or remove devices.
using fs_device_callback = void (*)(const fs_device_info& device, bool present);
int fs_device_monitor(fs_device_callback callback, uint32_t type_mask, bool add);

// Unit numbers for names such as "DU%d": 0 to 63 of a class 0 to 7; -1 when all are taken.
int fs_device_unit_alloc(int unit_class);
void fs_device_unit_free(int unit, int unit_class);
