#include "script/basic/interpreter.h"

#include "base/files.h"
#include "base/format.h"
#include "fs/wholefile.h"
#include "hub/semaphores.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace {

constexpr int STATEMENTS_IN_A_TURN = 100;
constexpr std::chrono::milliseconds LOOK_AT_INPUTS(100);
constexpr int HIGHEST_LINE = 199998;
constexpr size_t MOST_PROCESSES = 200;
constexpr size_t MOST_EVENTS = 10000;
constexpr int64_t LARGEST_PROGRAM = 1 << 20;

} // namespace

basic_interpreter::basic_interpreter(std::function<void(std::string_view)> to) : devices(to), output(to) {
    typed.number = -1;
    running = &typed;
}

const std::map<std::string_view, basic_statement>& basic_commands() {
    static const std::map<std::string_view, basic_statement> COMMANDS = [] {
        std::map<std::string_view, basic_statement> found;
        for (const auto& table : {CONTROL_COMMANDS, OUTPUT_COMMANDS, FILE_COMMANDS, PROCESS_COMMANDS,
                                  SYSTEM_COMMANDS, SITE_COMMANDS}) {
            for (size_t i = 0; i < table.count; i++) {
                found[table.first[i].name] = table.first[i].run;
            }
        }
        return found;
    }();
    return COMMANDS;
}

const std::map<std::string_view, const basic_function*>& basic_functions() {
    static const std::map<std::string_view, const basic_function*> FUNCTIONS = [] {
        std::map<std::string_view, const basic_function*> found;
        for (const auto& table : {TEXT_FUNCTIONS_OF_BASIC, SYSTEM_FUNCTIONS, SITE_FUNCTIONS}) {
            for (size_t i = 0; i < table.count; i++) {
                found[table.first[i].name] = &table.first[i];
            }
        }
        return found;
    }();
    return FUNCTIONS;
}

// The program

basic_place basic_interpreter::find_line(int number) const {
    const auto known = program.find(number);
    if (known == program.end()) {
        basic_fail(strprintf(basic_error_text(BASIC_LINE_NOT_FOUND), number));
    }
    return {known->second, 0};
}

basic_place basic_interpreter::after(const basic_line& line) const {
    const auto next = program.upper_bound(line.number);
    return line.number == 0 || next == program.end() ? basic_place() : basic_place{next->second, 0};
}

void basic_interpreter::command(const std::string& text) {
    basic_line line = basic_read_line(text);
    if (line.number > HIGHEST_LINE) {
        report("Failed to link line number");
        return;
    }
    if (line.number > 0 || (!text.empty() && text[0] == '0')) {
        if (line.words.size() == 1) {
            program.erase(line.number);
        } else {
            program[line.number] = std::make_shared<const basic_line>(std::move(line));
        }
        return;
    }
    typed = basic_process();
    typed.number = -1;
    typed.next = {std::make_shared<const basic_line>(std::move(line)), 0};
}

int64_t basic_interpreter::program_size() const {
    return std::accumulate(program.begin(), program.end(), int64_t(0), [](int64_t size, const auto& line) {
        return size + int64_t(line.second->text.size());
    });
}

bool basic_interpreter::wants_line() const {
    return typed.waits == basic_waits::line || std::ranges::any_of(processes, [](const basic_process& each) {
               return each.waits == basic_waits::line;
           });
}

void basic_interpreter::take_line(const std::string& line) {
    if (wants_line()) {
        lines.push_back(line);
    } else {
        command(line);
    }
}

void basic_interpreter::load(const std::string& file, bool keeps_old) {
    std::string text;
    sys::file_status status;
    const bool is_large = sys::stat(file.c_str(), &status) == 0 && status.size > LARGEST_PROGRAM;
    if (is_large || (keeps_old && program_size() > LARGEST_PROGRAM)) {
        basic_fail(BASIC_NO_MEMORY);
    }
    if (!read_text_file(file.c_str(), text)) {
        basic_fail(strprintf(basic_error_text(BASIC_OPEN_FAILED), file.c_str()));
    }
    if (!keeps_old) {
        stop_program();
        program.clear();
        variables.forget_all();
        functions.clear();
        program_file = file;
    }
    for (size_t at = 0; at < text.size();) {
        const size_t end = std::min(text.find('\n', at), text.size());
        basic_line line = basic_read_line(std::string_view(text).substr(at, end - at));
        if (line.number > 0 && line.number <= HIGHEST_LINE) {
            program[line.number] = std::make_shared<const basic_line>(std::move(line));
        }
        at = end + 1;
    }
}

