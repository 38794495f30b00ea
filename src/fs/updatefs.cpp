// The update file system. "/SAFE_UPD/nvd0/x.ini" stands for "/nvd0/x.ini": a change goes into a shadow file
// ("x.ini_upd") first, whose trailer commits it; then it is copied into the main file. Whoever opens the file
// after an interruption finishes the copy. The shadow stays: worn flash memory seldom loses both.

#include "base/text.h"
#include "fs/descriptor.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "fs/smallfs.h"

#include <algorithm>
#include <cstddef>
#include <map>
#include <mutex>
#include <span>
#include <utility>

namespace {

constexpr size_t PIECE = 65536;
constexpr int64_t SNAPSHOT_LIMIT = 4 << 20;

// The last 12 bytes of a main or shadow file.
struct trailer {
    uint32_t length = 0;
    uint16_t data_sum = 0;
    uint16_t check = 0;
    uint32_t magic = 0;
};
static_assert(sizeof(trailer) == 12);
constexpr uint32_t COMMITTED = 0x55704400;
constexpr uint32_t APPLIED = 0xAA8FBBFF; // in a shadow whose content is in the main file

// The 16-bit ones' complement sum of RFC 1071, without the final inversion. Pieces but the last are even.
uint16_t add_to_sum(uint16_t sum, std::span<const uint8_t> data) {
    uint64_t total = sum;
    for (size_t i = 0; i + 1 < data.size(); i += 2) {
        total += uint64_t(data[i]) | uint64_t(data[i + 1]) << 8;
    }
    if (data.size() % 2) {
        total += data.back();
    }
    while (total >> 16) {
        total = (total & 0xFFFF) + (total >> 16);
    }
    return uint16_t(total);
}

uint16_t sum_of(const trailer& end) {
    return add_to_sum(0, {reinterpret_cast<const uint8_t*>(&end), sizeof end});
}

// One lock for each main path covers recovery, commit and copy.
std::shared_ptr<std::mutex> path_lock(const std::string& path) {
    static std::mutex lock;
    static std::map<std::string, std::weak_ptr<std::mutex>, less_without_case> locks;
    std::lock_guard guard(lock);
    std::erase_if(locks, [](const auto& item) { return item.second.expired(); });
    auto& known = locks[path];
    auto result = known.lock();
    if (!result) {
        known = result = std::make_shared<std::mutex>();
    }
    return result;
}

// Calls use(piece) for the first length bytes of a file.
template <class USE> bool for_each_piece(const descriptor& file, int64_t length, USE use) {
    std::vector<uint8_t> piece(size_t(std::min<int64_t>(PIECE, length)));
    for (int64_t position = 0; position < length;) {
        size_t wanted = size_t(std::min<int64_t>(PIECE, length - position));
        if (file.read(position, piece.data(), wanted) != int64_t(wanted)) {
            return false;
        }
        if (!use(position, std::span<const uint8_t>(piece.data(), wanted))) {
            return false;
        }
        position += int64_t(wanted);
    }
    return true;
}

bool sum_data(const descriptor& file, int64_t length, uint16_t& sum) {
    sum = 0;
    return for_each_piece(file, length, [&](int64_t, std::span<const uint8_t> piece) {
        sum = add_to_sum(sum, piece);
        return true;
    });
}

bool read_valid_trailer(const descriptor& file, trailer& end, uint32_t magic = COMMITTED) {
    int64_t data = file.size() - int64_t(sizeof end);
    uint16_t sum;
    return data >= 0 && file.read(data, &end, sizeof end) == sizeof end &&
           std::exchange(end.magic, COMMITTED) == magic && int64_t(end.length) <= data &&
           sum_of(end) == 0xFFFF && sum_data(file, end.length, sum) && sum == end.data_sum;
}

int64_t valid_length(const descriptor& file) {
    trailer end;
    return read_valid_trailer(file, end) || read_valid_trailer(file, end, APPLIED) ? int64_t(end.length)
                                                                                   : file.size();
}

// Whether the main file has what the shadow has, but for sectors that can't be read or hold ones. Anything
// else was changed by somebody who wrote the file itself.
bool has_lost_sectors(const descriptor& main, const descriptor& shadow, int64_t length) {
    constexpr int64_t SECTOR = 512;
    bool any = false;
    for (int64_t at = 0; at < length; at += SECTOR) {
        const size_t size = size_t(std::min(SECTOR, length - at));
        std::string kept(size, '\0');
        std::string found(size, '\0');
        if (shadow.read(at, kept.data(), size) != int64_t(size)) {
            return false;
        }
        const bool is_lost =
            main.read(at, found.data(), size) != int64_t(size) || found == std::string(size, '\xFF');
        if (!is_lost && found != kept) {
            return false;
        }
        any = any || (is_lost && found != kept);
    }
    return any;
}

bool is_worn(const std::string& path, const descriptor& shadow, trailer& end) {
    const descriptor main(path, sys::open_read);
    return !read_valid_trailer(main, end) && read_valid_trailer(shadow, end, APPLIED) &&
           main.size() == int64_t(end.length) + int64_t(sizeof end) &&
           has_lost_sectors(main, shadow, end.length);
}

// Puts a committed shadow's content into the main file. The caller holds the path's lock.
int apply_shadow(const std::string& main, const std::string& shadow, const trailer& end) {
    descriptor source(shadow, sys::open_read | sys::open_write);
    descriptor target(main, sys::open_read | sys::open_write | sys::open_create);
    if (!source || !target) {
        return sys::failure();
    }
    auto copy = [&](int64_t position, std::span<const uint8_t> piece) {
        return target.write(position, piece.data(), piece.size());
    };
    trailer applied = end;
    applied.magic = APPLIED;
    int64_t size = int64_t(end.length) + int64_t(sizeof end);
    if (target.size() < size && !target.truncate(size)) { // no room: it stays as it is
        return sys::failure();
    }
    if (!for_each_piece(source, end.length, copy) || !target.write(end.length, &end, sizeof end) ||
        !target.truncate(size) || !target.sync() || !target.close() ||
        !source.write(source.size() - int64_t(sizeof end), &applied, sizeof applied) || !source.sync() ||
        !source.close()) { // the next change writes over the shadow, which mustn't count by then
        return sys::failure();
    }
    return 0;
}

// A committed change that finds no room in the main file would hold up all later ones.
bool has_room(const std::string& main, int64_t size) {
    sys::file_status status;
    const int64_t more = size - (sys::stat(main.c_str(), &status) == 0 ? status.size : 0);
    const int64_t free = fs_get_free_space(main.c_str());
    return more <= 0 || free < 0 || free >= more;
}

// However a file is named, there is one lock and one shadow for it.
std::string main_path(std::string_view path) {
    std::string canonical(path);
    fs_canonical_path(std::string(path).c_str(), canonical);
    return canonical;
}

// Finishes a change that was committed before an interruption, and gives back what the main file has lost.
// With an error the shadow holds what counts.
int recover(const std::string& main, const std::string& shadow) {
    trailer end;
    if (descriptor file(shadow, sys::open_read);
        !file || (!read_valid_trailer(file, end) && !is_worn(main, file, end))) {
        return 0;
    }
    return apply_shadow(main, shadow, end);
}

// The volume lets one at a time open a shadow for writing: while somebody changes a file, nobody else can.
class update_file : public open_file {
  public:
    explicit update_file(std::string_view path)
        : main(main_path(path)), shadow(main + std::string(SHADOW_END)), lock(path_lock(main)) {}

