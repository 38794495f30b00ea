#include "services/snmpobjects.h"

#include "base/format.h"
#include "board/kernel.h"
#include "disks/device.h"
#include "disks/drivemgr.h"
#include "hub/command.h"
#include "hub/config.h"
#include "os/clock.h"
#include "os/heap.h"
#include "os/timerfn.h"
#include "store/timelist.h"
#include "store/totals.h"
#include "store/writing.h"
#include "unit/alarmcounts.h"
#include "video/cameras.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <mutex>
#include <thread>

using namespace std::chrono_literals;

namespace {

std::atomic<int> load = 0; // of all processors, in tenths of a percent

// One group of objects, such as 3.1
class group {
  public:
    group(snmp_object_list& all, std::vector<unsigned long> base) : objects(all), number(std::move(base)) {}

    void add(unsigned long object, snmp_value value) { put({object, 0}, std::move(value)); }
    void cell(unsigned long table, unsigned long column, size_t row, snmp_value value) {
        put({table, 1, column, row}, std::move(value));
    }

  private:
    void put(std::initializer_list<unsigned long> rest, snmp_value value) {
        std::vector<unsigned long> whole = number;
        whole.insert(whole.end(), rest);
        objects[whole] = std::move(value);
    }

    snmp_object_list& objects;
    std::vector<unsigned long> number;
};

int32_t kib(size_t bytes) {
    return int32_t(bytes >> 10);
}

void add_memory(group memory) {
    const heap_usage heap = heap_statistics();
    int images = 0, free_for_images = 0, buffers = 0;
    heap_mgr_img_heap_usage(&images, &free_for_images);
    heap_mgr_total_kib(&buffers);
    unsigned long number = 0;
    for (const snmp_value& value : {snmp_value(0), snmp_value("heap"), snmp_value(kib(heap.total)),
                                    snmp_value(kib(heap.free)), snmp_value(kib(heap.largest_free)),
                                    snmp_value(images), snmp_value(free_for_images), snmp_value(buffers)}) {
        memory.add(++number, value);
    }
}

void add_threads(group threads) {
    const std::vector<kernel::thread_usage> all = kernel::threads();
    threads.add(1, int32_t(all.size()));
    for (size_t i = 0; i < all.size(); ++i) {
        threads.cell(2, 1, i + 1, int32_t(all[i].id));
        threads.cell(2, 2, i + 1, all[i].name);
        threads.cell(2, 3, i + 1, kib(kernel::USUAL_STACK));
        threads.cell(2, 4, i + 1, 0);
    }
}

void add_version(group version) {
    version.add(1, 0);
    version.add(2, __DATE__ " " __TIME__);
    version.add(3, config.product_name + ": " + config.version);
}

void add_counters(group counters, const char* name, std::initializer_list<int> numbers) {
    counters.add(1, 0);
    counters.add(2, name);
    unsigned long object = 2;
    for (const int number : numbers) {
        counters.add(++object, int32_t(snmp_alarms_counted(number)));
    }
}

std::string describe(uint32_t type) {
    struct named {
        uint32_t bits;
        const char* name;
    };
    constexpr named buses[] = {{DEVICE_BUS_IDE, "PATA, "},    {DEVICE_BUS_SCSI, "SCSI, "},
                               {DEVICE_BUS_USB, "USB, "},     {DEVICE_BUS_NETWORK, "AoE, "},
                               {DEVICE_BUS_IDE2, "SATA, "},   {DEVICE_BUS_RAM, "Memory, "},
                               {DEVICE_BUS_CARD, "MMC/SD, "}, {DEVICE_BUS_FLASH, "---, "}};
    const auto bus = std::ranges::find(buses, type & DEVICE_BUS_MASK, &named::bits);
    std::string text = bus == std::end(buses) ? "Unknown interface, " : bus->name;
    text += type & DEVICE_FIXED       ? "Fixed, "
            : type & DEVICE_REMOVABLE ? "Removable media, "
                                      : "Removable device, ";
    return text + ((type & DEVICE_BUS_MASK) == DEVICE_BUS_RAM    ? "RAM disk"
                   : (type & DEVICE_BUS_MASK) == DEVICE_BUS_CARD ? "SD card"
                                                                 : "Hard disk");
}

void add_disks(group disks) {
    constexpr int attributes[] = {1, 5, 7, 190, 194, 195};
    const std::vector<fs_device_info> all = fs_device_list(DEVICE_ANY_DISK, true);
    disks.add(1, int32_t(all.size()));
    for (size_t row = 1; row <= all.size(); ++row) {
        const fs_device_info& disk = all[row - 1];
        disk_statistics told;
        open_device device;
        if (device.open(disk.name) != 0 || device.ioctl(IOC_GET_STATISTICS, &told) < 0) {
            told = {};
        }
        const int32_t figures[13] = {int32_t(told.age_ms),
                                     int32_t(told.read_bytes >> 20),
                                     int32_t(told.written_bytes >> 20),
                                     int32_t(told.reads),
                                     int32_t(told.writes),
                                     int32_t(told.read_busy_us / 1000),
                                     int32_t(told.write_busy_us / 1000)};
        disks.cell(2, 1, row, int32_t(row));
        disks.cell(2, 2, row, disk.name);
        for (size_t i = 0; i < std::size(figures); ++i) {
            disks.cell(2, 3 + i, row, figures[i]);
        }
        disks.cell(2, 16, row, describe(disk.type));
        disks.cell(3, 1, row, int32_t(row));
        disks.cell(3, 2, row, disk.name);
        for (size_t i = 0; i < std::size(attributes); ++i) {
            disks.cell(3, 3 + i, row, drive_mgr_get_smart_attr(disk.name, attributes[i], true));
        }
    }
}

std::string tenths(int value) {
    return strprintf("%2d.%1d", value / 10, value % 10);
}

void add_processor(group processor) {
    processor.add(1, 1);
    processor.cell(2, 1, 1, 1);
    processor.cell(2, 2, 1, config.product_name);
    processor.cell(2, 3, 1, config.version);
    processor.cell(2, 4, 1, tenths(load));
    processor.cell(2, 5, 1, tenths(0));
    processor.add(3, 1);
    processor.cell(4, 1, 1, 1);
    for (unsigned long column = 2; column <= 7; ++column) {
        processor.cell(4, column, 1, 0);
    }
}

void add_recordings(group recordings) {
    const std::vector<realm_facts> realms = fs_get_realms();
    const store_totals totals = fs_get_totals();
    recordings.add(1, int32_t(realms.size()));
    for (size_t row = 1; row <= realms.size(); ++row) {
        const realm_facts& realm = realms[row - 1];
        recordings.cell(2, 1, row, int32_t(row));
        recordings.cell(2, 2, row, realm.path);
        recordings.cell(2, 3, row, realm.nfiles);
        recordings.cell(2, 4, row, int32_t(realm.domain));
        recordings.cell(2, 5, row, int32_t(realm.disabled));
    }
    recordings.add(3, totals.storage_mb);
    recordings.add(4, totals.partitions);
    recordings.add(5, totals.protected_now);
    recordings.add(6, int32_t(fs_get_write_losses(domain_number::primary).blocks));
}

snmp_object_list read_all() {
    snmp_object_list all;
    add_memory({all, {1, 1}});
    add_threads({all, {2}});
    add_version({all, {2, 100}});
    add_counters({all, {3, 1}}, "Alarms", {0, 1, 2, 3, 4, 5, 7, 8, 11});
    add_counters({all, {3, 2}}, "Cameras", {12, 13});
    group cameras(all, {3, 2});
    const mask64 failed = camfail_get_mask();
    cameras.add(5, strprintf("%08X", failed.low));
    cameras.add(6, strprintf("%08X", failed.high));
    add_counters({all, {3, 3}}, "Detector", {15, 16, 17});
    add_disks({all, {4}});
    add_processor({all, {5}});
    add_recordings({all, {6}});
    return all;
}

// What the unit's threads took since the last second
void measure_load(int32_t, uintptr_t) {
    static clock_t used = std::clock();
    static auto at = std::chrono::steady_clock::now();
    const clock_t used_now = std::clock();
    const auto now = std::chrono::steady_clock::now();
    const double seconds = std::chrono::duration<double>(now - at).count();
    const double processors = std::max(1u, std::thread::hardware_concurrency());
    load = int(1000 * (double(used_now - used) / CLOCKS_PER_SEC) / std::max(seconds, 0.001) / processors);
    used = used_now;
    at = now;
}

} // namespace

snmp_object_list snmp_objects() {
    static std::mutex lock;
    static snmp_object_list last;
    static std::chrono::steady_clock::time_point read_at;
    std::lock_guard guard(lock);
    const auto now = std::chrono::steady_clock::now();
    if (last.empty() || now - read_at > 1s) {
        last = read_all();
        read_at = now;
    }
    return last;
}

void cpu_load_init() {
    timerfn_add_second_hook(measure_load, 0);
    tn_cmd_add(
        "CPUPROF",
        [](tn_session&) {
            console_printf("CPU%d: Master %s, Slave %s\r\n", 0, tenths(load).c_str(), tenths(0).c_str());
        },
        "CPU Profile\r\n");
}
