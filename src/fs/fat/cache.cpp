#include "fs/fat/cache.h"

namespace fat {

namespace {

constexpr size_t MAX_MEMORY = 16 << 20;

} // namespace

int folder_cache::get(uint32_t cluster, std::shared_ptr<folder>& found) {
    if (auto cached = folders.find(cluster); cached != folders.end()) {
        found = cached->second;
    } else {
        auto loaded = std::make_shared<folder>();
        if (int error = raw.read_folder(cluster, *loaded))
            return error;
        found = loaded;
        folders.emplace(cluster, std::move(loaded));
        trim();
    }
    found->used = ++uses;
    return 0;
}

const folder* folder_cache::find_loaded(uint32_t cluster) const {
    auto cached = folders.find(cluster);
    return cached == folders.end() ? nullptr : cached->second.get();
}

void folder_cache::add(std::shared_ptr<folder> made) {
    uint32_t cluster = made->cluster;
    folders[cluster] = std::move(made);
}

int folder_cache::write() {
    int result = 0;
    for (auto& [_, changed] : folders) {
        int error = raw.write_folder(*changed);
        result = result ? result : error;
    }
    return result;
}

void folder_cache::trim() {
    size_t memory = 0;
    for (auto& [_, cached] : folders)
        memory += cached->memory();
    while (memory > MAX_MEMORY) {
        auto oldest = folders.end();
        for (auto at = folders.begin(); at != folders.end(); ++at)
            if (at->second.use_count() == 1 &&
                (oldest == folders.end() || at->second->used < oldest->second->used))
                oldest = at;
        if (oldest == folders.end() || raw.write_folder(*oldest->second) != 0)
            return;
        memory -= oldest->second->memory();
        folders.erase(oldest);
    }
}

} // namespace fat
