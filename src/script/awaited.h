#pragma once

// A program that another one runs ends when nobody waits for it any more. Whoever runs one on a thread of its
// own says here whether he still waits; empty: whoever has started it needn't.

#include <functional>

inline thread_local std::function<bool()> program_is_awaited;
