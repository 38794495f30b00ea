#pragma once

// A queue of words that carries messages of any length, each rounded up to whole words. Any thread and
// handler may use it.

#include <cstddef>

struct xqueue;

xqueue* xqueue_create(size_t words);
void xqueue_delete(xqueue* queue);
int xqueue_write(xqueue* queue, const void* data, size_t length);           // 0, or -1 without room
int xqueue_read(xqueue* queue, void* buffer, size_t length);                // 0, or -1 when it holds less
int xqueue_peek(xqueue* queue, size_t offset, void* buffer, size_t length); // the same, and takes nothing
size_t xqueue_count(xqueue* queue);                                         // words held
