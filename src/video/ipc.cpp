#include "video/ipc.h"

#include "board/media/codec.h"
#include "board/memory.h"
#include "os/log.h"
#include "os/os.h"
#include "os/timerfn.h"

#include <array>
#include <atomic>
#include <bit>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <vector>

namespace {

std::mutex ring_locks[2]; // writers of the rings to the two cores

std::mutex status_lock;
std::condition_variable status_changed;
ipc_core_status cores[3];
void (*callback)() = nullptr;

// Calls that are out. The processor works on the slot's block, never on the caller's: a late answer finds its
// slot, and all that the call named, still there.
struct call_slot {
    rpc_call_block* block = nullptr;
    std::shared_ptr<const void> owner;
    std::condition_variable answered;
    bool in_use = false;
    bool done = false;
    bool abandoned = false;
};

constexpr int CALL_SLOTS = 64;
constexpr uint32_t CALL_BLOCKS = 0x17F10000; // behind the processor's own memory and the rings

std::mutex calls_lock;
std::condition_variable slot_freed;
std::array<call_slot, CALL_SLOTS>& calls = *new std::array<call_slot, CALL_SLOTS>;
std::atomic<uint64_t> busy_microseconds = 0;

ipc_common& common() {
    return *static_cast<ipc_common*>(memory_pointer(CODEC_COMMON_AREA));
}

ipc_message* message_slot(int ring, uint32_t index) {
    const auto& place = common().rings[ring];
    return static_cast<ipc_message*>(memory_pointer(place.base)) + (index & (place.slots - 1));
}

void put(int ring, const ipc_message& message) {
    std::lock_guard guard(ring_locks[ring]);
    codec_ring_wait_room(ring);
    *message_slot(ring, codec_ring_indexes(ring) & 0xFFFF) = message;
    codec_ring_advance(ring);
}

void set_running(int core, uint32_t sent) {
    std::lock_guard guard(status_lock);
    cores[core] = {timerfn_elapsed(sent), 2};
    status_changed.notify_all();
}

void release(call_slot& slot) {
    slot.owner.reset();
    slot.in_use = slot.done = slot.abandoned = false;
    slot_freed.notify_one();
}

void reply_received(uint32_t address) {
    std::shared_ptr<const void> late_owner; // let go of it without the lock
    std::lock_guard guard(calls_lock);
    const uint32_t index = (address - CALL_BLOCKS) / sizeof(rpc_call_block);
    if (index >= CALL_SLOTS || !calls[index].in_use) {
        return;
    }
    call_slot& slot = calls[index];
    if (slot.abandoned) {
        late_owner.swap(slot.owner);
        release(slot);
    } else {
        slot.done = true;
        slot.answered.notify_one();
    }
}

void receive(const ipc_message& message, int source) {
    if (message.type == MESSAGE_REPLY) {
        reply_received(message.replied);
    } else if (message.type == MESSAGE_PING_REPLY) {
        set_running(source, message.function);
    } else if (message.type == MESSAGE_PING) {
        ipc_send(MESSAGE_PING_REPLY, source, message);
    } else if (message.type == MESSAGE_CALLBACK && callback) {
        callback();
    }
}

// Runs on the processor's thread that rang; several may ring at once.
void drain(int ring, int source) {
    static std::mutex reader_locks[2];
    std::unique_lock guard(reader_locks[source]);
    for (;;) {
        const uint32_t indexes = codec_ring_indexes(ring);
        if (indexes >> 16 == (indexes & 0xFFFF)) {
            return;
        }
        const ipc_message message = *message_slot(ring, indexes >> 16);
        codec_ring_acknowledge(ring);
        receive(message, source);
    }
}

call_slot& take_slot(const rpc_call_block& block, std::shared_ptr<const void> owner) {
    std::unique_lock guard(calls_lock);
    for (;;) {
        for (int index = 0; index < CALL_SLOTS; ++index) {
            call_slot& slot = calls[index];
            if (!slot.in_use) {
                slot.in_use = true;
                slot.owner = std::move(owner);
                slot.block = static_cast<rpc_call_block*>(
                    memory_pointer(uint32_t(CALL_BLOCKS + index * sizeof(rpc_call_block))));
                *slot.block = block;
                return slot;
            }
        }
        slot_freed.wait(guard);
    }
}

bool wait_answer(call_slot& slot, rpc_call_block& block) {
    std::shared_ptr<const void> owner;
    std::unique_lock guard(calls_lock);
    if (!slot.answered.wait_for(guard, std::chrono::seconds(1), [&slot] { return slot.done; })) {
        slot.abandoned = true;
        return false;
    }
    block = *slot.block;
    owner.swap(slot.owner);
    release(slot);
    return true;
}

} // namespace

int ipc_set_ring(int ring, uint32_t slots, uint32_t base) {
    if (!std::has_single_bit(slots)) {
        return -1;
    }
    common().rings[ring] = {slots, base};
    return 0;
}

void ipc_set_callback(void (*function)()) {
    callback = function;
}

int ipc_init() {
    if (!common().rings[RING_TO_DSP].base || !common().rings[RING_TO_SAP].base) {
        return -1;
    }
    cores[CORE_OWN].state = 2;
    codec_attach_interrupt(RING_FROM_DSP, [] { drain(RING_FROM_DSP, CORE_DSP); });
    codec_attach_interrupt(RING_FROM_SAP, [] { drain(RING_FROM_SAP, CORE_SAP); });
    ipc_send(MESSAGE_PING, CORE_DSP, {});
    ipc_send(MESSAGE_PING, CORE_SAP, {});
    return 0;
}

int ipc_send(codec_message_type type, int target, ipc_message message) {
    if (target < CORE_DSP || target > CORE_OWN) {
        return -1;
    }
    message.type = type;
    message.target = uint8_t(target);
    message.sender = CORE_OWN;
    if (type == MESSAGE_PING) {
        message.function = timerfn_now();
    }
    if (target == CORE_OWN) {
        receive(message, CORE_OWN);
    } else {
        put(target, message);
    }
    return 0;
}

ipc_core_status ipc_get_core_status(int core) {
    std::lock_guard guard(status_lock);
    return core >= CORE_DSP && core <= CORE_OWN ? cores[core] : ipc_core_status{};
}

bool ipc_wait_core(int core) {
    std::unique_lock guard(status_lock);
    return status_changed.wait_for(guard, std::chrono::seconds(10),
                                   [core] { return cores[core].state == 2; });
}

int rpc_call(int function, rpc_call_block& block, std::shared_ptr<const void> owner) {
    const auto begin = std::chrono::steady_clock::now();
    block.function = int16_t(function);
    block.state = CALL_POSTED;
    call_slot& slot = take_slot(block, std::move(owner));
    ipc_message message{};
    message.function = uint32_t(function);
    message.block = memory_address(slot.block);
    ipc_send(MESSAGE_REQUEST, CORE_DSP, message);
    if (!wait_answer(slot, block)) {
        log_printf(LOG_DEBUG, "CW_RPC: Timed out waiting for slave to respond\n");
    }
    busy_microseconds +=
        std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - begin)
            .count();
    return 0;
}

uint32_t rpc_busy_time() {
    return uint32_t(busy_microseconds.exchange(0) / 1000);
}
