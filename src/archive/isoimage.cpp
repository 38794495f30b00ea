/*
 * Builds the tree of an ISO 9660 image in memory and keeps count of the blocks it will take.
 * Adding a file checks its name, creates the folders on the way, and stores just the path and size
 * of the source; the contents are read when the image is burnt, so the sources have to stay in
 * place until then. The counters change along with the tree, and each addition is measured against
 * the capacity first. Temporary sources belong to the image and are deleted when they are replaced
 * or when the image ends.
 */
#include "archive/isoimage.h"

#include "archive/filetree.h"
#include "archive/isotree.h"
#include "base/files.h"
#include "base/format.h"
#include "base/path.h"
#include "base/random.h"
#include "base/text.h"
#include "commands/filecommands.h"
#include "fs/fileapi.h"
#include "os/log.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint32_t LEAST_CAPACITY = 1024; // kB
constexpr int64_t LEAST_TEMP_SPACE = 10 << 20;
constexpr int64_t TEMP_RESERVE = 1 << 20;
// Without the version; ";1" comes on top.
constexpr size_t LONGEST_FILE = 57;
constexpr size_t LONGEST_FOLDER = 37;
// The root counts as the first, so seven folders can lie below one another.
constexpr int MOST_LEVELS = 8;

// Puts records one behind the other; none lies in two blocks.
uint32_t size_of_folder(const iso_node& folder) {
    // With 2020 bytes in use, 28 are left in the block. A record of 44 doesn't fit, so it starts
    // at 2048 and the size becomes 2092. The reader of a folder relies on the same rule when it
    // skips to the next block.
    uint32_t size = 2 * 34; // itself and its parent
    for (const auto& child : folder.children) {
        const uint32_t record = iso_record_size(*child);
        const uint32_t left = ISO_BLOCK - size % ISO_BLOCK;
        size += record > left ? left + record : record;
    }
    return size;
}

std::string_view without_version(std::string_view name) {
    return name.substr(0, name.find(';'));
}

// A name without a version is that of any.
bool is_same_name(std::string_view a, std::string_view b) {
    // "A.TXT" matches "A.TXT;1", but "A.TXT;1" and "A.TXT;2" are two files.
    const bool both_have_versions = a.find(';') != a.npos && b.find(';') != b.npos;
    return both_have_versions ? a == b : without_version(a) == without_version(b);
}

// Finds files and folders alike, so the callers have to look at is_folder. Case matters here;
// split_target has turned names into capitals.
iso_node* find_child(const iso_node& folder, std::string_view name) {
    const auto found = std::ranges::find_if(
        folder.children, [&](const auto& child) { return is_same_name(child->name, name); });
    return found == folder.children.end() ? nullptr : found->get();
}

iso_node* insert(iso_image& image, iso_node& folder, std::unique_ptr<iso_node> child) {
    // Keeps the children sorted by name, the order in which a folder's records have to be on the
    // disc. The node itself stays where it is when others are inserted, so pointers to it remain
    // good.
    const auto place =
        std::ranges::lower_bound(folder.children, child->name, {},
                                 [](const auto& other) -> const std::string& { return other->name; });
    iso_node* inserted = folder.children.insert(place, std::move(child))->get();
    // Another record may push the folder into a further block. blocks() follows from size, so it
    // has to be asked before and after.
    const uint32_t before = folder.blocks();
    folder.size = size_of_folder(folder);
    image.data_blocks += folder.blocks() - before;
    return inserted;
}

// The name has to be set before, as it decides the length of the entry in the path table: 8 bytes
// and the name, made even. "VIDEO" takes 14, the root with its one byte 10. The record in the
// parent is counted by insert.
void count_folder(iso_image& image, iso_node& folder) {
    folder.is_folder = true;
    folder.time = time_current_secs();
    folder.size = size_of_folder(folder);
    ++image.folders;
    image.data_blocks += folder.blocks();
    image.table_bytes += uint32_t(folder.name.size() + 9) & ~1U;
}

