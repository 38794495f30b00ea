#pragma once

// How many realms and partitions there are, and how many recordings are protected and may be.

#include "os/notice.h"
#include "store/store.h"

#include <atomic>

extern std::atomic<int32_t> max_prot_part_percent; // of all partitions that may be protected

struct store_totals {
    int storage_mb = 0;
    int partitions = 0;
    int max_protected = 0;
    int protected_now = 0;
    int reserved = 0;
    int of_domain[RECORD_DOMAINS] = {};
};
store_totals fs_get_totals();
store_totals count_totals(); // with store_lock held

void count_partitions(); // shows them anew, after any has changed

extern notice<bool> protection_full; // as many recordings are protected as may be, or no longer

void totals_init();
