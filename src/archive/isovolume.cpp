#include "archive/isovolume.h"

#include "base/bytes.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>
#include <ctime>

namespace {

constexpr uint8_t FOLDER = 2;
constexpr size_t NAME = 33; // in a record

void store_both(uint8_t* place, uint32_t number) {
    store(place, number);
    store_be(place + 4, number);
}
void store_both16(uint8_t* place, uint16_t number) {
    store(place, number);
    store_be(place + 2, number);
}

void store_date(uint8_t* place, int64_t time) {
    const time_t seconds = time_t(time);
    std::tm date{};
    gmtime_r(&seconds, &date);
    const int fields[] = {
        date.tm_year, date.tm_mon + 1, date.tm_mday, date.tm_hour, date.tm_min, date.tm_sec, 0};
    std::ranges::copy(fields, place);
}

std::vector<uint8_t> record_of(const iso_node& node, const std::string& name) {
    std::vector<uint8_t> record((name.size() & ~size_t(1)) + 34);
    record[0] = uint8_t(record.size());
    store_both(&record[2], node.extent);
    store_both(&record[10], node.size);
    store_date(&record[18], node.time);
    record[25] = node.is_folder ? FOLDER : 0;
    store_both16(&record[28], 1);
    record[32] = uint8_t(name.size());
    std::ranges::copy(name, record.begin() + NAME);
    return record;
}

void store_text(uint8_t* place, size_t size, const std::string& text = "") {
    std::memset(place, ' ', size);
    text.copy(reinterpret_cast<char*>(place), size);
}

} // namespace

std::vector<uint8_t> iso_descriptors(iso_image& image, const std::string& created) {
    std::vector<uint8_t> bytes(2 * ISO_BLOCK);
    uint8_t* const primary = bytes.data();
    std::memcpy(primary, "\1CD001\1", 7);
    store_text(primary + 40, 32, image.volume);
    store_both(primary + 80, image.used() - ISO_PADDING);
    store_both16(primary + 120, 1);
    store_both16(primary + 124, 1);
    store_both16(primary + 128, ISO_BLOCK);
    store_both(primary + 132, image.table_bytes);
    store(primary + 140, ISO_TABLES);
    store_be(primary + 148, ISO_TABLES + iso_blocks(image.table_bytes));
    std::ranges::copy(record_of(image.root, image.root.name), primary + 156);
    store_text(primary + 190, 4 * 128 + 3 * 37); // nobody has named himself
    const std::string dates[] = {created + "00", std::string(16, '0'), std::string(16, '0'),
                                 std::string(16, '0')};
    for (size_t i = 0; i < std::size(dates); ++i) {
        std::ranges::copy(dates[i], primary + 813 + 17 * i); // behind each its offset from GMT
    }
    primary[881] = 1;
    std::memcpy(primary + ISO_BLOCK, "\377CD001\1", 7);
    return bytes;
}

std::vector<uint8_t> iso_path_table(iso_image& image, bool big_endian) {
    std::vector<uint8_t> bytes;
    for (const iso_node* folder : iso_folders(image)) {
        std::vector<uint8_t> entry((folder->name.size() + 9) & ~size_t(1));
        entry[0] = uint8_t(folder->name.size());
        const auto parent = uint16_t(folder->parent->number);
        if (big_endian) {
            store_be(&entry[2], folder->extent);
            store_be(&entry[6], parent);
        } else {
            store(&entry[2], folder->extent);
            store(&entry[6], parent);
        }
        std::ranges::copy(folder->name, entry.begin() + 8);
        bytes.insert(bytes.end(), entry.begin(), entry.end());
    }
    bytes.resize(size_t(iso_blocks(bytes.size())) * ISO_BLOCK);
    return bytes;
}

std::vector<uint8_t> iso_folder_records(const iso_node& folder) {
    std::vector<uint8_t> bytes;
    const auto add = [&](const std::vector<uint8_t>& record) {
        const size_t left = ISO_BLOCK - bytes.size() % ISO_BLOCK;
        bytes.resize(bytes.size() + (record.size() > left ? left : 0));
        bytes.insert(bytes.end(), record.begin(), record.end());
    };
    add(record_of(folder, std::string(1, '\0')));
    add(record_of(*folder.parent, "\1"));
    for (const auto& child : folder.children) {
        add(record_of(*child, child->name));
    }
    bytes.resize(size_t(iso_blocks(bytes.size())) * ISO_BLOCK);
    return bytes;
}

// Lead-in, pre-gap, the track and its end, at minute, second and frame
std::vector<uint8_t> iso_cue_sheet(uint32_t blocks) {
    const uint32_t end = blocks + ISO_PRE_GAP;
    const uint8_t sheet[][8] = {
        {0x41, 0x00, 0x00, 0x01, 0, 0, 0, 0},
        {0x41, 0x01, 0x00, 0x10, 0, 0, 0, 0},
        {0x41, 0x01, 0x01, 0x10, 0, 0, 2, 0},
        {0x41, 0xAA, 0x01, 0x01, 0, uint8_t(end / 4500), uint8_t(end / 75 % 60), uint8_t(end % 75)},
    };
    return {&sheet[0][0], &sheet[0][0] + sizeof sheet};
}
