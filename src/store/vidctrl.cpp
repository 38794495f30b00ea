#include "store/vidctrl.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "fs/wholefile.h"
#include "os/log.h"
#include "store/records.h"

#include <algorithm>

namespace {

constexpr size_t LINE = 64;
constexpr int MAX_PARTITIONS = 1 << 20;

std::string control_path(const std::string& realm) {
    return realm + "/vidctrl.dat";
}
std::string order_path(const std::string& realm) {
    return realm + "/vidorder.dat";
}

std::string protection_path(const std::string& realm) {
    return realm + "/vidprot.dat";
}

std::string padded(std::string line) {
    line.resize(LINE - 1, ' ');
    return line + '\n';
}

std::string header_line(const control_header& header) {
    return padded(strprintf("%d, %d, %d, %d, %d, 210", header.nfiles, header.filesize, header.file,
                            header.last_write, header.entries));
}

std::string record_line(const partition_record& record) {
    return padded(strprintf("%d, %d, %d, %d, %08X%08X", record.start_time, record.end_time, record.protect,
                            record.entries, record.camera_mask.high, record.camera_mask.low));
}

// The numbers that a line begins with, between commas or blanks; how many there are.
template <size_t COUNT> size_t take_numbers(std::string_view& line, int32_t (&numbers)[COUNT]) {
    for (size_t i = 0; i < COUNT; ++i) {
        const std::optional<int32_t> number = take_number<int32_t>(line);
        if (!number) {
            return i;
        }
        numbers[i] = *number;
        line.remove_prefix(std::min(line.find_first_not_of(", "), line.size()));
    }
    return COUNT;
}

bool parse_record(std::string_view line, partition_record& record) {
    int32_t numbers[4];
    if (take_numbers(line, numbers) != 4) {
        return false;
    }
    record = {numbers[0], numbers[1], numbers[2], numbers[3], {}, 0};
    const std::string_view mask = line.substr(0, line.find_first_not_of("0123456789ABCDEFabcdef"));
    record.camera_mask = mask64_from_hex(mask);
    return !mask.empty() && mask.size() <= 16;
}

// Sectors that can't be read leave zeros. False when there is nothing else.
bool read_what_is_left(const std::string& path, std::string& text) {
    const int file = sys::open(path.c_str(), sys::open_read);
    sys::file_status status;
    bool found = false;
    text.assign(file >= 0 && sys::fstat(file, &status) == 0 ? size_t(status.size) : 0, '\0');
    for (size_t at = 0; at < text.size(); at += SECTOR_SIZE) {
        const size_t size = std::min<size_t>(SECTOR_SIZE, text.size() - at);
        found |= sys::lseek(file, int64_t(at), SEEK_SET) >= 0 && sys::read(file, &text[at], size) > 0;
    }
    sys::close(file);
    return found;
}

class control_file {
  public:
    control_file(const std::string& path, uint32_t flags) : file(sys::open(path.c_str(), flags)) {}
    ~control_file() { finish(); }
    control_file(const control_file&) = delete;
    control_file& operator=(const control_file&) = delete;

    void put(int64_t position, const void* data, size_t size) {
        good = good && sys::lseek(file, position, SEEK_SET) == position &&
               sys::write(file, data, size) == ssize_t(size);
    }
    void put(int64_t position, const std::string& text) { put(position, text.data(), text.size()); }

    bool finish() { // durable, if it is true
        if (file >= 0) {
            good = good && sys::fsync(file) == 0;
            good = sys::close(file) == 0 && good;
            file = -1;
        }
        return good;
    }

  private:
    int file;
    bool good = file >= 0;
};

template <class T> std::vector<T> items_of(const std::string& text) {
    std::vector<T> items(text.size() / sizeof(T));
    text.copy(reinterpret_cast<char*>(items.data()), items.size() * sizeof(T));
    return items;
}

template <class T> bool write_items(const std::string& path, const std::vector<T>& items) {
    control_file file(path, sys::open_write | sys::open_create | sys::open_truncate);
    file.put(0, items.data(), sizeof(T) * items.size());
    return file.finish();
}

// Most recordings aren't protected: they cost no write.
void update_protection(const std::string& realm, const std::vector<control_line>& lines) {
    const auto was_protected = [](const control_line& line) { return line.record.protect != PROTECT_NEVER; };
    if (std::ranges::none_of(lines, was_protected)) {
        return;
    }
    control_file file(protection_path(realm), sys::open_write | sys::open_create);
    for (const control_line& line : lines) {
        const kept_protection kept = {line.order, line.record.protect};
        file.put(int64_t(sizeof kept) * line.file, &kept, sizeof kept);
    }
}

} // namespace

