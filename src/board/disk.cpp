#include "board/disk.h"

#include "board/control.h"
#include "board/hostfile.h"
#include "board/options.h"
#include "board/process.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <deque>
#include <fcntl.h>
#include <filesystem>
#include <linux/fs.h>
#include <map>
#include <mutex>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/file.h>
#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {

constexpr int64_t SMALLEST_DISK = 512;

std::mutex images_lock;
std::vector<disk_image*> images;

std::string host_error(const std::string& file) {
    return file + ": " + strerror(errno);
}

int64_t host_size(int descriptor) {
    struct stat status;
    if (fstat(descriptor, &status) != 0) {
        return -1;
    }
    uint64_t size = uint64_t(status.st_size);
    if (S_ISBLK(status.st_mode) && ioctl(descriptor, BLKGETSIZE64, &size) != 0) {
        return -1;
    }
    return int64_t(size);
}

bool take_one(std::atomic<int>& counter) {
    int left = counter;
    while (left > 0) {
        if (counter.compare_exchange_weak(left, left - 1)) {
            return true;
        }
    }
    return false;
}

template <class CALL> int64_t move_all(size_t length, CALL call) {
    size_t done = 0;
    while (done < length) {
        ssize_t count = call(done);
        if (count < 0 && errno == EINTR) {
            continue;
        }
        if (count <= 0) {
            return done ? int64_t(done) : -1;
        }
        done += size_t(count);
    }
    return int64_t(done);
}

} // namespace

disk_image::disk_image(const std::string& file, int host_descriptor, int64_t size)
    : name(file), descriptor(host_descriptor), bytes(size), unsynced(host_descriptor) {
    std::lock_guard guard(images_lock);
    images.push_back(this);
}

disk_image::~disk_image() {
    {
        std::lock_guard guard(images_lock);
        std::erase(images, this);
    }
    ::close(descriptor);
}

std::shared_ptr<disk_image> disk_image::open(const std::string& file, std::string& problem) {
    int descriptor = ::open(file.c_str(), O_RDWR | O_CLOEXEC);
    int64_t size = descriptor < 0 ? -1 : host_size(descriptor);
    if (size < 0 || flock(descriptor, LOCK_EX | LOCK_NB) != 0) {
        problem = errno == EWOULDBLOCK ? file + " is in use by another unit" : host_error(file);
    } else if (size < SMALLEST_DISK) {
        problem = file + " is too small for a disk";
    } else {
        return std::shared_ptr<disk_image>(new disk_image(file, descriptor, size / 512 * 512));
    }
    if (descriptor >= 0) {
        ::close(descriptor);
    }
    return nullptr;
}

int64_t disk_image::read(int64_t position, void* buffer, size_t length) {
    if (!present) {
        return -1;
    }
    if (position >= bytes) {
        return 0;
    }
    length = size_t(std::min<int64_t>(int64_t(length), bytes - position));
    auto* target = static_cast<char*>(buffer);
    return move_all(length, [&](size_t done) {
        return pread(descriptor, target + done, length - done, position + int64_t(done));
    });
}

int64_t disk_image::write(int64_t position, const void* data, size_t length) {
    std::shared_lock guard(power);
    if (!present || take_one(writes_to_fail)) {
        return -1;
    }
    if (position >= bytes) {
        return 0;
    }
    length = size_t(std::min<int64_t>(int64_t(length), bytes - position));
    if (take_one(writes_to_shorten)) {
        length = length / 1024 * 512;
    }
    unsynced.remember(position, length);
    auto* source = static_cast<const char*>(data);
    return move_all(length, [&](size_t done) {
        return pwrite(descriptor, source + done, length - done, position + int64_t(done));
    });
}

bool disk_image::sync() {
    std::shared_lock guard(power);
    if (!present) {
        return false;
    }
    uint64_t mark = unsynced.mark();
    if (fdatasync(descriptor) != 0) {
        return false;
    }
    unsynced.drop(mark);
    return true;
}

void disk_image::take_out() {
    present = false;
    flock(descriptor, LOCK_UN);
}

void disk_image::cut_power() {
    std::lock_guard guard(power);
    if (present) {
        unsynced.forget_writes();
    }
    present = false;
}

