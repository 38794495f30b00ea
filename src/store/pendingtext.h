#pragma once

// The text that is recorded beside the pictures waits elsewhere until a partition is closed.

#include "store/store.h"

#include <cstddef>
#include <string>

// Who keeps the text that is recorded beside the pictures. A partition takes it when it is closed.
struct store_text_hook {
    size_t (*pending)(domain_number domain) = nullptr;    // bytes, without waiting
    std::string (*block)(domain_number domain) = nullptr; // the pending text; what comes later is the next
    void (*done)(domain_number domain, bool stored) = nullptr; // false: offer that text again
};
void store_text_hook_set(const store_text_hook& hook);

store_text_hook get_text_hook();
size_t pending_text(domain_number domain); // bytes; 0 when nobody keeps any
