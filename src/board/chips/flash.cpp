#include "board/chips/flash.h"

#include "board/hostfile.h"
#include "board/options.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <random>
#include <sstream>
#include <vector>

namespace {

struct flash_partition {
    const char* name;
    int64_t size;
};

constexpr flash_partition partitions[] = {
    {"RedBoot", 512 << 10},
    {"calibration", 64 << 10},
    {"calibration2", 64 << 10},
};

std::mutex flash_lock;
std::mutex settings_lock;

std::string path_of(const std::string& name) {
    return options.data + "/flash/" + name;
}

bool make_blank(const std::string& name) {
    return host_replace(path_of(name), std::string(size_t(flash_size(name)), '\xFF'));
}

bool open_partition(const std::string& name, size_t end, host_file& file) {
    return int64_t(end) <= flash_size(name) && file.open(path_of(name));
}

using settings_map = std::map<std::string, std::string>;

// False when there are some that can't be read: they must not be replaced.
bool read_settings(settings_map& settings) {
    std::string text;
    if (host_exists(path_of("settings")) && !host_read(path_of("settings"), text)) {
        return false;
    }
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        if (const size_t equals = line.find('='); equals != std::string::npos) {
            settings[line.substr(0, equals)] = line.substr(equals + 1);
        }
    }
    return true;
}

// Every unit has an address of its own, from the range for addresses that no manufacturer gave out.
std::string new_mac() {
    std::random_device random;
    char text[18];
    snprintf(text, sizeof text, "02:10:20:%02X:%02X:%02X", random() & 0xFF, random() & 0xFF, random() & 0xFF);
    return text;
}

} // namespace

bool flash_open(std::string& problem) {
    bool made = host_make_folder(options.data + "/flash");
    for (const flash_partition& partition : partitions) {
        const std::string path = path_of(partition.name);
        host_file file;
        if (made && host_exists(path) && file.open(path) && file.size() != partition.size) {
            flash_set_aside(partition.name);
        }
        made = made && (host_exists(path) || make_blank(partition.name));
    }
    if (made && !host_exists(path_of("settings"))) {
        made = boot_setting_set("eth0_esa", new_mac());
    }
    if (!made) {
        problem = "The flash can't be made: " + host_problem() + ".";
    }
    return made;
}

int64_t flash_size(const std::string& partition) {
    const auto found = std::find_if(std::begin(partitions), std::end(partitions),
                                    [&](const flash_partition& row) { return partition == row.name; });
    return found == std::end(partitions) ? -1 : found->size;
}

bool flash_read(const std::string& partition, size_t offset, std::span<uint8_t> data) {
    std::lock_guard guard(flash_lock);
    host_file file;
    return open_partition(partition, offset + data.size(), file) && file.read(offset, data);
}

bool flash_write(const std::string& partition, size_t offset, std::span<const uint8_t> data) {
    std::lock_guard guard(flash_lock);
    host_file file;
    return open_partition(partition, offset + data.size(), file) && file.write(offset, data) && file.sync();
}

bool flash_erase(const std::string& partition, size_t length) {
    return flash_write(partition, 0, std::vector<uint8_t>(length, 0xFF));
}

void flash_set_aside(const std::string& partition) {
    std::lock_guard guard(flash_lock);
    if (host_set_aside(path_of(partition), "The flash partition " + partition)) {
        make_blank(partition);
    }
}

bool boot_setting_get(const std::string& key, std::string& value) {
    std::lock_guard guard(settings_lock);
    settings_map settings;
    read_settings(settings);
    const auto found = settings.find(key);
    if (found == settings.end()) {
        return false;
    }
    value = found->second;
    return true;
}

bool boot_setting_set(const std::string& key, const std::string& value) {
    std::lock_guard guard(settings_lock);
    settings_map settings;
    if (!read_settings(settings)) {
        return false;
    }
    settings[key] = value;
    std::string text;
    for (const auto& [name, setting] : settings) {
        text += name + "=" + setting + "\n";
    }
    return host_replace(path_of("settings"), text);
}
