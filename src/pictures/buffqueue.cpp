#include "pictures/buffqueue.h"

#include "base/text.h"
#include "os/log.h"
#include "os/os.h"
#include "pictures/picture.h"

#include <algorithm>
#include <array>
#include <deque>
#include <mutex>

namespace {

constexpr size_t NAME_SIZE = 32;

struct queue {
    std::mutex lock;
    bool in_use = false;
    std::deque<buffqueue_entry> entries;
    int size = 0;
    int reserved = 0;
    size_t bytes = 0;
    bool overflowed = false;
    char reader[NAME_SIZE + 1] = "";
};

std::array<queue, MAX_BUFFQUEUES>& queues = *new std::array<queue, MAX_BUFFQUEUES>;

// The queue behind a handle, locked for as long as this object lives
class locked_queue {
  public:
    locked_queue(int handle, const char* caller) {
        if (handle < 0 || handle >= MAX_BUFFQUEUES) {
            log_printf(LOG_ERROR, "BUFFQUEUE: %s, invalid handle %d\n", caller, handle);
            return;
        }
        guard = std::unique_lock(queues[handle].lock);
        if (queues[handle].in_use) {
            found = &queues[handle];
        } else {
            log_printf(LOG_ERROR, "BUFFQUEUE: check_handle %d , NULL handle\n", handle);
        }
    }
    explicit operator bool() const { return found != nullptr; }
    queue* operator->() const { return found; }

  private:
    queue* found = nullptr;
    std::unique_lock<std::mutex> guard;
};

bool has_room(const queue& to) {
    return !to.overflowed && int(to.entries.size()) < to.size && img_heap_has_room(to.bytes);
}

int append(queue& to, void* pointer, int length) {
    if (!has_room(to)) {
        to.overflowed = true;
        return BUFFQUEUE_FULL;
    }
    to.entries.push_back({pointer, length});
    to.bytes += size_t(length);
    return length;
}

} // namespace

int buffqueue_create(int size) {
    for (int handle = 0; handle < MAX_BUFFQUEUES; ++handle) {
        std::lock_guard guard(queues[handle].lock);
        queue& slot = queues[handle];
        if (!slot.in_use) {
            slot.in_use = true;
            slot.size = size;
            slot.reserved = 0;
            slot.bytes = 0;
            slot.overflowed = false;
            slot.reader[0] = 0;
            return handle;
        }
    }
    log_printf(LOG_ERROR, "BUFFQUEUE: No buffer queues availble, increase MAX_BUFFQUEUES\n");
    return BUFFQUEUE_NONE_FREE;
}

int buffqueue_delete(int handle) {
    if (const locked_queue queue(handle, "buffqueue_delete"); queue) {
        queue->entries.clear();
        queue->in_use = false;
    }
    return 0;
}

int buffqueue_write(int handle, void* pointer, int length) {
    const locked_queue queue(handle, "buffqueue_write");
    return queue ? append(*queue.operator->(), pointer, length) : BUFFQUEUE_BAD_HANDLE;
}

int buffqueue_write_reserved(int handle, void* pointer, int length) {
    const locked_queue queue(handle, "buffqueue_write_reserved");
    if (!queue) {
        return BUFFQUEUE_BAD_HANDLE;
    }
    const int result = append(*queue.operator->(), pointer, length);
    if (result >= 0) {
        queue->reserved = std::max(queue->reserved - 1, 0);
    }
    return result;
}

int buffqueue_read(int handle, void** pointer, int* flags) {
    const locked_queue queue(handle, "buffqueue_read");
    if (!queue) {
        return BUFFQUEUE_BAD_HANDLE;
    }
    if (const OS_THREAD* reader = OS_THREAD_CURRENT_POINTER()) {
        str_ncopy(queue->reader, reader->name, NAME_SIZE);
    }
    const int overflow = queue->overflowed ? BUFFQUEUE_OVERFLOWED : 0;
    queue->overflowed = false;
    if (queue->entries.empty()) {
        *pointer = nullptr;
        return BUFFQUEUE_UNDERRUN;
    }
    const buffqueue_entry entry = queue->entries.front();
    queue->entries.pop_front();
    queue->bytes -= size_t(entry.length);
    *pointer = entry.pointer;
    if (flags) {
        *flags = overflow | (entry.length == 0 ? BUFFQUEUE_MARKER : 0);
    }
    return entry.length;
}

int buffqueue_get_entries(int handle, buffqueue_entry* entries, int count) {
    const locked_queue queue(handle, "buffqueue_get_entries");
    if (!queue) {
        return BUFFQUEUE_BAD_HANDLE;
    }
    const int found = std::min(count, int(queue->entries.size()));
    if (found <= 0) {
        return BUFFQUEUE_NO_MORE;
    }
    std::copy_n(queue->entries.begin(), found, entries);
    return found;
}

int buffqueue_remove(int handle, const void* pointer) {
    const locked_queue queue(handle, "buffqueue_remove");
    if (!queue) {
        return BUFFQUEUE_BAD_HANDLE;
    }
    const auto entry = std::ranges::find(queue->entries, pointer, &buffqueue_entry::pointer);
    if (entry == queue->entries.end()) {
        return BUFFQUEUE_UNDERRUN;
    }
    const int length = entry->length;
    queue->bytes -= size_t(length);
    queue->entries.erase(entry);
    return length;
}

int buffqueue_entries(int handle) {
    const locked_queue queue(handle, "buffqueue_entries");
    return queue ? int(queue->entries.size()) : BUFFQUEUE_BAD_HANDLE;
}

int buffqueue_space_available(int handle) {
    const locked_queue queue(handle, "buffqueue_space_available");
    return queue ? queue->size - queue->reserved - int(queue->entries.size()) : BUFFQUEUE_BAD_HANDLE;
}

bool buffqueue_has_room(int handle) {
    const locked_queue queue(handle, "buffqueue_has_room");
    return queue && has_room(*queue.operator->());
}

int buffqueue_reserve_space(int handle, int count) {
    const locked_queue queue(handle, "buffqueue_reserve_space");
    return queue ? queue->reserved += count : BUFFQUEUE_BAD_HANDLE;
}

int buffqueue_free_reserved_space(int handle, int count) {
    const locked_queue queue(handle, "buffqueue_free_reserved_space");
    return queue ? queue->reserved -= count : BUFFQUEUE_BAD_HANDLE;
}

int buffqueue_size(int handle) {
    const locked_queue queue(handle, "buffqueue_size");
    return queue ? queue->size : BUFFQUEUE_BAD_HANDLE;
}

const char* buffqueue_name(int handle) {
    const locked_queue queue(handle, "buffqueue_name");
    return queue ? queue->reader : nullptr;
}

const char* buffqueue_error_text(int code) {
    static constexpr const char* texts[] = {
        "No error",
        "Invalid handle",
        "Queue full",
        "No buffer queues availble",
        "Couldn't create buffer queue",
        "Failed to allocate storage space for queue",
        "Queue underrun",
        "No more data",
    };
    return code < 0 && -code < int(std::size(texts)) ? texts[-code] : texts[0];
}
