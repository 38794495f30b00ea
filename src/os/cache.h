#pragma once

// Memory is coherent here: the calls of drivers that share it with other bus masters do nothing.

#include <cstddef>

inline constexpr size_t cache_line_size = 64;

template <class T> T* cache_uncached_address(T* address) {
    return address;
}
template <class T> T* cache_cached_address(T* address) {
    return address;
}
inline void cache_clean_invalidate_all() {}
