#pragma once

// The BASIC interpreter: one program, whose processes take turns on one thread.

#include "os/clock.h"
#include "script/basic/devices.h"
#include "script/basic/variables.h"
#include "script/basic/words.h"

#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

struct basic_place {
    std::shared_ptr<const basic_line> line; // null: behind the last one
    size_t word = 0;
};

// What a process does while it doesn't run
enum class basic_waits : int {
    no = 0,
    input = 1,
    variable = 3,
    moment = 6,
    semaphore = 7,
    application_semaphore = 9,
    sleep = 10,
    line = 11, // typed by somebody
};

struct basic_process {
    struct loop {
        enum { for_next, while_wend, gosub } kind;
        basic_place place; // behind FOR or GOSUB, or the WHILE itself
        std::string variable{};
        basic_value limit{}, step{};
    };

    int number = 0; // -1: what is typed
    basic_place next;
    std::deque<loop> loops;
    basic_scope local;

    basic_waits waits = basic_waits::no;
    std::function<bool()> is_over; // may take what it finds, or fail
    os_clock::time_point end = os_clock::time_point::max();
    int end_line = 0;     // where it goes on when the time has come first; 0: where it is
    int waiting_line = 0; // where it began to wait
    bool asked = false;   // the prompt of its INPUT stands there
    int32_t awaited = 0;  // for the list of processes
    int32_t wake_time = 0;
};

// What may begin a new process
struct basic_event {
    std::string key;
    int line = 0;
    int owner = 0;
    int32_t remaining = -2; // times that it may still fire; -2: always
    std::optional<basic_value> wanted;
    std::function<std::optional<int32_t>()> read; // nothing: it is gone
    std::optional<int32_t> before;
};

inline constexpr const char* BASIC_VERSION = "4.66";

class basic_interpreter {
  public:
    basic_interpreter(std::function<void(std::string_view)> output);

    // One turn: some statements, waits that are over, events. How long nothing will happen by itself.
    os_clock::duration turn();
    void command(const std::string& line);   // as typed, or stored when it has a number
    void take_line(const std::string& line); // for whoever waits for one; else a command
    bool wants_line() const;                 // an INPUT does
    bool busy_with_line() const { return typed.next.line != nullptr || wants_line(); }
    void start_at(int line, const basic_value& argument);
    std::function<void(const std::string& fault)> on_fault; // of the program, which has stopped

    // Expressions (expressions.cpp)
    basic_value evaluate(basic_words& words);
    int32_t integer(basic_words& words) { return evaluate(words).integer(); }
    int32_t operand(basic_words& words) { // behind a comma
        words.expect(",");
        return integer(words);
    }
    std::string text(basic_words& words) { return evaluate(words).text(); }
    basic_value& variable(basic_words& words, std::shared_ptr<basic_variable>* found = nullptr,
                          basic_subscripts* place = nullptr); // named there, with its subscripts
    basic_subscripts subscripts(basic_words& words);

    // Control
    basic_process& current() { return *running; }
    int current_line() const { return line_now; }
    basic_place find_line(int number) const; // "Line number %d not found"
    basic_place after(const basic_line& line) const;
    void go_to(const basic_place& place) { running->next = place, jumped = true; }
    void wait(basic_waits why, std::function<bool()> is_over, os_clock::duration longest, int line = 0);
    int start_process(const basic_place& place, const basic_value* argument = nullptr);
    void end_process();
    void stop_program();
    void run_program(int from_line);
    void load(const std::string& file, bool keeps_old);
    void set_event(basic_event event);
    void remove_event(const std::string& key) {
        std::erase_if(events, [&](const auto& e) { return e.key == key; });
    }

    // What somebody typed for an INPUT. Without a line the statement is done again once there is one.
    std::optional<std::string> typed_line(std::string_view prompt);

    bool
    hold(const std::string& semaphore); // of a module (hub/semaphores.h); false while somebody else has it
    void let_go(const std::string& semaphore);

    void print(std::string_view printed) { output(printed); } // without columns: lists and reports
    void report(const std::string& fault);

    std::map<int, std::shared_ptr<const basic_line>> program;
    basic_variables variables;
    basic_devices devices;
    std::list<basic_process> processes;
    std::list<basic_event> events;

    struct user_function {
        std::vector<std::string> parameters;
        basic_place body;
    };
    std::map<std::string, user_function> functions;
    struct data_place {
        int line = 0;
        size_t item = 0;
    } data;

    std::string program_file;
    int pending_start = 0;
    int system_event_line = 0;
    std::optional<int> locked_by; // the process that keeps its turn
    bool traced = false;
    int last_error = 0;
    int last_error_line = 0;

  private:
    void step();
    void statement(basic_words& words);
    void look_at_waits();
    void look_at_events();
    int64_t program_size() const;
    bool has_work() const;
    os_clock::duration idle_time() const;

    // Expressions
    using level_guard = std::unique_ptr<int, void (*)(int*)>;
    level_guard deeper(); // for as long as it is kept
    basic_value binary(basic_words& words, int level);
    basic_value unary(basic_words& words);
    basic_value primary(basic_words& words);
    basic_value call(const std::string& name, basic_words& words);
    basic_value look_through(const std::string& name, basic_words& words);

    std::function<void(std::string_view)> output;
    basic_process* running = nullptr;
    basic_process typed; // what is typed is a process too
    int line_now = 0;
    int depth = 0;
    bool jumped = false;
    bool ended = false;
    std::vector<std::string> held;  // semaphores of modules, which go back when the program stops
    std::vector<std::string> lines; // that came and nobody has read
};

// Statements and functions stand in tables, one for each subject.
using basic_statement = void (*)(basic_interpreter& unit, basic_words& words);
struct basic_command {
    const char* name;
    basic_statement run;
};
struct basic_function {
    const char* name;
    int least, most; // arguments
    basic_value (*call)(basic_interpreter& unit, std::vector<basic_value>& arguments);
};
template <class T> struct basic_table {
    const T* first;
    size_t count;
};
extern const basic_table<basic_command> CONTROL_COMMANDS, OUTPUT_COMMANDS, FILE_COMMANDS, PROCESS_COMMANDS,
    SYSTEM_COMMANDS, SITE_COMMANDS;
extern const basic_table<basic_function> TEXT_FUNCTIONS_OF_BASIC, SYSTEM_FUNCTIONS, SITE_FUNCTIONS;
const std::map<std::string_view, basic_statement>& basic_commands();
const std::map<std::string_view, const basic_function*>& basic_functions();
const std::set<std::string_view>& basic_function_names(); // with those that take lists instead of values
