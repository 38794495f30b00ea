#pragma once

// States and measurements of the unit as a whole, and what pages and programs keep in it.

#include <atomic>
#include <cstdint>

void unitvars_init();

extern std::atomic<uint32_t> dropped_img_requests; // of clients that were too slow
extern std::atomic<int32_t> force_audio_disabled;  // from the next start on there is no sound
