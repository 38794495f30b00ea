#include "script/qnc/hostcall.h"
#include "script/qnc/parser.h"

#include <algorithm>
#include <cstring>

namespace {

// From the weakest to the strongest; "||" and "&&" are weaker still.
constexpr int LEVELS[][4] = {
    {'|'},
    {'^'},
    {'&'},
    {TOKEN_EQUAL, TOKEN_NOT_EQUAL},
    {'<', '>', TOKEN_LESS_EQUAL, TOKEN_GREATER_EQUAL},
    {TOKEN_SHIFT_LEFT, TOKEN_SHIFT_RIGHT},
    {'+', '-'},
    {'*', '/', '%'},
};
constexpr int LEVEL_COUNT = int(std::size(LEVELS));

const script_type* INT = type_table::basic(type_kind::integer);

} // namespace

script_operand script_parser::expression() {
    script_operand result = assignment();
    while (take(',')) {
        result = assignment();
    }
    return result;
}

void script_parser::lone_expression() {
    code.forget_unused(expression());
}

script_operand script_parser::assignment() {
    const deeper here(*this);
    script_operand left = conditional();
    const int sign = token().code;
    if (sign != '=' && sign < TOKEN_ASSIGNS) {
        return left;
    }
    if (!left.is_place) {
        fail(NEED_AN_LVALUE);
    }
    next();
    const script_operand right = assignment();
    code.place = token().place;
    return code.assign(left, sign == '=' ? right : code.binary(sign - TOKEN_ASSIGNS, left, right));
}

script_operand script_parser::conditional() {
    const script_operand condition = logical(0);
    if (!is('?')) {
        return condition;
    }
    const deeper here(*this);
    next();
    if (condition.at == script_operand::where::constant) {
        return chosen(code.is_zero(condition).number == 0);
    }
    const size_t otherwise = code.jump_if(condition, false);
    script_generator::either result;
    code.keep(result, expression());
    expect(':', MISSING_COLON);
    const size_t end = code.jump();
    code.lead_here(otherwise);
    code.keep(result, conditional());
    code.lead_here(end);
    return result.value;
}

// Of "condition ? a : b" with a constant: dimensions and labels may use it.
script_operand script_parser::chosen(bool first) {
    size_t written = code.written();
    const script_operand one = expression();
    if (!first) {
        code.drop_since(written);
    }
    expect(':', MISSING_COLON);
    written = code.written();
    const script_operand other = conditional();
    if (first) {
        code.drop_since(written);
    }
    const script_operand& result = first ? one : other;
    return one.type->is_number() && other.type->is_number()
               ? code.convert(result, common_type(one.type, other.type))
               : result;
}

// "||" and, one level stronger, "&&"
script_operand script_parser::logical(int level) {
    const bool is_or = level == 0;
    const int sign = is_or ? TOKEN_OR : TOKEN_AND;
    const auto side = [&] { return is_or ? logical(1) : binary(0); };
    script_operand left = side();
    while (left.at == script_operand::where::constant && take(sign)) { // dimensions and labels may use it
        const bool is_decided = (code.is_zero(left).number == 0) == is_or;
        const size_t written = code.written();
        left = code.is_zero(code.is_zero(side()));
        if (is_decided) {
            code.drop_since(written);
            left = script_generator::constant(is_or);
        }
    }
    if (!is(sign)) {
        return left;
    }
    std::vector<size_t> decided = {code.jump_if(left, is_or)};
    while (take(sign)) {
        decided.push_back(code.jump_if(side(), is_or));
    }
    const int variables = code.now.variables;
    script_operand result = code.new_variable(INT);
    code.now.variables = variables;
    code.assign(result, script_generator::constant(!is_or));
    const size_t end = code.jump();
    const size_t to = code.here();
    for (const size_t jump : decided) {
        code.lead(jump, to);
    }
    code.assign(result, script_generator::constant(is_or));
    code.lead_here(end);
    result.is_place = false;
    return result;
}

script_operand script_parser::binary(int level) {
    if (level == LEVEL_COUNT) {
        return unary();
    }
    script_operand left = binary(level + 1);
    while (std::ranges::find(LEVELS[level], int(token().code)) != std::end(LEVELS[level]) && !is(TOKEN_END)) {
        const script_token& sign = token();
        next();
        // What stands left keeps its value, whatever the right side changes.
        const script_operand fetched = code.value(left);
        const script_operand right = binary(level + 1);
        code.place = sign.place;
        left = code.binary(sign.code, fetched, right);
    }
    return left;
}

script_operand script_parser::unary() {
    const deeper here(*this);
    code.place = token().place;
    const int sign = token().code;
    switch (sign) {
    case TOKEN_INCREMENT:
    case TOKEN_DECREMENT:
        next();
        return code.step(unary(), sign == TOKEN_INCREMENT ? '+' : '-', false);
    case '-':
        next();
        return code.negate(unary());
    case '~':
        next();
        return code.complement(unary());
    case '!':
        next();
        return code.is_zero(unary());
    case '+':
        next();
        return code.value(unary());
    case '*':
        next();
        return code.target(unary());
    case '&': {
        next();
        const script_operand of = unary();
        if (!of.is_place && of.at != script_operand::where::function) {
            fail(NEED_AN_LVALUE);
        }
        return code.address(of);
    }
    case TOKEN_SIZEOF:
        next();
        return size_of();
    case '(': {
        const size_t begin = at;
        next();
        if (!begins_declaration()) {
            at = begin;
            return postfix(primary());
        }
        const script_type* type = take_type_name();
        expect(')', MISSING_RIGHT_BRACKET);
        const script_operand what = unary();
        return code.convert(what, type, true);
    }
    default:
        return postfix(primary());
    }
}

