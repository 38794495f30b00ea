// Expressions, from the weakest operator to the strongest: XOR, OR, AND, NOT, comparisons, + and -, MOD, \, *
// and /, signs, ^

#include "base/format.h"
#include "script/basic/interpreter.h"

#include <algorithm>
#include <cmath>
#include <iterator>

namespace {

const std::vector<std::vector<std::string_view>> LEVELS = {
    {"XOR"},    {"OR"},  {"AND"}, {"NOT"},   {"=", "<>", "<=", ">=", "<", ">"},
    {"+", "-"}, {"MOD"}, {"\\"},  {"*", "/"}};
constexpr int NOT_LEVEL = 3;
constexpr int DEEPEST = 100;
constexpr std::string_view OF_LISTS[] = {"DIFFARRAY", "INARRAY"}; // functions that take them by their names

bool is_of_lists(std::string_view function) {
    return std::ranges::find(OF_LISTS, function) != std::end(OF_LISTS);
}

basic_value whole_result(int64_t result) {
    if (result < INT32_MIN || result > INT32_MAX) {
        basic_fail(BASIC_OVERFLOW);
    }
    return int32_t(result);
}

basic_value compare(const std::string& sign, const basic_value& a, const basic_value& b) {
    int order;
    if (a.is_text() || b.is_text()) {
        order = a.as('$').text().compare(b.as('$').text());
    } else {
        order = (a.number() > b.number()) - (a.number() < b.number());
    }
    const bool holds = sign == "="    ? order == 0
                       : sign == "<>" ? order != 0
                       : sign == "<"  ? order < 0
                       : sign == ">"  ? order > 0
                       : sign == "<=" ? order <= 0
                                      : order >= 0;
    return basic_value::truth(holds);
}

basic_value of_type(bool is_double, double result) {
    if (!std::isfinite(result)) {
        basic_fail(BASIC_OVERFLOW);
    }
    return is_double ? basic_value::real(result) : basic_value::single(result);
}

basic_value apply(const std::string& sign, const basic_value& a, const basic_value& b) {
    if (sign == "AND" || sign == "OR" || sign == "XOR") {
        const int32_t left = a.integer(), right = b.integer();
        return sign == "AND" ? left & right : sign == "OR" ? left | right : left ^ right;
    }
    if (sign == "MOD" || sign == "\\") {
        const int64_t left = a.integer(), right = b.integer();
        if (right == 0) {
            basic_fail(BASIC_DIVIDE_BY_ZERO);
        }
        return whole_result(sign == "MOD" ? left % right : left / right);
    }
    if (sign[0] == '=' || sign[0] == '<' || sign[0] == '>') {
        return compare(sign, a, b);
    }
    if (a.is_text() && b.is_text() && sign == "+") {
        return a.text() + b.text();
    }
    const bool is_double = a.type() == '#' || b.type() == '#';
    if (sign == "/") {
        if (b.number() == 0) {
            basic_fail(BASIC_DIVIDE_BY_ZERO);
        }
        return of_type(is_double, a.number() / b.number());
    }
    if (a.is_whole() && b.is_whole()) {
        const int64_t left = a.integer(), right = b.integer();
        return whole_result(sign == "+" ? left + right : sign == "-" ? left - right : left * right);
    }
    const double left = a.number(), right = b.number();
    return of_type(is_double, sign == "+" ? left + right : sign == "-" ? left - right : left * right);
}

} // namespace

const std::set<std::string_view>& basic_function_names() {
    static const std::set<std::string_view> NAMES = [] {
        std::set<std::string_view> found(std::begin(OF_LISTS), std::end(OF_LISTS));
        for (const auto& [name, function] : basic_functions()) {
            found.insert(name);
        }
        return found;
    }();
    return NAMES;
}

basic_interpreter::level_guard basic_interpreter::deeper() {
    if (depth >= DEEPEST) {
        basic_fail("Expression is nested too deeply");
    }
    depth++;
    return {&depth, [](int* count) { --*count; }};
}

basic_value basic_interpreter::evaluate(basic_words& words) {
    const level_guard here = deeper();
    return binary(words, 0);
}

basic_value basic_interpreter::binary(basic_words& words, int level) {
    if (level == int(LEVELS.size())) {
        return unary(words);
    }
    if (level == NOT_LEVEL) {
        if (!words.accept("NOT")) {
            return binary(words, level + 1);
        }
        const level_guard here = deeper();
        return ~binary(words, level).integer();
    }
    basic_value left = binary(words, level + 1);
    while (true) {
        const auto sign = std::ranges::find_if(LEVELS[size_t(level)],
                                               [&](std::string_view each) { return words.is(each); });
        if (sign == LEVELS[size_t(level)].end()) {
            return left;
        }
        words.take();
        left = apply(std::string(*sign), left, binary(words, level + 1));
    }
}

