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

// Whoever waits longest goes first, so that a large message finds its room among small ones. 0, or the error
// that ended the wait.
template <class Condition>
int wait_turn(OS_PIPE* pipe, std::unique_lock<std::mutex>& guard, pipe_line& line, int ticks,
              const std::atomic<bool>* ended, Condition possible) {
    const auto is_over = [&] { return pipe->closing || (ended && *ended); };
    if (is_over()) {
        return sys::ebadf;
    }
    if (line.waiting.empty() && possible()) {
        return 0;
    }
    if (ticks == 0) {
        return sys::eagain;
    }
    const char me = 0;
    line.waiting.push_back(&me);
    const auto is_my_turn = [&] { return line.waiting.front() == &me && possible(); };
    os_wait(line.changed, guard, ticks, [&] { return is_over() || is_my_turn(); });
    const int error = is_over() ? sys::ebadf : is_my_turn() ? 0 : sys::etimedout;
    std::erase(line.waiting, &me);
    line.changed.notify_all(); // the next one may find enough too, and who closes waits for the last
    return error;
}

void notify(pipe_line& line) {
    if (!line.waiting.empty()) {
        line.changed.notify_all();
    }
}

int failure_of(int error) {
    return result(error == sys::ebadf ? OS_FAILURE : OS_TIMED_OUT, error);
}

int receive(OS_PIPE* pipe, void* buffer, size_t max, int ticks, const std::atomic<bool>* ended = nullptr) {
    if (max == 0) {
        return result(0, 0);
    }
    std::unique_lock guard(pipe->lock);
    const auto has_data = [&] { return pipe->stored > 0; };
    if (const int error = wait_turn(pipe, guard, pipe->receivers, ticks, ended, has_data)) {
        return failure_of(error);
    }
    const size_t size = std::min(max, pipe->stored);
    take(pipe, buffer, size);
    notify(pipe->senders);
    return result(int(size), 0);
}

int send(OS_PIPE* pipe, const void* data, size_t size, int ticks, const std::atomic<bool>* ended = nullptr) {
    if (size > pipe->size) {
        log_printf(LOG_ERROR, "OS_PIPE_SEND_TIMEDWAIT: Message too big for pipe\n");
        return result(OS_FAILURE, sys::einval);
    }
    std::unique_lock guard(pipe->lock);
    const auto has_room = [&] { return pipe->size - pipe->stored >= size; };
    if (ticks == OS_OVERWRITE) {
        drop(pipe, has_room() ? 0 : size - (pipe->size - pipe->stored));
    } else if (const int error = wait_turn(pipe, guard, pipe->senders, ticks, ended, has_room)) {
        return failure_of(error);
    }
    put(pipe, data, size);
    notify(pipe->receivers);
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
    pipe->closing = false;
    return OS_SUCCESS;
}

int OS_PIPE_DELETE(OS_PIPE* pipe) {
    std::unique_lock guard(pipe->lock);
    pipe->closing = true;
    for (pipe_line* line : {&pipe->receivers, &pipe->senders}) {
        line->changed.notify_all();
        line->changed.wait(guard, [&] { return line->waiting.empty(); });
    }
    return OS_SUCCESS;
}

void OS_PIPE_END_WAITS(OS_PIPE* pipe, std::atomic<bool>& ended) {
    std::lock_guard guard(pipe->lock);
    ended = true;
    notify(pipe->receivers);
    notify(pipe->senders);
}

int OS_PIPE_RECV_WAIT(OS_PIPE* pipe, void* buffer, size_t max, int ticks, const std::atomic<bool>* ended) {
    os_expect_thread("OS_PIPE_RECV_WAIT");
    const int received = receive(pipe, buffer, max, ticks, ended);
    return received == OS_TIMED_OUT ? 0 : received;
}

int OS_PIPE_RECV_WAIT_FOREVER(OS_PIPE* pipe, void* buffer, size_t max) {
    return OS_PIPE_RECV_WAIT(pipe, buffer, max, OS_WAIT_FOREVER);
}

int OS_PIPE_RECV_TRYWAIT(OS_PIPE* pipe, void* buffer, size_t max) {
    return failure_of_try(receive(pipe, buffer, max, 0));
}

int OS_PIPE_SEND_TIMEDWAIT(OS_PIPE* pipe, const void* data, size_t size, int ticks,
                           const std::atomic<bool>* ended) {
    os_expect_thread("OS_PIPE_SEND_TIMEDWAIT");
    return send(pipe, data, size, ticks, ended);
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
