#include "store/partitionreader.h"

#include "base/errors.h"
#include "os/log.h"
#include "pictures/picture.h"
#include "store/contiguous.h"
#include "store/indexview.h"
#include "store/livepartition.h"
#include "store/sections.h"

#include <deque>
#include <optional>
#include <utility>

namespace {

constexpr int64_t WRITTEN_DATA = SECTOR_SIZE; // where the data section of a file begins that is being written

} // namespace

struct partition_reader::state {
    std::string path;
    contiguous_file file;
    std::shared_ptr<live_partition> live;
    uint32_t recycled = 0;                  // as it was when the file was opened
    std::shared_ptr<written_index> written; // while the file has none of its own
    int64_t data = WRITTEN_DATA;
    index_view index;

    int current = -1;
    std::deque<index_info> late; // committed since, but earlier than the current entry
    std::optional<index_info> shown;

    bool is_recycled() const { return live && live->recycled != recycled; }

    int load();
    void refresh();
    void find_late(int known, uint32_t known_data);
};

// Finds the index in the file, or with who writes it.
int partition_reader::state::load() {
    written = live->index();
    if (written) {
        data = WRITTEN_DATA;
        index.follow(written);
        return 0;
    }
    partition_sections sections;
    if (read_sections(file, sections) != 0 || index.load(file, sections) != 0) {
        return -1;
    }
    data = sections.of[SECTION_DATA].offset;
    return 0;
}

// While the file is written its index grows. Once it is closed, the file has the same one.
void partition_reader::state::refresh() {
    if (!written) {
        return;
    }
    const int known = index.count();
    const uint32_t known_data = index.data_size();
    const bool is_closed = written->closed();
    index.update();
    if (index.count() > known) {
        find_late(known, known_data);
    }
    partition_sections sections;
    if (index_view found; is_closed && !is_recycled() && read_sections(file, sections) == 0 &&
                          found.load(file, sections) == 0 && found.count() >= index.count()) {
        index = std::move(found);
        written = nullptr;
    }
}

void partition_reader::state::find_late(int known, uint32_t known_data) {
    std::vector<int> added;
    for (int i = index.count(); i-- > 0 && int(added.size()) < index.count() - known;) {
        if (index.at(i).offset >= known_data) {
            added.push_back(i);
        }
    }
    for (; !added.empty() && added.back() <= current; added.pop_back(), ++current) {
        late.push_back(index.at(added.back()));
    }
}

partition_reader::partition_reader() : own(std::make_unique<state>()) {}

partition_reader::~partition_reader() {
    close();
}

int partition_reader::open(const std::string& path) {
    close();
    if (own->file.open(path, false) != 0) {
        log_printf(LOG_DEBUG, "PARTITION: partition_open_next_read_file failed fopen (%s)\n", path.c_str());
        return -1;
    }
    own->live = live_partition_of(path);
    ++own->live->readers;
    own->recycled = own->live->recycled;
    if (own->load() != 0) {
        const int error = sys::failure();
        close();
        return sys::fail(error);
    }
    return 0;
}

void partition_reader::close() {
    if (own->live) {
        --own->live->readers;
    }
    own = std::make_unique<state>();
}

bool partition_reader::is_open() const {
    return own->file.is_open();
}

bool partition_reader::is_written() const {
    return own->written && !own->written->closed();
}

bool partition_reader::is_recycled() const {
    return own->is_recycled();
}

int partition_reader::entries() {
    own->refresh();
    return own->index.count();
}

bool partition_reader::get_index_info(int entry, index_info& info) {
    if (entry < 0 || entry >= own->index.count()) {
        return false;
    }
    info = own->index.at(entry);
    return true;
}

int partition_reader::find_time(int32_t time, int ms) {
    own->refresh();
    return own->index.find(time, ms);
}

int partition_reader::entry() const {
    return own->current;
}

void partition_reader::set_entry(int entry) {
    own->current = entry;
    own->late.clear();
    own->shown.reset();
}

bool partition_reader::step(int direction, index_info& info) {
    own->refresh();
    if (direction > 0 && !own->late.empty()) {
        info = own->late.front();
        own->late.pop_front();
    } else if (direction == 0 && own->shown) {
        info = *own->shown;
    } else if (get_index_info(own->current + direction, info)) {
        set_entry(own->current + direction);
    } else {
        return false;
    }
    own->shown = info;
    return true;
}

// A block that doesn't match its entry has been written over.
int partition_reader::read_block(const index_info& info, std::vector<uint8_t>& block) {
    const int64_t place = own->data + info.offset;
    if (info.length < sizeof(uint32_t) || place + info.length > own->file.size()) {
        return sys::fail(sys::ebadformat);
    }
    block.resize(info.length);
    if (own->file.read(place, block.data(), block.size()) != 0) {
        return -1;
    }
    if (own->is_recycled() || describe_block(block).length != info.length) {
        return sys::fail(sys::ebadformat);
    }
    const index_entry found = index_encode(block, {}, info.offset);
    return found.time != info.time || found.ms != info.ms || int(found.camera & 0xFF) + 1 != info.camera
               ? sys::fail(sys::ebadformat)
               : 0;
}

int partition_reader::read_content(section_type section, std::string& content) {
    content.clear();
    partition_sections sections;
    return own->written                              ? 0
           : read_sections(own->file, sections) != 0 ? -1
                                                     : ::read_content(own->file, sections, section, content);
}