script_operand script_parser::size_of() {
    if (is('(')) {
        const size_t begin = at;
        next();
        if (begins_declaration()) {
            const script_type* type = take_type_name();
            expect(')', MISSING_RIGHT_BRACKET);
            return script_generator::constant(type->size());
        }
        at = begin;
    }
    const size_t written = code.written();
    const int top = code.now.top;
    const script_operand what = unary();
    code.drop_since(written);
    code.now.top = top;
    return script_generator::constant(what.type->size());
}

script_operand script_parser::postfix(script_operand operand) {
    while (true) {
        code.place = token().place;
        if (take('[')) {
            const script_operand index = expression();
            expect(']', MISSING_RIGHT_BRACKET);
            operand = code.element(operand, index);
        } else if (is('(')) {
            operand = call(operand);
        } else if (is('.') || is(TOKEN_ARROW)) {
            const bool points = is(TOKEN_ARROW);
            next();
            if (!is(TOKEN_NAME)) {
                fail(MISSING_IDENTIFIER);
            }
            if (points) {
                if (!operand.type->is(type_kind::pointer) && !operand.type->is(type_kind::array)) {
                    fail(NOT_A_STRUCT_POINTER);
                }
                operand = code.target(operand);
            }
            operand = code.member(operand, token().text);
            next();
        } else if (is(TOKEN_INCREMENT) || is(TOKEN_DECREMENT)) {
            operand = code.step(operand, is(TOKEN_INCREMENT) ? '+' : '-', true);
            next();
        } else {
            return operand;
        }
    }
}

script_operand script_parser::call(const script_operand& function) {
    const source_place place = token().place;
    next();
    std::vector<script_operand> arguments;
    while (!is(')')) {
        const script_operand given = assignment();
        if (given.type->is(type_kind::nothing)) {
            fail(ARGUMENT_MISMATCH);
        }
        arguments.push_back(given.type->is(type_kind::record) ? given : code.value(given));
        if (!take(',') && !is(')')) {
            fail(MISSING_RIGHT_BRACKET);
        }
    }
    next();
    code.place = place;
    return code.call(function, arguments);
}

script_operand script_parser::primary() {
    const script_token& here = token();
    script_operand result;
    switch (here.code) {
    case '(':
        next();
        result = expression();
        expect(')', MISSING_RIGHT_BRACKET);
        return result;
    case TOKEN_NAME:
        return name();
    case TOKEN_INTEGER:
    case TOKEN_LONG:
    case TOKEN_CHARACTER:
        next();
        return {.type = type_table::basic(type_kind::integer, here.is_unsigned), .number = here.number};
    case TOKEN_REAL:
        next();
        return script_generator::real(here.real);
    case TOKEN_TEXT: {
        const auto [known, is_new] = texts.emplace(at, 0);
        const int size = int(here.text.size()) + 1;
        if (is_new) {
            known->second = code.new_data(size);
            memcpy(&program.data[size_t(known->second)], here.text.c_str(), size_t(size));
        }
        next();
        return {.at = script_operand::where::data,
                .type = program.types.array_of(type_table::basic(type_kind::character), size),
                .number = known->second};
    }
    default:
        fail(EXPRESSION_ERROR);
    }
}

script_operand script_parser::name() {
    const std::string& called = token().text;
    const symbol* known = find(called);
    if (!known) {
        const script_operand built_in = host(called);
        next();
        return built_in;
    }
    if (known->is == symbol::what::type) {
        fail(EXPRESSION_ERROR);
    }
    if (in_setup && known->operand.at == script_operand::where::frame) {
        fail(INITIALIZATION_ERROR);
    }
    next();
    return known->operand;
}

script_operand script_parser::host(const std::string& called) {
    const bool is_called = tokens[at + 1].code == '(';
    const host_function* function = is_called ? find_host_function(called) : nullptr;
    if (!function) {
        fail(is_called ? UNKNOWN_FUNCTION : UNKNOWN_IDENTIFIER);
    }
    const script_type* nothing = type_table::basic(type_kind::nothing);
    const script_type* pointer = program.types.pointer_to(nothing);
    std::vector<const script_type*> takes;
    bool more = false;
    for (const char* kind = function->takes; *kind; kind++) {
        if (*kind == '.') {
            more = true;
        } else {
            takes.push_back(*kind == 'p'   ? pointer
                            : *kind == 'f' ? program.types.handle()
                            : *kind == 'd' ? type_table::basic(type_kind::real)
                                           : INT);
        }
    }
    const script_type* gives = INT;
    if (function->gives == 'p') {
        gives = pointer;
    } else if (function->gives == 's') {
        gives = program.types.pointer_to(type_table::basic(type_kind::character));
    } else if (function->gives == 'n') {
        gives = program.types.pointer_to(INT);
    } else if (function->gives == 'd') {
        gives = type_table::basic(type_kind::real);
    } else if (function->gives == '-') {
        gives = nothing;
    } else if (function->gives == 't') {
        const auto tm = tags.front().find("tm");
        gives = tm == tags.front().end() ? pointer
                                         : program.types.pointer_to(program.types.of_record(tm->second));
    }
    return {.at = script_operand::where::host,
            .type = program.types.function(gives, std::move(takes), more),
            .function = function};
}

int32_t script_parser::constant_number() {
    const script_operand value = conditional();
    if (value.at != script_operand::where::constant || !value.type->is_integer()) {
        fail(CONSTANT_REQUIRED);
    }
    return value.number;
}
