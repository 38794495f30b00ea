#include "archive/chosencameras.h"

#include "archive/copiedpartition.h"
#include "base/bytes.h"
#include "pictures/audiochannels.h"
#include "store/partitionreader.h"
#include "store/records.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int64_t FIRST_BLOCK = 2 * SECTOR_SIZE;

// A partition file: its headers, the chosen blocks, and an index of them.
class chosen_file : public copied_partition {
  public:
    using copied_partition::copied_partition;
    int open(mask64 cameras);
    int64_t read(int64_t position, void* buffer, size_t size) override;
    int status(sys::file_status& status) override {
        status = {};
        status.mode = sys::mode_regular | sys::mode_all_permissions;
        status.size = index_place() + int64_t(index.size());
        status.modified = headers_time;
        return 0;
    }

  private:
    void add(const index_info& info, data_header& data);
    int64_t index_place() const { return int64_t(whole_sectors(uint64_t(data_end))); }
    size_t read_block(int64_t position, char* buffer, size_t size);

    struct chosen_block {
        int64_t place; // in this file
        index_info info;
    };
    partition_reader partition;
    std::vector<chosen_block> blocks;
    int64_t data_end = FIRST_BLOCK;
    int64_t headers_time = 0;
    std::vector<uint8_t> headers = std::vector<uint8_t>(FIRST_BLOCK);
    std::vector<uint8_t> index;

    const chosen_block* current = nullptr; // whose bytes these are
    std::vector<uint8_t> bytes;
};

void chosen_file::add(const index_info& info, data_header& data) {
    blocks.push_back({data_end, info});
    index_entry entry{};
    entry.offset = uint32_t(data_end - SECTOR_SIZE);
    entry.length = info.length;
    entry.time = info.time;
    entry.camera = uint32_t(info.camera - 1) | uint32_t(info.source) << 8;
    entry.flags = info.flags;
    entry.utc_offset = int16_t(info.utc_offset);
    std::ranges::copy(info.activity, entry.activity);
    entry.frame = info.frame;
    entry.ms = uint16_t(info.ms);
    const size_t place = index.size();
    index.resize(place + sizeof entry);
    store(&index[place], entry);
    data.first_time = data.blocks++ == 0 ? info.time : std::min(data.first_time, info.time);
    data.last_time = std::max(data.last_time, info.time);
    data_end += info.length;
}

int chosen_file::open(mask64 cameras) {
    if (partition.open(path) != 0) {
        return sys::failure();
    }
    data_header data = {DATA_MAGIC_NO, 0, 0, 0, 0, 0, SECTOR_SIZE - sizeof(data_header), BLOCK_KINDS, {}};
    index.resize(SECTOR_SIZE);
    const int entries = partition.entries();
    const mask64 sounds = audio_channels_of(cameras);
    for (int i = 0; i < entries; ++i) {
        index_info info;
        if (!partition.get_index_info(i, info) || info.length == 0) {
            lacks_some = true; // the entry can't be read
        } else if (!(info.flags & INDEX_LAYOUT) &&
                   (info.flags & INDEX_AUDIO ? sounds : cameras).has(info.camera)) {
            add(info, data);
        }
    }
    store(index.data(), index_header{INDEX_MAGIC_NO, data.blocks, sizeof(index_entry), 0, WRITTEN_INDEX_TYPE,
                                     SECTOR_SIZE - sizeof(index_header)});
    index.resize(whole_sectors(index.size()));
    std::ranges::fill(data.cameras, cameras);
    headers_time = data.last_time;
    const section_entry sections[] = {
        {SECTION_DATA, SECTOR_SIZE, uint32_t(data_end - SECTOR_SIZE)},
        {SECTION_INDEX, uint32_t(index_place()), uint32_t(index.size())},
    };
    store(headers.data(),
          partition_header{PARTITION_MAGIC_NO, 0, data.first_time, data.last_time, 0,
                           SECTOR_SIZE - sizeof(partition_header) - sizeof sections, std::size(sections)});
    std::memcpy(&headers[sizeof(partition_header)], sections, sizeof sections);
    store(&headers[SECTOR_SIZE], data);
    return 0;
}

// From the block at this position; nothing when it has been written over.
size_t chosen_file::read_block(int64_t position, char* buffer, size_t size) {
    const auto next = std::ranges::upper_bound(blocks, position, {}, &chosen_block::place);
    const chosen_block& block = *std::prev(next);
    if (current != &block) {
        current = nullptr;
        if (partition.read_block(block.info, bytes) != 0) {
            if (!passes_damage()) {
                return 0;
            }
            bytes.assign(block.info.length, 0);
        }
        current = &block;
    }
    const size_t begin = size_t(position - block.place);
    const size_t taken = std::min(size, bytes.size() - begin);
    std::memcpy(buffer, &bytes[begin], taken);
    return taken;
}

int64_t chosen_file::read(int64_t position, void* buffer, size_t size) {
    const int64_t place_of_index = index_place();
    const int64_t end = place_of_index + int64_t(index.size());
    char* to = static_cast<char*>(buffer);
    size_t done = 0;
    const auto copy = [&](const std::vector<uint8_t>& from, int64_t begin) {
        const size_t taken = std::min(size - done, from.size() - size_t(begin));
        std::memcpy(to + done, &from[size_t(begin)], taken);
        return taken;
    };
    for (int64_t at; done < size && (at = position + int64_t(done)) < end;) {
        size_t taken;
        if (at < FIRST_BLOCK) {
            taken = copy(headers, at);
        } else if (at >= place_of_index) {
            taken = copy(index, at - place_of_index);
        } else if (at >= data_end) {
            taken = std::min(size - done, size_t(place_of_index - at));
            std::memset(to + done, 0, taken);
        } else if ((taken = read_block(at, to + done, size - done)) == 0) {
            return -sys::eio;
        }
        done += taken;
    }
    return int64_t(done);
}

} // namespace

int open_chosen_cameras(const std::string& partition, mask64 cameras, std::unique_ptr<open_file>& file) {
    auto chosen = std::make_unique<chosen_file>(partition);
    const int error = chosen->open(cameras);
    file = std::move(chosen);
    return error;
}
