#pragma once

// One run of a script: its memory, its streams, and what it has taken of the unit, which goes with it.

#include "board/waits.h"
#include "script/qnc/faults.h"
#include "script/qnc/hostcall.h"
#include "script/qnc/memory.h"

#include <any>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <typeindex>
#include <vector>

// Where a script reads and writes
struct script_console {
    std::function<int()> read;                   // the next character, or EOF
    std::function<bool(std::string_view)> write; // false when nobody is there any more
    std::function<bool()> is_there;
    std::function<void()> flush = [] {}; // so that what was printed is seen while the script waits
};

class script_run {
  public:
    script_run(script_console used, std::function<void()> first_wait);
    ~script_run();
    script_run(const script_run&) = delete;
    script_run& operator=(const script_run&) = delete;

    script_memory memory;
    const script_console console;
    std::atomic<bool> stop = false; // its client has left, or the unit stops

    void print(std::string_view text);
    int read_key();   // of the console
    void will_wait(); // before whatever may last
    void sleep(std::chrono::milliseconds time);

    // For what scripts do to each other: waits until the condition holds, which may take what it finds. False
    // after the time, or when the run has to end.
    static constexpr std::chrono::milliseconds FOR_EVER = std::chrono::hours(1000000);
    bool wait(std::chrono::milliseconds time, const std::function<bool()>& condition);
    static void change(const std::function<void()>& what);

    // Around whatever opens files that a script names: they may be devices, and calls that wait there return
    // when the run has to end.
    class opening {
      public:
        explicit opening(const script_run& run);
        ~opening();
        opening(const opening&) = delete;
    };

    static void stop_all();
    static void look_after_clients(); // ends those that nobody waits for any more

    // What a script knows only by a number
    template <class T> int32_t keep(std::shared_ptr<T> what) {
        if (things.size() == MOST_THINGS) {
            throw script_fault{OUT_OF_MEMORY, {}};
        }
        things[++last_number] = std::move(what);
        return last_number;
    }
    template <class T> std::shared_ptr<T> find(int32_t number) const {
        const auto known = things.find(number);
        const auto* found =
            known == things.end() ? nullptr : std::any_cast<std::shared_ptr<T>>(&known->second);
        return found ? *found : nullptr;
    }
    template <class T> int count() const {
        int found = 0;
        for (const auto& [number, thing] : things) {
            found += std::any_cast<std::shared_ptr<T>>(&thing) != nullptr;
        }
        return found;
    }
    bool drop(int32_t number) { return things.erase(number) > 0; }

    // What only one subject needs, made when it is first asked for
    template <class T> T& part() {
        std::shared_ptr<void>& found = parts[typeid(T)];
        if (!found) {
            found = std::make_shared<T>();
        }
        return *static_cast<T*>(found.get());
    }

    uint32_t fixed(const char* name, uint32_t size); // a place that a function fills again at each call
    int put_back = EOF;                              // by ungetc() to the console
    std::minstd_rand random;

  private:
    void end(); // under the lock of all runs

    static constexpr int32_t STREAMS = 3; // input, output, errors
    static constexpr size_t MOST_THINGS = 100;

    const host_waits_until limit{stop}; // outlives the things that wait
    std::map<int32_t, std::any> things;
    std::map<std::type_index, std::shared_ptr<void>> parts;
    std::map<std::string, uint32_t> places;
    int32_t last_number = STREAMS;
    std::chrono::steady_clock::time_point flushed; // what it printed
    std::function<void()> first_wait;              // whoever started the script goes on meanwhile
};

struct script_exit { // thrown by exit()
    int result;
};

// Texts and numbers as the C library writes and reads them, with the arguments of a script
std::string script_format(script_run& run, const host_value* arguments, int count, int format);
int script_scan(script_run& run, const host_value* arguments, int count, int format,
                const std::function<int()>& next, const std::function<void(int)>& put_back);

// Helps the tables of functions to be short.
inline host_value host_number(int32_t number) {
    return {.kind = type_kind::integer, .number = number};
}
inline host_value host_real(double number) {
    return {.kind = type_kind::real, .real = number};
}
inline host_value host_address(uint32_t place) {
    return {.kind = type_kind::pointer, .number = int32_t(place)};
}

// The functions stand in tables, one for each subject.
struct host_functions {
    const host_function* first;
    size_t count;
};
extern const host_functions TEXT_FUNCTIONS, NUMBER_FUNCTIONS, FILE_FUNCTIONS, TIME_FUNCTIONS,
    PROGRAM_FUNCTIONS, UNIT_FUNCTIONS, DOCUMENT_FUNCTIONS, TRANSFER_FUNCTIONS, FIELD_BUS_FUNCTIONS,
    CAMERA_FUNCTIONS;