    int open(uint32_t flags) {
        std::lock_guard guard(*lock);
        int unfinished = recover(main, shadow);
        if (unfinished && (flags & sys::open_write)) {
            return unfinished;
        }
        descriptor source(unfinished ? shadow : main, sys::open_read);
        if (!source &&
            (sys::error() != sys::enoent || !(flags & sys::open_create) || !(flags & sys::open_write))) {
            return sys::failure();
        }
        if (source && (flags & sys::open_create) && (flags & sys::open_exclusive)) {
            return sys::eexist;
        }
        length = source ? valid_length(source) : 0;
        if (flags & sys::open_write) {
            return open_shadow(source, flags);
        }
        working = std::move(source);
        return take_snapshot();
    }

    int64_t read(int64_t position, void* buffer, size_t size) override {
        if (position >= length) {
            return 0;
        }
        size = size_t(std::min<int64_t>(int64_t(size), length - position));
        if (!snapshot.empty()) {
            std::copy_n(snapshot.begin() + position, size, static_cast<uint8_t*>(buffer));
            return int64_t(size);
        }
        int64_t done = working.read(position, buffer, size);
        return done < 0 ? -sys::failure() : done;
    }

    int64_t write(int64_t position, const void* data, size_t size) override {
        if (position + int64_t(size) > int64_t(UINT32_MAX)) {
            return -sys::enospc;
        }
        changed = true;
        if (!working.fill(length, position) || !working.write(position, data, size)) {
            failure = sys::failure();
            return -failure;
        }
        length = std::max(length, position + int64_t(size));
        return int64_t(size);
    }

