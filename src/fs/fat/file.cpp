#include "fs/fat/file.h"

#include "base/errors.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace fat {

namespace {

using namespace std::chrono_literals;

constexpr auto AFTER_WRITE = 2s; // a file that stays open is made durable now and then
constexpr size_t SMALL = 16384;  // transfers that go through a buffer as a whole when they aren't aligned
constexpr std::array<uint8_t, 65536> zeros{};

class file final : public open_file {
  public:
    file(std::shared_ptr<volume> of, std::shared_ptr<file_node> what, bool writer)
        : owner(std::move(of)), node(std::move(what)), writes(writer) {}
    ~file() override { close(); }

    int64_t read(int64_t position, void* buffer, size_t size) override;
    int64_t write(int64_t position, const void* data, size_t size) override;
    int status(sys::file_status& status) override;
    int close() override;
    int64_t control(uint32_t command, void* argument) override;

  private:
    template <class BYTES> int transfer(int64_t position, BYTES* bytes, size_t size);
    int get_sector(int64_t position, uint8_t* sector);
    int read_range(int64_t position, uint8_t* buffer, size_t size);
    int write_range(int64_t position, const uint8_t* data, size_t size);
    int write_small(int64_t position, const uint8_t* data, size_t size);
    int64_t add(int64_t position, const uint8_t* data, size_t size);
    int fill(int64_t end);
    int set_length(int64_t length);
    int64_t get_extents(std::vector<byte_run>& extents);

    std::shared_ptr<volume> owner;
    std::shared_ptr<file_node> node;
    bool writes;

