#pragma once

// The system's own heap, for all that is reached by 32-bit addresses (the codec processor, DMA), with
// sub-heaps carved out of it; and named buffers that grow. Everything else uses the program's ordinary
// memory.

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

class region_heap;

void* OS_MEM_ALLOC(size_t size); // null when exhausted
void OS_MEM_FREE(void* block);

struct heap_usage {
    size_t total;
    size_t allocated;
    size_t free;
    size_t free_blocks;
    size_t largest_free;
};
heap_usage heap_statistics();

// Here and in the program's ordinary memory
size_t heap_in_use();
void heap_give_back(); // what was freed goes back to the host

// Sub-heaps. What does not fit any more comes from the system heap.
struct xsub_heap;
xsub_heap* xsub_heap_create(size_t size, const char* name); // null without memory
void* xsub_malloc(xsub_heap* heap, size_t size);
void* xsub_calloc(xsub_heap* heap, size_t count, size_t size);
void xsub_free(void* block);
std::vector<xsub_heap*> all_sub_heaps();
const std::string& xsub_heap_name(const xsub_heap& heap);
region_heap& xsub_heap_space(xsub_heap& heap);

void heap_mgr_img_heap_usage(int* size_kib, int* free_kib); // of the sub-heap "IMG_HEAP"
void heap_mgr_report(const char* name);

// Named buffers. The check calls return the buffer that now holds at least `size` bytes, or null.
struct heap_buffer {
    size_t capacity;
    size_t base_size; // never shrunk below
    char name[16];
    uint8_t* data;
};
heap_buffer* heap_mgr_alloc(size_t size, const char* name);
void heap_mgr_free(heap_buffer* buffer);
heap_buffer* check_buffer(size_t size, heap_buffer* buffer);       // keeps the contents
heap_buffer* check_buffer_alloc(size_t size, heap_buffer* buffer); // does not
void heap_mgr_total_kib(int* total);
