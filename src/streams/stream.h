#pragma once

// Streams: named one-way channels of whole messages between a producer and a consumer in this unit, such as
// "/stream/local/image". Programs reach them as files too; a read takes one message, a write appends one.

#include "pictures/streamrequest.h"

#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum stream_type : uint32_t { STREAM_LOCAL = 0, STREAM_EHOST = 1, STREAM_TCP = 2, STREAM_UDP_TYPE = 3 };
enum stream_mode : uint32_t { STREAM_READ = 1, STREAM_WRITE = 2 };

enum stream_command : uint32_t {
    STREAM_REQUEST = 2, // stream_request_record
    STREAM_PURGE = 0x4004000E,
    STREAM_SET_SIZE = 0x400C000A, // these take stream_answer
    STREAM_GET_SIZE = 0xC00C000B,
    STREAM_GET_LEVEL = 0xC00C000C, // reader: length of the next message; writer: bytes in use
    STREAM_GET_SPACE = 0xC00C000D,
};

struct stream_answer {
    uint32_t writer;
    uint32_t value;
    uint32_t status; // 3 when both ends are open
};

// Answers a request that the reader sends to whoever writes. 0, or an error number: it may be sent again.
using stream_request_function = std::function<int(const stream_request_record&)>;

struct stream_record {
    stream_type type = STREAM_LOCAL;
    int slot = -1;
    std::string name;

    std::mutex lock;
    uint32_t mode = 0;
    uint32_t ends = 0; // as in stream_mode: who has opened it; of other units' streams, who is connected
    int opens = 0;
    size_t size = 0;
    size_t used = 0;
    std::deque<std::vector<uint8_t>> messages;
    std::function<void()> written; // called after each message, without the lock
    stream_request_function requested;
};

void streams_init(); // mounts "/stream"

// The path is what follows "/stream". Null, with an error number, when it can't be opened.
stream_record* stream_open(std::string_view path, uint32_t mode, size_t size, int* error);
int stream_close(stream_record* stream, uint32_t mode);

// The length, or an error number with its sign changed: EAGAIN no room, or no message
int stream_write(stream_record* stream, std::initializer_list<std::span<const uint8_t>> pieces);
int stream_put(stream_record* stream, std::vector<uint8_t>& message); // takes it over when there is room
int stream_read(stream_record* stream, void* buffer, size_t size);
int stream_ioctl(stream_record* stream, uint32_t mode, uint32_t command, void* argument); // an error number

void stream_set_notify(stream_record* stream, std::function<void()> written);
void stream_set_request(stream_record* stream, stream_request_function requested);

// What brings "/ip/HOST" and "/udp/HOST" from other units. It opens a stream for its first reader, tells
// while messages can come, and after close() touches the record no more. open() must not wait.
struct stream_transport {
    int (*open)(stream_record& stream); // an error number
    void (*close)(stream_record& stream);
};
void stream_set_transport(stream_type type, const stream_transport& transport);
void stream_set_connected(stream_record& stream, bool connected);
