#include "streams/stream.h"

#include "base/errors.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "fs/filesys.h"
#include "hub/command.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/os.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <list>
#include <memory>

namespace {

constexpr size_t DEFAULT_SIZE = 0x100000;
constexpr size_t SMALLEST_SIZE = 512;
constexpr size_t LONGEST_NAME = 128;
constexpr size_t HEADER_SIZE = 16; // each message counts this much more than its data
constexpr int NO_NAME = 122, BROKEN_PIPE = 304, TOO_LONG = 322;
constexpr const char* type_names[] = {"Local", "EHost", "Ether TCP", "Ether UDP"};

std::array<stream_transport, std::size(type_names)> transports = {}; // by stream_type, set at the start

std::recursive_mutex registry_lock;
std::list<stream_record>& registry = *new std::list<stream_record>;

size_t block_size(size_t length) {
    return (length + HEADER_SIZE + 3) & ~size_t(3);
}

size_t round_size(size_t size) {
    return std::max(size, SMALLEST_SIZE) & ~size_t(3);
}

struct stream_path {
    stream_type type = STREAM_LOCAL;
    int slot = -1;
    std::string name;
};

bool parse_path(std::string_view path, stream_path& parsed) {
    while (path.starts_with('/') || path.starts_with('\\')) {
        path.remove_prefix(1);
    }
    const size_t separator = path.find_first_of("/\\");
    if (separator == path.npos) {
        return false;
    }
    const std::string first = str_copy_lower(path.substr(0, separator));
    if (first.starts_with("ip")) {
        parsed.type = STREAM_TCP;
    } else if (first.starts_with("udp")) {
        parsed.type = STREAM_UDP_TYPE;
    } else if (first.starts_with("slot") && first.size() > 4 && str_is_digits(first.substr(4))) {
        parsed.slot = leading_number(first.substr(4)).value_or(0);
    }
    parsed.name = path.substr(separator + 1, LONGEST_NAME);
    return true;
}

size_t free_space(const stream_record& stream) {
    const size_t kept = stream.used + 4;
    return stream.size > kept ? stream.size - kept : 0;
}

int send_request(stream_record& stream, const stream_request_record& request) {
    stream_request_function requested;
    {
        std::lock_guard guard(stream.lock);
        requested = stream.requested;
    }
    return requested ? requested(request) : sys::enotsup;
}

void list_streams(tn_session&) {
    std::string list;
    std::unique_lock guard(registry_lock);
    for (stream_record& stream : registry) {
        std::lock_guard stream_guard(stream.lock);
        list += strprintf("Stream %s, slot %d, type %s, size %zu, space %zu, level %zu, status %u\r\n",
                          stream.name.c_str(), stream.slot, type_names[stream.type], stream.size,
                          free_space(stream), stream.messages.empty() ? 0 : stream.messages.front().size(),
                          stream.ends);
    }
    guard.unlock();
    console_printf("%s", list.c_str());
}

class stream_file : public open_file {
  public:
    stream_file(stream_record* opened, uint32_t opened_mode) : stream(opened), mode(opened_mode) {}

    int64_t read(int64_t, void* buffer, size_t size) override {
        return mode & STREAM_READ ? stream_read(stream, buffer, size) : -sys::eacces;
    }
    int64_t write(int64_t, const void* data, size_t size) override {
        const std::span piece(static_cast<const uint8_t*>(data), size);
        return mode & STREAM_WRITE ? stream_write(stream, {piece}) : -sys::eacces;
    }
    int status(sys::file_status&) override { return sys::einval; }
    int close() override { return stream_close(stream, mode); }
    int64_t control(uint32_t command, void* argument) override {
        return -stream_ioctl(stream, mode, command, argument);
    }
    bool is_stream() const override { return true; }

  private:
    stream_record* stream;
    uint32_t mode;
};

class stream_volume : public file_system {
  public:
    int open(std::string_view path, uint32_t flags, uint32_t, std::unique_ptr<open_file>& file) override {
        const uint32_t mode = flags & (STREAM_READ | STREAM_WRITE);
        int error = 0;
        stream_record* stream = stream_open(path, mode, DEFAULT_SIZE, &error);
        if (stream) {
            file = std::make_unique<stream_file>(stream, mode);
        }
        return error;
    }
};

} // namespace

void streams_init() {
    // Messages can't be damaged or overrun in memory: the counters stay for those who read them.
    static std::atomic<int32_t> damaged = 0;
    for (const char* name :
         {"stream_crc_count", "stream_byte_count", "stream_purge_count", "stream_overrun_count"}) {
        create_sysvar(SV_SYSTEM, {name, damaged, SV_READ_ONLY | SV_NO_STORE});
    }
    fs_filesys_register(
        {.name = "STREAM_FS", .mount = [](const std::string&, std::shared_ptr<file_system>& volume) {
             volume = std::make_shared<stream_volume>();
             return 0;
         }});
    if (sys::mount("", "/stream", "STREAM_FS") != 0) {
        log_printf(LOG_DEBUG, "STREAMS: mount /stream, status %d\n", sys::error());
    }
    tn_cmd_add("EHOST_STREAMS", list_streams, "List established streams\r\n");
}

