#include "hub/semaphores.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr size_t MOST = 16;

struct semaphore {
    std::string name;
    bool (*obtain)(uintptr_t);
    void (*release)(uintptr_t);
    uintptr_t argument;
};

std::mutex lock;
std::vector<semaphore>& known = *new std::vector<semaphore>;

const semaphore* find(const std::string& name) {
    std::lock_guard guard(lock);
    const auto found = std::ranges::find(known, name, &semaphore::name);
    return found == known.end() ? nullptr : &*found; // they are never removed, and the list never moves
}

} // namespace

int bas_register_semaphore(const char* name, bool (*obtain)(uintptr_t), void (*release)(uintptr_t),
                           uintptr_t argument) {
    std::lock_guard guard(lock);
    known.reserve(MOST);
    if (known.size() == MOST) {
        return -1;
    }
    known.push_back({name, obtain, release, argument});
    return 0;
}

bool bas_semaphore_exists(const std::string& name) {
    return find(name) != nullptr;
}

bool bas_semaphore_obtain(const std::string& name) {
    const semaphore* wanted = find(name);
    return wanted && wanted->obtain(wanted->argument);
}

void bas_semaphore_release(const std::string& name) {
    if (const semaphore* held = find(name)) {
        held->release(held->argument);
    }
}

std::vector<std::string> bas_semaphore_names() {
    std::lock_guard guard(lock);
    std::vector<std::string> names;
    for (const semaphore& each : known) {
        names.push_back(each.name);
    }
    return names;
}
