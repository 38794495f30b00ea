#include "board/waits.h"

#include <utility>

namespace {

thread_local const host_waits_until* innermost = nullptr;

} // namespace

host_waits_until::host_waits_until(const std::atomic<bool>& limit)
    : over(limit), outer(std::exchange(innermost, this)) {}

host_waits_until::~host_waits_until() {
    innermost = outer;
}

bool host_waits_until::are_limited() {
    return innermost != nullptr;
}

bool host_waits_until::are_over() {
    const host_waits_until* limit = innermost;
    while (limit && !limit->over) {
        limit = limit->outer;
    }
    return limit != nullptr;
}
