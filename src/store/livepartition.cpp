#include "store/livepartition.h"

#include "base/text.h"

#include <algorithm>
#include <cstring>
#include <map>

namespace {

using table_type = std::map<std::string, std::weak_ptr<live_partition>, less_without_case>;
std::mutex table_lock;
table_type& table = *new table_type;

bool is_earlier(const index_entry& a, const index_entry& b) {
    return a.time != b.time ? a.time < b.time : a.ms < b.ms;
}

} // namespace

bool written_index::closed() {
    std::lock_guard guard(lock);
    return is_closed;
}

void written_index::add(const index_entry& entry) {
    entries.insert(std::upper_bound(entries.begin(), entries.end(), entry, is_earlier), entry);
}

void written_index::copy(size_t first, std::span<std::byte> to, size_t count, uint32_t data) {
    std::lock_guard guard(lock);
    const auto is_known = [data](const index_entry& entry) { return entry.offset < data; };
    size_t changed = entries.size(); // from there on
    for (size_t added = entries.size() - count; added > 0; added -= !is_known(entries[changed])) {
        --changed;
    }
    const size_t end = first + to.size() / sizeof(index_entry);
    const size_t same = std::clamp(changed, first, end) - first;
    std::memcpy(to.data(), entries.data() + first, same * sizeof(index_entry));
    for (size_t place = changed, at = changed; place < end; ++at) {
        if (is_known(entries[at])) {
            if (place >= first) {
                std::memcpy(to.data() + (place - first) * sizeof(index_entry), &entries[at],
                            sizeof(index_entry));
            }
            ++place;
        }
    }
}

std::shared_ptr<written_index> live_partition::index() const {
    std::lock_guard guard(lock);
    return current;
}

void live_partition::set_index(std::shared_ptr<written_index> written) {
    std::lock_guard guard(lock);
    current = std::move(written);
}

std::shared_ptr<live_partition> live_partition_of(const std::string& path) {
    std::lock_guard guard(table_lock);
    std::erase_if(table, [](const auto& row) { return row.second.expired(); });
    std::weak_ptr<live_partition>& known = table[path];
    std::shared_ptr<live_partition> live = known.lock();
    if (!live) {
        known = live = std::make_shared<live_partition>();
    }
    return live;
}

bool partition_is_read(const std::string& path) {
    std::lock_guard guard(table_lock);
    const auto known = table.find(path);
    const auto live = known == table.end() ? nullptr : known->second.lock();
    return live && live->readers > 0;
}
