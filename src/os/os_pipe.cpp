#include "base/errors.h"
#include "os/log.h"
#include "os/os_private.h"

#include <algorithm>
#include <cstring>

namespace {

int result(int value, int error) {
    sys::set_error(error);
    return value;
}

void put(OS_PIPE* pipe, const void* data, size_t size) {
    const size_t end = pipe->read_offset + pipe->stored;
    const size_t offset = end < pipe->size ? end : end - pipe->size;
    const size_t first = std::min(size, pipe->size - offset);
    std::memcpy(pipe->buffer + offset, data, first);
    std::memcpy(pipe->buffer, static_cast<const uint8_t*>(data) + first, size - first);
    pipe->stored += size;
}

void drop(OS_PIPE* pipe, size_t size) {
    pipe->read_offset += size;
    if (pipe->read_offset >= pipe->size) {
        pipe->read_offset -= pipe->size;
    }
    pipe->stored -= size;
}

void take(OS_PIPE* pipe, void* buffer, size_t size) {
    const size_t first = std::min(size, pipe->size - pipe->read_offset);
    std::memcpy(buffer, pipe->buffer + pipe->read_offset, first);
    std::memcpy(static_cast<uint8_t*>(buffer) + first, pipe->buffer, size - first);
    drop(pipe, size);
}

bool wait_for_data(OS_PIPE* pipe, std::unique_lock<std::mutex>& guard, int ticks) {
    if (pipe->stored > 0 || ticks == 0) {
        return pipe->stored > 0;
    }
    ++pipe->receivers_waiting;
    const bool filled = os_wait(pipe->not_empty, guard, ticks, [&] { return pipe->stored > 0; });
    --pipe->receivers_waiting;
    return filled;
}

// Once the receiver takes something again, a sender gives it one more tick to empty half of the pipe: a
// stream then changes threads once for many messages.
bool wait_for_room(OS_PIPE* pipe, std::unique_lock<std::mutex>& guard, size_t size, int ticks) {
    using clock = std::chrono::steady_clock;
    constexpr std::chrono::hours for_ever(24 * 365 * 10);
    const auto has_room = [&] { return pipe->size - pipe->stored >= size; };
    if (has_room() || ticks == 0) {
        return has_room();
    }
    const auto end = ticks == OS_WAIT_FOREVER ? clock::now() + for_ever : clock::now() + os_duration(ticks);
    ++pipe->senders_waiting;
    while (!has_room() && clock::now() < end) {
        pipe->standstill = true;
        pipe->data_removed.wait_until(guard, end, [&] { return !pipe->standstill || has_room(); });
        pipe->data_removed.wait_until(guard, std::min(end, clock::now() + os_duration(1)),
                                      [&] { return has_room() && pipe->stored <= pipe->size / 2; });
    }
    --pipe->senders_waiting;
    return has_room();
}

int receive(OS_PIPE* pipe, void* buffer, size_t max, int ticks) {
    if (max == 0) {
        return result(0, 0);
    }
    std::unique_lock guard(pipe->lock);
    if (!wait_for_data(pipe, guard, ticks)) {
        return result(OS_TIMED_OUT, ticks == 0 ? sys::eagain : sys::etimedout);
    }
    const size_t size = std::min(max, pipe->stored);
    take(pipe, buffer, size);
    if (pipe->senders_waiting > 0 && (pipe->standstill || pipe->stored <= pipe->size / 2)) {
        pipe->standstill = false;
        pipe->data_removed.notify_all(); // they may wait for different sizes
    }
    if (pipe->stored > 0 && pipe->receivers_waiting > 0) {
        pipe->not_empty.notify_one();
    }
    return result(int(size), 0);
}

int send(OS_PIPE* pipe, const void* data, size_t size, int ticks) {
    if (size > pipe->size) {
        log_printf(LOG_ERROR, "OS_PIPE_SEND_TIMEDWAIT: Message too big for pipe\n");
        return result(OS_FAILURE, sys::einval);
    }
    std::unique_lock guard(pipe->lock);
    if (ticks == OS_OVERWRITE && pipe->size - pipe->stored < size) {
        drop(pipe, size - (pipe->size - pipe->stored));
    }
    if (!wait_for_room(pipe, guard, size, ticks)) {
        return result(OS_TIMED_OUT, ticks == 0 ? sys::eagain : sys::etimedout);
    }
    put(pipe, data, size);
    if (pipe->receivers_waiting > 0) {
        pipe->not_empty.notify_one();
    }
    return result(OS_SUCCESS, 0);
}

int failure_of_try(int status) {
    return status == OS_TIMED_OUT ? OS_FAILURE : status;
}

} // namespace

int OS_PIPE_CREATE(OS_PIPE* pipe, const char* name, void* buffer, size_t size) {
    os_set_name(pipe->name, name, "OS_PIPE_CREATE: Name");
    std::lock_guard guard(pipe->lock);
    pipe->buffer = static_cast<uint8_t*>(buffer);
    pipe->size = size;
    pipe->read_offset = 0;
    pipe->stored = 0;
    return OS_SUCCESS;
}

