#pragma once

// Millisecond time, hooks for every millisecond and every second, and software timers of 1 ms.

#include "os/timerlist.h"

#include <cstdint>
#include <functional>

uint32_t timerfn_now();
uint64_t timerfn_now64();
uint32_t timerfn_deadline(int ms);
bool timerfn_expired(uint32_t deadline);
uint32_t timerfn_elapsed(uint32_t since);

// A tick hook is called every millisecond: the unit wakes up for it as often, so leave it in only as long as
// needed. Removing returns 0, or 1 when the hook is absent; a removed hook is not running any more on return.
void timerfn_add_tick_hook(timerfn_tick_hook hook);
int timerfn_remove_tick_hook(timerfn_tick_hook hook);

// A second hook is called with the unit's clock in seconds when it has moved on. Seconds are left out when
// the clock is set or another hook takes long, so nobody may count calls or wait for a certain number.
void timerfn_add_second_hook_isr(timerfn_second_hook hook, uintptr_t argument);
void timerfn_add_second_hook(timerfn_second_hook hook, uintptr_t argument); // called on the thread SEC_TICK
int timerfn_remove_second_hook(timerfn_second_hook hook, uintptr_t argument);

// For work at a certain moment of each period, on SEC_TICK: (3600, 60) is a minute past every full hour.
// Called once when that moment has passed, however many have.
void timerfn_add_moment_hook(int32_t period, int32_t moment, std::function<void(int32_t seconds)> hook);

// The address of the caller's record identifies the running timer.
void timerfn_start(const timerfn_timer* timer);
void timerfn_start_once(const timerfn_timer* timer); // unless it is running
void timerfn_one_shot(int ms, void (*callback)(uintptr_t), uintptr_t argument);
int timerfn_cancel(const timerfn_timer* timer);
int timerfn_cancel_callback(void (*callback)(uintptr_t), uintptr_t argument);
int timerfn_suspend(const timerfn_timer* timer);
int timerfn_resume(const timerfn_timer* timer);
void timerfn_sleep(int ms);
void timerfn_defer_call(void (*function)(uintptr_t), uintptr_t argument);

void timerfn_init();

// The unit's clock in seconds, or milliseconds, since 1970 UTC; 0 until it has been set. Second hooks run
// when it changes.
int32_t timerfn_seconds();
int64_t timerfn_clock();
void timerfn_set_clock(int64_t milliseconds);
