#pragma once

// Who guesses passwords. From the fifth wrong one on, refusals to that address come a second late, and at
// most ten of its guesses a second count.

#include <cstdint>
#include <string>

inline constexpr int REFUSAL_DELAY_MS = 1000;

// How guesses come. Datagrams count by themselves: whoever forges their sender locks nobody else out.
enum class guess_way { connection, datagram };

// A wrong password. True: its refusal has to come late.
bool guess_was_wrong(uint32_t peer, guess_way way = guess_way::connection);

// A right one. False: it came among so many wrong ones that it doesn't count, from somebody who is new there.
bool guess_was_right(uint32_t peer, const std::string& user, guess_way way = guess_way::connection);
