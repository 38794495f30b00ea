#include "board/media/codec.h"

#include "board/kernel.h"
#include "board/media/codec_work.h"
#include "board/memory.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

extern "C" {
#include <libavutil/log.h>
}

namespace {

// The registers behind one ring
struct doorbell {
    std::mutex lock;
    std::condition_variable advanced;
    std::condition_variable acknowledged;
    uint16_t write_index = 0;
    uint16_t read_index = 0;
    void (*interrupt)() = nullptr;
};

std::array<doorbell, 4>& doorbells = *new std::array<doorbell, 4>; // outlives all threads

ipc_common* common() {
    return static_cast<ipc_common*>(memory_pointer(CODEC_COMMON_AREA));
}

ipc_message* slot(int ring, uint16_t index) {
    const auto& place = common()->rings[ring];
    return static_cast<ipc_message*>(memory_pointer(place.base)) + (index & (place.slots - 1));
}

bool is_full(int ring) {
    const uint32_t mask = common()->rings[ring].slots - 1;
    return ((doorbells[ring].write_index + 1) & mask) == (doorbells[ring].read_index & mask);
}

void run_call(rpc_call_block& block) {
    if (block.state != CALL_POSTED) {
        block.code = CALL_NOT_POSTED;
        return;
    }
    block.state = CALL_TAKEN;
    const auto functions = codec_module_functions(block.module);
    const auto function = std::ranges::find(functions, block.function, &codec_function::index);
    if (functions.empty()) {
        block.code = CALL_NO_MODULE;
    } else if (function == functions.end() || block.length < 28u + 4 * function->words) {
        block.code = CALL_NO_FUNCTION;
    } else {
        function->run(block.words);
        block.code = CALL_DONE;
    }
}

std::mutex log_lock;
std::string& log_text = *new std::string;
constexpr size_t MOST_LOG_TEXT = 16384;

[[noreturn]] void serve(int incoming, int outgoing, uint8_t core) {
    for (;;) {
        ipc_message message = codec_take(incoming);
        if (message.type == MESSAGE_PING) {
            message.type = MESSAGE_PING_REPLY;
        } else if (message.type == MESSAGE_REQUEST) {
            auto* block = static_cast<rpc_call_block*>(memory_pointer(message.block));
            run_call(*block);
            block->state = CALL_REPLIED;
            message.type = MESSAGE_REPLY;
            message.replied = message.block;
        } else {
            continue;
        }
        message.target = 2;
        message.sender = core;
        codec_answer(outgoing, message);
    }
}

} // namespace

ipc_message codec_take(int ring) {
    doorbell& bell = doorbells[ring];
    std::unique_lock guard(bell.lock);
    bell.advanced.wait(guard, [&] { return bell.write_index != bell.read_index; });
    const ipc_message message = *slot(ring, bell.read_index++);
    bell.acknowledged.notify_all();
    return message;
}

void codec_answer(int ring, const ipc_message& message) {
    doorbell& bell = doorbells[ring];
    void (*interrupt)() = nullptr;
    {
        std::unique_lock guard(bell.lock);
        bell.acknowledged.wait(guard, [&] { return !is_full(ring); });
        *slot(ring, bell.write_index++) = message;
        interrupt = bell.interrupt;
    }
    if (interrupt) {
        interrupt();
    }
}

int codec_workers() {
    return std::clamp(int(std::thread::hardware_concurrency()), 2, 16);
}

void codec_start() {
    av_log_set_level(AV_LOG_QUIET);
    for (int worker = 0; worker < codec_workers(); ++worker) {
        kernel::thread_start("dsp" + std::to_string(worker), [] { serve(RING_TO_DSP, RING_FROM_DSP, 0); });
    }
    kernel::thread_start("sap", [] { serve(RING_TO_SAP, RING_FROM_SAP, 1); });
}

uint32_t codec_ring_indexes(int ring) {
    std::lock_guard guard(doorbells[ring].lock);
    return uint32_t(doorbells[ring].read_index) << 16 | doorbells[ring].write_index;
}

void codec_ring_advance(int ring) {
    std::lock_guard guard(doorbells[ring].lock);
    ++doorbells[ring].write_index;
    doorbells[ring].advanced.notify_one();
}

void codec_ring_acknowledge(int ring) {
    std::lock_guard guard(doorbells[ring].lock);
    ++doorbells[ring].read_index;
    doorbells[ring].acknowledged.notify_all();
}

void codec_ring_wait_room(int ring) {
    std::unique_lock guard(doorbells[ring].lock);
    doorbells[ring].acknowledged.wait(guard, [ring] { return !is_full(ring); });
}

void codec_log(std::string_view line) {
    {
        std::lock_guard guard(log_lock);
        if (log_text.size() + line.size() < MOST_LOG_TEXT) {
            log_text += line;
        }
    }
    ipc_message message{};
    message.type = MESSAGE_CALLBACK;
    message.target = 2;
    codec_answer(RING_FROM_DSP, message);
}

std::string codec_take_log() {
    std::lock_guard guard(log_lock);
    return std::exchange(log_text, {});
}

void codec_attach_interrupt(int ring, void (*handler)()) {
    std::lock_guard guard(doorbells[ring].lock);
    doorbells[ring].interrupt = handler;
}
