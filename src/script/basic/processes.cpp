// Processes: how they begin, what they wait for, and what may begin one

#include "alarms/alarmio.h"
#include "alarms/vmd.h"
#include "base/format.h"
#include "base/text.h"
#include "hub/semaphores.h"
#include "script/basic/interpreter.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace {

constexpr int32_t DAY = 86400;
constexpr os_clock::duration FOR_EVER = os_clock::duration::max();

// A whole variable or element, for those who wait for it
basic_element element(basic_interpreter& unit, basic_words& words, const char* statement) {
    if (words.peek().is != basic_word::what::name) {
        basic_fail(strprintf("in bas_%s(): failed to find variable", statement));
    }
    basic_element found;
    std::shared_ptr<basic_variable> variable;
    unit.variable(words, &variable, &found.place);
    if (variable->type != '%') {
        basic_fail(strprintf("in bas_%s(): assignment must be to INTEGER variable", statement));
    }
    found.variable = variable;
    return found;
}

// ", seconds, line" behind a wait
struct limit {
    os_clock::duration longest = FOR_EVER;
    int line = 0;
};
limit take_limit(basic_interpreter& unit, basic_words& words) {
    limit found;
    if (words.accept(",")) {
        if (words.at_end()) {
            basic_fail(BASIC_SYNTAX);
        }
        const int32_t seconds = unit.integer(words);
        found.longest = seconds > 0 ? std::chrono::seconds(seconds) : FOR_EVER;
        if (words.accept(",")) {
            found.line = unit.find_line(unit.integer(words)).line->number;
        }
    }
    return found;
}

template <int32_t (*READ)(int32_t, int32_t)> void wait(basic_interpreter& unit, basic_words& words) {
    const int32_t first = unit.integer(words), second = unit.operand(words), value = unit.operand(words);
    const limit until = take_limit(unit, words);
    unit.current().awaited = value;
    unit.wait(
        basic_waits::input, [=] { return READ(first, second) == value; }, until.longest, until.line);
}

int32_t input_state(int32_t module, int32_t input) {
    return cbus_read_input(module, input - 1) > 0;
}

int32_t motion_state(int32_t camera, int32_t zone) {
    return vmd_zone_alarm(camera_number(camera), zone);
}

void var_wait(basic_interpreter& unit, basic_words& words) {
    const basic_element awaited = element(unit, words, "varwait");
    const int32_t value = unit.operand(words);
    const limit until = take_limit(unit, words);
    const int32_t before = awaited.find()->integer();
    unit.current().awaited = value;
    unit.wait(
        basic_waits::variable,
        [=] {
            const basic_value* now = awaited.find();
            return !now || (value == -2 ? now->integer() != before : now->integer() == value);
        },
        until.longest, until.line);
}

void sleep(basic_interpreter& unit, basic_words& words) {
    const int32_t seconds = std::max(unit.integer(words), 0);
    unit.current().wake_time = time_current_secs() + seconds;
    unit.wait(basic_waits::sleep, nullptr, std::chrono::seconds(seconds));
}

// Until the next "hours, minutes" of local time
void time_sleep(basic_interpreter& unit, basic_words& words) {
    const basic_value first = unit.evaluate(words);
    int32_t hours = 0, minutes = 0;
    if (first.is_text()) {
        const std::string& text = first.text();
        hours = atoi(text.c_str());
        minutes = atoi(text.substr(std::min(text.find_first_of(":,"), text.size() - 1) + 1).c_str());
    } else {
        hours = first.integer();
        minutes = unit.operand(words);
        if (words.accept(",")) {
            unit.evaluate(words);
        }
    }
    const int64_t now = time_current_secs(), local = now + safe_get_utc_offset();
    const int64_t today = local - local % DAY + ((hours * 3600 + minutes * 60) % DAY + DAY) % DAY;
    const int64_t wake = utc_of_local(utc_of_local(today) > now ? today : today + DAY);
    unit.current().wake_time = int32_t(wake);
    unit.wait(
        basic_waits::moment, [=] { return time_current_secs() >= wake; }, FOR_EVER);
}

void semaphore(basic_interpreter& unit, basic_words& words) {
    const std::string name = words.peek().text;
    if (bas_semaphore_exists(name)) {
        words.take();
        unit.wait(
            basic_waits::application_semaphore, [=, &unit] { return unit.hold(name); }, FOR_EVER);
        return;
    }
    const basic_element wanted = element(unit, words, "semwait");
    unit.wait(
        basic_waits::semaphore,
        [=] {
            basic_value* state = wanted.find();
            const bool is_free = !state || state->integer() == 0;
            if (state && is_free) {
                *state = 1;
            }
            return is_free;
        },
        FOR_EVER);
}