void basic_interpreter::run_program(int from_line) {
    stop_program();
    variables.forget_all();
    functions.clear();
    data = {};
    pending_start = system_event_line = 0;
    if (!program.empty()) {
        start_process(from_line ? find_line(from_line) : basic_place{program.begin()->second, 0});
    }
}

bool basic_interpreter::hold(const std::string& semaphore) {
    const bool is_held = std::ranges::find(held, semaphore) == held.end() && bas_semaphore_obtain(semaphore);
    if (is_held) {
        held.push_back(semaphore);
    }
    return is_held;
}

void basic_interpreter::let_go(const std::string& semaphore) {
    if (std::erase(held, semaphore) > 0) {
        bas_semaphore_release(semaphore);
    }
}

void basic_interpreter::stop_program() {
    while (!held.empty()) {
        let_go(std::string(held.back()));
    }
    events.clear();
    system_event_line = 0;
    locked_by.reset();
    devices.close_all();
    for (basic_process& each : processes) {
        each.next = {};
        each.waits = basic_waits::no;
        each.is_over = nullptr;
    }
    ended |= running->number >= 0;
}

// Processes

int basic_interpreter::start_process(const basic_place& place, const basic_value* argument) {
    if (processes.size() >= MOST_PROCESSES) {
        basic_fail(BASIC_NO_MEMORY);
    }
    int number = 0;
    while (std::ranges::any_of(
        processes, [&](const basic_process& each) { return each.number == number && each.next.line; })) {
        number++;
    }
    basic_process& made = processes.emplace_back();
    made.number = number;
    made.next = place;
    if (argument) {
        const std::string name = std::string("N@") + argument->type();
        variables.find(made.local, name)->at({}) = *argument;
    }
    return number;
}

void basic_interpreter::start_at(int line, const basic_value& argument) {
    try {
        start_process(find_line(line), &argument);
    } catch (const basic_fault& fault) {
        report(fault.text);
    }
}

void basic_interpreter::end_process() {
    ended = true;
}

void basic_interpreter::wait(basic_waits why, std::function<bool()> is_over, os_clock::duration longest,
                             int line) {
    running->waits = why;
    running->is_over = std::move(is_over);
    running->end =
        longest == os_clock::duration::max() ? os_clock::time_point::max() : os_clock::now() + longest;
    running->end_line = line;
    running->waiting_line = line_now;
}

void basic_interpreter::look_at_waits() {
    const auto look = [&](basic_process& each) {
        if (each.waits == basic_waits::no) {
            return;
        }
        running = &each;
        line_now = each.waiting_line;
        const bool came = each.is_over && each.is_over();
        if (!came && os_clock::now() < each.end) {
            return;
        }
        each.waits = basic_waits::no;
        each.is_over = nullptr;
        if (!came && each.end_line) {
            each.next = find_line(each.end_line);
        }
    };
    for (basic_process& each : processes) {
        look(each);
    }
    look(typed);
}

std::optional<std::string> basic_interpreter::typed_line(std::string_view prompt) {
    if (running->waits == basic_waits::no && !running->asked) {
        devices.write(basic_devices::CONSOLE, prompt);
        running->asked = true;
    }
    if (lines.empty()) {
        wait(
            basic_waits::line, [this] { return !lines.empty(); }, os_clock::duration::max());
        jumped = true; // the statement stays the next one
        return {};
    }
    running->asked = false;
    const std::string line = lines.front();
    lines.erase(lines.begin());
    return line;
}

void basic_interpreter::set_event(basic_event event) {
    remove_event(event.key);
    if (events.size() >= MOST_EVENTS) {
        basic_fail(BASIC_NO_MEMORY);
    }
    event.owner = running->number;
    event.before = event.read();
    events.push_back(std::move(event));
}

void basic_interpreter::look_at_events() {
    for (auto event = events.begin(); event != events.end();) {
        const std::optional<int32_t> now = event->read();
        const bool fires =
            now && now != event->before && (!event->wanted || event->wanted->integer() == *now);
        event->before = now;
        bool is_done = !now;
        if (fires) {
            const basic_value argument(*now);
            start_process(find_line(event->line), &argument);
            is_done = event->remaining == 0;
            event->remaining -= event->remaining > 0;
        }
        event = is_done ? events.erase(event) : std::next(event);
    }
    if (pending_start) {
        start_process(find_line(std::exchange(pending_start, 0)));
    }
}

