#pragma once

// The codec processor: a pool of workers behind message rings in shared memory. The firmware reaches it by
// the doorbells below and by the records of codec_calls.h, never by calls.

#include <cstdint>

enum codec_ring : int { RING_TO_DSP = 0, RING_TO_SAP = 1, RING_FROM_DSP = 2, RING_FROM_SAP = 3 };

inline constexpr uint32_t CODEC_INTERFACE_VERSION = 0x10003;
inline constexpr uint32_t CODEC_COMMON_AREA = 0x14000000; // where both sides find the rings

void codec_start(); // its two cores read the common area and answer
int codec_workers();

// The doorbells. The indexes count up and are taken modulo the ring's slots.
uint32_t codec_ring_indexes(int ring); // write index in the low half, read index in the high half
void codec_ring_advance(int ring);     // one message was written
void codec_ring_acknowledge(int ring); // one message was read
void codec_ring_wait_room(int ring);   // returns when the ring is no longer full
void codec_attach_interrupt(int ring, void (*handler)()); // rings 2 and 3: called after each message