stream_record* stream_open(std::string_view path, uint32_t mode, size_t size, int* error) {
    stream_path parsed;
    *error = 0;
    if (!parse_path(path, parsed)) {
        *error = NO_NAME;
        return nullptr;
    }
    const stream_transport& transport = transports[parsed.type];
    if (parsed.type != STREAM_LOCAL && (!transport.open || mode != STREAM_READ)) {
        *error = transport.open ? sys::eacces : sys::enodev;
        return nullptr;
    }
    std::lock_guard guard(registry_lock);
    auto found = std::ranges::find_if(registry, [&parsed](const stream_record& stream) {
        return stream.type == parsed.type && stream.slot == parsed.slot &&
               str_icmp(stream.name, parsed.name) == 0;
    });
    if (found == registry.end()) {
        found = registry.emplace(registry.end());
        found->type = parsed.type;
        found->slot = parsed.slot;
        found->name = parsed.name;
        found->size = round_size(size);
        *error = transport.open ? transport.open(*found) : 0;
        if (*error != 0) {
            registry.erase(found);
            return nullptr;
        }
    }
    std::lock_guard stream_guard(found->lock);
    found->mode |= mode;
    found->ends |= mode == STREAM_WRITE || mode == STREAM_READ ? mode : 0;
    ++found->opens;
    return &*found;
}

int stream_close(stream_record* stream, uint32_t) {
    std::list<stream_record> closed;
    {
        std::lock_guard guard(registry_lock);
        const auto found =
            std::ranges::find_if(registry, [stream](const stream_record& entry) { return &entry == stream; });
        if (found == registry.end()) {
            return sys::ebadf;
        }
        if (--found->opens > 0) {
            return 0;
        }
        closed.splice(closed.end(), registry, found);
    }
    if (const stream_transport& transport = transports[stream->type]; transport.close) {
        transport.close(*stream);
    }
    return 0;
}

int stream_write(stream_record* stream, std::initializer_list<std::span<const uint8_t>> pieces) {
    size_t length = 0;
    for (const auto& piece : pieces) {
        length += piece.size();
    }
    std::vector<uint8_t> message;
    message.reserve(length);
    for (const auto& piece : pieces) {
        message.insert(message.end(), piece.begin(), piece.end());
    }
    return stream_put(stream, message);
}

int stream_put(stream_record* stream, std::vector<uint8_t>& message) {
    const size_t length = message.size();
    std::function<void()> written;
    {
        std::lock_guard guard(stream->lock);
        if (stream->ends != (STREAM_READ | STREAM_WRITE)) {
            return -BROKEN_PIPE;
        }
        const size_t block = block_size(length);
        if (length == 0) {
            return 0;
        }
        if (block >= stream->size) {
            return -TOO_LONG;
        }
        if (block > free_space(*stream)) {
            return -sys::eagain;
        }
        stream->messages.push_back(std::move(message));
        stream->used += block;
        written = stream->written;
    }
    if (written) {
        written();
    }
    return int(length);
}

int stream_read(stream_record* stream, void* buffer, size_t size) {
    std::vector<uint8_t> message;
    {
        std::lock_guard guard(stream->lock);
        if (stream->ends != (STREAM_READ | STREAM_WRITE) || size == 0) {
            return 0;
        }
        if (stream->messages.empty()) {
            return -sys::eagain;
        }
        message.swap(stream->messages.front());
        stream->messages.pop_front();
        stream->used -= block_size(message.size());
    }
    const size_t length = std::min(size, message.size()); // the rest of a longer message is lost
    std::memcpy(buffer, message.data(), length);
    return int(length);
}

int stream_ioctl(stream_record* stream, uint32_t mode, uint32_t command, void* argument) {
    if (!argument && command != STREAM_PURGE) {
        return sys::einval;
    }
    if (command == STREAM_REQUEST) {
        return send_request(*stream, *static_cast<const stream_request_record*>(argument));
    }
    std::lock_guard guard(stream->lock);
    auto* answer = static_cast<stream_answer*>(argument);
    const bool writer = mode == STREAM_WRITE;
    if (answer) {
        answer->writer = writer ? 1 : 0;
        answer->status = stream->ends;
    }
    switch (command) {
    case STREAM_PURGE:
        stream->messages.clear();
        stream->used = 0;
        return 0;
    case STREAM_SET_SIZE:
        if (round_size(answer->value) != stream->size) {
            stream->messages.clear();
            stream->used = 0;
            stream->size = round_size(answer->value);
        }
        return 0;
    case STREAM_GET_SIZE:
        answer->value = uint32_t(stream->size);
        return 0;
    case STREAM_GET_LEVEL:
        answer->value = uint32_t(writer                     ? stream->used
                                 : stream->messages.empty() ? 0
                                                            : stream->messages.front().size());
        return 0;
    case STREAM_GET_SPACE:
        answer->value = uint32_t(free_space(*stream));
        return 0;
    default:
        return sys::enotsup;
    }
}

void stream_set_notify(stream_record* stream, std::function<void()> written) {
    std::lock_guard guard(stream->lock);
    stream->written = std::move(written);
}

void stream_set_request(stream_record* stream, stream_request_function requested) {
    std::lock_guard guard(stream->lock);
    stream->requested = std::move(requested);
}

void stream_set_transport(stream_type type, const stream_transport& transport) {
    transports[type] = transport;
}

void stream_set_connected(stream_record& stream, bool connected) {
    std::lock_guard guard(stream.lock);
    stream.ends = connected ? stream.ends | STREAM_WRITE : stream.ends & ~STREAM_WRITE;
    if (!connected) { // nobody can read them now, and later they would be of the past
        stream.messages.clear();
        stream.used = 0;
    }
}