    int status(sys::file_status& status) override {
        if (sys::stat(changed ? shadow.c_str() : main.c_str(), &status) != 0) {
            return sys::failure();
        }
        status.size = length;
        return 0;
    }

    int64_t control(uint32_t command, void* argument) override {
        if (command == FILE_FLUSH) {
            return working.sync() ? 0 : -sys::failure();
        }
        if (command == FILE_TRUNCATE) {
            return truncate(*static_cast<int64_t*>(argument));
        }
        int64_t result = working.control(command, argument);
        return result < 0 ? -sys::failure() : result;
    }

    int close() override {
        std::lock_guard guard(*lock);
        if (!changed) {
            return working.close() ? 0 : sys::failure();
        }
        trailer end = {.length = uint32_t(length), .magic = COMMITTED};
        if (failure || !commit(end)) {
            failure = failure ? failure : sys::failure();
            give_up();
            return failure;
        }
        return working.close() ? apply_shadow(main, shadow, end) : sys::failure();
    }

  private:
    // An older shadow keeps its room: on a full drive others would take it.
    int open_shadow(const descriptor& source, uint32_t flags) {
        working = descriptor(shadow, sys::open_read | sys::open_write | sys::open_create);
        if (!working) {
            return sys::failure();
        }
        room = working.size();
        changed = !source || (flags & sys::open_truncate);
        length = changed ? 0 : length;
        auto copy = [&](int64_t position, std::span<const uint8_t> piece) {
            return working.write(position, piece.data(), piece.size());
        };
        if (!for_each_piece(source, length, copy)) {
            const int error = sys::failure();
            give_up();
            return error;
        }
        return 0;
    }

    // The data is durable before the trailer says so.
    bool commit(trailer& end) {
        const int64_t size = length + int64_t(sizeof end);
        if (!has_room(main, size)) {
            sys::set_error(sys::enospc);
            return false;
        }
        if (!sum_data(working, length, end.data_sum) || !working.sync()) {
            return false;
        }
        end.check = uint16_t(~sum_of(end));
        return working.write(length, &end, sizeof end) && working.truncate(size) && working.sync();
    }

    // The old content stays, and the shadow as large as it was.
    void give_up() {
        constexpr trailer nothing = {.magic = APPLIED};
        const int64_t data = room - int64_t(sizeof nothing);
        if (data < 0 || !working.truncate(room) || !working.write(data, &nothing, sizeof nothing)) {
            working.close();
            sys::unlink(shadow.c_str());
        }
        working.close();
    }

    // A reader keeps what it opened while somebody else saves the file.
    int take_snapshot() {
        if (length > SNAPSHOT_LIMIT) {
            return 0;
        }
        snapshot.resize(size_t(length));
        return working.read(0, snapshot.data(), snapshot.size()) == length ? 0 : sys::failure();
    }

    int64_t truncate(int64_t wanted) {
        if (wanted < 0 || wanted > int64_t(UINT32_MAX)) {
            return -sys::einval;
        }
        changed = true;
        if (!working.fill(length, wanted)) {
            failure = sys::failure();
            return -failure;
        }
        length = wanted;
        return 0;
    }

