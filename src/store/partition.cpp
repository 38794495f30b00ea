#include "store/partition.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "base/files.h"
#include "fs/fileapi.h"
#include "os/log.h"
#include "store/atomicappend.h"
#include "store/blockwalk.h"
#include "store/contiguous.h"
#include "store/livepartition.h"
#include "store/piecebuffer.h"
#include "store/sections.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <ranges>
#include <utility>
#include <vector>

namespace {

constexpr int64_t DATA = SECTOR_SIZE; // where the data section begins
constexpr int64_t FIRST_BLOCK = 2 * SECTOR_SIZE;
constexpr int32_t MOST_LATE = 300; // seconds; a greater step back comes from a clock that was set
constexpr int64_t TAKE_AWAY_SIZE = 52428800;
constexpr size_t MOST_GATHERED = 66 << 20; // then who writes blocks waits for the disk
constexpr std::array PICTURE_KINDS = {0, 2, 3, 10, 11};

constexpr data_header NO_DATA = {DATA_MAGIC_NO, 0, 0, 0, 0, 0, SECTOR_SIZE - sizeof(data_header),
                                 BLOCK_KINDS,   {}};

// Blocks for the file, from a sector on
struct batch {
    int64_t start = FIRST_BLOCK;
    piece_buffer bytes;
    std::vector<found_block> blocks;

    int64_t end() const { return start + int64_t(bytes.size()); }
    byte_parts parts_of(const found_block& block) const {
        return bytes.parts(size_t(DATA + block.entry.offset - start), block.stored);
    }
};

struct content_plan {
    section_type type;
    std::string text;
    uint64_t size() const { return SECTOR_SIZE + text.size(); }
};

uint64_t index_size(uint64_t entries) {
    return SECTOR_SIZE + whole_sectors(entries * sizeof(index_entry));
}

// Cameras of other units bring times of other clocks.
struct counted_data : data_header {
    std::map<uint32_t, int32_t> last_times; // by camera
};

void count(counted_data& data, const found_block& block) {
    const int32_t time = block.entry.time;
    data.first_time = data.blocks++ == 0 ? time : data.first_time;
    int32_t& last = data.last_times.try_emplace(block.entry.camera, time).first->second;
    const bool is_late = time <= last && time > int64_t(last) - MOST_LATE;
    last = is_late ? last : time;
    data.last_time = std::ranges::max(std::views::values(data.last_times));
    data.kinds |= uint32_t(block.kind);
    data.cameras[block.kind].add(camera_number::at(block.entry.camera));
}

partition_span span_of(const data_header& data) {
    partition_span span{data.first_time, data.last_time, int(data.blocks), {}};
    for (const int kind : PICTURE_KINDS) {
        span.cameras = span.cameras | data.cameras[kind];
    }
    return span;
}

} // namespace

struct partition_writer::state {
    bool is_cut = false;    // when it is closed: the index then follows the data
    bool is_sealed = false; // its texts lie behind the blocks, or some of these are damaged

    // The file belongs to who holds this lock.
    std::mutex writing;
    contiguous_file file;
    atomic_append data{file};
    std::shared_ptr<live_partition> live;
    std::shared_ptr<written_index> index;
    std::atomic<bool> is_open = false;
    std::atomic<uint32_t> pictures = 0; // committed
    std::atomic<bool> is_new = false;   // nothing was ever written into the file
    bool has_begun = false;             // the file holds our blocks
    int64_t data_end = FIRST_BLOCK;
    counted_data committed{NO_DATA, {}};

    mutable std::mutex lock; // for what follows; taken after `writing`
    int64_t size = 0;        // of the file
    batch gathered;
    counted_data all{NO_DATA, {}}; // committed or not
    std::vector<content_plan> contents = {{SECTION_TEXT, ""}, {SECTION_DATABASE, ""}, {SECTION_XML, ""}};

    int open(const std::string& path, bool writes);
    int begin();
    int commit();
    int complete(bool with_contents, bool in_reserve = false);
    int fill_gap(uint64_t place, uint64_t end);
    int write_index(section_entry& section);
    void publish(const batch& written);
    int cut();
    int end_writing();

    bool has_too_much() const;
    bool take_gathered(batch& next);
    void put_back(batch& failed);
    void gather_again(const batch& rest);

    // With `lock` held
    int64_t room() const;
    void append(found_block block, const byte_parts& parts);
    content_plan* find_content(section_type type);
    void take_contents(const partition_sections& sections);
};

// What has gathered

int64_t partition_writer::state::room() const {
    if (all.blocks >= uint32_t(INDEX_CAPACITY)) {
        return 0;
    }
    // The blocks end with a part of a sector and an empty one.
    uint64_t needed = whole_sectors(uint64_t(gathered.end())) + 2 * SECTOR_SIZE + index_size(all.blocks + 1);
    for (const content_plan& content : contents) {
        needed += whole_sectors(content.size());
    }
    return std::max<int64_t>(0, size - int64_t(needed));
}

