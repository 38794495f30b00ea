#include "os/heap.h"

#include "base/text.h"
#include "board/memory.h"
#include "os/log.h"
#include "os/regionheap.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>
#include <string>

struct xsub_heap {
    region_heap space;
    std::string name;
};

namespace {

constexpr size_t MAX_SUB_HEAPS = 5;
constexpr size_t LONGEST_NAME = 16;

std::atomic<int> sub_allocations = 0;
std::atomic<int> main_allocations = 0;

std::mutex table_lock;
std::vector<xsub_heap*> sub_heaps;

std::atomic<size_t> buffer_bytes = 0;
std::atomic<size_t> most_buffer_bytes = 0;

region_heap& system_heap() {
    static region_heap* heap = [] {
        memory_map_fixed();
        return new region_heap(memory_pointer(SYSTEM_HEAP), SYSTEM_HEAP_END - SYSTEM_HEAP);
    }();
    return *heap;
}

xsub_heap* find_sub_heap(const std::string& name) {
    for (xsub_heap* heap : all_sub_heaps()) {
        if (heap->name == name) {
            return heap;
        }
    }
    return nullptr;
}

void count_buffer(size_t before, size_t after) {
    const size_t total = buffer_bytes += after - before;
    for (size_t most = most_buffer_bytes;
         most < total && !most_buffer_bytes.compare_exchange_weak(most, total);) {
    }
}

heap_buffer* new_buffer(size_t capacity, size_t base_size, const char* name) {
    auto* buffer = static_cast<heap_buffer*>(std::malloc(sizeof(heap_buffer) + capacity));
    if (!buffer) {
        return nullptr;
    }
    buffer->capacity = capacity;
    buffer->base_size = base_size;
    snprintf(buffer->name, sizeof buffer->name, "%s", name);
    buffer->data = reinterpret_cast<uint8_t*>(buffer + 1);
    count_buffer(0, capacity);
    return buffer;
}

size_t round_up_to_4(size_t size) {
    return (size + 3) & ~size_t(3);
}

// Larger with an eighth to spare, or smaller when that gives back more than half.
size_t wanted_capacity(size_t size, const heap_buffer& buffer) {
    if (size > buffer.capacity) {
        return round_up_to_4(size + size / 8);
    }
    const size_t smaller = std::max(buffer.base_size, size / 8192 * 8192 + 16384);
    return 2 * smaller >= buffer.capacity ? buffer.capacity : smaller;
}

heap_buffer* resize(size_t size, heap_buffer* buffer, bool keep_contents, const char* call) {
    if (!buffer) {
        log_printf(LOG_DEBUG, "HEAP_MGR: %s() received a NULL pointer\n", call);
        return nullptr;
    }
    const size_t capacity = wanted_capacity(size, *buffer);
    if (capacity == buffer->capacity) {
        return buffer;
    }
    heap_buffer* resized = new_buffer(capacity, buffer->base_size, buffer->name);
    if (!resized) {
        log_printf(LOG_DEBUG, "HEAP_MGR: %s() new allocation failed for %s, from %zu to %zu bytes\n", call,
                   buffer->name, buffer->capacity, capacity);
        if (capacity < buffer->capacity) {
            return buffer;
        }
        if (!keep_contents) {
            heap_mgr_free(buffer);
        }
        return nullptr;
    }
    if (keep_contents) {
        std::memcpy(resized->data, buffer->data, std::min(capacity, buffer->capacity));
    }
    heap_mgr_free(buffer);
    return resized;
}

} // namespace

void* OS_MEM_ALLOC(size_t size) {
    return system_heap().allocate(size);
}

void OS_MEM_FREE(void* block) {
    if (block) {
        system_heap().release(block);
    }
}

heap_usage heap_statistics() {
    const region_heap::statistics usage = system_heap().usage();
    return {usage.total, usage.total - usage.free, usage.free, usage.free_blocks, usage.largest_free};
}

size_t heap_in_use() {
    size_t used = heap_statistics().allocated + memory_in_use();
    for (xsub_heap* heap : all_sub_heaps()) {
        used -= heap->space.usage().free;
    }
    return used;
}

void heap_give_back() {
    system_heap().give_back();
    for (xsub_heap* heap : all_sub_heaps()) {
        heap->space.give_back();
    }
    memory_give_back();
}