    // The last sector written when it ended inside, so that small additions needn't read it.
    int64_t edge_position = -1;
    std::array<uint8_t, SECTOR> edge;
};

// Whole sectors, straight between the disk and the caller's memory.
template <class BYTES> int file::transfer(int64_t position, BYTES* bytes, size_t size) {
    const geometry& volume = owner->media().volume;
    int64_t cluster_size = volume.cluster_size();
    while (size > 0) {
        file_run run;
        {
            std::lock_guard guard(node->runs_lock);
            uint32_t wanted = uint32_t(position / cluster_size);
            auto next = std::upper_bound(node->runs.begin(), node->runs.end(), wanted,
                                         [](uint32_t at, const file_run& other) { return at < other.at; });
            if (next != node->runs.begin())
                run = *std::prev(next);
        }
        int64_t inside = position - run.at * cluster_size;
        int64_t left = run.place.count * cluster_size - inside;
        if (left <= 0)
            return sys::ebadformat;
        size_t part = size_t(std::min<int64_t>(left, int64_t(size)));
        int64_t place = volume.cluster_place(run.place.first) + inside;
        int error;
        if constexpr (std::is_const_v<BYTES>)
            error = owner->media().write(place, bytes, part);
        else
            error = owner->media().read(place, bytes, part);
        if (error)
            return error;
        position += int64_t(part);
        bytes += part;
        size -= part;
    }
    return 0;
}

int file::read_range(int64_t position, uint8_t* buffer, size_t size) {
    size_t before = size_t(position % SECTOR);
    size_t whole = (before + size + SECTOR - 1) / SECTOR * SECTOR;
    if (before == 0 && size == whole)
        return transfer(position, buffer, size);
    if (whole <= SMALL) {
        std::array<uint8_t, SMALL> span;
        int error = transfer(position - int64_t(before), span.data(), whole);
        if (!error)
            std::memcpy(buffer, &span[before], size);
        return error;
    }
    size_t head = before ? SECTOR - before : 0;
    size_t tail = (size - head) % SECTOR;
    if (head > 0)
        if (int error = read_range(position, buffer, head))
            return error;
    if (int error = transfer(position + int64_t(head), buffer + head, size - head - tail))
        return error;
    return tail > 0 ? read_range(position + int64_t(size - tail), buffer + size - tail, tail) : 0;
}

int64_t file::read(int64_t position, void* buffer, size_t size) {
    volume::user here(*owner);
    if (!here)
        return -sys::eacces;
    if (position < 0)
        return -sys::einval;
    std::shared_lock guard(node->content);
    int64_t end = node->size;
    if (position >= end)
        return 0;
    size = size_t(std::min<int64_t>(int64_t(std::min<size_t>(size, MAX_FILE_SIZE)), end - position));
    int error = read_range(position, static_cast<uint8_t*>(buffer), size);
    return error ? -error : int64_t(size);
}

// What the file holds in a sector of which only a part is written. Nothing of its own lies behind its end.
int file::get_sector(int64_t position, uint8_t* sector) {
    int64_t inside = int64_t(node->size) - position;
    if (position == edge_position) {
        std::copy(edge.begin(), edge.end(), sector);
        return 0;
    }
    if (inside > 0)
        if (int error = transfer(position, sector, SECTOR))
            return error;
    if (inside < SECTOR)
        std::memset(sector + std::max<int64_t>(inside, 0), 0, size_t(SECTOR - std::max<int64_t>(inside, 0)));
    return 0;
}

int file::write_small(int64_t position, const uint8_t* data, size_t size) {
    std::array<uint8_t, SMALL> span;
    int64_t start = position / SECTOR * SECTOR;
    size_t before = size_t(position - start);
    size_t whole = (before + size + SECTOR - 1) / SECTOR * SECTOR;
    uint8_t* last = &span[whole - SECTOR];
    if (before > 0)
        if (int error = get_sector(start, span.data()))
            return error;
    if ((before + size) % SECTOR != 0 && (before == 0 || whole > SECTOR))
        if (int error = get_sector(start + int64_t(whole - SECTOR), last))
            return error;
    std::memcpy(&span[before], data, size);
    if (int error = transfer<const uint8_t>(start, span.data(), whole))
        return error;
    edge_position = start + int64_t(whole - SECTOR);
    std::copy_n(last, SECTOR, edge.begin());
    return 0;
}

int file::write_range(int64_t position, const uint8_t* data, size_t size) {
    size_t before = size_t(position % SECTOR);
    if (before + size <= SMALL && (before | size % SECTOR) != 0)
        return write_small(position, data, size);
    size_t head = before ? SECTOR - before : 0;
    size_t tail = (size - head) % SECTOR;
    if (head > 0)
        if (int error = write_small(position, data, head))
            return error;
    edge_position = -1;
    if (int error = transfer(position + int64_t(head), data + head, size - head - tail))
        return error;
    return tail > 0 ? write_small(position + int64_t(size - tail), data + size - tail, tail) : 0;
}

// Writes with the room that is there or can be had. The size grows when the data is in its place.
int64_t file::add(int64_t position, const uint8_t* data, size_t size) {
    const geometry& volume = owner->media().volume;
    uint32_t needed = volume.clusters_for(uint64_t(position) + size);
    if (needed > node->clusters()) {
        int error = owner->grow(*node, needed);
        int64_t room = int64_t(node->clusters()) * volume.cluster_size() - position;
        if (error && (error != sys::enospc || room <= 0))
            return -error;
        size = size_t(std::min<int64_t>(int64_t(size), room));
    }
    if (int error = write_range(position, data, size))
        return -error;
    if (position + int64_t(size) > node->size)
        node->size = uint32_t(position + int64_t(size));
    node->modified = time_current_secs();
    node->changed = true;
    return int64_t(size);
}

// Zeros from the present end on, when there is room for all of them.
int file::fill(int64_t end) {
    if (uint32_t needed = owner->media().volume.clusters_for(uint64_t(end)); needed > node->clusters())
        if (int error = owner->grow(*node, needed))
            return error;
    while (node->size < end) {
        int64_t position = node->size;
        size_t size = size_t(std::min<int64_t>(end - position, int64_t(zeros.size())));
        int64_t added = add(position, zeros.data(), size);
        if (added < 0)
            return int(-added);
    }
    return 0;
}

int64_t file::write(int64_t position, const void* data, size_t size) {
    volume::user here(*owner);
    if (!here || !writes)
        return -sys::eacces;
    if (position < 0)
        return -sys::einval;
    if (size == 0)
        return 0;
    if (position >= MAX_FILE_SIZE)
        return -sys::enospc;
    size = std::min<size_t>(size, size_t(MAX_FILE_SIZE - position));
    std::shared_lock guard(node->content);
    if (int error = fill(position))
        return -error;
    int64_t added = add(position, static_cast<const uint8_t*>(data), size);
    owner->expect_pass(AFTER_WRITE);
    return added;
}

int file::status(sys::file_status& status) {
    volume::user here(*owner);
    if (!here)
        return sys::eacces;
    owner->get_status(*node, status);
    return 0;
}

int file::close() {
    if (!node)
        return 0;
    volume::user here(*owner);
    int error = here ? owner->close(*node, writes) : int(sys::eacces);
    node = nullptr;
    return error;
}

int file::set_length(int64_t length) {
    if (!writes)
        return sys::eacces;
    if (length < 0 || length > MAX_FILE_SIZE)
        return sys::einval;
    edge_position = -1;
    if (length < node->size)
        return owner->cut(*node, uint32_t(length));
    std::shared_lock guard(node->content);
    return fill(length);
}

int64_t file::get_extents(std::vector<byte_run>& extents) {
    const geometry& volume = owner->media().volume;
    extents.clear();
    std::lock_guard guard(node->runs_lock);
    if (int64_t(node->clusters()) * volume.cluster_size() < node->size)
        return -sys::ebadformat;
    for (const file_run& run : node->runs)
        extents.push_back(
            {volume.cluster_place(run.place.first), int64_t(run.place.count) * volume.cluster_size()});
    return int64_t(extents.size());
}

int64_t file::control(uint32_t command, void* argument) {
    volume::user here(*owner);
    if (!here)
        return -sys::eacces;
    switch (command) {
    case FILE_FLUSH:
    case IOC_SYNC_CACHE:
        return -owner->sync();
    case FILE_TRUNCATE:
        return -set_length(*static_cast<int64_t*>(argument));
    case FILE_EXTEND:
        return -set_length(std::max<int64_t>(*static_cast<int64_t*>(argument), node->size));
    case FILE_ALLOCATE_RUN:
        return writes ? -owner->grow_in_one_run(*node, *static_cast<int64_t*>(argument), -1) : -sys::eacces;
    case FILE_GET_ADDRESS: {
        std::vector<byte_run> extents;
        int64_t count = get_extents(extents);
        if (count <= 0)
            return count < 0 ? count : -sys::ebadformat;
        *static_cast<file_address*>(argument) = {owner->media().device.name(), extents[0].start};
        return 0;
    }
    case FILE_GET_EXTENTS:
        return get_extents(*static_cast<std::vector<byte_run>*>(argument));
    default:
        bool is_for_device = command >= 0x20000000;
        return is_for_device ? owner->media().device.ioctl(command, argument) : -sys::enotsup;
    }
}

class listing final : public open_folder {
  public:
    listing(std::shared_ptr<volume> of, std::shared_ptr<folder> what)
        : owner(std::move(of)), opened(std::move(what)) {}
    ~listing() override { owner->close_folder(*opened); }

    int next(folder_entry& entry) override {
        volume::user here(*owner);
        return here ? owner->next_entry(*opened, slot, pattern, entry) : int(sys::eacces);
    }
    int rewind() override {
        slot = 0;
        return 0;
    }
    int64_t control(uint32_t command, void* argument) override {
        if (command != FILE_SET_PATTERN)
            return -sys::enotsup;
        std::string_view wanted = static_cast<const char*>(argument);
        if (wanted.size() > 63)
            return -sys::einval;
        pattern = wanted;
        return 0;
    }

  private:
    std::shared_ptr<volume> owner;
    std::shared_ptr<folder> opened;
    std::string pattern;
    int slot = 0;
};

} // namespace

std::unique_ptr<open_file> make_open_file(std::shared_ptr<volume> owner, std::shared_ptr<file_node> node,
                                          bool writes) {
    return std::make_unique<file>(std::move(owner), std::move(node), writes);
}

std::unique_ptr<open_folder> make_open_folder(std::shared_ptr<volume> owner, std::shared_ptr<folder> opened) {
    return std::make_unique<listing>(std::move(owner), std::move(opened));
}

} // namespace fat