basic_value basic_interpreter::unary(basic_words& words) {
    if (words.is("-") || words.is("+")) {
        const level_guard here = deeper();
        if (words.take().text == "+") {
            return unary(words);
        }
        const basic_value of = unary(words);
        return of.is_whole() ? whole_result(-int64_t(of.integer())) : of_type(of.type() == '#', -of.number());
    }
    basic_value base = primary(words);
    while (words.accept("^")) {
        const basic_value exponent = words.is("-") ? unary(words) : primary(words);
        base =
            of_type(base.type() == '#' || exponent.type() == '#', std::pow(base.number(), exponent.number()));
    }
    return base;
}

basic_value basic_interpreter::primary(basic_words& words) {
    const basic_word& word = words.peek();
    switch (word.is) {
    case basic_word::what::number:
        return words.take().value;
    case basic_word::what::text:
        return words.take().text;
    case basic_word::what::name: {
        const bool is_function = basic_function_names().contains(word.text) ||
                                 functions.contains(word.text) || word.text.starts_with("FN");
        if (is_function) {
            const std::string name = words.take().text;
            return call(name, words);
        }
        return variable(words);
    }
    default:
        break;
    }
    if (!words.accept("(")) {
        basic_fail(words.at_end() ? BASIC_INCOMPLETE : BASIC_SYNTAX);
    }
    const basic_value inner = evaluate(words);
    words.expect(")");
    return inner;
}

// The first subscript at which a list has a value, or two lists differ; -1 without one. Lists go by their
// names alone.
basic_value basic_interpreter::look_through(const std::string& name, basic_words& words) {
    words.expect("(");
    const std::shared_ptr<basic_variable> first = variables.find(running->local, words.name());
    words.expect(",");
    std::vector<basic_value>& elements = first->elements;
    size_t found = 0;
    if (name == "INARRAY") {
        const basic_value wanted = evaluate(words).as(first->type);
        found = size_t(std::ranges::find(elements, wanted) - elements.begin());
    } else {
        const std::shared_ptr<basic_variable> second = variables.find(running->local, words.name());
        found = size_t(std::ranges::mismatch(elements, second->elements).in1 - elements.begin());
        found = found == elements.size() && second->elements.size() == found ? SIZE_MAX : found;
    }
    words.expect(")");
    return found < elements.size() ? int32_t(found) + first->base : -1;
}

basic_value basic_interpreter::call(const std::string& name, basic_words& words) {
    if (is_of_lists(name)) {
        return look_through(name, words);
    }
    std::vector<basic_value> arguments;
    if (words.accept("(") && !words.accept(")")) {
        do {
            arguments.push_back(evaluate(words));
        } while (words.accept(","));
        words.expect(")");
    }
    const auto built_in = basic_functions().find(name);
    if (built_in != basic_functions().end()) {
        const basic_function& function = *built_in->second;
        if (int(arguments.size()) < function.least || int(arguments.size()) > function.most) {
            basic_fail(strprintf("%s parameters (%d) to function %s().",
                                 int(arguments.size()) < function.least ? "Not enough" : "Too many",
                                 int(arguments.size()), name.c_str()));
        }
        return function.call(*this, arguments);
    }
    const auto known = functions.find(name);
    if (known == functions.end() || known->second.parameters.size() != arguments.size()) {
        basic_fail(BASIC_UNDEFINED_FUNCTION);
    }
    // Its parameters hide the variables of their names while it runs.
    const user_function function = known->second;
    std::vector<basic_value> hidden;
    for (size_t i = 0; i < arguments.size(); i++) {
        basic_value& parameter = variables.find(running->local, function.parameters[i])->at({});
        hidden.push_back(parameter);
        parameter = arguments[i].as(basic_type_of(function.parameters[i]));
    }
    basic_words body(*function.body.line, function.body.word);
    const basic_value result = evaluate(body);
    for (size_t i = 0; i < arguments.size(); i++) {
        variables.find(running->local, function.parameters[i])->at({}) = hidden[i];
    }
    return result.as(basic_type_of(name));
}

basic_subscripts basic_interpreter::subscripts(basic_words& words) {
    basic_subscripts place;
    if (words.accept("(")) {
        do {
            place.push_back(integer(words));
        } while (words.accept(","));
        if (words.at_end()) {
            basic_fail("Unexpected end of line in dimensioned variable.");
        }
        words.expect(")");
    }
    return place;
}

basic_value& basic_interpreter::variable(basic_words& words, std::shared_ptr<basic_variable>* found,
                                         basic_subscripts* place) {
    const std::string name = words.name();
    const basic_subscripts where = subscripts(words);
    const std::shared_ptr<basic_variable> known = variables.find(running->local, name);
    if (found) {
        *found = known;
    }
    if (place) {
        *place = where;
    }
    return known->at(where);
}
