#pragma once

// The link to the codec processor: message rings in memory that both sides reach, and remote calls over them.

#include "board/media/codec_calls.h"

#include <cstdint>
#include <memory>

enum ipc_core : int { CORE_DSP = 0, CORE_SAP = 1, CORE_OWN = 2 };

struct ipc_core_status {
    uint32_t latency_ms = 0; // of the last ping
    int state = 1;           // 1 a ping is out, 2 the core runs
};

int ipc_set_ring(int ring, uint32_t slots, uint32_t base); // -1 when slots is no power of two
void ipc_set_callback(void (*function)()); // before ipc_init(): runs when the processor asks for attention
int ipc_init();                            // -1 without rings 0 and 1
int ipc_send(codec_message_type type, int target, ipc_message message);
ipc_core_status ipc_get_core_status(int core);
bool ipc_wait_core(int core); // returns when the core runs; false when it didn't within ten seconds

// Runs one function of the codec processor and waits for its results, at most a second. Whatever the call's
// words point to is kept by the owner until the processor has answered, however late. 0, or -1 when the
// request was not sent; a call without an answer leaves the block's words as they were.
int rpc_call(int function, rpc_call_block& block, std::shared_ptr<const void> owner = {});

uint32_t rpc_busy_time(); // milliseconds that calls took since the last question
