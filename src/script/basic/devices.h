#pragma once

// Files and devices that a program has opened, by number from 0 to 31, and the columns in which it writes.

#include "os/thread.h"
#include "script/basic/variables.h"

#include <array>
#include <condition_variable>
#include <cstdio>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

enum basic_mode : int {
    BASIC_CLOSED = -1,
    BASIC_OUTPUT = 1,
    BASIC_INPUT = 2,
    BASIC_APPEND = 3,
    BASIC_RANDOM = 4,
    BASIC_DROPS = 5, // closed: what is written is lost
};

// The lines of a device, gathered by a thread of its own: only who wants them waits for them.
class basic_lines {
  public:
    basic_lines(FILE* opened, bool pauses); // pauses: it has no end, but often nothing to read
    ~basic_lines();
    std::optional<std::string> take(); // none has come yet, or none will
    bool has_ended();                  // and all were taken
    bool has_nothing_now() { return has_ended() || (pauses && !has_line()); }
    bool is_ready() { return has_line() || has_ended(); }

  private:
    static constexpr size_t MOST_LINES = 1000;
    static constexpr size_t LONGEST_LINE = 4096;

    void gather();
    int next_character();
    bool has_line();

    const std::unique_ptr<FILE, int (*)(FILE*)> stream;
    const bool pauses;
    std::mutex lock;
    std::condition_variable taken;
    std::deque<std::string> lines;
    bool ended = false;   // nothing more comes
    bool closing = false; // nobody wants more
    joined_thread thread;
};

struct basic_device {
    struct field {
        std::weak_ptr<basic_variable> variable;
        basic_subscripts place;
        size_t begin, length;
    };

    int mode = BASIC_CLOSED;
    int width = 128;
    int column = 1;
    std::unique_ptr<FILE, int (*)(FILE*)> stream{nullptr, fclose};
    std::shared_ptr<basic_lines> lines; // instead of a stream, of what may keep its reader waiting
    std::string name;                   // empty: not open
    std::string record;                 // of a random file
    std::vector<field> fields;

    bool may_write() const { return mode == BASIC_OUTPUT || mode == BASIC_APPEND; }
};

class basic_devices {
  public:
    static constexpr int COUNT = 32;
    static constexpr int CONSOLE = -1;

    explicit basic_devices(std::function<void(std::string_view)> console);

    basic_device& at(int number); // "Invalid device number"
    bool is_device(int number) const { return number >= 0 && number < COUNT; }
    void close_all();

    // Texts keep to the width; "'" comes out as '"', a tab goes to the next zone, and TAB() to its column.
    void write(int number, std::string_view text);
    void flush(int number);
    void end_line(int number) { write(number, "\n"); }
    basic_device& console() { return screen; }

  private:
    void put(basic_device& device, std::string& out, char character);

    std::function<void(std::string_view)> output;
    std::array<basic_device, COUNT> devices;
    basic_device screen;
};
