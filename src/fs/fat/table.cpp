#include "fs/fat/table.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "os/log.h"

#include <algorithm>
#include <bit>

namespace fat {

namespace {

constexpr uint32_t PAGE_SECTORS = 64; // as many as a mask has bits
constexpr uint32_t PAGE = PAGE_SECTORS * SECTOR;
constexpr size_t MAX_PAGES = 256;

uint32_t widen(uint32_t value, int bits) {
    uint32_t highest = bits == 32 ? 0x0FFFFFFF : (1u << bits) - 1;
    value &= highest;
    if (value >= highest - 7)
        return LAST;
    return value == highest - 8 ? BAD : value;
}

} // namespace

void table::attach(const medium& under, const geometry& what) {
    disk = &under;
    volume = what;
    pages = std::vector<page>((volume.table_sectors + PAGE_SECTORS - 1) / PAGE_SECTORS);
    loaded.clear();
}

uint32_t table::page_sectors(uint32_t number) const {
    return std::min(PAGE_SECTORS, volume.table_sectors - number * PAGE_SECTORS);
}

int64_t table::place(uint32_t sector, uint32_t copy) const {
    return (int64_t(volume.table_start) + int64_t(copy) * volume.table_sectors + sector) * SECTOR;
}

int table::write(uint32_t number, uint64_t sectors, uint32_t copy) {
    while (sectors != 0) {
        uint32_t first = std::countr_zero(sectors);
        uint32_t count = std::countr_one(sectors >> first);
        if (int error = disk->write(place(number * PAGE_SECTORS + first, copy),
                                    pages[number].bytes.get() + first * SECTOR, size_t(count) * SECTOR)) {
            log_printf(LOG_DEBUG, "FATCACHE: Cache flush failed for FAT page %u\n", number);
            return error;
        }
        sectors &= first + count == 64 ? 0 : ~0ull << (first + count);
    }
    return 0;
}

int table::write_page(uint32_t number) {
    page& changed = pages[number];
    if (int error = write(number, changed.changed, 0))
        return error;
    changed.stale |= changed.changed;
    changed.changed = 0;
    return 0;
}

int table::write_copies(uint32_t number) {
    page& changed = pages[number];
    for (uint32_t copy = 1; copy < volume.tables; ++copy)
        if (int error = write(number, changed.stale, copy))
            return error;
    changed.stale = 0;
    return 0;
}

int table::flush() {
    for (uint32_t number : loaded)
        if (int error = write_page(number))
            return error;
    return 0;
}

int table::flush_copies() {
    for (uint32_t number : loaded)
        if (int error = write_copies(number))
            return error;
    return 0;
}

int table::drop_oldest() {
    auto oldest = std::min_element(loaded.begin(), loaded.end(),
                                   [&](uint32_t a, uint32_t b) { return pages[a].used < pages[b].used; });
    if (int error = write_page(*oldest))
        return error;
    if (int error = write_copies(*oldest))
        return error;
    pages[*oldest] = {};
    *oldest = loaded.back();
    loaded.pop_back();
    return 0;
}

// How far to believe a sector: 0 for entries that can't be or that an erased sector reads as, 1 for free ones
// alone, which a lost sector may show too, and 2 for others.
int table::credit(uint32_t sector, const uint8_t* bytes) const {
    if (volume.bits == 12)
        return 2;
    if (std::memcmp(bytes, bytes + 4, SECTOR - 4) == 0)
        return load<uint32_t>(bytes) == FREE ? 1 : 0;
    uint32_t width = volume.bits / 8;
    uint32_t first = sector * (SECTOR / width);
    uint32_t end = std::min(volume.last_cluster + 1, first + SECTOR / width);
    for (uint32_t cluster = std::max(first, 2u); cluster < end; ++cluster) {
        const uint8_t* entry = bytes + (cluster - first) * width;
        uint32_t next = widen(width == 4 ? load<uint32_t>(entry) : load<uint16_t>(entry), volume.bits);
        if (next != FREE && next != BAD && next != LAST && !volume.is_cluster(next))
            return 0;
    }
    return 2;
}

// From the first copy, and from another what the first has lost. After a power cut that may be older, but not
// than the last pass: the cut could have left the same in the first copy.
int table::read(uint32_t sector, std::span<uint8_t> bytes, bool& differs) const {
    differs = false;
    int error = disk->read(place(sector, 0), bytes.data(), bytes.size());
    std::vector<int> credits(bytes.size() / SECTOR, -1);
    for (uint32_t i = 0; !error && i < credits.size(); ++i)
        credits[i] = credit(sector + i, &bytes[i * SECTOR]);
    std::vector<uint8_t> other;
    for (uint32_t copy = 1; copy < volume.tables && std::ranges::min(credits) < 2; ++copy) {
        other.resize(bytes.size());
        if (disk->read(place(sector, copy), other.data(), other.size()) != 0)
            continue;
        error = 0;
        for (uint32_t i = 0; i < credits.size(); ++i) {
            int found = credit(sector + i, &other[i * SECTOR]);
            if (found <= credits[i])
                continue;
            credits[i] = found;
            std::copy_n(&other[i * SECTOR], SECTOR, &bytes[i * SECTOR]);
            differs = true;
        }
    }
    return error;
}

int table::load_page(uint32_t number, page*& result) {
    if (number >= pages.size())
        return sys::ebadformat;
    result = &pages[number];
    result->used = ++clock;
    if (result->bytes)
        return 0;
    if (loaded.size() >= MAX_PAGES)
        if (int error = drop_oldest())
            return error;
    auto bytes = std::make_unique_for_overwrite<uint8_t[]>(PAGE);
    bool differs;
    if (int error = read(number * PAGE_SECTORS, {bytes.get(), page_sectors(number) * SECTOR}, differs))
        return error;
    result->bytes = std::move(bytes);
    if (differs && !disk->write_protected) // mends the first copy
        result->changed = ~0ull >> (64 - page_sectors(number));
    loaded.push_back(number);
    return 0;
}

// FAT12: three bytes hold two entries. The whole table is one page.
int table::find_entry(uint32_t cluster, page*& holder, uint32_t& offset) {
    if (!volume.is_cluster(cluster))
        return sys::ebadformat;
    uint32_t position = volume.bits == 12 ? cluster + cluster / 2 : cluster * (volume.bits / 8);
    offset = position % PAGE;
    return load_page(position / PAGE, holder);
}

int table::get(uint32_t cluster, uint32_t& value) {
    page* holder;
    uint32_t offset;
    if (int error = find_entry(cluster, holder, offset))
        return error;
    const uint8_t* entry = holder->bytes.get() + offset;
    uint32_t raw = volume.bits == 32 ? load<uint32_t>(entry) : load<uint16_t>(entry);
    if (volume.bits == 12)
        raw = cluster % 2 ? raw >> 4 : raw & 0xFFF;
    value = widen(raw, volume.bits);
    return 0;
}

int table::set(uint32_t cluster, uint32_t value) {
    page* holder;
    uint32_t offset;
    if (int error = find_entry(cluster, holder, offset))
        return error;
    uint8_t* entry = holder->bytes.get() + offset;
    holder->changed |= 1ull << (offset / SECTOR);
    if (volume.bits == 32) {
        store(entry, value == LAST ? LAST : (load<uint32_t>(entry) & 0xF0000000) | value);
    } else if (volume.bits == 16) {
        store(entry, uint16_t(value));
    } else {
        uint16_t old = load<uint16_t>(entry);
        store(entry, uint16_t(cluster % 2 ? (old & 0x000F) | value << 4 : (old & 0xF000) | (value & 0xFFF)));
        holder->changed |= 1ull << ((offset + 1) / SECTOR);
    }
    return 0;
}

template <typename word>
int table::run_in_words(uint32_t cluster, uint32_t limit, uint32_t& count, uint32_t& next) {
    constexpr uint32_t words = PAGE / sizeof(word);
    constexpr word mask = sizeof(word) == 4 ? word(0x0FFFFFFF) : word(0xFFFF);
    count = 0;
    while (true) {
        page* holder;
        if (int error = load_page(cluster / words, holder))
            return error;
        const uint8_t* bytes = holder->bytes.get();
        uint32_t end = std::min(volume.last_cluster + 1, (cluster / words + 1) * words);
        for (; cluster < end; ++cluster) {
            uint32_t value = load<word>(bytes + cluster % words * sizeof(word)) & mask;
            ++count;
            if (value != cluster + 1 || count == limit) {
                next = widen(value, sizeof(word) * 8);
                return 0;
            }
        }
        if (cluster > volume.last_cluster)
            return sys::ebadformat;
    }
}

int table::get_run(uint32_t cluster, uint32_t limit, uint32_t& count, uint32_t& next) {
    if (!volume.is_cluster(cluster) || limit == 0)
        return sys::ebadformat;
    if (volume.bits == 32)
        return run_in_words<uint32_t>(cluster, limit, count, next);
    if (volume.bits == 16)
        return run_in_words<uint16_t>(cluster, limit, count, next);
    count = 0;
    do {
        if (int error = get(cluster + count, next))
            return error;
        ++count;
    } while (next == cluster + count && count < limit);
    return 0;
}

template <typename word> int table::set_words(cluster_run run, bool chain, uint32_t next) {
    constexpr uint32_t words = PAGE / sizeof(word);
    constexpr uint32_t sector_words = SECTOR / sizeof(word);
    uint32_t cluster = run.first;
    while (cluster < run.end()) {
        page* holder;
        if (int error = load_page(cluster / words, holder))
            return error;
        uint32_t end = std::min(run.end(), (cluster / words + 1) * words);
        uint32_t first_sector = cluster % words / sector_words;
        uint32_t last_sector = (end - 1) % words / sector_words;
        holder->changed |= (~0ull << first_sector) & (~0ull >> (63 - last_sector));
        for (; cluster < end; ++cluster)
            store(holder->bytes.get() + cluster % words * sizeof(word), chain ? word(cluster + 1) : word(0));
    }
    return chain ? set(run.end() - 1, next) : 0;
}

int table::set_run(cluster_run run, uint32_t next) {
    if (!volume.is_cluster(run.first) || run.count == 0 || run.end() > volume.last_cluster + 1)
        return sys::ebadformat;
    if (volume.bits == 32)
        return set_words<uint32_t>(run, true, next);
    if (volume.bits == 16)
        return set_words<uint16_t>(run, true, next);
    for (uint32_t cluster = run.first; cluster + 1 < run.end(); ++cluster)
        if (int error = set(cluster, cluster + 1))
            return error;
    return set(run.end() - 1, next);
}

int table::set_free(cluster_run run) {
    if (!volume.is_cluster(run.first) || run.end() > volume.last_cluster + 1)
        return sys::ebadformat;
    if (volume.bits == 32)
        return set_words<uint32_t>(run, false, 0);
    if (volume.bits == 16)
        return set_words<uint16_t>(run, false, 0);
    for (uint32_t cluster = run.first; cluster < run.end(); ++cluster)
        if (int error = set(cluster, FREE))
            return error;
    return 0;
}

int table::scan(const std::function<void(cluster_run)>& taken, bool& chains_meet) {
    std::vector<bool> is_led_to(volume.last_cluster + 1);
    cluster_run current;
    chains_meet = false;
    auto note = [&](uint32_t cluster, uint32_t next) {
        if (volume.is_cluster(next)) {
            chains_meet |= is_led_to[next];
            is_led_to[next] = true;
        }
        if (current.count != 0 && current.end() == cluster) {
            ++current.count;
            return;
        }
        if (current.count != 0)
            taken(current);
        current = {cluster, 1};
    };
    if (volume.bits == 12) {
        for (uint32_t cluster = 2; cluster <= volume.last_cluster; ++cluster) {
            uint32_t value;
            if (int error = get(cluster, value))
                return error;
            if (value != FREE)
                note(cluster, value);
        }
    } else {
        constexpr uint32_t CHUNK = 1 << 20;
        std::vector<uint8_t> bytes(std::min(CHUNK, volume.table_sectors * SECTOR));
        uint32_t width = volume.bits / 8;
        for (uint32_t cluster = 0; cluster <= volume.last_cluster;) {
            uint32_t sector = cluster / (SECTOR / width);
            size_t size = std::min(bytes.size(), size_t(volume.table_sectors - sector) * SECTOR);
            bool differs;
            if (int error = read(sector, {bytes.data(), size}, differs))
                return error;
            uint32_t end = std::min(volume.last_cluster + 1, cluster + uint32_t(size / width));
            const uint8_t* entry = bytes.data();
            for (; cluster < end; ++cluster, entry += width) {
                uint32_t value = width == 4 ? load<uint32_t>(entry) & 0x0FFFFFFF : load<uint16_t>(entry);
                if (value != FREE && cluster >= 2)
                    note(cluster, value);
            }
        }
    }
    if (current.count != 0)
        taken(current);
    return 0;
}

int table::get_in_use(bool& in_use) {
    in_use = false;
    page* holder;
    if (int error = load_page(0, holder))
        return error;
    if (volume.bits == 32)
        in_use = (load<uint32_t>(holder->bytes.get() + 4) & 0x08000000) == 0;
    else if (volume.bits == 16)
        in_use = (load<uint16_t>(holder->bytes.get() + 2) & 0x8000) == 0;
    return 0;
}

int table::set_not_in_use() {
    page* holder;
    if (int error = load_page(0, holder))
        return error;
    uint8_t* entry = holder->bytes.get() + volume.bits / 8;
    if (volume.bits == 32)
        store(entry, load<uint32_t>(entry) | 0x08000000u);
    else if (volume.bits == 16)
        store(entry, uint16_t(load<uint16_t>(entry) | 0x8000u));
    holder->changed |= 1;
    return 0;
}

int table::set_media(uint8_t media) {
    page* holder;
    if (int error = load_page(0, holder))
        return error;
    holder->bytes[0] = media;
    holder->changed |= 1;
    return 0;
}

int table::repair_copies() {
    std::vector<uint8_t> copy_bytes(PAGE);
    for (uint32_t number = 0; volume.tables > 1 && number < pages.size(); ++number) {
        page* first;
        if (int error = load_page(number, first))
            return error;
        size_t size = size_t(page_sectors(number)) * SECTOR;
        for (uint32_t copy = 1; copy < volume.tables; ++copy) {
            bool is_readable = disk->read(place(number * PAGE_SECTORS, copy), copy_bytes.data(), size) == 0;
            for (uint32_t sector = 0; sector < page_sectors(number); ++sector)
                if (!is_readable || std::memcmp(first->bytes.get() + sector * SECTOR,
                                                &copy_bytes[sector * SECTOR], SECTOR) != 0)
                    first->stale |= 1ull << sector;
        }
    }
    if (int error = flush())
        return error;
    return flush_copies();
}

} // namespace fat