bool suits(std::string_view text, std::string_view others) {
    // The cast matters: isalnum is undefined for the negative values that a char may have.
    return std::ranges::all_of(text, [&](char c) {
        return std::isalnum(uint8_t(c)) || std::strchr("_ .;\"!$%&'()*+,-/:<=>?", c) ||
               others.find(c) != others.npos;
    });
}

// "Video/film.avi" becomes "VIDEO" and "FILM.AVI;1".
bool split_target(const std::string& target, std::string& folder, std::string& name) {
    const std::string path = str_copy_upper(target);
    const size_t slash = path.rfind('/');
    folder = slash == path.npos ? "" : path.substr(0, slash);
    name = slash == path.npos ? path : path.substr(slash + 1);
    // A target that ends in a slash has no name and is refused.
    if (name.empty() || !suits(folder, "\\") || !suits(name, "")) {
        return false;
    }
    const size_t semicolon = name.find(';');
    if (semicolon == name.npos) {
        name += ";1";
        return name.size() <= LONGEST_FILE + 2;
    }
    const std::string version = name.substr(semicolon + 1);
    // The order protects stoi, which throws on an empty text and on numbers too large for an int.
    // Five digits at most are converted, and then the range of 1 to 32767 is tested.
    return !version.empty() && version.size() <= 5 && str_is_digits(version) && std::stoi(version) >= 1 &&
           std::stoi(version) <= 32767;
}

// Folders made before a failure stay in the image, empty but counted.
int find_or_create_folder(iso_image& image, const std::string& path, iso_node*& folder) {
    log_printf(LOG_DEBUG, "ISO_BURN: find_or_create_dir <%s>\n", path.c_str());
    folder = &image.root;
    int level = 1;
    for (const std::string_view part : str_split(path, "/")) {
        // Longer names are cut, so two that share their first 37 characters mean the same folder.
        const std::string name(part.substr(0, LONGEST_FOLDER));
        if (name.empty() || name == ".") {
            continue;
        }
        if (name == "..") {
            // The root is its own parent, so ".." there leads nowhere and the level stays 1.
            level -= level > 1;
            folder = folder->parent;
            continue;
        }
        iso_node* next = find_child(*folder, name);
        if (next && !next->is_folder) {
            log_printf(LOG_DEBUG, "node <%s> is file not subdir\n", name.c_str());
            return ISO_BAD_FILE;
        }
        if (!next && level >= MOST_LEVELS) {
            log_printf(LOG_DEBUG, "nesting level too deep\n");
            return ISO_BAD_FILE;
        }
        // A new folder needs a block of its own, may push its parent into another, and makes the
        // path table longer, which is written twice.
        if (!next && image.capacity < image.used() + 4) {
            log_printf(LOG_DEBUG, "no free blocks for creating subdir <%s>\n", name.c_str());
            return ISO_IMAGE_FULL;
        }
        if (!next) {
            auto created = std::make_unique<iso_node>();
            created->name = name;
            created->parent = folder;
            count_folder(image, *created);
            next = insert(image, *folder, std::move(created));
        }
        folder = next;
        ++level;
    }
    return ISO_OK;
}

// On success source is changed to the path of the copy. On failure it stays as it was, which tells
// iso_image_add_file that there is no copy to delete.
int copy_to_temporary(const iso_image& image, std::string& source, int64_t size) {
    log_printf(LOG_DEBUG, "ISO_BURN: copy_source_file <%s>\n", source.c_str());
    if (fs_get_free_space(image.temp_drive.c_str()) < size + TEMP_RESERVE) {
        log_printf(LOG_DEBUG, "insufficient free space on temp drive\n");
        return ISO_NO_TEMP_SPACE;
    }
    std::string copy;
    sys::file_status status;
    // Tries random names until one isn't taken.
    do {
        copy = image.temp_drive + strprintf("/TEMP/ISO_BURN/%8.8X.TMP", lfsr_rand32());
    } while (sys::stat(copy.c_str(), &status) == 0);
    log_printf(LOG_DEBUG, "destination temp file <%s>\n", copy.c_str());
    fs_mktree(copy.c_str());
    if (!file_copy_silent(source, copy)) {
        log_printf(LOG_DEBUG, "copy operation failed\n");
        return ISO_NO_TEMP_COPY;
    }
    source = copy;
    return ISO_OK;
}

