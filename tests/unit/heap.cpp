#include "os/heap.h"

#include "board/memory.h"
#include "os/regionheap.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <thread>
#include <vector>

namespace {

// Blocks of several threads never overlap, and all that was freed is one piece again. Only that goes back to
// the host.
TEST(Heaps, ServeManyThreads) {
    static std::vector<uint8_t> memory(8 << 20);
    static region_heap heap(memory.data(), memory.size());
    const size_t free_at_start = heap.usage().largest_free;
    std::vector<std::thread> threads;
    for (unsigned id = 1; id <= 4; ++id) {
        threads.emplace_back([id] {
            std::mt19937 random(id);
            std::vector<std::pair<uint8_t*, size_t>> held;
            for (int step = 0; step < 20000; ++step) {
                if (held.size() < 40) {
                    const size_t size = random() % 8 ? random() % 2000 : random() % 100000;
                    auto* block = static_cast<uint8_t*>(heap.allocate(size));
                    ASSERT_TRUE(block);
                    ASSERT_EQ(reinterpret_cast<uintptr_t>(block) % 64, 0u);
                    std::memset(block, int(id), size);
                    held.push_back({block, size});
                } else {
                    std::swap(held[random() % held.size()], held.back());
                    const auto [block, size] = held.back();
                    ASSERT_EQ(std::count(block, block + size, uint8_t(id)), ptrdiff_t(size));
                    heap.release(block);
                    held.pop_back();
                }
            }
            for (const auto& [block, size] : held) {
                heap.release(block);
            }
        });
    }
    for (std::thread& thread : threads) {
        heap.give_back();
        thread.join();
    }
    EXPECT_EQ(heap.usage().free_blocks, 1u);
    EXPECT_EQ(heap.usage().largest_free, free_at_start);
    heap.give_back();
    auto* everything = static_cast<uint8_t*>(heap.allocate(free_at_start));
    ASSERT_TRUE(everything);
    EXPECT_EQ(std::count(everything + 4096, everything + free_at_start - 4096, 0),
              ptrdiff_t(free_at_start) - 8192);
    EXPECT_FALSE(heap.allocate(1));
    heap.release(everything);
}

TEST(SubHeaps, FallBackToTheSystemHeap) {
    xsub_heap* heap = xsub_heap_create(1 << 20, "IMG_HEAP");
    const size_t free_before = heap_statistics().free;
    int size_kib, free_kib, free_later;
    heap_mgr_img_heap_usage(&size_kib, &free_kib);
    EXPECT_NEAR(size_kib, 1024, 1);
    void* small = xsub_malloc(heap, 100 << 10);
    heap_mgr_img_heap_usage(&size_kib, &free_later);
    EXPECT_NEAR(free_kib - free_later, 100, 1);
    EXPECT_EQ(heap_statistics().free, free_before);
    void* large = xsub_malloc(heap, 2 << 20);
    EXPECT_EQ(memory_pointer(memory_address(large)), large);
    EXPECT_LT(heap_statistics().free, free_before);
    EXPECT_FALSE(xsub_calloc(heap, SIZE_MAX / 2, 4));
    xsub_free(large);
    xsub_free(small);
    xsub_free(small); // reported, and nothing breaks
    xsub_free(nullptr);
    EXPECT_EQ(heap_statistics().free, free_before);
}

TEST(Buffers, GrowAndShrink) {
    heap_buffer* buffer = heap_mgr_alloc(900, "a name that is too long");
    EXPECT_STREQ(buffer->name, "a name that is ");
    std::memset(buffer->data, 'x', 900);
    buffer = check_buffer(1000, buffer);
    EXPECT_EQ(buffer->capacity, 1128u);
    EXPECT_EQ(buffer->data[899], 'x');
    heap_mgr_free(buffer);

    buffer = heap_mgr_alloc(4096, "b");
    buffer = check_buffer_alloc(106667, buffer);
    EXPECT_EQ(buffer->capacity, 120000u);
    heap_buffer* same = check_buffer(100000, buffer);
    EXPECT_EQ(same, buffer);
    buffer = check_buffer(1000, buffer);
    EXPECT_EQ(buffer->capacity, 16384u);
    heap_mgr_free(buffer);
}

} // namespace