    const std::string main, shadow;
    const std::shared_ptr<std::mutex> lock;
    descriptor working;
    std::vector<uint8_t> snapshot;
    int64_t length = 0;
    int64_t room = 0; // of the shadow, before
    bool changed = false;
    int failure = 0; // of a write
};

int stat_through(std::string_view path, sys::file_status& status) {
    std::string main = main_path(path);
    if (sys::stat(main.c_str(), &status) != 0) {
        return sys::failure();
    }
    if (status.mode & sys::mode_directory) {
        return 0;
    }
    update_file file(path);
    if (int error = file.open(sys::open_read)) {
        return error;
    }
    return file.status(status);
}

bool is_shadow(std::string_view name) {
    return name.size() > SHADOW_END.size() && name.ends_with(SHADOW_END);
}

class update_folder : public open_folder {
  public:
    explicit update_folder(std::string_view path)
        : name(path), folder(sys::opendir(name.c_str()), sys::closedir) {}
    bool is_open() const { return folder != nullptr; }
    int next(folder_entry& entry) override {
        sys::directory_entry found;
        do {
            if (!sys::readdir(folder.get(), &found)) {
                return sys::eeof;
            }
        } while (is_shadow(found.name));
        entry = {found.name, found.status};
        if (!found.is_directory) {
            stat_through(name + "/" + entry.name, entry.status);
        }
        return 0;
    }
    int rewind() override {
        sys::rewinddir(folder.get());
        return 0;
    }

  private:
    std::string name;
    std::unique_ptr<sys::directory, int (*)(sys::directory*)> folder;
};

int result_of(int call) {
    return call < 0 ? sys::failure() : 0;
}

class update_volume : public file_system {
  public:
    int open(std::string_view path, uint32_t flags, uint32_t, std::unique_ptr<open_file>& file) override {
        if (path.empty()) {
            return sys::einval;
        }
        auto opened = std::make_unique<update_file>(path);
        int error = opened->open(flags);
        if (!error) {
            file = std::move(opened);
        }
        return error;
    }
    int opendir(std::string_view path, std::unique_ptr<open_folder>& folder) override {
        auto opened = std::make_unique<update_folder>(path.empty() ? "/" : path);
        if (!opened->is_open()) {
            return sys::failure();
        }
        folder = std::move(opened);
        return 0;
    }
    int stat(std::string_view path, sys::file_status& status) override {
        if (!path.empty()) {
            return stat_through(path, status);
        }
        status = {};
        status.mode = sys::mode_directory | sys::mode_all_permissions;
        return 0;
    }
    int unlink(std::string_view path) override {
        std::string main = main_path(path);
        auto lock = path_lock(main);
        std::lock_guard guard(*lock);
        sys::unlink((main + std::string(SHADOW_END)).c_str());
        return result_of(sys::unlink(main.c_str()));
    }
    int rename(std::string_view from, std::string_view to) override { return move(from, to, sys::rename); }
    int replace(std::string_view from, std::string_view to) override {
        std::string target = main_path(to);
        {
            auto lock = path_lock(target);
            std::lock_guard guard(*lock);
            recover(target, target + std::string(SHADOW_END)); // whole, until the other one takes its place
        }
        return move(from, to, sys::replace);
    }
    int mkdir(std::string_view path, uint32_t mode) override {
        return result_of(sys::mkdir(std::string(path).c_str(), mode));
    }
    int rmdir(std::string_view path) override { return result_of(sys::rmdir(std::string(path).c_str())); }
    int64_t control(std::string_view, uint32_t command, void*) override {
        return command == FS_SYNC ? 0 : -sys::einval;
    }

  private:
    static int move(std::string_view from, std::string_view to, int (*call)(const char*, const char*)) {
        std::string source = main_path(from), target = main_path(to), end(SHADOW_END);
        auto lock = path_lock(source);
        std::lock_guard guard(*lock);
        recover(source, source + end);
        sys::unlink((source + end).c_str());
        sys::unlink((target + end).c_str());
        return result_of(call(source.c_str(), target.c_str()));
    }
};

int mount_updates(const std::string&, std::shared_ptr<file_system>& volume) {
    volume = std::make_shared<update_volume>();
    return 0;
}

} // namespace

file_system_type update_file_system() {
    return {"UPDATE_FS", mount_updates};
}