int put_file(iso_image& image, const std::string& target, const std::string& source,
             const sys::file_status& status, bool is_temporary) {
    std::string path, name;
    log_printf(LOG_DEBUG, "ISO_BURN: validate_dest_file <%s>\n", target.c_str());
    // A record has 32 bits for the size, so files of 4 GB and more are refused.
    if (!split_target(target, path, name) || status.size > UINT32_MAX) {
        log_printf(LOG_DEBUG, "invalid destination file (%s)\n", target.c_str());
        return ISO_BAD_FILE;
    }
    iso_node* folder;
    if (const int error = find_or_create_folder(image, path, folder)) {
        return error;
    }
    const uint32_t blocks = iso_blocks(uint64_t(status.size));
    iso_node* file = find_child(*folder, name);
    // Blocks that a replaced file gives back. They count as free below: to replace 10 blocks by
    // 12, only 2 have to be left. A new file needs one more than its contents, as its record may
    // make the folder larger.
    const uint32_t old = file && !file->is_folder ? file->blocks() : 0;
    if ((file && file->is_folder)) {
        return ISO_BAD_FILE;
    }
    if (uint64_t(image.used()) + blocks + (file ? 0 : 1) > uint64_t(image.capacity) + old) {
        log_printf(LOG_DEBUG, "remaining image capacity insufficient\n");
        return ISO_IMAGE_FULL;
    }
    if (!file) {
        auto created = std::make_unique<iso_node>();
        created->name = name;
        file = insert(image, *folder, std::move(created));
        ++image.files;
    } else if (file->is_temporary && file->source != source) {
        // The image owned the old temporary file and nothing else will delete it. If the path is
        // the same, it is the very file being added and has to stay.
        sys::unlink(file->source.c_str());
    }
    // Counts only the difference. Growth of the folder has been added by insert already.
    image.data_blocks += blocks - old;
    file->size = uint32_t(status.size);
    file->time = status.modified;
    file->source = source;
    file->is_temporary = is_temporary;
    return ISO_OK;
}

// Found by the negated code, so the order has to follow the ISO codes from 0 downwards.
constexpr const char* TEXTS[] = {
    "no error",
    "memory allocation error",
    "invalid ISO9660 image pointer",
    "insufficient capacity remaining in image",
    "file invalid or not found",
    "invalid parameter passed",
    "insufficient free space on temp drive",
    "unable to make temporary copy of file",
    "general error with CDRW drive",
    "timeout error with CDRW drive",
    "write protect error with CDRW drive",
    "no media loaded in CDRW drive",
    "CDRW drive media fault",
    "CDRW drive read error",
    "CDRW drive write error",
    "CDRW media capacity insufficient",
    "General error with ISO9660 file system",
};

} // namespace

const char* iso_error_text(int code) {
    // There are 17 texts, so -16 gives the last one and -17 is unknown. The range is tested before
    // the sign is turned.
    return code <= 0 && code > -int(std::size(TEXTS)) ? TEXTS[-code] : "unknown error";
}

