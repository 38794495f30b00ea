/*
 * Shows an ISO 9660 disc as a read-only file system. disc_volume finds a path by walking folder
 * records down from the root, and asks the drive before each such search whether the disc was
 * changed. Folder blocks come through a small cache, file contents straight from the drive. An
 * open file keeps its record and shares ownership of the volume, while an open folder is a
 * finished list. One mutex covers the drive, the cache and what is known of the disc; mount, read
 * and the overridden calls of disc_volume take it, and the helpers expect it to be held.
 */
#include "archive/isofs.h"

#include "archive/disccommands.h"
#include "base/bytes.h"
#include "base/errors.h"
#include "base/text.h"
#include "fs/filesys.h"
#include "os/log.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <list>
#include <mutex>

namespace {

constexpr uint32_t BLOCK = uint32_t(DISC_BLOCK);
// Block of the volume descriptor, behind the sixteen that the format leaves to the system. Folders
// have to lie after it, so it is also the lower limit for their extents.
constexpr uint32_t DESCRIPTOR = 16;
constexpr size_t CACHED = 16; // blocks of folders
// Counts the names in a path, the last one included.
constexpr int MOST_LEVELS = 10;
constexpr uint32_t LARGEST_FOLDER = 16 << 20; // a disc may claim gigabytes
constexpr size_t NAME = 33;                   // in a record
constexpr uint8_t FOLDER = 2;
constexpr int LEAST_MARGIN = 150; // blocks that a drive may leave out of its count

using block = std::array<uint8_t, BLOCK>;

struct disc_record {
    std::string name; // without its version
    uint32_t extent = 0;
    uint32_t size = 0;
    uint8_t flags = 0;
    // Stays -1 if the disc gives no date between 1970 and 2037.
    int64_t time = -1;

    bool is_folder() const { return flags & FOLDER; }
    sys::file_status status() const {
        sys::file_status status;
        // The mode grants everything; it is open that refuses to write.
        status.mode =
            uint32_t(is_folder() ? sys::mode_directory : sys::mode_regular) | sys::mode_all_permissions;
        status.size = size;
        status.modified = time;
        return status;
    }
};

// Years count from 1900, as in tm_year, and months from 1. The last byte is the distance from GMT
// in quarters of an hour, with a sign: 12:00 with a 4 there is one hour ahead, so 4 * 900 = 3600
// seconds come off and 11:00 GMT is left.
int64_t read_date(const uint8_t* date) {
    std::tm fields{};
    fields.tm_year = date[0];
    fields.tm_mon = date[1] - 1;
    fields.tm_mday = date[2];
    fields.tm_hour = date[3];
    fields.tm_min = date[4];
    fields.tm_sec = date[5];
    return fields.tm_year < 70 || fields.tm_year > 137 ? -1
                                                       : int64_t(timegm(&fields)) - int8_t(date[6]) * 900;
}

// False at the end of what its block holds.
bool read_record(const block& from, size_t place, disc_record& record) {
    // A record begins with its length and has the length of its name at 32. Zeros fill the end of
    // a block, so a length of 0 means there is no more. All lengths are checked before a field is
    // read: "FILM.AVI;1" has 10 characters and needs at least 43 bytes, which must end within the
    // block.
    const size_t length = place + NAME < BLOCK ? from[place] : 0;
    const size_t name = length > 0 ? from[place + 32] : 0;
    if (name == 0 || NAME + name > length || place + length > BLOCK) {
        return false;
    }
    // The format stores these numbers in both byte orders, one after the other. The little-endian
    // one comes first and is the one read.
    record.extent = load<uint32_t>(&from[place + 2]);
    record.size = load<uint32_t>(&from[place + 10]);
    record.time = read_date(&from[place + 18]);
    record.flags = from[place + 25];
    record.name.assign(reinterpret_cast<const char*>(&from[place + NAME]), name);
    // A single byte of 0 or 1 stands for the folder itself or its parent. Other names lose their
    // version, so "FILM.AVI;1" becomes "FILM.AVI".
    record.name = name == 1 && record.name[0] == '\0'   ? "."
                  : name == 1 && record.name[0] == '\1' ? ".."
                                                        : record.name.substr(0, record.name.find(';'));
    // Whoever copies a disc's files uses their names.
    const auto is_unsafe = [](char c) { return c == '/' || c == '\\' || is_control(c); };
    // Lookups compare with the changed name too, so a file is found by the name that its folder
    // lists.
    std::ranges::replace_if(record.name, is_unsafe, '_');
    return true;
}

// Has to be owned by a shared_ptr, because open passes shared_from_this on to the files.
class disc_volume : public file_system, public std::enable_shared_from_this<disc_volume> {
  public:
    int mount(const std::string& device);

