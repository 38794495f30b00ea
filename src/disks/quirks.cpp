#include "disks/quirks.h"

#include "base/files.h"
#include "base/text.h"
#include "os/log.h"

#include <cstdio>
#include <memory>
#include <mutex>
#include <vector>

namespace {

constexpr size_t VENDOR_WIDTH = 20;
constexpr size_t PRODUCT_WIDTH = 40;
constexpr size_t LONGEST_ID = 20;
constexpr size_t TYPE_WIDTH = 10; // "0x00000000"

struct quirk_entry {
    uint32_t type = 0;
    std::string vendor;
    std::string product;
    uint32_t value = 0;
    bool operator==(const quirk_entry&) const = default;
};

struct column_widths {
    size_t vendor, product;
};

using stream = std::unique_ptr<FILE, int (*)(FILE*)>;

std::mutex lock;
std::vector<quirk_entry> table;

std::string stripped(std::string_view id) {
    std::string text(id.substr(0, LONGEST_ID));
    str_trim_right(text);
    return text;
}

std::string file_name(const std::string& drive) {
    return drive + "/SYS_DATA/DEVQUIRKS.DAT";
}

stream open_stream(const std::string& path, const char* mode) {
    return {sys::fopen(path.c_str(), mode), fclose};
}

bool read_line(FILE* file, std::string& line) {
    char text[257];
    if (!fgets(text, sizeof text, file)) {
        return false;
    }
    line = text;
    line.erase(line.find_last_not_of("\r\n") + 1);
    return true;
}

// A column's name and padding between two slashes fix its width.
bool parse_header(std::string_view line, column_widths& widths) {
    constexpr std::string_view first = "DEVICETYPE/";
    auto take = [&](std::string_view name, size_t& width) {
        width = line.find('/');
        if (width == line.npos || !line.starts_with(name) ||
            line.find_first_not_of(' ', name.size()) != width) {
            return false;
        }
        line.remove_prefix(width + 1);
        return true;
    };
    if (!line.starts_with(first)) {
        return false;
    }
    line.remove_prefix(first.size());
    return take("VENDOR_ID", widths.vendor) && take("PRODUCT_ID", widths.product) &&
           line.starts_with("QUIRKVALUE");
}

bool parse_entry(const std::string& line, const column_widths& widths, quirk_entry& entry) {
    size_t vendor = TYPE_WIDTH + 1;
    size_t product = vendor + widths.vendor + 1;
    size_t value = product + widths.product + 1;
    if (line.size() <= value || line[vendor - 1] != '/' || line[product - 1] != '/' ||
        line[value - 1] != '/') {
        return false;
    }
    entry.vendor = stripped(std::string_view(line).substr(vendor, widths.vendor));
    entry.product = stripped(std::string_view(line).substr(product, widths.product));
    return sscanf(line.c_str(), "%x", &entry.type) == 1 &&
           sscanf(line.c_str() + value, "%x", &entry.value) == 1;
}

bool same_as_file(const std::string& path, const std::vector<quirk_entry>& entries) {
    stream file = open_stream(path, "r");
    std::string line;
    column_widths widths;
    if (!file || !read_line(file.get(), line) || !parse_header(line, widths)) {
        return false;
    }
    for (const quirk_entry& known : entries) {
        quirk_entry entry;
        if (!read_line(file.get(), line) || !parse_entry(line, widths, entry) || entry != known) {
            return false;
        }
    }
    return true;
}

// Files are read and written without the lock: their disk may ask for its own quirks meanwhile.
std::vector<quirk_entry> known_quirks() {
    std::lock_guard guard(lock);
    return table;
}

quirk_entry* find_entry(uint32_t type, const std::string& vendor, const std::string& product) {
    for (quirk_entry& entry : table) {
        if (entry.type == type && entry.vendor == vendor && entry.product == product) {
            return &entry;
        }
    }
    return nullptr;
}

} // namespace

int device_quirks_lookup(uint32_t type, std::string_view vendor, std::string_view product, uint32_t& value) {
    std::lock_guard guard(lock);
    const quirk_entry* entry = find_entry(type, stripped(vendor), stripped(product));
    if (!entry) {
        return sys::enoent;
    }
    value = entry->value;
    return 0;
}

void device_quirks_add(uint32_t type, std::string_view vendor, std::string_view product, uint32_t value) {
    std::lock_guard guard(lock);
    quirk_entry added = {type, stripped(vendor), stripped(product), value};
    if (quirk_entry* entry = find_entry(type, added.vendor, added.product)) {
        entry->value = value;
    } else {
        table.push_back(std::move(added));
    }
}

int device_quirks_load(const std::string& drive) {
    log_printf(LOG_DEBUG, "DEV_QUIRK: device_quirks_load %s\n", drive.c_str());
    stream file = open_stream(file_name(drive), "r");
    if (!file) {
        int error = sys::failure();
        log_printf(LOG_DEBUG, "DEV_QUIRK: device_quirks_load, no quirks file on %s\n", drive.c_str());
        return error;
    }
    std::string line;
    if (!read_line(file.get(), line)) {
        log_printf(LOG_DEBUG, "DEV_QUIRK: device_quirks_load, empty quirks file on %s\n", drive.c_str());
        return sys::ebadformat;
    }
    column_widths widths;
    if (!parse_header(line, widths)) {
        log_printf(LOG_DEBUG, "DEV_QUIRK: device_quirks_load, invalid format for quirks file on %s\n",
                   drive.c_str());
        return sys::ebadformat;
    }
    while (read_line(file.get(), line)) {
        if (quirk_entry entry; parse_entry(line, widths, entry)) {
            device_quirks_add(entry.type, entry.vendor, entry.product, entry.value);
        }
    }
    log_printf(LOG_DEBUG, "DEV_QUIRK: device_quirks_load, %s, quirks file loaded okay\n", drive.c_str());
    log_printf(LOG_DEBUG, "DEV_QUIRK: %d entries in quirks database\n", int(known_quirks().size()));
    return 0;
}

int device_quirks_save(const std::string& drive) {
    const std::vector<quirk_entry> entries = known_quirks();
    std::string path = file_name(drive);
    if (entries.empty() || same_as_file(path, entries)) {
        return 0;
    }
    stream file = open_stream(path, "w");
    if (!file) {
        return sys::failure();
    }
    fprintf(file.get(), "DEVICETYPE/%-*s/%-*s/QUIRKVALUE\n", int(VENDOR_WIDTH), "VENDOR_ID",
            int(PRODUCT_WIDTH), "PRODUCT_ID");
    for (const quirk_entry& entry : entries) {
        fprintf(file.get(), "0x%8.8X/%-*s/%-*s/0x%8.8X\n", entry.type, int(VENDOR_WIDTH),
                entry.vendor.c_str(), int(PRODUCT_WIDTH), entry.product.c_str(), entry.value);
    }
    return fclose(file.release()) == 0 ? 0 : sys::failure();
}