iso_image_pointer iso_image_start(const std::string& volume, uint32_t capacity,
                                  const std::string& temp_drive) {
    log_printf(LOG_DEBUG, "ISO_BURN: image start, vol id <%s>, capacity %u kB, temp drive %s\n",
               volume.c_str(), capacity, temp_drive.c_str());
    // A single letter such as "C" becomes "C:". From anything longer the root is taken.
    const std::string root = temp_drive.size() == 1 ? temp_drive + ":" : path_root(temp_drive);
    if (capacity < LEAST_CAPACITY || fs_get_free_space(root.c_str()) < LEAST_TEMP_SPACE) {
        log_printf(LOG_DEBUG, "bad capacity or temp storage drive invalid\n");
        return nullptr;
    }
    iso_image_pointer image(new iso_image);
    // From kB to blocks of 2 kB: 1024 become 512, and an odd kB is lost.
    image->capacity = capacity / 2;
    image->volume = str_copy_upper(volume.substr(0, 32));
    str_pad_right(image->volume, ' ', 32);
    image->temp_drive = root;
    // One zero byte is the name that the format gives the root; an empty string would make its
    // records and its path table entry too short.
    image->root.name = std::string(1, '\0');
    image->root.parent = &image->root;
    count_folder(*image, image->root);
    return image;
}

int iso_image_add_file(iso_image* image, const std::string& source, const std::string& target,
                       iso_source how) {
    log_printf(LOG_DEBUG, "ISO_BURN: image add file, source <%s> dest <%s> control = %d\n", source.c_str(),
               target.c_str(), int(how));
    sys::file_status status;
    if (!image) {
        log_printf(LOG_DEBUG, "invalid image pointer\n");
        return ISO_BAD_IMAGE;
    }
    if (sys::stat(source.c_str(), &status) != 0 || status.mode & sys::mode_directory) {
        log_printf(LOG_DEBUG, "source file not found\n");
        return ISO_BAD_FILE;
    }
    std::string from = source;
    int result = how == iso_source::copied ? copy_to_temporary(*image, from, status.size) : int(ISO_OK);
    // Unless the file is used in place, the image becomes the owner of the path and deletes it
    // later. When copied, that is the copy; with any other choice it is the source itself.
    result = result ? result : put_file(*image, target, from, status, how != iso_source::in_place);
    // The paths differ only after a successful copy that the image then didn't accept. A source
    // that wasn't copied is left to the caller.
    if (result != ISO_OK && from != source) {
        sys::unlink(from.c_str());
    }
    return result;
}

// Returns how many files could not be added, not an ISO code. One failure doesn't stop the others.
int iso_image_add_tree(iso_image* image, const std::string& folder, const std::string& target,
                       iso_source how) {
    int failed = 0;
    file_op_walk_tree(folder, 0, [&](const std::string& file, const FS_DSTAT&) {
        // Takes off the folder and the slash behind it: "C:/music" and "C:/music/a/b.mp3" leave
        // "a/b.mp3". The min keeps substr from throwing if the path is shorter than that.
        const std::string path = path_cat(target, file.substr(std::min(folder.size() + 1, file.size())));
        failed += iso_image_add_file(image, file, path, how) != ISO_OK;
    });
    return failed;
}

int iso_image_get_info(const iso_image* image, iso_image_info& info) {
    if (!image) {
        return ISO_BAD_IMAGE;
    }
    // In kB again: with 100 of 512 blocks used, it tells 200 and 824. The min keeps the unsigned
    // difference from wrapping around if more is used than there is room for.
    info = {image->used() * 2, (image->capacity - std::min(image->capacity, image->used())) * 2, image->files,
            image->folders, image->volume};
    return ISO_OK;
}

void iso_image_deleter::operator()(iso_image* image) const {
    log_printf(LOG_DEBUG, "ISO_BURN: image end\n");
    // The paths are stored in the nodes, so the files have to go before the image does. Sources
    // used in place are left alone.
    for (const iso_node* file : iso_files(*image)) {
        if (file->is_temporary) {
            log_printf(LOG_DEBUG, "removing file <%s>\n", file->source.c_str());
            sys::unlink(file->source.c_str());
        }
    }
    delete image;
}
