#include "archive/wholepartition.h"

#include "archive/copiedpartition.h"
#include "base/bytes.h"
#include "base/errors.h"
#include "store/sections.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace {

class whole_file : public copied_partition {
  public:
    using copied_partition::copied_partition;
    int open();
    int64_t read(int64_t position, void* buffer, size_t size) override;
    int status(sys::file_status& status) override {
        status = {};
        status.mode = sys::mode_regular | sys::mode_all_permissions;
        status.size = data_end + index.size;
        status.modified = last_time;
        return 0;
    }

  private:
    void move_index();
    bool read_sectors(int64_t position, uint8_t* to, size_t size);

    contiguous_file partition;
    std::array<uint8_t, SECTOR_SIZE> table; // of the sections: the only bytes that differ
    section_entry index = {};               // where the partition has it
    int64_t data_end = 0;
    int64_t last_time = 0;
};

int whole_file::open() {
    partition_sections sections;
    if (partition.open(path, false) != 0 || partition.read(0, table.data(), table.size()) != 0 ||
        read_sections(partition, sections) != 0) {
        return sys::failure();
    }
    index = sections.of[SECTION_INDEX];
    if (index.size == 0) {
        return sys::ebadformat; // it isn't closed: nobody would find anything in its copy
    }
    for (const section_entry& section : sections.of) {
        const int64_t end = int64_t(whole_sectors(uint64_t(section.offset) + section.size));
        data_end = section.offset < index.offset ? std::max(data_end, end) : data_end;
    }
    data_end = std::min<int64_t>(data_end, index.offset);
    last_time = sections.data.last_time;
    move_index();
    return 0;
}

void whole_file::move_index() {
    for (size_t at = sizeof(partition_header); at + sizeof index <= table.size(); at += sizeof index) {
        if (std::memcmp(&table[at], &index, sizeof index) == 0) {
            store(&table[at], section_entry{index.type, uint32_t(data_end), index.size});
            return;
        }
    }
}

// What can't be read is zeros.
bool whole_file::read_sectors(int64_t position, uint8_t* to, size_t size) {
    bool has_all = true;
    for (size_t piece; size > 0; position += int64_t(piece), to += piece, size -= piece) {
        piece = std::min(size, SECTOR_SIZE - size_t(position) % SECTOR_SIZE);
        if (partition.read(position, to, piece) != 0) {
            std::fill_n(to, piece, uint8_t(0));
            has_all = false;
        }
    }
    return has_all || passes_damage();
}

int64_t whole_file::read(int64_t position, void* buffer, size_t size) {
    const struct {
        int64_t end;
        int64_t moved; // to where the partition has it
    } parts[] = {{data_end, 0}, {data_end + index.size, index.offset - data_end}};
    auto* const to = static_cast<uint8_t*>(buffer);
    size_t done = 0;
    for (const auto& [end, moved] : parts) {
        const int64_t at = position + int64_t(done);
        const size_t piece = size_t(std::clamp<int64_t>(end - at, 0, int64_t(size - done)));
        if (piece > 0 && partition.read(at + moved, to + done, piece) != 0 &&
            !read_sectors(at + moved, to + done, piece)) {
            return -sys::failure();
        }
        done += piece;
    }
    if (position < int64_t(table.size())) {
        std::copy_n(&table[size_t(position)], std::min(done, table.size() - size_t(position)), to);
    }
    return int64_t(done);
}

} // namespace

int open_whole_partition(const std::string& partition, std::unique_ptr<open_file>& file) {
    auto whole = std::make_unique<whole_file>(partition);
    const int error = whole->open();
    file = std::move(whole);
    return error;
}
