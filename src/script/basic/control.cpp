// The statements that every BASIC has: how a program goes on, its variables and data, and the program itself.

#include "base/format.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "script/basic/interpreter.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>

namespace {

using loop = basic_process::loop;

constexpr size_t MOST_LOOPS = 1000; // and subroutines, of one process

basic_place here(basic_interpreter& unit, const basic_words& words) {
    return {unit.current().next.line, words.position()};
}

void nothing(basic_interpreter&, basic_words& words) {
    words.skip_line();
}

void skip(basic_interpreter&, basic_words& words) {
    words.skip_statement();
}

void go_to(basic_interpreter& unit, basic_words& words) {
    unit.go_to(unit.find_line(words.line_number()));
}

void gosub(basic_interpreter& unit, basic_words& words) {
    const basic_place target = unit.find_line(words.line_number());
    if (unit.current().loops.size() > MOST_LOOPS) {
        basic_fail(BASIC_NO_MEMORY);
    }
    unit.current().loops.push_back({loop::gosub, here(unit, words)});
    unit.go_to(target);
}

void return_(basic_interpreter& unit, basic_words&) {
    std::deque<loop>& loops = unit.current().loops;
    while (!loops.empty() && loops.back().kind != loop::gosub) {
        loops.pop_back();
    }
    if (loops.empty()) {
        basic_fail("RETURN without GOSUB");
    }
    unit.go_to(loops.back().place);
    loops.pop_back();
}

void on(basic_interpreter& unit, basic_words& words) {
    const int32_t chosen = unit.integer(words);
    const bool is_call = words.accept("GOSUB");
    if (!is_call) {
        words.expect("GOTO");
    }
    std::vector<int> lines;
    do {
        lines.push_back(words.line_number());
    } while (words.accept(","));
    if (chosen < 1 || size_t(chosen) > lines.size()) {
        return;
    }
    const basic_place target = unit.find_line(lines[size_t(chosen) - 1]);
    if (is_call) {
        std::deque<loop>& loops = unit.current().loops;
        while (loops.size() > MOST_LOOPS) { // who chooses his way like this often goes on by GOTO
            loops.pop_front();
        }
        loops.push_back({loop::gosub, here(unit, words)});
    }
    unit.go_to(target);
}

void if_(basic_interpreter& unit, basic_words& words) {
    const bool holds = unit.evaluate(words).number() != 0;
    const bool at_goto = words.is("GOTO");
    if (!at_goto) {
        words.expect("THEN");
    }
    if (!holds) {
        for (int inner = 0; words.peek().is != basic_word::what::end; words.take()) {
            inner += words.is("IF");
            if (words.is("ELSE") && inner-- == 0) {
                break;
            }
        }
        if (!words.accept("ELSE")) {
            return;
        }
    }
    if (words.peek().is == basic_word::what::number) {
        go_to(unit, words);
    } else {
        unit.go_to(here(unit, words));
    }
}

bool is_over(const loop& counted, const basic_value& now) {
    return counted.step.number() >= 0 ? now.number() > counted.limit.number()
                                      : now.number() < counted.limit.number();
}

// Goes on behind the end of a loop. Loops of its kind within have ends of their own; "OPEN ... FOR INPUT" is
// none.
void leave_out(basic_interpreter& unit, basic_place place, const char* begin, const char* end) {
    for (int inner = 0; place.line; place = unit.after(*place.line)) {
        bool begins = place.word == 0; // a statement
        for (basic_words rest(*place.line, place.word); rest.peek().is != basic_word::what::end;
             rest.take()) {
            inner += begins && rest.is(begin);
            if (begins && rest.is(end) && inner-- == 0) {
                rest.skip_statement();
                unit.go_to({place.line, rest.position()});
                return;
            }
            begins = rest.is(":") || rest.is("THEN") || rest.is("ELSE");
        }
    }
    basic_fail(std::string(begin) + " without " + end);
}

void for_(basic_interpreter& unit, basic_words& words) {
    const std::string name = words.name();
    words.expect("=");
    const basic_value first = unit.evaluate(words);
    words.expect("TO");
    loop counted = {loop::for_next, {}, name, unit.evaluate(words), 1};
    if (words.accept("STEP")) {
        counted.step = unit.evaluate(words);
    }
    const auto variable = unit.variables.find(unit.current().local, name);
    variable->at({}) = first.as(variable->type);
    std::deque<loop>& loops = unit.current().loops;
    std::erase_if(loops,
                  [&](const loop& each) { return each.kind == loop::for_next && each.variable == name; });
    counted.place = here(unit, words);
    if (!is_over(counted, variable->at({}))) {
        loops.push_back(counted);
        return;
    }
    leave_out(unit, counted.place, "FOR", "NEXT"); // not even once
}

void next(basic_interpreter& unit, basic_words& words) {
    std::deque<loop>& loops = unit.current().loops;
    do {
        const std::string name =
            words.peek().is == basic_word::what::name && !words.at_end() ? words.name() : "";
        while (!loops.empty() &&
               (loops.back().kind != loop::for_next || (!name.empty() && loops.back().variable != name))) {
            if (loops.back().kind == loop::gosub) {
                basic_fail(BASIC_NEXT_WITHOUT_FOR);
            }
            loops.pop_back();
        }
        if (loops.empty()) {
            basic_fail(BASIC_NEXT_WITHOUT_FOR);
        }
        const loop& counted = loops.back();
        const auto variable = unit.variables.find(unit.current().local, counted.variable);
        basic_value& now = variable->at({});
        const basic_value after = variable->type == '%'
                                      ? basic_value::real(double(now.integer()) + counted.step.number())
                                      : basic_value::real(now.number() + counted.step.number());
        if (!is_over(counted, after)) {
            now = after.as(variable->type);
            unit.go_to(counted.place);
            return;
        }
        loops.pop_back();
    } while (words.accept(","));
}

// Whether this WHILE has begun already. What has begun within it since was left by GOTO, and ends.
bool goes_on(std::deque<loop>& loops, const basic_place& begin) {
    for (auto each = loops.rbegin(); each != loops.rend() && each->kind != loop::gosub; ++each) {
        if (each->kind == loop::while_wend && each->place.line->number == begin.line->number &&
            each->place.word == begin.word) {
            loops.erase(each.base(), loops.end());
            return true;
        }
    }
    return false;
}

void while_(basic_interpreter& unit, basic_words& words) {
    const basic_place begin = unit.current().next;
    const bool holds = unit.evaluate(words).number() != 0;
    std::deque<loop>& loops = unit.current().loops;
    const bool is_again = goes_on(loops, begin);
    if (holds) {
        if (!is_again) {
            loops.push_back({loop::while_wend, begin});
        }
        return;
    }
    if (is_again) {
        loops.pop_back();
    }
    leave_out(unit, here(unit, words), "WHILE", "WEND");
}

void wend(basic_interpreter& unit, basic_words&) {
    std::deque<loop>& loops = unit.current().loops;
    while (!loops.empty() && loops.back().kind == loop::for_next) { // left by GOTO
        loops.pop_back();
    }
    if (loops.empty() || loops.back().kind != loop::while_wend) {
        basic_fail("WEND without WHILE");
    }
    unit.go_to(loops.back().place);
}

void def(basic_interpreter& unit, basic_words& words) {
    std::string name = words.name();
    if (name == "FN") {
        name += words.name();
    }
    if (!name.starts_with("FN")) {
        basic_fail(BASIC_SYNTAX);
    }
    basic_interpreter::user_function made;
    if (words.accept("(")) {
        do {
            made.parameters.push_back(words.name());
        } while (words.accept(","));
        words.expect(")");
    }
    words.expect("=");
    made.body = here(unit, words);
    unit.functions[name] = made;
    words.skip_statement();
}

// Data: the items of all DATA lines, as they stand

std::vector<basic_value> items_of(const basic_line& line) {
    std::vector<basic_value> items;
    for (basic_words words(line, 0); words.peek().is != basic_word::what::end;) {
        if (!words.accept("DATA")) {
            words.take();
            continue;
        }
        do {
            if (words.peek().is == basic_word::what::text) {
                items.emplace_back(words.take().text);
                continue;
            }
            const size_t begin = words.peek().at;
            while (!words.is(",") && !words.is(":") && words.peek().is != basic_word::what::end) {
                words.take();
            }
            items.emplace_back(std::string(str_trimmed(line.text.substr(begin, words.peek().at - begin))));
        } while (words.accept(","));
    }
    return items;
}

basic_value next_data(basic_interpreter& unit) {
    for (auto line = unit.program.lower_bound(unit.data.line); line != unit.program.end(); ++line) {
        const std::vector<basic_value> items = items_of(*line->second);
        const size_t item = line->first == unit.data.line ? unit.data.item : 0;
        if (item < items.size()) {
            unit.data = {line->first, item + 1};
            return items[item];
        }
    }
    basic_fail(BASIC_OUT_OF_DATA);
}

void read(basic_interpreter& unit, basic_words& words) {
    do {
        std::shared_ptr<basic_variable> variable;
        basic_subscripts place;
        unit.variable(words, &variable, &place);
        const std::string item = next_data(unit).text();
        char* end = nullptr;
        const double number = strtod(item.c_str(), &end);
        if (variable->type != '$' && (item.empty() || *end)) {
            basic_fail(BASIC_TYPE_MISMATCH);
        }
        variable->at(place) =
            variable->type == '$' ? basic_value(item) : basic_value::real(number).as(variable->type);
    } while (words.accept(","));
}

void restore(basic_interpreter& unit, basic_words& words) {
    unit.data = {words.at_end() ? 0 : unit.find_line(words.line_number()).line->number, 0};
}

// Variables

void dim(basic_interpreter& unit, basic_words& words) {
    do {
        const std::string name = words.name();
        const basic_subscripts bounds = unit.subscripts(words);
        unit.variables.dimension(unit.current().local, name, bounds.empty() ? basic_subscripts{0} : bounds);
    } while (words.accept(","));
    if (!words.at_end()) {
        basic_fail("in bas_dim(): unexpected end of string, buf <" + words.rest() + ">");
    }
}

void option(basic_interpreter& unit, basic_words& words) {
    const std::string what = words.name();
    if (what != "BASE") {
        basic_fail(strprintf("at line %d: Unknown statement <%s> following OPTION.", unit.current_line(),
                             what.c_str()));
    }
    unit.variables.set_base(unit.current().local, unit.integer(words), unit.current_line());
}

void erase(basic_interpreter& unit, basic_words& words) {
    do {
        const std::string name = words.name();
        if (!unit.variables.find(unit.current().local, name)->is_array()) {
            basic_fail(BASIC_NOT_AN_ARRAY);
        }
        unit.variables.erase(unit.current().local, name);
    } while (words.accept(","));
}

void swap(basic_interpreter& unit, basic_words& words) {
    std::shared_ptr<basic_variable> first, second;
    basic_subscripts one, other;
    unit.variable(words, &first, &one);
    words.expect(",");
    unit.variable(words, &second, &other);
    if (first->type != second->type) {
        basic_fail(BASIC_TYPE_MISMATCH);
    }
    if (one.empty() && other.empty()) {
        std::swap(first->elements, second->elements);
        std::swap(first->sizes, second->sizes);
    } else {
        std::swap(first->at(one), second->at(other));
    }
}

template <char TYPE> void define(basic_interpreter& unit, basic_words& words) {
    do {
        const std::string from = words.peek().is == basic_word::what::name ? words.take().text : "";
        std::string to = from;
        if (words.accept("-") && words.peek().is == basic_word::what::name) {
            to = words.take().text;
        }
        if (from.size() != 1 || to.size() != 1) {
            basic_fail(BASIC_BAD_DEFINITION);
        }
        for (char letter = from[0]; letter <= to[0]; letter++) {
            unit.variables.define(unit.current().local, letter, TYPE);
        }
    } while (words.accept(","));
}

// The program

std::string file_name(basic_interpreter& unit, basic_words& words) {
    if (words.at_end()) {
        basic_fail(BASIC_NO_FILE_NAME);
    }
    return unit.text(words);
}

struct range {
    int from = 0;
    int to = INT32_MAX;
};

range take_range(basic_words& words) {
    range found;
    if (words.peek().is == basic_word::what::number) {
        found.from = found.to = words.line_number();
    }
    if (words.accept("-")) {
        found.to = words.peek().is == basic_word::what::number ? words.line_number() : INT32_MAX;
    }
    return found;
}

std::string listing(const basic_interpreter& unit, const range& lines, const char* end) {
    std::string text;
    for (auto line = unit.program.lower_bound(lines.from);
         line != unit.program.end() && line->first <= lines.to; ++line) {
        text += std::to_string(line->first) + ' ' + line->second->text + end;
    }
    return text;
}

void list(basic_interpreter& unit, basic_words& words) {
    unit.print(listing(unit, take_range(words), "\n"));
}

void save(basic_interpreter& unit, basic_words& words) {
    const std::string name = file_name(unit, words);
    if (!write_whole_file(name.c_str(), listing(unit, {}, "\r\n"))) {
        basic_fail(strprintf(basic_error_text(BASIC_OPEN_FAILED), name.c_str()));
    }
}

void run(basic_interpreter& unit, basic_words& words) {
    if (words.peek().is == basic_word::what::text) {
        unit.load(unit.text(words), false);
    }
    unit.run_program(words.at_end() ? 0 : words.line_number());
}

template <class T, class NAME> std::string in_columns(const T& table, NAME name) {
    std::string text;
    size_t count = 0;
    for (const auto& each : table) {
        text += strprintf("%-12s%s", std::string(name(each)).c_str(), ++count % 6 ? "" : "\n");
    }
    return text + "\n";
}

void error(basic_interpreter& unit, basic_words& words) {
    if (words.at_end()) {
        basic_fail(BASIC_INCOMPLETE);
    }
    const int32_t number = unit.integer(words);
    const int before = unit.last_error, line = unit.last_error_line;
    unit.report(*basic_error_text(number) ? std::string(basic_error_text(number))
                                          : strprintf("Error number %d is out of range", number));
    unit.last_error = before; // ERR and ERL keep what they tell
    unit.last_error_line = line;
    unit.end_process();
}

const basic_command CONTROL[] = {
    {"DUMMY", skip},
    {"REM", nothing},
    {"VMDSTART", skip},
    {"VMDEND", skip},
    {"COMMON", skip},
    {"DATA", skip},
    {"WATCHDOG", skip},
    {"LET",
     [](basic_interpreter& unit, basic_words& words) {
         std::shared_ptr<basic_variable> variable;
         basic_subscripts place;
         unit.variable(words, &variable, &place);
         words.expect("=");
         const basic_value value = unit.evaluate(words);
         variable->at(place) = value.as(variable->type);
     }},
    {"GOTO", go_to},
    {"GOSUB", gosub},
    {"RETURN", return_},
    {"ON", on},
    {"IF", if_},
    {"FOR", for_},
    {"NEXT", next},
    {"WHILE", while_},
    {"WEND", wend},
    {"DEF", def},
    {"READ", read},
    {"RESTORE", restore},
    {"END", [](basic_interpreter& unit, basic_words&) { unit.end_process(); }},
    {"STOP", [](basic_interpreter& unit, basic_words&) { unit.stop_program(); }},
    {"RUN", run},
    {"NEW",
     [](basic_interpreter& unit, basic_words&) {
         unit.stop_program();
         unit.program.clear();
         unit.variables.forget_all();
         unit.functions.clear();
     }},
    {"LOAD", [](basic_interpreter& unit, basic_words& words) { unit.load(file_name(unit, words), false); }},
    {"MERGE", [](basic_interpreter& unit, basic_words& words) { unit.load(file_name(unit, words), true); }},
    {"SAVE", save},
    {"LIST", list},
    {"DELETE",
     [](basic_interpreter& unit, basic_words& words) {
         if (words.at_end()) {
             basic_fail(BASIC_NO_LINE_NUMBER);
         }
         const range lines = take_range(words);
         std::erase_if(unit.program,
                       [&](const auto& line) { return line.first >= lines.from && line.first <= lines.to; });
     }},
    {"DIM", dim},
    {"OPTION", option},
    {"ERASE", erase},
    {"CLEAR", [](basic_interpreter& unit, basic_words&) { unit.variables.clear(unit.current().local); }},
    {"SWAP", swap},
    {"DEFINT", define<'%'>},
    {"DEFSNG", define<'!'>},
    {"DEFDBL", define<'#'>},
    {"DEFSTR", define<'$'>},
    {"RANDOMIZE", [](basic_interpreter& unit,
                     basic_words& words) { srand(words.at_end() ? 1U : unsigned(unit.integer(words))); }},
    {"TRON", [](basic_interpreter& unit, basic_words&) { unit.traced = true; }},
    {"TROFF", [](basic_interpreter& unit, basic_words&) { unit.traced = false; }},
    {"ERROR", error},
    {"LOCK", [](basic_interpreter& unit, basic_words&) { unit.locked_by = unit.current().number; }},
    {"FREE", [](basic_interpreter& unit, basic_words&) { unit.locked_by.reset(); }},
    {"VERSION", [](basic_interpreter& unit, basic_words&) { unit.print(std::string(BASIC_VERSION) + "\n"); }},
    {"CMDS",
     [](basic_interpreter& unit, basic_words&) {
         unit.print(in_columns(basic_commands(), [](const auto& each) { return each.first; }));
     }},
    {"FNCS",
     [](basic_interpreter& unit, basic_words&) {
         unit.print(in_columns(basic_function_names(), [](std::string_view each) { return each; }));
     }},
};

} // namespace

const basic_table<basic_command> CONTROL_COMMANDS = {CONTROL, std::size(CONTROL)};
