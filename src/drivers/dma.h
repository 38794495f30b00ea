#pragma once

// Copies of blocks of lines, as the DMA controller made them.

#include <cstddef>
#include <cstdint>

struct dma_request {
    const void* source = nullptr;
    void* destination = nullptr;
    size_t line_length = 0;
    size_t lines = 0;
    ptrdiff_t source_stride = 0; // from the start of one line to the next
    ptrdiff_t stride = 0;        // the same at the destination
    void (*callback)(const dma_request& request) = nullptr;
    uintptr_t argument = 0;
};

int dma_ex(const dma_request& request);    // 1: done
int dma_queue(const dma_request& request); // a handle; the callback runs as the deferred handler "DMA CB"

// The source's lines follow each other without gaps.
int dma_copy_block(void* destination, const void* source, size_t line_length, ptrdiff_t stride, size_t lines);
int dma_fill_block(void* destination, uint32_t pattern, size_t line_length, ptrdiff_t stride, size_t lines);
