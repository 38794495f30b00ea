// All lines stand in one ring. Writers append under a lock that is held only while a line is copied; each
// reader keeps its own place, so a slow one loses lines and delays nobody. The output device is one more
// reader.

#include "os/log.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/format.h"
#include "os/os.h"
#include "os/thread.h"
#include "os/timerfn.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <list>
#include <mutex>
#include <string>
#include <string_view>

struct logger_pipe {
    int mask = 0;
    uint64_t position = 0; // the next line to read
    size_t taken = 0;      // what was already read of it
    bool waiting = false;
    bool ended = false;
};

namespace {

constexpr int MESSAGE_LIMIT = 192;
constexpr size_t BACKLOG_SIZE = 98304;
constexpr size_t PATH_SIZE = 64;
constexpr int ALL_LEVELS = LOG_ERROR | LOG_DEBUG | LOG_USER;

struct log_entry {
    uint64_t start; // in the endless text of which the ring keeps the end
    uint32_t length;
    int level;
};

class log_ring {
  public:
    void append(int level, std::string_view line) {
        if (end % SIZE + line.size() > SIZE) {
            end += SIZE - end % SIZE; // a line stands in one piece
        }
        const uint64_t start = end;
        end += line.size();
        while (next - oldest == COUNT || (oldest < next && entries[oldest % COUNT].start + SIZE < end)) {
            oldest++;
        }
        std::memcpy(text + start % SIZE, line.data(), line.size());
        entries[next++ % COUNT] = {start, uint32_t(line.size()), level};
    }

    // Where the last lines of these levels begin that fit into the size.
    uint64_t backlog_start(int mask, size_t size) const {
        uint64_t position = next;
        while (position > oldest) {
            const log_entry& entry = entries[(position - 1) % COUNT];
            if (entry.level & mask) {
                if (entry.length > size) {
                    break;
                }
                size -= entry.length;
            }
            position--;
        }
        return position;
    }

    bool find_line(logger_pipe& pipe) const {
        if (pipe.position < oldest) {
            pipe.position = oldest;
            pipe.taken = 0;
        }
        while (pipe.position < next && !(entries[pipe.position % COUNT].level & pipe.mask)) {
            pipe.position++;
        }
        return pipe.position < next;
    }

    size_t take(logger_pipe& pipe, char* buffer, size_t length) const {
        size_t total = 0;
        while (total < length && find_line(pipe)) {
            const log_entry& entry = entries[pipe.position % COUNT];
            const size_t size = std::min(length - total, entry.length - pipe.taken);
            std::memcpy(buffer + total, text + entry.start % SIZE + pipe.taken, size);
            total += size;
            pipe.taken += size;
            if (pipe.taken == entry.length) {
                pipe.position++;
                pipe.taken = 0;
            }
        }
        return total;
    }

    uint64_t next = 0;

  private:
    static constexpr size_t SIZE = 8 << 20;
    static constexpr size_t COUNT = 1 << 17;

    char text[SIZE];
    log_entry entries[COUNT];
    uint64_t oldest = 0;
    uint64_t end = 0;
};

std::mutex ring_lock; // also guards the readers
log_ring ring;
std::list<logger_pipe> readers;
std::condition_variable arrived;
std::atomic<bool> running = false;

// One line as it is kept and sent: printable, ending in CR LF.
struct log_line {
    char text[512];
    size_t length = 0;

    void add(char character) {
        const bool after_return = length > 0 && text[length - 1] == '\r';
        if (character == '\n') {
            if (!after_return) {
                text[length++] = '\r';
            }
            text[length++] = '\n';
            return;
        }
        if (after_return) {
            text[length - 1] = '.';
        }
        const bool kept = (character >= ' ' && character <= '~') || character == '\t' || character == '\r';
        text[length++] = kept ? character : '.';
    }