bool basic_interpreter::has_work() const {
    const auto runs = [](const basic_process& each) {
        return each.next.line && each.waits == basic_waits::no;
    };
    return runs(typed) || std::ranges::any_of(processes, runs);
}

os_clock::duration basic_interpreter::idle_time() const {
    if (has_work() || pending_start) {
        return {};
    }
    os_clock::time_point next = os_clock::time_point::max();
    bool looks = !events.empty();
    const auto consider = [&](const basic_process& each) {
        if (each.waits != basic_waits::no) {
            next = std::min(next, each.end);
            looks |= each.is_over && each.waits != basic_waits::line;
        }
    };
    consider(typed);
    std::ranges::for_each(processes, consider);
    const os_clock::duration until =
        next == os_clock::time_point::max() ? os_clock::duration::max() : next - os_clock::now();
    return std::max(os_clock::duration(),
                    looks ? std::min<os_clock::duration>(until, LOOK_AT_INPUTS) : until);
}

os_clock::duration basic_interpreter::turn() {
    bool worked = false; // then somebody may have what he waits for
    const auto run = [&](basic_process& each) {
        running = &each;
        try {
            for (int i = 0; i < STATEMENTS_IN_A_TURN && each.next.line && each.waits == basic_waits::no;
                 i++) {
                ended = false;
                worked = true;
                step();
                if (ended) {
                    each.next = {};
                    each.waits = basic_waits::no;
                }
            }
        } catch (const basic_fault& fault) {
            report(fault.text);
        }
    };
    try {
        look_at_waits();
        look_at_events();
    } catch (const basic_fault& fault) {
        report(fault.text);
    }
    run(typed);
    for (auto each = processes.begin(); each != processes.end(); ++each) {
        if (!locked_by || locked_by == each->number) {
            run(*each);
        }
    }
    running = &typed;
    std::erase_if(processes, [&](const basic_process& each) {
        const bool is_gone = !each.next.line && each.waits == basic_waits::no;
        if (is_gone) {
            locked_by = locked_by == each.number ? std::nullopt : locked_by;
            std::erase_if(events, [&](const basic_event& event) { return event.owner == each.number; });
        }
        return is_gone;
    });
    return worked ? os_clock::duration() : idle_time();
}

void basic_interpreter::report(const std::string& fault) {
    print(strprintf("\n\n%s %d: %s\n", "ERROR in line", line_now, fault.c_str()));
    last_error = basic_error_number(fault);
    last_error_line = line_now;
    if (running->number < 0) { // typed: only this line has ended
        typed.next = {};
        typed.waits = basic_waits::no;
        return;
    }
    stop_program();
    if (on_fault) {
        on_fault(fault);
    }
}

// One statement of the running process
void basic_interpreter::step() {
    basic_process& process = *running;
    const std::shared_ptr<const basic_line> line = process.next.line;
    basic_words words(*line, process.next.word);
    line_now = line->number;
    if (traced && process.next.word == 0) {
        print(strprintf("[%d:%d ]", process.number, line->number));
    }
    while (words.accept(":")) {
    }
    if (words.peek().is == basic_word::what::end || words.is("ELSE")) { // behind THEN
        process.next = after(*line);
        return;
    }
    jumped = false;
    statement(words);
    if (jumped) {
        return;
    }
    if (!words.at_end()) {
        basic_fail(BASIC_SYNTAX);
    }
    process.next = {line, words.position()};
}

void basic_interpreter::statement(basic_words& words) {
    if (words.peek().is != basic_word::what::name) {
        basic_fail(BASIC_SYNTAX);
    }
    const basic_place begin = {running->next.line, words.position()};
    const std::string name = words.take().text;
    const auto known = basic_commands().find(name);
    if (known != basic_commands().end() && !words.is("=")) {
        running->next = begin; // WHILE comes back here
        known->second(*this, words);
        return;
    }
    if (!words.is("=") && !words.is("(")) {
        basic_fail(BASIC_UNKNOWN_COMMAND);
    }
    const basic_subscripts place = subscripts(words);
    words.expect("=");
    const basic_value value = evaluate(words);
    const std::shared_ptr<basic_variable> to = variables.find(running->local, name);
    to->at(place) = value.as(to->type);
}
