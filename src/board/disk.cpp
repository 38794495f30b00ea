#include "board/disk.h"

#include "base/number.h"
#include "board/control.h"
#include "board/hostfile.h"
#include "board/options.h"
#include "board/process.h"

#include <algorithm>
#include <climits>
#include <deque>
#include <map>
#include <mutex>
#include <poll.h>
#include <random>
#include <sys/eventfd.h>
#include <sys/inotify.h>
#include <unistd.h>
#include <utility>

namespace {

constexpr int64_t BLOCK = 512;
constexpr size_t LARGE = 256 << 10; // what is written in such pieces is recordings or a copied file
constexpr int LOOKED_AT_MS = 300;   // the host locks a new drive while it looks at it
constexpr int64_t LARGEST_PLUGGED = INT64_C(1) << 41; // its blocks have numbers of 32 bits

std::mutex images_lock;
std::vector<disk_image*> images;

std::atomic<int> writes_until_cut = -1;
std::atomic<uint32_t> cut_seed = 0; // 0: a random one

bool is_empty(std::span<const uint8_t> bytes) {
    return std::ranges::all_of(bytes, [](uint8_t byte) { return byte == 0; });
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

} // namespace

disk_image::disk_image(host_file&& image)
    : file(std::move(image)), bytes(file.size() / BLOCK * BLOCK), unsynced(writable) {
    std::lock_guard guard(images_lock);
    images.push_back(this);
}

disk_image::~disk_image() {
    std::lock_guard guard(images_lock);
    std::erase(images, this);
}

// It is looked at without the right to write first: closing a file that could have been written tells those
// who watch its folder that it has changed, and a refused one would be tried again for ever.
std::shared_ptr<disk_image> disk_image::open(const std::string& path, std::string& problem, int64_t most) {
    host_file image;
    problem.clear();
    if (!image.open(path, host_open::read_only) || !image.lock(LOOKED_AT_MS)) {
        problem = host_problem();
        return nullptr;
    }
    if (image.size() < BLOCK) {
        problem = path + " is too small for a disk";
        return nullptr;
    }
    if (image.size() > most) {
        problem = path + " is larger than 2 TiB, which is the most for a USB disk";
        return nullptr;
    }
    std::shared_ptr<disk_image> disk(new disk_image(std::move(image)));
    if (!disk->can_be_written()) {
        problem = host_problem();
        return host_is_protected() ? disk : nullptr; // what it holds is worth more than no disk
    }
    return disk;
}

bool disk_image::can_be_written() {
    std::lock_guard guard(opening);
    if (!writable.is_open() && writable.open(file.path()) && !file.is_at(file.path())) {
        writable.close(); // another disk has taken its name
    }
    return writable.is_open();
}

size_t disk_image::part_within(int64_t position, size_t length) const {
    return size_t(std::clamp<int64_t>(bytes - position, 0, int64_t(length)));
}

int64_t disk_image::read(int64_t position, void* buffer, size_t length) {
    const size_t size = part_within(position, length);
    const bool done = present && can_be_read(position, size) &&
                      file.read(uint64_t(position), {static_cast<uint8_t*>(buffer), size});
    return done ? int64_t(size) : -1;
}

int64_t disk_image::write(int64_t position, const void* data, size_t length) {
    const int64_t done = write_present(position, data, length);
    if (writes_until_cut > 0 && --writes_until_cut == 0) {
        board_power_cut();
    }
    return done;
}

int64_t disk_image::write_present(int64_t position, const void* data, size_t length) {
    std::shared_lock guard(power);
    if (!present || take_one(writes_to_fail) || !can_be_written()) {
        return -1;
    }
    size_t size = part_within(position, length);
    if (take_one(writes_to_shorten)) {
        size = size / 2 / size_t(BLOCK) * size_t(BLOCK);
    }
    unsynced.remember(position, size);
    const std::span bytes(static_cast<const uint8_t*>(data), size);
    const bool done = writable.write(uint64_t(position), bytes) ||
                      (host_is_full() && is_empty(bytes) && file.is_hole(uint64_t(position), size));
    if (done && is_damaged) {
        heal(position, size);
    }
    if (size >= LARGE) {
        file.start_sync(uint64_t(position), size);
    }
    return done ? int64_t(size) : host_is_full() ? HOST_IS_FULL : -1;
}

void disk_image::damage(int64_t sector, int64_t count) {
    std::lock_guard guard(damage_lock);
    for (const int64_t end = sector + count; sector < end; ++sector) {
        damaged.insert(sector);
    }
    is_damaged = !damaged.empty();
}

size_t disk_image::unreadable_sectors() {
    std::lock_guard guard(damage_lock);
    return damaged.size();
}

bool disk_image::can_be_read(int64_t position, size_t length) {
    if (!is_damaged) {
        return true;
    }
    std::lock_guard guard(damage_lock);
    const auto next = damaged.lower_bound(position / BLOCK);
    return next == damaged.end() || *next * BLOCK >= position + int64_t(length);
}

void disk_image::heal(int64_t position, size_t length) {
    std::lock_guard guard(damage_lock);
    damaged.erase(damaged.lower_bound(position / BLOCK),
                  damaged.lower_bound((position + int64_t(length)) / BLOCK));
    is_damaged = !damaged.empty();
}

bool disk_image::sync() {
    std::shared_lock guard(power);
    if (!present) {
        return false;
    }
    const uint64_t mark = unsynced.mark();
    if (!file.sync()) {
        return false;
    }
    unsynced.drop(mark);
    return true;
}

void disk_image::take_out() {
    present = false;
    std::lock_guard guard(power); // a write under way must not meet the next owner's
    file.unlock();
}

void disk_image::cut_power(uint32_t seed) {
    std::lock_guard guard(power);
    if (present) {
        unsynced.forget_writes(seed);
    }
    present = false;
}

bool disk_make(const std::string& file, int64_t size, std::string& problem,
               const std::function<bool(std::shared_ptr<disk_image>)>& prepare) {
    const std::string draft = file + ".new";
    host_file image;
    if (!image.open(draft, host_open::create) || !image.resize(0) || !image.resize(size)) {
        problem = host_problem();
        return false;
    }
    image.close();
    const auto disk = disk_image::open(draft, problem);
    if (!disk) {
        return false;
    }
    const bool prepared = prepare(disk) && disk->sync();
    disk->take_out();
    if (!prepared) {
        problem = file + " could not be formatted" + (host_is_full() ? ": this machine's disk is full" : "");
        host_remove(draft);
        return false;
    }
    if (!host_rename(draft, file)) {
        problem = host_problem();
        return false;
    }
    return true;
}

// The bays

namespace {

struct bay_contents {
    disk_bay bay;
    int number;
    std::string file;
    std::shared_ptr<disk_image> disk; // null when it was taken out
    bool is_late = false;             // it couldn't be opened at the start, and is taken when it can

