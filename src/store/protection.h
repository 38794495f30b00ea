#pragma once

// Recordings that must not be written over for a while, up to a part of all partitions.

#include <cstdint>

void protection_init(); // what was protected before it is recorded stays so

inline constexpr int PROTECT_UNSAVED = -1; // a disk couldn't be written
inline constexpr int PROTECT_NO_ROOM = -2; // for all of it: no more partitions may be protected

// Protects what was recorded in this span until a time; below 0 for ever, 0 to 2 ends its protection. Returns
// one of these or another value below 0 when there is nothing.
int fs_protect(int32_t from, int32_t to, int32_t until);

// With store_lock held: what a partition that begins now gets, because its time was protected before it came.
int32_t inherited_protection();
