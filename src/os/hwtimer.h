#pragma once

// The free-running counter for short measurements, callbacks finer than a millisecond, and calls that run as
// an interrupt would. None of these calls may wait.

#include <cstdint>

inline constexpr uint32_t TIMER_TICKS_PER_US = 48;

uint32_t timer_now(); // wraps
uint32_t timer_deadline(uint32_t ticks);
bool timer_expired(uint32_t deadline);
void timer_delay_us(uint32_t us);

uint32_t ints_ms_count(); // starts at 1 and wraps with a whole second, at 4,294,967,000
uint64_t ints_ms_count64();

using interrupt_call = void (*)(uintptr_t argument);

int fast_clk_add(uint32_t ticks, interrupt_call function, uintptr_t argument); // -1: 16 are pending
int iproc_call(interrupt_call function, uintptr_t argument); // 0, 1: 100 are queued, 2: no function