    std::string name() const {
        return bay == disk_bay::card ? "The memory card" : "Disk " + std::to_string(number);
    }
    void tell_protected(const std::string& problem) const {
        if (disk && !problem.empty()) {
            host_say(name() + " can't be written: " + problem + ".");
        }
    }
};
constexpr int LOOK_AGAIN_MS = 2000;

std::mutex bays_lock;
std::map<std::string, bay_contents> bays; // by the name that the command "disk" uses
std::map<std::string, std::shared_ptr<disk_image>> plugged;
std::map<std::string, std::string> refused; // why, by the name in the folder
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
    bay.tell_protected(problem);
    bay.is_late = false;
    add_event({bay.bay, bay.number, bay.disk, true});
    return "ok";
}

std::string disk_command(const std::vector<std::string>& words) {
    std::lock_guard guard(bays_lock);
    const auto found = words.size() < 3 ? bays.end() : bays.find(words[1]);
    const auto number = words.size() > 3 ? whole_number(words[3]) : 1;
    if (found == bays.end() || !number) {
        return "";
    }
    bay_contents& bay = found->second;
    if (words[2] == "remove") {
        return take_out(bay);
    }
    if (words[2] == "insert") {
        const std::string answer = put_in(bay);
        if (bay.disk && words.size() > 3) {
            bay.disk->fail_writes(*number); // from the first one on
        }
        return answer;
    }
    if (!bay.disk) {
        return "error: it is out";
    }
    if (words[2] == "fail-write") {
        bay.disk->fail_writes(*number);
    } else if (words[2] == "short-write") {
        bay.disk->shorten_writes(*number);
    } else if (words[2] == "unreadable") {
        const auto count = words.size() > 4 ? whole_number(words[4]) : 1;
        if (words.size() < 4 || *number < 0 || !count || *count < 1) {
            return "";
        }
        bay.disk->damage(*number, *count);
    } else if (words[2] == "temperature") {
        bay.disk->temperature = *number;
    } else if (words[2] == "failing") {
        bay.disk->failing = *number != 0;
    } else {
        return "";
    }
    return "ok";
}

// Hidden names belong to copies under way. One that was pulled by deleting it is told of once more.
void plug(const std::string& name) {
    const std::string file = options.plugged + "/" + name;
    if (name.starts_with('.') || plugged.contains(name)) {
        return;
    }
    std::string problem;
    const auto disk = host_exists(file) ? disk_image::open(file, problem, LARGEST_PLUGGED) : nullptr;
    if (std::exchange(refused[name], problem) != problem && !problem.empty()) {
        host_say("This can't be plugged in: " + problem + ".");
    }
    if (disk && problem.empty()) {
        plugged[name] = disk;
        add_event({disk_bay::usb, 0, disk, true});
    }
}

void pull(const std::string& name) {
    refused.erase(name);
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
        if ((change->mask & IN_CLOSE_WRITE) == 0) { // also when another image takes the name
            pull(change->name);
        }
        if (change->mask & (IN_CLOSE_WRITE | IN_MOVED_TO)) {
            plug(change->name);
        }
    }
}

