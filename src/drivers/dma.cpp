#include "drivers/dma.h"

#include "os/os.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <vector>

namespace {

struct completion_queue {
    std::mutex lock;
    std::vector<dma_request> done;
    int handles = 0;
    OS_INTERRUPT handler;

    completion_queue() {
        const auto call_back = [](uintptr_t queue) {
            reinterpret_cast<completion_queue*>(queue)->call_back();
        };
        OS_INTERRUPT_CREATE(&handler, "DMA CB", call_back, uintptr_t(this));
    }

    void call_back() {
        std::vector<dma_request> finished;
        {
            std::lock_guard guard(lock);
            finished.swap(done);
        }
        for (const dma_request& request : finished) {
            request.callback(request);
        }
    }
};

completion_queue& completions() {
    static completion_queue* queue = new completion_queue;
    return *queue;
}

} // namespace

int dma_ex(const dma_request& request) {
    const auto* source = static_cast<const uint8_t*>(request.source);
    auto* destination = static_cast<uint8_t*>(request.destination);
    for (size_t line = 0; line < request.lines; ++line) {
        std::memcpy(destination, source, request.line_length);
        source += request.source_stride;
        destination += request.stride;
    }
    return 1;
}

int dma_queue(const dma_request& request) {
    dma_ex(request);
    completion_queue& queue = completions();
    std::lock_guard guard(queue.lock);
    if (request.callback) {
        queue.done.push_back(request);
        OS_INTERRUPT_POST_HISR(&queue.handler);
    }
    return queue.handles = (queue.handles + 1) & 0x7FFFFFFF;
}

int dma_copy_block(void* destination, const void* source, size_t line_length, ptrdiff_t stride,
                   size_t lines) {
    return dma_ex({source, destination, line_length, lines, ptrdiff_t(line_length), stride});
}

int dma_fill_block(void* destination, uint32_t pattern, size_t line_length, ptrdiff_t stride, size_t lines) {
    std::vector<uint32_t> line((line_length + 3) / 4, pattern);
    return dma_ex({line.data(), destination, line_length, lines, 0, stride});
}