void partition_writer::state::append(found_block block, const byte_parts& parts) {
    const size_t end = gathered.bytes.size() + block.stored;
    block.entry.offset = uint32_t(gathered.end() - DATA);
    gathered.bytes.append(parts);
    gathered.bytes.resize(end);
    gathered.blocks.push_back(block);
    count(all, block);
}

bool partition_writer::state::has_too_much() const {
    std::lock_guard guard(lock);
    return gathered.bytes.size() > MOST_GATHERED;
}

bool partition_writer::state::take_gathered(batch& next) {
    std::lock_guard guard(lock);
    if (gathered.blocks.empty()) {
        return false;
    }
    next = std::move(gathered);
    gathered = {int64_t(whole_sectors(uint64_t(next.end()))), {}, {}};
    return true;
}

// What came since follows it.
void partition_writer::state::put_back(batch& failed) {
    std::lock_guard guard(lock);
    failed.bytes.resize(size_t(gathered.start - failed.start));
    failed.bytes.append(gathered.bytes.parts(0, gathered.bytes.size()));
    failed.blocks.insert(failed.blocks.end(), gathered.blocks.begin(), gathered.blocks.end());
    gathered = std::move(failed);
}

// Another partition has taken the blocks in front of these.
void partition_writer::state::gather_again(const batch& rest) {
    std::lock_guard guard(lock);
    const batch later = std::exchange(gathered, {rest.start, {}, {}});
    all = committed;
    for (const batch* from : {&rest, &later}) {
        for (const found_block& block : from->blocks) {
            append(block, from->parts_of(block));
        }
    }
}

content_plan* partition_writer::state::find_content(section_type type) {
    const auto found = std::find_if(contents.begin(), contents.end(),
                                    [type](const content_plan& plan) { return plan.type == type; });
    return found == contents.end() ? nullptr : &*found;
}

// What can't be read is lost.
void partition_writer::state::take_contents(const partition_sections& sections) {
    for (content_plan& content : contents) {
        if (read_content(file, sections, content.type, content.text) != 0) {
            content.text.clear();
        }
    }
}

// Writing

int partition_writer::state::open(const std::string& path, bool writes) {
    std::scoped_lock guard(writing, lock);
    if (file.open(path, writes) != 0) {
        log_printf(LOG_DEBUG, "PARTITION: partition_open_next_write_file, failed fopen (%s)\n", path.c_str());
        return -1;
    }
    live = live_partition_of(path);
    size = file.size() / SECTOR_SIZE * SECTOR_SIZE;
    is_open = true;
    return 0;
}

// Room for the index of pictures of a usual size, and for texts
uint64_t reserved_end(int64_t size) {
    return whole_sectors(uint64_t(size) / 64);
}

// Gives up the old recordings. The empty sector keeps the first of them from being found as one of ours.
int partition_writer::state::begin() {
    if (is_new) {
        const std::vector<uint8_t> reserve(reserved_end(size), 0xFF); // zeros need no room on the host
        if (file.write(size - int64_t(reserve.size()), reserve.data(), reserve.size()) != 0) {
            return -1;
        }
        is_new = false;
    }
    ++live->recycled;
    index = std::make_shared<written_index>();
    live->set_index(index);
    std::vector<section_entry> sections = {{SECTION_DATA, DATA, SECTOR_SIZE}, {SECTION_INDEX, 0, 0}};
    for (const content_plan& content : contents) {
        sections.push_back({content.type, 0, 0});
    }
    static constexpr uint8_t empty[SECTOR_SIZE] = {};
    has_begun = write_sections(file, sections, NO_DATA) == 0 &&
                file.write(FIRST_BLOCK, empty, sizeof empty) == 0 && file.sync() == 0;
    return has_begun ? 0 : -1;
}

int partition_writer::state::commit() {
    if (!file.is_open()) {
        return sys::fail(sys::ebadf);
    }
    batch next;
    if (!take_gathered(next)) {
        return data.make_durable();
    }
    if ((!has_begun && begin() != 0) || data.add(next.start, next.bytes) != 0) {
        put_back(next);
        return -1;
    }
    data_end = next.end();
    publish(next);
    return 0;
}

void partition_writer::state::publish(const batch& written) {
    std::lock_guard guard(index->lock);
    for (const found_block& block : written.blocks) {
        index->add(block.entry);
        count(committed, block);
        pictures += std::ranges::count(PICTURE_KINDS, block.kind) != 0;
    }
    index->data_size = uint32_t(data_end - DATA);
}