void release(basic_interpreter& unit, basic_words& words) {
    const std::string name = words.peek().text;
    if (bas_semaphore_exists(name)) {
        words.take();
        unit.let_go(name);
        return;
    }
    *element(unit, words, "semfree").find() = 0;
}

void start(basic_interpreter& unit, basic_words& words) {
    const int line = unit.find_line(words.line_number()).line->number;
    if (unit.pending_start) {
        basic_fail("Process already waiting");
    }
    unit.pending_start = line;
}

// "line, what[, times[, value]]": line 0 removes it
void finish_event(basic_interpreter& unit, basic_words& words, basic_event event, int line, bool is_counted) {
    if (line == 0) {
        unit.remove_event(event.key);
        words.skip_statement();
        return;
    }
    event.line = unit.find_line(line).line->number;
    const int32_t times = words.accept(",") ? unit.integer(words) : 1;
    event.remaining = is_counted ? std::max(times - 1, 0) : -2;
    if (words.accept(",")) {
        event.wanted = unit.evaluate(words);
    }
    unit.set_event(std::move(event));
}

template <int32_t (*READ)(int32_t, int32_t)> void event(basic_interpreter& unit, basic_words& words) {
    const int32_t line = unit.integer(words), first = unit.operand(words), second = unit.operand(words);
    basic_event made;
    made.key = strprintf("%d,%d,%d", READ == motion_state, first, second);
    made.read = [=] { return std::optional(READ(first, second)); };
    finish_event(unit, words, std::move(made), line, false);
}

void var_event(basic_interpreter& unit, basic_words& words) {
    const int32_t line = unit.integer(words);
    words.expect(",");
    const basic_element watched = element(unit, words, "varevent");
    basic_event made;
    made.key = strprintf("%p", static_cast<void*>(watched.find()));
    made.read = [=] {
        const basic_value* now = watched.find();
        return now ? std::optional(now->integer()) : std::nullopt;
    };
    finish_event(unit, words, std::move(made), line, true);
}

void system_event(basic_interpreter& unit, basic_words& words) {
    unit.system_event_line = words.at_end() ? 0 : unit.find_line(words.line_number()).line->number;
}

void processes(basic_interpreter& unit, basic_words&) {
    unit.print("Status of processes available \n");
    int last = 0;
    for (const basic_process& each : unit.processes) {
        last = std::max(last, each.number);
        unit.print(strprintf("Proc: %d Status : %s Line no : %d Sleep : %lu Waiting: %d Channel %d\n",
                             each.number, each.waits == basic_waits::no ? "RUNNING" : "PAUSED",
                             each.next.line ? each.next.line->number : 0, ulong(each.wake_time),
                             int(each.waits), each.awaited));
    }
    const ulong now = ulong(time_current_secs());
    unit.print(strprintf("Current process : %d\nCurrent time : %lu <0x%lx>, Max proc : <%d>\n",
                         unit.current().number, now, now, last));
}

std::string told(const basic_variable& variable) {
    std::string text;
    for (const basic_value& value : variable.elements) {
        text += "variable <" + variable.name + ">\t";
        text += value.is_text()       ? "STRING\tval: <" + value.text() + ">\n"
                : value.is_whole()    ? strprintf("INTEGER\tval: <%d>\n", value.integer())
                : value.type() == '!' ? strprintf("SINGLE\tval: <%f>\n", value.number())
                                      : strprintf("DOUBLE\tval: <%f>\n", value.number());
    }
    return text;
}

void variables(basic_interpreter& unit, basic_words&) {
    std::string text;
    for (const basic_process& each : unit.processes) {
        if (!each.local.empty()) {
            text += strprintf("Proc : <%d>\n", each.number);
            for (const auto& [name, variable] : each.local) {
                text += told(*variable);
            }
        }
    }
    text += "Application semaphores : \n";
    for (const std::string& name : bas_semaphore_names()) {
        text += "variable <" + name + ">\tApplication Semaphore\n";
    }
    text += "Globals : \n";
    for (const auto& [name, variable] : unit.variables.global) {
        text += told(*variable);
    }
    unit.print(text);
}

const basic_command PROCESSES[] = {
    {"WAIT", wait<input_state>},   {"VMDWAIT", wait<motion_state>},
    {"VARWAIT", var_wait},         {"SLEEP", sleep},
    {"TSLEEP", time_sleep},        {"SEMAPHORE", semaphore},
    {"RELEASE", release},          {"START", start},
    {"EVENT", event<input_state>}, {"VMDEVENT", event<motion_state>},
    {"VAREVENT", var_event},       {"SYSEVENT", system_event},
    {"PROCS", processes},          {"VARS", variables},
};

} // namespace

const basic_table<basic_command> PROCESS_COMMANDS = {PROCESSES, std::size(PROCESSES)};
