#pragma once

// The numbers that Digest log-ins are bound to: each belongs to the address that it was made for.

#include <cstdint>
#include <string>
#include <string_view>

enum class nonce_state { good, stale, wrong };

std::string nonce_issue(uint32_t peer);

// Stale: one of ours, but gone or too old. A good one stays good for 30 minutes after each use.
nonce_state nonce_check(std::string_view nonce, uint32_t peer);