    int open(std::string_view path, uint32_t flags, uint32_t, std::unique_ptr<open_file>& file) override;
    int opendir(std::string_view path, std::unique_ptr<open_folder>& folder) override;
    int stat(std::string_view path, sys::file_status& status) override;
    int64_t control(std::string_view path, uint32_t command, void* argument) override;

    int64_t read(const disc_record& file, int64_t position, char* buffer, size_t size);
    int next_record(const disc_record& folder, uint32_t& position, disc_record& record);

  private:
    int check_disc();
    bool is_sound(const disc_record& folder) const;
    int read_descriptor(const media_information& media);
    int read_block(uint32_t number, block& into);
    int find(std::string_view path, disc_record& found);
    int find_in(const disc_record& folder, std::string_view name, disc_record& found);

    struct cached_block {
        uint32_t number;
        block bytes;
    };

    // Not recursive: a method that holds it must not call stat, open, opendir, control or read.
    // next_record is public but takes no lock, so its caller has to hold this one.
    std::mutex lock;
    open_device drive;
    uint16_t change = 0; // of the disc that was looked at
    // Size of the volume. 0 means that none is known, and check_disc then reads the descriptor
    // whatever the change count says.
    uint32_t blocks = 0;
    std::array<uint8_t, 49> identity{}; // name and date of the volume
    disc_record root;
    std::list<cached_block> cache; // used last first
};

// Returns 0 or a positive error, whereas the drive returns negative ones. A block that could not
// be read in full doesn't enter the cache.
int disc_volume::read_block(uint32_t number, block& into) {
    const auto known = std::ranges::find(cache, number, &cached_block::number);
    if (known != cache.end()) {
        // Moves the block to the front without copying it, which keeps the list in order of use.
        cache.splice(cache.begin(), cache, known);
        into = cache.front().bytes;
        return 0;
    }
    const int64_t got = drive.read(int64_t(number) * BLOCK, into.data(), BLOCK);
    if (got != BLOCK) {
        return got < 0 ? int(-got) : int(sys::eio);
    }
    cache.push_front({number, into});
    // Drops the block that was unused for longest once there are more than sixteen.
    cache.resize(std::min(cache.size(), CACHED));
    return 0;
}

int disc_volume::read_descriptor(const media_information& media) {
    block found;
    // Without this, the descriptor and the folders of the former disc could be taken for those of
    // the new one.
    cache.clear();
    if (const int error = read_block(DESCRIPTOR, found)) {
        log_printf(LOG_DEBUG, "ISO9660_FS: sector read fail, cdstat = %d\n", error);
        return error;
    }
    const uint32_t size = load<uint32_t>(&found[80]);
    const auto on_disc = uint64_t(media.capacity / BLOCK);
    // The seven bytes are type 1, the mark CD001 and version 1. The volume must also have blocks
    // of 2 kB, be a set of one disc, and be no more than 150 blocks larger than the drive reports.
    if (std::memcmp(found.data(), "\1CD001\1", 7) != 0 || load<uint16_t>(&found[128]) != BLOCK ||
        size > on_disc + LEAST_MARGIN || load<uint16_t>(&found[120]) != 1 || found[881] != 1) {
        log_printf(LOG_DEBUG, "ISO9660_FS: volume descriptor invalid, voldesc_type = %d\n", found[0]);
        return sys::ebadformat;
    }
    std::array<uint8_t, 49> now;
    std::copy_n(&found[40], 32, now.begin());
    std::copy_n(&found[813], 17, now.begin() + 32);
    // Returns before anything known of the old volume is replaced. check_disc then sets blocks to
    // 0 and calls again to accept the new one.
    if (blocks != 0 && now != identity) {
        return sys::emediachanged;
    }
    disc_record folder;
    // The root's record is part of the descriptor and has 34 bytes: 33 and a name of one byte. The
    // sum is made in 64 bits because both numbers come from the disc and could wrap around in 32.
    if (found[156] != 34 || !read_record(found, 156, folder) || !folder.is_folder() ||
        folder.extent <= DESCRIPTOR || uint64_t(folder.extent) + folder.size / BLOCK > size) {
        log_printf(LOG_DEBUG, "ISO9660_FS: root directory record invalid, len_dr = %d\n", found[156]);
        return sys::ebadformat;
    }
    // These three belong together and change only after all checks have passed.
    identity = now;
    blocks = size;
    root = folder;
    return 0;
}

// Whether the disc that was mounted is still, or again, in the drive. Another one becomes the volume.
int disc_volume::check_disc() {
    media_information media;
    if (const int64_t status = drive.ioctl(IOC_GET_MEDIAINFO, &media); status < 0) {
        log_printf(LOG_DEBUG, "ISO9660_FS: media_mount, IOC_GET_MEDIAINFO failed, cdstat = %d\n",
                   int(-status));
        return int(-status);
    }
    if (!(media.flags & MEDIA_LOADED)) {
        log_printf(LOG_DEBUG, "ISO9660_FS: media_mount, no media loaded\n");
        return sys::enomedium;
    }
    // The usual case: the drive has counted no change since the last look, so nothing is read.
    if (blocks != 0 && media.changes == change) {
        return 0;
    }
    if (media.flags & DISC_IS_BLANK || media.capacity == 0) {
        log_printf(LOG_DEBUG, "ISO9660_FS: media_mount, media is blank\n");
        return sys::ebadformat;
    }
    int result = read_descriptor(media);
    if (result == sys::emediachanged) {
        // If the second attempt fails, blocks stays 0 and the next call looks at the disc again.
        blocks = 0;
        result = read_descriptor(media);
    }
    change = media.changes;
    log_printf(LOG_DEBUG, "ISO9660_FS: media_mount() result %d\n", result);
    return result;
}

int disc_volume::mount(const std::string& device) {
    std::lock_guard guard(lock);
    if (const int error = drive.open(device)) {
        return error;
    }
    // Any device can be opened, but only one of the disc class is looked at. Mounting fails if
    // there is no readable volume in it.
    return (drive.type() & 0xFF00) == DEVICE_CLASS_DISC ? check_disc() : int(sys::enotblk);
}

// position is a byte offset in the folder. The caller starts with 0 and passes it back unchanged;
// it comes to stand behind the record returned. sys::eeof means that there are no more.
int disc_volume::next_record(const disc_record& folder, uint32_t& position, disc_record& record) {
    block bytes;
    while (position < folder.size) {
        if (const int error = read_block(folder.extent + position / BLOCK, bytes)) {
            return error;
        }
        const size_t place = position % BLOCK;
        if (read_record(bytes, place, record)) {
            position += bytes[place];
            return 0;
        }
        // No record lies in two blocks, so the search goes on at the start of the next: from 2030
        // to 2048, for example. As a valid record has at least 34 bytes, each round moves forward.
        position = (position / BLOCK + 1) * BLOCK;
    }
    return sys::eeof;
}

int disc_volume::find_in(const disc_record& folder, std::string_view name, disc_record& found) {
    // Names on the disc have lost their version already. Asking for "film.avi;1" or "FILM.AVI"
    // finds the same file, and of several versions the first one recorded.
    name = name.substr(0, name.find(';'));
    uint32_t position = 0;
    int error;
    while ((error = next_record(folder, position, found)) == 0 && !equal_without_case(found.name, name)) {
    }
    return error == sys::eeof ? int(sys::enoent) : error;
}

// Tested before the records of a folder are read, since extent and size are whatever the disc
// claims. It also keeps the block numbers in next_record from wrapping around.
bool disc_volume::is_sound(const disc_record& folder) const {
    return folder.extent > DESCRIPTOR && folder.size <= LARGEST_FOLDER &&
           uint64_t(folder.extent) + folder.size / BLOCK <= blocks;
}

int disc_volume::find(std::string_view path, disc_record& found) {
    if (const int error = check_disc()) {
        return error;
    }
    found = root;
    int levels = 0;
    for (const std::string_view name : str_split(path, "/")) {
        // Leading, double and closing slashes count for nothing, so "/" is the root itself.
        if (name.empty()) {
            continue;
        }
        // A copy, because find_in overwrites found with each record it reads.
        const disc_record folder = found;
        if (!folder.is_folder() || !is_sound(folder) || ++levels > MOST_LEVELS) {
            return sys::enoent;
        }
        if (const int error = find_in(folder, name, found)) {
            return error;
        }
    }
    return 0;
}

int disc_volume::stat(std::string_view path, sys::file_status& status) {
    std::lock_guard guard(lock);
    disc_record found;
    const int error = find(path, found);
    status = found.status();
    return error;
}

// The type behind argument depends on the command: an int64_t for the free space, a
// volume_information for the rest. The size given is that of the last look at the disc.
int64_t disc_volume::control(std::string_view, uint32_t command, void* argument) {
    std::lock_guard guard(lock);
    if (command == FS_GET_FREE_SPACE) {
        *static_cast<int64_t*>(argument) = 0;
        return 0;
    }
    if (command != FS_GET_INFORMATION) {
        return -sys::enotsup;
    }
    auto& information = *static_cast<volume_information*>(argument);
    information = {"ISO9660", "", int64_t(blocks) * BLOCK, 0};
    // copy adds no zero. The assignment above has cleared the array and its last byte is left
    // alone, so a name that is cut still ends.
    std::string_view(drive.name()).copy(information.device, sizeof information.device - 1);
    return 0;
}

int64_t disc_volume::read(const disc_record& file, int64_t position, char* buffer, size_t size) {
    std::lock_guard guard(lock);
    // Cuts the request at the end of the file; a position behind the end leaves 0 bytes.
    size = size_t(std::clamp<int64_t>(int64_t(file.size) - position, 0, int64_t(size)));
    const int64_t start = int64_t(file.extent) * BLOCK + position;
    // The drive is asked for whole blocks. For 100 bytes at 3000 of a file in block 20, start is
    // 43960, first is 43008 and wanted is 2048; the bytes asked for then begin at 952 in whole. If
    // both ends fall on block borders, the drive reads straight into the caller's buffer.
    const int64_t first = start / BLOCK * BLOCK;
    std::vector<char> whole;
    const size_t wanted = size_t((start + int64_t(size) + BLOCK - 1) / BLOCK * BLOCK - first);
    const bool is_aligned = first == start && wanted == size;
    if (!is_aligned) {
        whole.resize(wanted);
    }
    const int64_t got = size == 0 ? 0 : drive.read(first, is_aligned ? buffer : whole.data(), wanted);
    if (got < 0 || size == 0) {
        return got;
    }
    // The drive may return less than wanted. What lies before start doesn't count, and neither
    // does what was read beyond the request.
    const int64_t useful = std::clamp<int64_t>(got - (start - first), 0, int64_t(size));
    if (!is_aligned) {
        std::memcpy(buffer, whole.data() + (start - first), size_t(useful));
    }
    return useful;
}

class disc_file : public open_file {
  public:
    disc_file(std::shared_ptr<disc_volume> owner, const disc_record& found)
        : volume(std::move(owner)), record(found) {}
    int64_t read(int64_t position, void* buffer, size_t size) override {
        return volume->read(record, position, static_cast<char*>(buffer), size);
    }
    int64_t write(int64_t, const void*, size_t) override { return -sys::eacces; }
    int status(sys::file_status& status) override {
        status = record.status();
        return 0;
    }