std::vector<xsub_heap*> all_sub_heaps() {
    std::lock_guard guard(table_lock);
    return sub_heaps;
}

const std::string& xsub_heap_name(const xsub_heap& heap) {
    return heap.name;
}

region_heap& xsub_heap_space(xsub_heap& heap) {
    return heap.space;
}

xsub_heap* xsub_heap_create(size_t size, const char* name) {
    void* memory = OS_MEM_ALLOC(size);
    if (!memory) {
        log_printf(LOG_ERROR, "HEAP_MGR: failed to allocate heap space\n");
        return nullptr;
    }
    auto* heap = new xsub_heap{{memory, size}, std::string(name).substr(0, LONGEST_NAME)};
    std::lock_guard guard(table_lock);
    if (sub_heaps.size() < MAX_SUB_HEAPS) {
        sub_heaps.push_back(heap);
    }
    return heap;
}

void* xsub_malloc(xsub_heap* heap, size_t size) {
    if (void* block = heap->space.allocate(size)) {
        sub_allocations.fetch_add(1, std::memory_order_relaxed);
        return block;
    }
    main_allocations.fetch_add(1, std::memory_order_relaxed);
    void* block = OS_MEM_ALLOC(size);
    if (!block) {
        log_printf(LOG_DEBUG, "HEAP_MGR: xsub_malloc memory allocation failed\n");
    }
    return block;
}

void* xsub_calloc(xsub_heap* heap, size_t count, size_t size) {
    size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) {
        return nullptr;
    }
    void* block = xsub_malloc(heap, bytes);
    return block ? std::memset(block, 0, bytes) : nullptr;
}

void xsub_free(void* block) {
    if (!block) {
        return;
    }
    if (region_heap* heap = region_heap::owner(block)) {
        heap->release(block);
    } else {
        log_printf(LOG_DEBUG, "HEAP_MGR: SUB_FREE: Bad magic number (%d)\r\n", 0);
    }
}

void heap_mgr_img_heap_usage(int* size_kib, int* free_kib) {
    region_heap::statistics usage;
    if (xsub_heap* heap = find_sub_heap("IMG_HEAP")) {
        usage = heap->space.usage();
    } else {
        log_printf(LOG_DEBUG, "HEAP_MGR: Heap IMG_HEAP not found\n");
    }
    *size_kib = int(usage.total / 1024);
    *free_kib = int(usage.free / 1024);
}

void heap_mgr_report(const char* name) {
    xsub_heap* heap = find_sub_heap(name);
    if (!heap) {
        log_printf(LOG_DEBUG, "HEAP_MGR: Heap %s not found\n", name);
        return;
    }
    const region_heap::statistics usage = heap->space.usage();
    log_printf(LOG_DEBUG,
               "HEAP_MGR: %s total %dk, free %dk, min free %dk, main heap %dk, (allocs: sub %d, main %d)\n",
               name, int(usage.total / 1024), int(usage.free / 1024), int(usage.smallest_free / 1024),
               int(heap_statistics().free / 1024), sub_allocations.exchange(0), main_allocations.exchange(0));
    log_printf(LOG_DEBUG, "HEAP_MGR: managed heap usage: current %dM, max %dM\n", int(buffer_bytes >> 20),
               int(most_buffer_bytes >> 20));
}

heap_buffer* heap_mgr_alloc(size_t size, const char* name) {
    const size_t capacity = round_up_to_4(size);
    heap_buffer* buffer = new_buffer(capacity, capacity, name);
    if (!buffer) {
        log_printf(LOG_DEBUG, "HEAP_MGR: Allocation failed for %s, %zu bytes\n", name, size);
    }
    return buffer;
}

void heap_mgr_free(heap_buffer* buffer) {
    if (buffer) {
        count_buffer(buffer->capacity, 0);
        std::free(buffer);
    }
}

heap_buffer* check_buffer(size_t size, heap_buffer* buffer) {
    return resize(size, buffer, true, __func__);
}

heap_buffer* check_buffer_alloc(size_t size, heap_buffer* buffer) {
    return resize(size, buffer, false, __func__);
}

void heap_mgr_total_kib(int* total) {
    *total = int(buffer_bytes / 1024);
}