    void finish() {
        if (text[length - 1] != '\n') {
            add('\n');
        }
    }
};

void add_to_line(char character, void* line) {
    static_cast<log_line*>(line)->add(character);
}

void add_prefix(log_line& line) {
    const uint32_t now = timerfn_now();
    if (OS_CURRENT_CONTEXT() != OS_CONTEXT_THREAD) {
        line.length = size_t(xsnprintf(line.text, sizeof line.text, "%07u: ", now));
        return;
    }
    const char* name = OS_THREAD_NAME(OS_THREAD_CURRENT_POINTER());
    line.length = size_t(xsnprintf(line.text, sizeof line.text, "%07u: '%.31s' ", now, name ? name : "None"));
}

void store(int level, std::string_view line) {
    bool awaited = false;
    {
        std::lock_guard guard(ring_lock);
        ring.append(level, line);
        for (logger_pipe& reader : readers) {
            const bool wanted = reader.mask & level;
            if (!wanted && reader.position + 1 == ring.next) {
                reader.position = ring.next; // or it would have to search later
            }
            awaited |= wanted && reader.waiting;
            reader.waiting &= !wanted; // one wake-up is enough, however many lines follow
        }
    }
    if (awaited) {
        arrived.notify_all();
    }
}

// The device that the lines are written to.
struct log_output {
    std::mutex lock;
    std::condition_variable changed;
    std::string path;
    bool path_changed = false;
    bool enabled = false;
} output;

int reopen_output(int file) {
    std::string path;
    {
        std::lock_guard guard(output.lock);
        if (!output.path_changed) {
            return file;
        }
        output.path_changed = false;
        path = output.path;
    }
    if (file >= 0) {
        sys::close(file);
    }
    file = sys::open(path.c_str(), sys::open_read | sys::open_write);
    if (file < 0) {
        log_printf(LOG_DEBUG, "LOGGER: Error opening %s (%d)\n", path.c_str(), sys::error());
        logger_enable_output(false);
    }
    return file;
}

bool output_enabled() {
    std::lock_guard guard(output.lock);
    return output.enabled;
}

// A serial line takes what it has room for; one that takes nothing for a while loses the text.
void write_output(int file, std::string_view text) {
    constexpr int PATIENCE = 100;
    for (int idle = 0; !text.empty() && idle < PATIENCE;) {
        const ssize_t written = sys::write(file, text.data(), text.size());
        if (written < 0) {
            return;
        }
        text.remove_prefix(size_t(written));
        idle = written ? 0 : idle + 1;
        if (!written) {
            OS_THREAD_SLEEP(1);
        }
    }
}

// What was logged before the output was first enabled waits in the ring and goes out then.
[[noreturn]] void output_task(logger_pipe* reader) {
    {
        std::unique_lock guard(output.lock);
        output.changed.wait(guard, [] { return output.enabled; });
    }
    char buffer[16384];
    int file = -1;
    for (;;) {
        const size_t length = logger_read(reader, buffer, sizeof buffer);
        file = reopen_output(file);
        if (file >= 0 && output_enabled()) {
            write_output(file, {buffer, length});
        }
        OS_THREAD_SLEEP(1); // many lines then wake this task, and that of the device, only once
    }
}

} // namespace

int log_printf(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = log_vprintf(level, format, arguments);
    va_end(arguments);
    return length;
}

int log_vprintf(int level, const char* format, va_list arguments) {
    log_line line;
    add_prefix(line);
    if (xvformat(format, add_to_line, &line, arguments, MESSAGE_LIMIT) == 0) {
        return 0;
    }
    line.finish();
    if (!running) {
        std::fwrite(line.text, 1, line.length, stderr);
        return int(line.length);
    }
    if (level == LOG_DEBUG2) {
        level = LOG_DEBUG;
    }
    if (level != LOG_ERROR && level != LOG_DEBUG && level != LOG_USER) {
        log_printf(LOG_DEBUG, "LOGGER: Bad log level %d (%s)\n", level, format);
        log_printf(LOG_DEBUG, "LOGGER: Status was %d on message %.*s\n", 0, int(line.length), line.text);
        return 0;
    }
    store(level, {line.text, line.length});
    return int(line.length);
}

int logger_init(const char* output_path) {
    logger_set_output(output_path);
    running = true;
    logger_pipe* reader = logger_attach(ALL_LEVELS);
    return zqthread_create(
               "LoggerHandler", [reader] { output_task(reader); }, 8)
               ? OS_SUCCESS
               : OS_FAILURE;
}

int logger_enable_output(bool enable) {
    std::lock_guard guard(output.lock);
    output.enabled = enable;
    output.changed.notify_all();
    return enable;
}

void logger_set_output(const char* path) {
    if (std::strlen(path) > PATH_SIZE) {
        return;
    }
    std::lock_guard guard(output.lock);
    output.path_changed |= output.path != path;
    output.path = path;
}

logger_pipe* logger_attach(int mask) {
    if (!running) {
        log_printf(LOG_DEBUG, "LOGGER: Cannot attach to logger until it is initialised\n");
        return nullptr;
    }
    std::lock_guard guard(ring_lock);
    logger_pipe& reader = readers.emplace_back();
    reader.mask = mask;
    reader.position = ring.backlog_start(mask, BACKLOG_SIZE);
    return &reader;
}

size_t logger_read(logger_pipe* pipe, char* buffer, size_t length) {
    std::unique_lock guard(ring_lock);
    while (!pipe->ended && !ring.find_line(*pipe)) {
        pipe->waiting = true;
        arrived.wait(guard);
    }
    return pipe->ended ? 0 : ring.take(*pipe, buffer, length);
}

size_t logger_read_nowait(logger_pipe* pipe, char* buffer, size_t length) {
    std::lock_guard guard(ring_lock);
    return ring.take(*pipe, buffer, length);
}

void logger_end_reading(logger_pipe* pipe) {
    std::lock_guard guard(ring_lock);
    pipe->ended = true;
    arrived.notify_all();
}

int logger_detach(logger_pipe* pipe) {
    std::lock_guard guard(ring_lock);
    return readers.remove_if([pipe](const logger_pipe& reader) { return &reader == pipe; }) ? 0 : -1;
}
