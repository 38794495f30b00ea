#pragma once

// Queues of (pointer, length) entries from the picture distribution to one reader each. A full queue refuses
// everything until its reader has read once, and tells him of the loss. It is full, too, when its pictures
// take too much of the memory for all.

#include <cstddef>

inline constexpr int MAX_BUFFQUEUES = 256;

enum buffqueue_error : int {
    BUFFQUEUE_BAD_HANDLE = -1,
    BUFFQUEUE_FULL = -2,
    BUFFQUEUE_NONE_FREE = -3,
    BUFFQUEUE_UNDERRUN = -6,
    BUFFQUEUE_NO_MORE = -7,
};

enum buffqueue_flag : int { BUFFQUEUE_OVERFLOWED = 1, BUFFQUEUE_MARKER = 2 }; // marker: an entry of length 0

struct buffqueue_entry {
    void* pointer;
    int length;
};

int buffqueue_create(int size); // a handle, or an error
int buffqueue_delete(int handle);
int buffqueue_write(int handle, void* pointer, int length);
int buffqueue_write_reserved(int handle, void* pointer, int length);
int buffqueue_read(int handle, void** pointer, int* flags);                 // the entry's length, or an error
int buffqueue_get_entries(int handle, buffqueue_entry* entries, int count); // copies, nothing is removed
int buffqueue_remove(int handle,
                     const void* pointer); // one entry, wherever it stands; its length or an error
int buffqueue_entries(int handle);
int buffqueue_space_available(int handle);
bool buffqueue_has_room(int handle); // the next write would succeed
int buffqueue_reserve_space(int handle, int count);
int buffqueue_free_reserved_space(int handle, int count);
int buffqueue_size(int handle);
const char* buffqueue_name(int handle); // of the thread that read last
const char* buffqueue_error_text(int code);