int partition_writer::state::write_index(section_entry& section) {
    std::vector<uint8_t> bytes(SECTOR_SIZE);
    {
        std::lock_guard guard(index->lock);
        const std::span entries = index->entries;
        const auto* first = reinterpret_cast<const uint8_t*>(entries.data());
        store(bytes.data(), index_header{INDEX_MAGIC_NO, uint32_t(entries.size()), sizeof(index_entry), 0,
                                         WRITTEN_INDEX_TYPE, SECTOR_SIZE - sizeof(index_header)});
        bytes.insert(bytes.end(), first, first + entries.size_bytes());
    }
    bytes.resize(whole_sectors(bytes.size()));
    const uint64_t place = is_cut ? whole_sectors(uint64_t(data_end)) : uint64_t(size) - bytes.size();
    section = {SECTION_INDEX, uint32_t(place), uint32_t(bytes.size())};
    return file.write(section.offset, bytes.data(), bytes.size());
}

// A full partition is written to its last byte: its disk may be an image that gets room on the host only
// then, and the next recording's index begins elsewhere.
int partition_writer::state::fill_gap(uint64_t place, uint64_t end) {
    constexpr uint64_t OF_A_FULL_ONE = 1 << 20;
    if (end - place > OF_A_FULL_ONE) {
        return 0;
    }
    const std::vector<uint8_t> zeros(end - place);
    return file.write(int64_t(place), zeros.data(), zeros.size());
}

// Index and headers, which count only when all else is durable. Behind the blocks a full host may have no
// room for the contents.
int partition_writer::state::complete(bool with_contents, bool in_reserve) {
    std::vector<section_entry> sections = {{SECTION_DATA, DATA, uint32_t(data_end - DATA)}, {}};
    if (write_index(sections[1]) != 0) {
        return -1;
    }
    std::vector<content_plan> plans;
    {
        std::lock_guard guard(lock);
        plans = contents;
    }
    uint64_t place = whole_sectors(uint64_t(data_end));
    if (in_reserve) {
        place = sections[1].offset;
        for (const content_plan& content : plans) {
            place -= whole_sectors(content.size());
        }
    }
    for (const content_plan& content : plans) {
        section_entry section = {content.type, 0, 0};
        if (with_contents) {
            section = {content.type, uint32_t(place), uint32_t(content.size())};
            place += whole_sectors(content.size());
            if (place > sections[1].offset) {
                return sys::fail(sys::enospc);
            }
            if (write_content(file, section, content.text) != 0) {
                return -1;
            }
        }
        sections.push_back(section);
    }
    if (with_contents && fill_gap(place, sections[1].offset) != 0) {
        return -1;
    }
    return file.sync() != 0 || write_sections(file, sections, committed) != 0 || file.sync() != 0 ? -1 : 0;
}

int partition_writer::state::cut() {
    return file.truncate(int64_t(whole_sectors(uint64_t(data_end)) + index_size(committed.blocks)));
}

int partition_writer::state::end_writing() {
    if (index) {
        live->set_index(nullptr);
        std::lock_guard guard(index->lock);
        index->is_closed = true;
    }
    index = nullptr;
    has_begun = is_open = false;
    return file.close();
}

// Interface

partition_writer::partition_writer() : own(std::make_unique<state>()) {}

partition_writer::~partition_writer() {
    abandon();
}

int partition_writer::open(const std::string& path) {
    return own->open(path, true);
}

int partition_writer::open_to_take_away(const std::string& path) {
    sys::file_status status;
    if (sys::stat(path.c_str(), &status) != 0 || status.size < TAKE_AWAY_SIZE) {
        sys::unlink(path.c_str());
        if (create_contiguous(path.c_str(), TAKE_AWAY_SIZE) == 0) {
            return -1;
        }
    }
    own->is_cut = true;
    own->contents.clear();
    return open(path);
}

int partition_writer::recover(const std::string& path, int known) {
    // Where nothing can be written, its recordings are found all the same.
    if (own->open(path, true) != 0 && (sys::error() != sys::eacces || own->open(path, false) != 0)) {
        return -1;
    }
    std::scoped_lock guard(own->writing, own->lock);
    const auto index = std::make_shared<written_index>();
    block_walk walk(own->file);
    walk.expect_more(known > 0);
    for (found_block block; index->entries.size() < size_t(INDEX_CAPACITY) &&
                            (walk.next(block) || walk.next_behind_damage(block));) {
        count(own->committed, block);
        index->add(block.entry);
        walk.expect_more(index->entries.size() < size_t(known));
    }
    own->all = own->committed;
    partition_sections sections;
    const bool has_sections = read_sections(own->file, sections) == 0;
    const bool is_complete = has_sections && has_whole_index(own->file, sections, index->entries.size());
    if (!has_sections) {
        sections = {};
        find_contents(own->file, walk.behind(), sections);
    }
    own->take_contents(sections);
    own->is_sealed = walk.has_skipped() || !own->find_content(SECTION_TEXT)->text.empty();
    if (index->entries.empty() || (is_complete && own->is_sealed)) {
        own->end_writing();
        return sys::fail(!index->entries.empty() ? sys::eexist : walk.has_skipped() ? sys::eio : sys::enoent);
    }
    log_printf(LOG_DEBUG, "PARTITION: found %zu blocks in %s, up to %d\n", index->entries.size(),
               path.c_str(), own->all.last_time);
    own->has_begun = true;
    own->data_end = own->is_sealed ? walk.behind() : walk.end();
    own->gathered.start = int64_t(whole_sectors(uint64_t(own->data_end)));
    index->data_size = uint32_t(own->data_end - DATA);
    own->index = index;
    own->live->set_index(index);
    return 0;
}