// A drive of the host comes and goes without a change in the folder.
void follow_links() {
    std::lock_guard guard(bays_lock);
    for (const std::string& name : host_list(options.plugged)) {
        const std::string link = options.plugged + "/" + name;
        if (!host_is_link(link)) {
            continue;
        }
        if (const auto known = plugged.find(name); known != plugged.end() && !known->second->is_at(link)) {
            pull(name);
        }
        plug(name);
    }
}

void watch_folder() {
    host_make_folder(options.plugged);
    folder_watch = inotify_init1(IN_CLOEXEC | IN_NONBLOCK);
    inotify_add_watch(folder_watch, options.plugged.c_str(),
                      IN_CLOSE_WRITE | IN_MOVED_TO | IN_MOVED_FROM | IN_DELETE);
    for (const std::string& name : host_list(options.plugged)) {
        plug(name);
    }
}

void look_for_late_disks() {
    std::lock_guard guard(bays_lock);
    for (auto& [_, bay] : bays) {
        if (bay.is_late && put_in(bay) == "ok") {
            host_say(bay.name() + " is there now: " + bay.file + ".");
        }
    }
}

bool fill_bay(const std::string& key, disk_bay bay, int number, const image_option& image,
              std::string& problem) {
    bay_contents& contents = bays[key] = {bay, number, image.file, nullptr};
    if (image.usual && !host_is_taken(image.file)) {
        return true; // an empty bay
    }
    contents.disk = disk_image::open(image.file, problem);
    if (contents.disk) {
        contents.tell_protected(problem);
        add_event({bay, number, contents.disk, true});
        return true;
    }
    if (options.new_folder) { // a typing error
        return false;
    }
    // Disks die when the power goes, and some come later than the unit.
    contents.is_late = true;
    host_say(contents.name() + " can't be used: " + problem + ". The unit takes it as soon as it can.");
    return true;
}

std::string power_cut_command(const std::vector<std::string>& words) {
    if (words.size() < 2) {
        board_power_cut();
    }
    const auto writes = whole_number(words[1]);
    if (!writes || *writes < 1) {
        return "";
    }
    disks_cut_power_after(*writes);
    return "ok";
}

void cut_power() {
    const uint32_t seed = cut_seed ? cut_seed.load() : std::random_device{}();
    std::lock_guard guard(images_lock);
    for (disk_image* image : images) {
        image->cut_power(seed);
    }
}

} // namespace

void disks_cut_power_after(int writes) {
    cut_seed = uint32_t(writes);
    writes_until_cut = writes;
}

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
    control_add("power-cut [AFTER-WRITES]", power_cut_command);
    control_add("disk 0|card remove|insert [FAILING-WRITES]|fail-write [COUNT]|short-write [COUNT]|"
                "unreadable SECTOR [COUNT]|temperature DEGREES|failing 0|1",
                disk_command);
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
        poll(sources, 2, LOOK_AGAIN_MS);
        look_for_late_disks();
        follow_links();
        eventfd_t count;
        eventfd_read(event_counter, &count);
        if (folder_watch >= 0) {
            read_folder_changes();
        }
    }
}