int OS_PIPE_DELETE(OS_PIPE* pipe) {
    std::lock_guard guard(pipe->lock);
    if (pipe->senders_waiting > 0) {
        log_printf(LOG_ERROR, "OS_PIPE_DELETE: Still %d senders waiting on the pipe %s\n",
                   pipe->senders_waiting, pipe->name);
        return OS_FAILURE;
    }
    if (pipe->receivers_waiting > 0) {
        log_printf(LOG_ERROR, "OS_PIPE_DELETE: Still %d receivers waiting on the pipe %s\n",
                   pipe->receivers_waiting, pipe->name);
        return OS_FAILURE;
    }
    return OS_SUCCESS;
}

int OS_PIPE_RECV_WAIT(OS_PIPE* pipe, void* buffer, size_t max, int ticks) {
    os_expect_thread("OS_PIPE_RECV_WAIT");
    const int received = receive(pipe, buffer, max, ticks);
    return received == OS_TIMED_OUT ? 0 : received;
}

int OS_PIPE_RECV_WAIT_FOREVER(OS_PIPE* pipe, void* buffer, size_t max) {
    return OS_PIPE_RECV_WAIT(pipe, buffer, max, OS_WAIT_FOREVER);
}

int OS_PIPE_RECV_TRYWAIT(OS_PIPE* pipe, void* buffer, size_t max) {
    return failure_of_try(receive(pipe, buffer, max, 0));
}

int OS_PIPE_SEND_TIMEDWAIT(OS_PIPE* pipe, const void* data, size_t size, int ticks) {
    os_expect_thread("OS_PIPE_SEND_TIMEDWAIT");
    return send(pipe, data, size, ticks);
}

int OS_PIPE_SEND_WAIT_FOREVER(OS_PIPE* pipe, const void* data, size_t size) {
    return OS_PIPE_SEND_TIMEDWAIT(pipe, data, size, OS_WAIT_FOREVER);
}

int OS_PIPE_SEND_OVERWRITE(OS_PIPE* pipe, const void* data, size_t size) {
    return send(pipe, data, size, OS_OVERWRITE);
}

int OS_PIPE_SEND_TRYWAIT(OS_PIPE* pipe, const void* data, size_t size) {
    return failure_of_try(send(pipe, data, size, 0));
}

// Queues

int OS_QUEUE_CREATE(OS_QUEUE* queue, const char* name, void* buffer, int count, size_t message_size) {
    queue->message_size = message_size;
    OS_PIPE_CREATE(&queue->pipe, name, buffer, count * message_size);
    queue->created = true;
    return OS_SUCCESS;
}

int OS_QUEUE_DELETE(OS_QUEUE* queue) {
    return queue->created ? OS_PIPE_DELETE(&queue->pipe) : OS_NOT_CREATED;
}

int OS_QUEUE_FREE_COUNT(OS_QUEUE* queue) {
    if (!queue) {
        return OS_FAILURE;
    }
    if (!queue->created) {
        return OS_NOT_CREATED;
    }
    std::lock_guard guard(queue->pipe.lock);
    return int((queue->pipe.size - queue->pipe.stored) / queue->message_size);
}

static int queue_send(OS_QUEUE* queue, const void* message, size_t size, int ticks) {
    if (!queue->created) {
        return OS_NOT_CREATED;
    }
    return size == queue->message_size ? send(&queue->pipe, message, size, ticks) : OS_FAILURE;
}

static int queue_receive(OS_QUEUE* queue, void* buffer, size_t size, int ticks) {
    if (!queue->created) {
        return OS_NOT_CREATED;
    }
    return size >= queue->message_size ? receive(&queue->pipe, buffer, queue->message_size, ticks)
                                       : OS_FAILURE;
}

int OS_QUEUE_SEND_TRYWAIT(OS_QUEUE* queue, const void* message, size_t size) {
    return failure_of_try(queue_send(queue, message, size, 0));
}

int OS_QUEUE_SEND_WAIT(OS_QUEUE* queue, const void* message, size_t size) {
    return OS_QUEUE_SEND_TIMEDWAIT(queue, message, size, OS_WAIT_FOREVER);
}

int OS_QUEUE_SEND_TIMEDWAIT(OS_QUEUE* queue, const void* message, size_t size, int ticks) {
    os_expect_thread("OS_QUEUE_SEND_TIMEDWAIT");
    return queue_send(queue, message, size, ticks);
}

int OS_QUEUE_SEND_OVERWRITE(OS_QUEUE* queue, const void* message, size_t size) {
    return queue_send(queue, message, size, OS_OVERWRITE);
}

int OS_QUEUE_RECV_TRYWAIT(OS_QUEUE* queue, void* buffer, size_t size) {
    return failure_of_try(queue_receive(queue, buffer, size, 0));
}

int OS_QUEUE_RECV_WAIT(OS_QUEUE* queue, void* buffer, size_t size) {
    return OS_QUEUE_RECV_TIMEDWAIT(queue, buffer, size, OS_WAIT_FOREVER);
}

int OS_QUEUE_RECV_TIMEDWAIT(OS_QUEUE* queue, void* buffer, size_t size, int ticks) {
    os_expect_thread("OS_QUEUE_RECV_TIMEDWAIT");
    return queue_receive(queue, buffer, size, ticks);
}