  private:
    // Keeps the volume and its drive alive while the file is open, even if it is unmounted
    // elsewhere.
    const std::shared_ptr<disc_volume> volume;
    const disc_record record;
};

int disc_volume::open(std::string_view path, uint32_t flags, uint32_t, std::unique_ptr<open_file>& file) {
    std::lock_guard guard(lock);
    if (flags & sys::open_write) {
        return sys::eacces;
    }
    disc_record found;
    if (const int error = find(path, found)) {
        return error;
    }
    if (found.is_folder()) {
        return sys::eacces;
    }
    file = std::make_unique<disc_file>(shared_from_this(), found);
    return 0;
}

// Holds the entries as they were when the folder was opened. Reading and rewinding don't touch the
// disc, so neither needs the volume or its lock.
class disc_folder : public open_folder {
  public:
    explicit disc_folder(std::vector<folder_entry> found) : entries(std::move(found)) {}
    int next(folder_entry& entry) override {
        if (place >= entries.size()) {
            return sys::eeof;
        }
        entry = entries[place++];
        return 0;
    }
    int rewind() override {
        place = 0;
        return 0;
    }

  private:
    const std::vector<folder_entry> entries;
    size_t place = 0;
};

int disc_volume::opendir(std::string_view path, std::unique_ptr<open_folder>& folder) {
    std::lock_guard guard(lock);
    disc_record found;
    if (const int error = find(path, found)) {
        return error;
    }
    if (!found.is_folder()) {
        return sys::enotdir;
    }
    // find tests the folders it passes through but not the one it ends at.
    if (!is_sound(found)) {
        return sys::ebadformat;
    }
    std::vector<folder_entry> entries;
    uint32_t position = 0;
    disc_record record;
    int error;
    while ((error = next_record(found, position, record)) == 0) {
        if (record.name != "." && record.name != "..") {
            entries.push_back({record.name, record.status()});
        }
    }
    folder = std::make_unique<disc_folder>(std::move(entries));
    return error == sys::eeof ? 0 : error;
}

int mount_disc(const std::string& device, std::shared_ptr<file_system>& volume) {
    // Made as a shared_ptr from the start, without which shared_from_this would throw in open.
    auto disc = std::make_shared<disc_volume>();
    const int error = disc->mount(device);
    volume = disc;
    return error;
}

} // namespace

void iso9660_fs_register() {
    fs_filesys_register({"ISO9660", mount_disc});
}