control_data parse_control(std::string_view text) {
    control_data control;
    const std::string_view first = text.substr(0, text.find('\n'));
    control.old_style = first.find(',') == first.npos;
    std::string_view numbers = first;
    int32_t header[5];
    if (take_numbers(numbers, header) == 5 && header[0] >= 0 && header[1] > 0 &&
        header[0] <= MAX_PARTITIONS) {
        control.header = {header[0], header[1], header[2], header[3], header[4]};
    } else if (!control.old_style && text.size() > LINE) {
        control.header.nfiles = int(std::min<size_t>(text.size() / LINE - 1, MAX_PARTITIONS));
    }
    control.records.resize(size_t(control.header.nfiles));
    size_t start = control.old_style ? first.size() + 1 : LINE;
    for (int file = 0; file < control.header.nfiles; ++file) {
        const std::string_view line = text.substr(std::min(start, text.size()), LINE - 1);
        const size_t length = line.find('\n');
        const bool cut_off = !control.old_style && line.size() < LINE - 1;
        if (cut_off || !parse_record(line.substr(0, length), control.records[size_t(file)])) {
            control.lost.push_back(file);
        }
        start += control.old_style && length != line.npos ? length + 1 : LINE;
    }
    return control;
}

control_state read_control(const std::string& realm, control_data& control) {
    const std::string path = control_path(realm);
    sys::file_status status;
    if (sys::stat(path.c_str(), &status) != 0 && sys::error() == sys::enoent) {
        return control_state::missing;
    }
    std::string text;
    if (!read_whole_file(path.c_str(), text) && !read_what_is_left(path, text)) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Couldn't open (1) %s for reading\n", path.c_str());
        return control_state::unreadable;
    }
    control = parse_control(text);
    if (control.header.filesize == 0 || control.records.empty() || !control.lost.empty()) {
        log_printf(LOG_DEBUG, "FSIMAGEP: Couldn't read control file parameters\n");
        return control_state::damaged;
    }
    log_printf(LOG_DEBUG, "FSIMAGEP: master index nfiles = %d\n", control.header.nfiles);
    return control_state::good;
}

bool create_control(const std::string& realm, const control_data& control) {
    std::string text = header_line(control.header);
    const partition_record fresh;
    for (const partition_record& record : control.records) {
        text += record.start_time == 0 && record.protect == 0 ? padded("0, 0, 0, 0, 0") : record_line(record);
    }
    control_file file(control_path(realm), sys::open_write | sys::open_create | sys::open_truncate);
    file.put(0, text);
    if (!file.finish()) {
        log_printf(LOG_DEBUG, "FSIMAGEP: build_ctrl() Couldn't open %s for writing\n",
                   control_path(realm).c_str());
        return false;
    }
    return true;
}

bool read_order(const std::string& realm, std::vector<uint32_t>& order) {
    std::string text;
    const bool found = read_whole_file(order_path(realm).c_str(), text);
    clear_lost_sectors(text); // or those partitions would be the newest for ever
    order = items_of<uint32_t>(text);
    return found;
}

bool write_order(const std::string& realm, const std::vector<uint32_t>& order) {
    return write_items(order_path(realm), order);
}

std::vector<kept_protection> read_protection(const std::string& realm) {
    std::string text;
    read_whole_file(protection_path(realm).c_str(), text);
    return items_of<kept_protection>(text);
}

bool write_protection(const std::string& realm, const std::vector<kept_protection>& protection) {
    return write_items(protection_path(realm), protection);
}

bool update_control(const std::string& realm, const control_header& header,
                    const std::vector<control_line>& lines) {
    update_protection(realm, lines);
    control_file order(order_path(realm), sys::open_write | sys::open_create);
    control_file control(control_path(realm), sys::open_write);
    for (const control_line& line : lines) {
        order.put(int64_t(sizeof line.order) * line.file, &line.order, sizeof line.order);
        control.put(int64_t(LINE) * (line.file + 1), record_line(line.record));
    }
    control.put(0, header_line(header));
    if (!order.finish() || !control.finish()) {
        log_printf(LOG_DEBUG, "FSIMAGEP: update_ctrl() Couldn't open %s for writing\n",
                   control_path(realm).c_str());
        return false;
    }
    return true;
}
