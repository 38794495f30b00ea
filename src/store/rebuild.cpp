#include "store/rebuild.h"

#include "base/files.h"
#include "os/timerfn.h"
#include "store/realms.h"
#include "store/rotation.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t MOST_WAITING = 4;
constexpr int64_t AVOID_MS = 600'000;

using partition_list = std::vector<std::shared_ptr<open_partition>>;

std::mutex waiting_lock;
partition_list waiting;

bool take_unclosed(realm_pointer& found, int& number) {
    std::lock_guard guard(store_lock);
    const int64_t now = int64_t(timerfn_now64());
    uint32_t newest = 0;
    for_each_partition(domain_selector::any, [&](const realm& of, int file) {
        const partition_state& state = of.partitions[size_t(file)];
        if (!state.complete && !state.record.busy && state.avoid_until <= now && state.order > newest) {
            newest = state.order;
            found = realms[size_t(of.number)];
            number = file;
        }
    });
    if (newest != 0) {
        found->partitions[size_t(number)].record.busy = 1;
    }
    return newest != 0;
}

} // namespace

bool rebuild_next_partition() {
    realm_pointer of;
    int file;
    if (!take_unclosed(of, file)) {
        return false;
    }
    std::shared_ptr<open_partition> found = open_partition::recover(of, file);
    if (found && !found->close()) {
        close_later(std::move(found));
    }
    save_realm(of);
    return true;
}

void close_later(std::shared_ptr<open_partition> partition) {
    std::unique_lock guard(waiting_lock);
    waiting.push_back(std::move(partition));
    if (waiting.size() > MOST_WAITING) {
        partition = std::move(waiting.front()); // room for new recordings comes first
        waiting.erase(waiting.begin());
        guard.unlock();
        avoid_partition(partition->of, partition->file, AVOID_MS);
    }
}

void close_waiting_partitions() {
    std::unique_lock guard(waiting_lock);
    partition_list tried = std::exchange(waiting, {});
    guard.unlock();
    std::erase_if(tried, [](const auto& partition) { return partition->close(); });
    guard.lock();
    waiting.insert(waiting.end(), tried.begin(), tried.end());
}

void drop_waiting_partitions(const realm_pointer& of) {
    partition_list dropped;
    std::lock_guard guard(waiting_lock);
    const auto theirs =
        std::ranges::partition(waiting, [&](const auto& partition) { return partition->of != of; });
    dropped.assign(theirs.begin(), theirs.end());
    waiting.erase(theirs.begin(), theirs.end());
}
