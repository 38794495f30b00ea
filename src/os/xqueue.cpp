#include "os/xqueue.h"

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <mutex>
#include <vector>

struct xqueue {
    std::mutex lock;
    std::vector<uint8_t> space;
    size_t start = 0;
    size_t held = 0;
};

namespace {

constexpr size_t WORD = 4;

size_t whole_words(size_t length) {
    return (length + WORD - 1) / WORD * WORD;
}

// Copies between the caller's memory and the ring, from `offset` bytes after its start on.
template <class Copy> void for_both_parts(xqueue* queue, size_t offset, size_t length, Copy copy) {
    const size_t at = (queue->start + offset) % queue->space.size();
    const size_t first = std::min(length, queue->space.size() - at);
    copy(&queue->space[at], 0, first);
    copy(&queue->space[0], first, length - first);
}

bool copy_out(xqueue* queue, size_t offset, void* buffer, size_t length) {
    if (queue->held < offset + whole_words(length)) {
        return false;
    }
    for_both_parts(queue, offset, length, [&](const uint8_t* ring, size_t done, size_t size) {
        std::memcpy(static_cast<uint8_t*>(buffer) + done, ring, size);
    });
    return true;
}

} // namespace

xqueue* xqueue_create(size_t words) {
    auto* queue = new xqueue;
    queue->space.resize(words * WORD);
    return queue;
}

void xqueue_delete(xqueue* queue) {
    delete queue;
}

int xqueue_write(xqueue* queue, const void* data, size_t length) {
    std::lock_guard guard(queue->lock);
    const size_t taken = whole_words(length);
    if (queue->space.size() - queue->held < taken) {
        return -1;
    }
    for_both_parts(queue, queue->held, length, [&](uint8_t* ring, size_t done, size_t size) {
        std::memcpy(ring, static_cast<const uint8_t*>(data) + done, size);
    });
    queue->held += taken;
    return 0;
}

int xqueue_read(xqueue* queue, void* buffer, size_t length) {
    std::lock_guard guard(queue->lock);
    if (!copy_out(queue, 0, buffer, length)) {
        return -1;
    }
    queue->start = (queue->start + whole_words(length)) % queue->space.size();
    queue->held -= whole_words(length);
    return 0;
}

int xqueue_peek(xqueue* queue, size_t offset, void* buffer, size_t length) {
    std::lock_guard guard(queue->lock);
    return copy_out(queue, whole_words(offset), buffer, length) ? 0 : -1;
}

size_t xqueue_count(xqueue* queue) {
    std::lock_guard guard(queue->lock);
    return queue->held / WORD;
}
