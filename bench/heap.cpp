// The picture heap against the host's malloc: four threads that take and return picture buffers.

#include "os/heap.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

constexpr int ROUNDS = 7;
constexpr int THREADS = 4;
constexpr int PICTURES = 20000;
constexpr size_t HELD = 50;

xsub_heap* heap;

double seconds_of(void* (*allocate)(size_t), void (*release)(void*)) {
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::thread> threads;
    for (int id = 0; id < THREADS; ++id) {
        threads.emplace_back([=] {
            std::minstd_rand random(id + 1);
            std::vector<void*> held(HELD);
            for (int n = 0; n < PICTURES; ++n) {
                void*& slot = held[random() % HELD];
                release(slot);
                const size_t size = 10000 + random() % 190000;
                slot = allocate(size);
                for (size_t page = 0; page < size; page += 4096) {
                    static_cast<volatile char*>(slot)[page] = 1;
                }
            }
            std::for_each(held.begin(), held.end(), release);
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

} // namespace

int main() {
    heap = xsub_heap_create(256 << 20, "bench");
    double ours = 1e9, host = 1e9;
    for (int round = 0; round < ROUNDS; ++round) {
        ours = std::min(ours, seconds_of([](size_t size) { return xsub_malloc(heap, size); }, xsub_free));
        host = std::min(host, seconds_of(std::malloc, std::free));
    }
    printf("picture heap, against malloc: %.2f times the time, %.0f ns for a buffer\n", ours / host,
           ours * 1e9 / PICTURES);
    fflush(stdout);
    _exit(0);
}