bool partition_writer::may_grow() const {
    return !own->is_sealed;
}

int partition_writer::write_data(std::span<const uint8_t> header, std::span<const uint8_t> content,
                                 size_t stored) {
    const block_facts facts = describe_block(header);
    const size_t size = header.size() + content.size();
    if (facts.length < 0 || size_t(facts.length) > size || facts.text_size > content.size() ||
        stored < size) {
        return sys::fail(sys::einval);
    }
    if (own->has_too_much() && commit() != 0) {
        return -1;
    }
    const std::string_view text(reinterpret_cast<const char*>(content.data()), facts.text_size);
    const found_block block = {index_encode(header, text, 0), uint32_t(stored), facts.kind};
    std::lock_guard guard(own->lock);
    if (int64_t(stored) > own->room()) {
        return sys::fail(sys::enospc);
    }
    own->append(block, {header, content});
    return 0;
}

int partition_writer::commit() {
    std::lock_guard guard(own->writing);
    return own->commit();
}

void partition_writer::reserve_index() {
    own->is_new = true;
}

int partition_writer::take_uncommitted(partition_writer& failed) {
    std::lock_guard source(failed.own->writing);
    batch rest;
    if (!failed.own->take_gathered(rest)) {
        return 0;
    }
    size_t taken = 0;
    {
        std::lock_guard guard(own->lock);
        for (; taken < rest.blocks.size() && rest.blocks[taken].stored <= own->room(); ++taken) {
            const found_block& block = rest.blocks[taken];
            own->append(block, rest.parts_of(block));
        }
    }
    rest.blocks.erase(rest.blocks.begin(), rest.blocks.begin() + ptrdiff_t(taken));
    failed.own->gather_again(rest);
    return rest.blocks.empty() ? 0 : sys::fail(sys::enospc);
}

int partition_writer::flush() {
    std::lock_guard guard(own->writing);
    return own->commit() != 0 || (own->has_begun && own->complete(false) != 0) ? -1 : 0;
}

int partition_writer::set_content(section_type section, std::string content) {
    std::lock_guard guard(own->lock);
    content_plan* plan = own->find_content(section);
    if (!plan) {
        return -5;
    }
    if (int64_t(content.size()) > own->room() + int64_t(plan->text.size())) {
        return -6;
    }
    plan->text = std::move(content);
    return 0;
}

int partition_writer::close() {
    std::lock_guard guard(own->writing);
    if (!own->file.is_open()) {
        return 0;
    }
    if (own->commit() != 0) {
        return -1;
    }
    const bool is_complete = !own->has_begun || own->complete(true) == 0 ||
                             (sys::error() == sys::enospc && own->complete(true, true) == 0);
    if (!is_complete || (own->is_cut && own->cut() != 0)) {
        return -1;
    }
    return own->end_writing();
}

void partition_writer::abandon() {
    std::lock_guard guard(own->writing);
    own->end_writing();
}

bool partition_writer::is_open() const {
    return own->is_open;
}

uint32_t partition_writer::pictures() const {
    return own->pictures;
}

partition_span partition_writer::span() const {
    std::lock_guard guard(own->lock);
    return span_of(own->all);
}

int64_t partition_writer::free_space() const {
    std::lock_guard guard(own->lock);
    return own->room();
}

int partition_writer::uncommitted() const {
    std::lock_guard guard(own->lock);
    return int(own->gathered.blocks.size());
}

int partition_read_span(const std::string& path, partition_span& span) {
    contiguous_file file;
    partition_sections sections;
    if (file.open(path, false) != 0 || read_sections(file, sections) != 0) {
        return -1;
    }
    span = span_of(sections.data);
    const section_entry& data = sections.of[SECTION_DATA];
    block_walk behind(file, int64_t(data.offset) + data.size);
    if (found_block block; behind.next(block)) { // these headers are older, those of a flush
        span.entries = 0;
    }
    return 0;
}