bool disk_make(const std::string& file, int64_t size, std::string& problem,
               const std::function<bool(std::shared_ptr<disk_image>)>& prepare) {
    std::string temporary = file + ".new";
    int descriptor = ::open(temporary.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    bool made = descriptor >= 0 && ftruncate(descriptor, size) == 0;
    if (!made) {
        problem = host_error(temporary);
    }
    if (descriptor >= 0) {
        ::close(descriptor);
    }
    if (auto disk = made ? disk_image::open(temporary, problem) : nullptr) {
        made = prepare(disk) && disk->sync();
        disk->take_out();
        problem = made ? "" : file + " could not be formatted";
    }
    return made && host_rename(temporary, file);
}

// The bays

namespace {

struct bay_contents {
    disk_bay bay;
    int number;
    std::string file;
    std::shared_ptr<disk_image> disk; // null when it was taken out
};

std::mutex bays_lock;
std::map<std::string, bay_contents> bays; // by the name that the command "disk" uses
std::map<std::string, std::shared_ptr<disk_image>> plugged;
std::deque<disk_event> events;
int event_counter = -1;
int folder_watch = -1;

void add_event(const disk_event& event) {
    events.push_back(event);
    eventfd_write(event_counter, 1);
}

std::string take_out(bay_contents& bay) {
    if (!bay.disk) {
        return "error: it is out already";
    }
    bay.disk->take_out();
    add_event({bay.bay, bay.number, std::move(bay.disk), false});
    bay.disk = nullptr;
    return "ok";
}

std::string put_in(bay_contents& bay) {
    if (bay.disk) {
        return "error: it is in already";
    }
    std::string problem;
    bay.disk = disk_image::open(bay.file, problem);
    if (!bay.disk) {
        return "error: " + problem;
    }
    add_event({bay.bay, bay.number, bay.disk, true});
    return "ok";
}

constexpr char DISK_USAGE[] =
    "disk 0|card remove|insert|fail-write [COUNT]|short-write [COUNT]|temperature DEGREES|failing 0|1";

std::string disk_command(const std::vector<std::string>& words) {
    std::lock_guard guard(bays_lock);
    auto found = words.size() < 3 ? bays.end() : bays.find(words[1]);
    if (found == bays.end()) {
        return std::string("error: ") + DISK_USAGE;
    }
    bay_contents& bay = found->second;
    int number = words.size() > 3 ? atoi(words[3].c_str()) : 1;
    if (words[2] == "remove") {
        return take_out(bay);
    }
    if (words[2] == "insert") {
        return put_in(bay);
    }
    if (!bay.disk) {
        return "error: it is out";
    }
    if (words[2] == "fail-write") {
        bay.disk->fail_writes(number);
    } else if (words[2] == "short-write") {
        bay.disk->shorten_writes(number);
    } else if (words[2] == "temperature") {
        bay.disk->temperature = number;
    } else if (words[2] == "failing") {
        bay.disk->failing = number != 0;
    } else {
        return "error: unknown request " + words[2];
    }
    return "ok";
}

// Hidden names belong to copies under way.
void plug(const std::string& name) {
    std::string problem;
    if (name.empty() || name[0] == '.' || plugged.contains(name)) {
        return;
    }
    if (auto disk = disk_image::open(options.plugged + "/" + name, problem)) {
        plugged[name] = disk;
        add_event({disk_bay::usb, 0, disk, true});
    }
}

void pull(const std::string& name) {
    auto found = plugged.find(name);
    if (found == plugged.end()) {
        return;
    }
    found->second->take_out();
    add_event({disk_bay::usb, 0, std::move(found->second), false});
    plugged.erase(found);
}

void read_folder_changes() {
    alignas(inotify_event) char buffer[64 * (sizeof(inotify_event) + NAME_MAX + 1)];
    ssize_t size = read(folder_watch, buffer, sizeof buffer);
    std::lock_guard guard(bays_lock);
    for (ssize_t offset = 0; offset < size;) {
        auto* change = reinterpret_cast<inotify_event*>(buffer + offset);
        offset += ssize_t(sizeof(inotify_event) + change->len);
        if (change->len == 0) {
            continue;
        }
        if (change->mask & (IN_MOVED_FROM | IN_DELETE)) {
            pull(change->name);
        } else {
            plug(change->name);
        }
    }
}

void watch_folder() {
    namespace files = std::filesystem;
    std::error_code ignored;
    files::create_directories(options.plugged, ignored);
    folder_watch = inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
    inotify_add_watch(folder_watch, options.plugged.c_str(),
                      IN_CLOSE_WRITE | IN_MOVED_TO | IN_MOVED_FROM | IN_DELETE);
    std::vector<std::string> names;
    for (auto& entry : files::directory_iterator(options.plugged, ignored)) {
        names.push_back(entry.path().filename());
    }
    std::sort(names.begin(), names.end());
    for (auto& name : names) {
        plug(name);
    }
}

bool fill_bay(const std::string& key, disk_bay bay, int number, const image_option& image,
              std::string& problem) {
    bay_contents& contents = bays[key] = {bay, number, image.file, nullptr};
    if (image.usual && !host_exists(image.file)) {
        return true; // an empty bay
    }
    contents.disk = disk_image::open(image.file, problem);
    if (contents.disk) {
        add_event({bay, number, contents.disk, true});
    }
    return contents.disk != nullptr;
}

void cut_power() {
    std::lock_guard guard(images_lock);
    for (disk_image* image : images) {
        image->cut_power();
    }
}

} // namespace

bool disks_start(std::vector<disk_event>& present, std::string& problem) {
    std::lock_guard guard(bays_lock);
    event_counter = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
    if (!options.card.file.empty() && !fill_bay("card", disk_bay::card, 0, options.card, problem)) {
        return false;
    }
    for (auto& [number, image] : options.disks) {
        if (!fill_bay(std::to_string(number), disk_bay::hard_disk, number, image, problem)) {
            return false;
        }
    }
    if (!options.plugged.empty()) {
        watch_folder();
    }
    present.assign(events.begin(), events.end());
    events.clear();
    on_power_cut(cut_power);
    control_add("disk", DISK_USAGE, disk_command);
    return true;
}

disk_event disk_next_event() {
    for (;;) {
        {
            std::lock_guard guard(bays_lock);
            if (!events.empty()) {
                disk_event event = std::move(events.front());
                events.pop_front();
                return event;
            }
        }
        pollfd sources[] = {{event_counter, POLLIN, 0}, {folder_watch, POLLIN, 0}};
        poll(sources, 2, -1);
        eventfd_t count;
        eventfd_read(event_counter, &count);
        if (folder_watch >= 0) {
            read_folder_changes();
        }
    }
}
