#include "script/qnc/generator.h"

#include "script/qnc/hostcall.h"
#include "script/qnc/tokens.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <utility>

namespace {

constexpr size_t NO_JUMP = SIZE_MAX; // of a condition that is never so
constexpr int LARGEST_FRAME = 1 << 20;

struct sign_rule {
    int sign;
    int operation;
    int unsigned_operation;
    int real_operation; // -1: none
    int mirrored;       // the sign for exchanged sides; 0: none
};
constexpr sign_rule RULES[] = {
    {'+', OP_ADD, OP_ADD, OP_REAL_ADD, '+'},
    {'-', OP_SUBTRACT, OP_SUBTRACT, OP_REAL_SUBTRACT, 0},
    {'*', OP_MULTIPLY, OP_MULTIPLY, OP_REAL_MULTIPLY, '*'},
    {'/', OP_DIVIDE, OP_UNSIGNED_DIVIDE, OP_REAL_DIVIDE, 0},
    {'%', OP_REMAINDER, OP_UNSIGNED_REMAINDER, -1, 0},
    {'&', OP_AND, OP_AND, -1, '&'},
    {'|', OP_OR, OP_OR, -1, '|'},
    {'^', OP_XOR, OP_XOR, -1, '^'},
    {TOKEN_SHIFT_LEFT, OP_SHIFT_LEFT, OP_SHIFT_LEFT, -1, 0},
    {TOKEN_SHIFT_RIGHT, OP_SHIFT_RIGHT, OP_UNSIGNED_SHIFT_RIGHT, -1, 0},
    {TOKEN_EQUAL, OP_EQUAL, OP_EQUAL, OP_REAL_EQUAL, TOKEN_EQUAL},
    {TOKEN_NOT_EQUAL, OP_NOT_EQUAL, OP_NOT_EQUAL, OP_REAL_NOT_EQUAL, TOKEN_NOT_EQUAL},
    {'<', OP_LESS, OP_UNSIGNED_LESS, OP_REAL_LESS, '>'},
    {'>', OP_GREATER, OP_UNSIGNED_GREATER, OP_REAL_GREATER, '<'},
    {TOKEN_LESS_EQUAL, OP_LESS_EQUAL, OP_UNSIGNED_LESS_EQUAL, OP_REAL_LESS_EQUAL, TOKEN_GREATER_EQUAL},
    {TOKEN_GREATER_EQUAL, OP_GREATER_EQUAL, OP_UNSIGNED_GREATER_EQUAL, OP_REAL_GREATER_EQUAL,
     TOKEN_LESS_EQUAL},
};

const sign_rule& rule_of(int sign) {
    return *std::ranges::find(RULES, sign, &sign_rule::sign);
}

bool is_comparison(int operation) {
    return operation >= OP_EQUAL && operation < OP_REAL_ADD;
}

bool compares(int sign) {
    const int operation = rule_of(sign).operation;
    return is_comparison(operation);
}

// What the operation gives stands in its place a.
bool gives_result(int operation) {
    if (is_comparison(operation)) {
        return (operation - OP_EQUAL) % 4 < 2;
    }
    if (operation >= OP_FRAME_LOAD_CHAR) {
        return (operation - OP_FRAME_LOAD_CHAR) % 6 < 3;
    }
    return operation < OP_JUMP && operation != OP_COPY && operation != OP_CLEAR;
}

int width_of(const script_type* type) {
    switch (type->kind) {
    case type_kind::character:
        return type->is_unsigned ? 1 : 0;
    case type_kind::short_integer:
        return type->is_unsigned ? 3 : 2;
    case type_kind::real:
        return 5;
    default:
        return 4;
    }
}

enum access { FROM_FRAME, FROM_DATA, FROM_MEMORY, INTO_FRAME, INTO_DATA, INTO_MEMORY };

int access_operation(access way, const script_type* type) {
    return OP_FRAME_LOAD_CHAR + width_of(type) * 6 + way;
}

const script_type* INT = type_table::basic(type_kind::integer);
const script_type* UNSIGNED = type_table::basic(type_kind::integer, true);
const script_type* REAL = type_table::basic(type_kind::real);
const script_type* NOTHING = type_table::basic(type_kind::nothing);

bool is_narrow(const script_type* type) {
    return type->is(type_kind::character) || type->is(type_kind::short_integer);
}

int32_t narrowed(int32_t number, const script_type* type) {
    if (type->is(type_kind::character)) {
        return type->is_unsigned ? int32_t(uint8_t(number)) : int32_t(int8_t(number));
    }
    if (type->is(type_kind::short_integer)) {
        return type->is_unsigned ? int32_t(uint16_t(number)) : int32_t(int16_t(number));
    }
    return number;
}

int32_t int_of(double number) {
    return number >= 2147483648.0 || number < -2147483649.0 || std::isnan(number)
               ? int32_t(uint32_t(int64_t(std::clamp(std::isnan(number) ? 0 : number, -9e18, 9e18))))
               : int32_t(number);
}

} // namespace

int script_generator::new_data(int size) {
    const size_t at = program.data.size();
    if (at + size_t(size) > size_t(LARGEST_FRAME)) {
        fail(DATA_SPACE_EXHAUSTED);
    }
    program.data.resize(at + size_t(round_up_to_4(size)));
    return int(at);
}

script_operand script_generator::new_variable(const script_type* type) {
    const script_operand variable = in_frame(type, new_result(type->size()));
    now.variables = now.top;
    return variable;
}

int32_t script_generator::new_result(int size) {
    const int at = now.top;
    now.top += round_up_to_4(size);
    now.function->frame_size = std::max(now.function->frame_size, now.top);
    if (now.top > LARGEST_FRAME) {
        fail(DATA_SPACE_EXHAUSTED);
    }
    return at;
}

script_operand script_generator::constant(int32_t number) {
    return {.type = INT, .number = number};
}

script_operand script_generator::real(double number) {
    return {.type = REAL, .real = number};
}

script_operand script_generator::in_frame(const script_type* type, int32_t at) const {
    return {.at = script_operand::where::frame, .is_place = true, .type = type, .number = at};
}

script_instruction& script_generator::emit(int operation, int32_t a, int32_t b, int32_t c) {
    now.function->places.push_back(place);
    return now.function->code.emplace_back(script_instruction{uint16_t(operation), 0, a, b, c});
}

script_operand script_generator::result(int operation, const script_type* type, int32_t b, int32_t c) {
    script_operand made = in_frame(type, new_result(type->is(type_kind::real) ? 8 : 4));
    made.is_place = false;
    emit(operation, made.number, b, c);
    return made;
}

void script_generator::drop_since(size_t size) {
    now.function->code.resize(size);
    now.function->places.resize(size);
    now.label = std::min(now.label, size);
}

void script_generator::forget_unused(const script_operand& result) {
    if (result.at == script_operand::where::frame && result.number == now.copy && now.label <= now.copy_at) {
        now.function->code.erase(now.function->code.begin() + ptrdiff_t(now.copy_at));
        now.function->places.erase(now.function->places.begin() + ptrdiff_t(now.copy_at));
    }
    now.copy = -1;
    forget_results();
}

script_operand script_generator::value(const script_operand& of) {
    script_operand fetched = of;
    fetched.is_place = false;
    switch (of.type->kind) {
    case type_kind::array:
        fetched = address(of);
        fetched.type = program.types.pointer_to(of.type->of);
        return fetched;
    case type_kind::function:
        if (of.at == script_operand::where::host) {
            fail(INVALID_CALL);
        }
        if (of.at == script_operand::where::function) {
            return {.type = program.types.pointer_to(of.type),
                    .number = int32_t(FUNCTION_ADDRESSES + uint32_t(of.number))};
        }
        return fetched;
    case type_kind::nothing:
        fail(EXPRESSION_ERROR);
    case type_kind::record:
        return fetched;
    default:
        break;
    }
    const script_type* type = is_narrow(of.type) ? INT : of.type;
    switch (of.at) {
    case script_operand::where::frame:
        return is_narrow(of.type) ? result(access_operation(FROM_FRAME, of.type), type, of.number) : fetched;
    case script_operand::where::data:
        return result(access_operation(FROM_DATA, of.type), type, of.number);
    case script_operand::where::memory:
        return result(access_operation(FROM_MEMORY, of.type), type, of.number, of.offset);
    default:
        fetched.type = type;
        return fetched;
    }
}

int32_t script_generator::slot(const script_operand& of) {
    const script_operand fetched = value(of);
    if (fetched.at == script_operand::where::frame) {
        return fetched.number;
    }
    if (fetched.type->is(type_kind::real)) {
        program.reals.push_back(fetched.real);
        return result(OP_REAL_CONSTANT, REAL, 0, int32_t(program.reals.size() - 1)).number;
    }
    return result(OP_CONSTANT, INT, 0, fetched.number).number;
}

script_operand script_generator::whole(const script_operand& record) {
    if (record.at == script_operand::where::frame) {
        return record;
    }
    const script_operand copy = in_frame(record.type, new_result(record.type->size()));
    emit(OP_COPY, slot(address(copy)), slot(address(record)), record.type->size());
    return copy;
}

script_operand script_generator::convert(const script_operand& from, const script_type* to, bool is_cast) {
    if (to->is(type_kind::nothing)) {
        return {.type = NOTHING};
    }
    script_operand fetched = value(from);
    const bool is_constant = fetched.at == script_operand::where::constant;
    if (to->is(type_kind::record)) {
        if (!fetched.type->is(type_kind::record) || fetched.type->record != to->record) {
            fail(INCOMPATIBLE_TYPES);
        }
        return fetched;
    }
    if (fetched.type->is(type_kind::record)) {
        fail(INCOMPATIBLE_TYPES);
    }
    if (to->is(type_kind::pointer)) {
        if (fetched.type->is(type_kind::real)) {
            fail(NOT_AN_ADDRESS);
        }
        if (!is_cast && !to->is_handle && fetched.type->is_integer() &&
            !(is_constant && fetched.number == 0)) {
            fail(NOT_AN_ADDRESS);
        }
        if (!is_cast && fetched.type->is(type_kind::pointer) && !to->of->is(type_kind::nothing) &&
            !fetched.type->of->is(type_kind::nothing) && !same_type(fetched.type->of, to->of)) {
            fail(INCOMPATIBLE_POINTERS);
        }
        fetched.type = to;
        return fetched;
    }
    if (fetched.type->is(type_kind::pointer) && (!is_cast || to->is(type_kind::real))) {
        fail(NOT_NUMERIC);
    }
    if (to->is(type_kind::real)) {
        if (fetched.type->is(type_kind::real)) {
            return fetched;
        }
        const bool is_unsigned = fetched.type->is_unsigned;
        if (is_constant) {
            return real(is_unsigned ? double(uint32_t(fetched.number)) : double(fetched.number));
        }
        return result(is_unsigned ? OP_UNSIGNED_TO_REAL : OP_INT_TO_REAL, REAL, fetched.number);
    }
    if (fetched.type->is(type_kind::real)) {
        fetched = is_constant ? constant(int_of(fetched.real)) : result(OP_REAL_TO_INT, INT, fetched.number);
    }
    if (is_constant) {
        fetched.number = narrowed(fetched.number, to);
    } else if (is_narrow(to)) {
        return result(access_operation(FROM_FRAME, to), INT, fetched.number);
    }
    fetched.type = to;
    return fetched;
}

// The last result goes where it is wanted at once, instead of being copied there.
bool script_generator::redirect(const script_operand& from, int32_t to) {
    std::vector<script_instruction>& code = now.function->code;
    if (from.at != script_operand::where::frame || from.number < now.variables || code.size() <= now.label) {
        return false;
    }
    script_instruction& last = code.back();
    if (gives_result(last.operation) && last.a == from.number) {
        last.a = to;
        return true;
    }
    if (last.operation == OP_CALL || last.operation == OP_CALL_ADDRESS || last.operation == OP_CALL_HOST) {
        script_call& call = now.function->calls[size_t(last.c)];
        if (call.result_size > 0 && call.result == from.number) {
            call.result = to;
            return true;
        }
    }
    return false;
}

script_operand script_generator::assign(const script_operand& to, const script_operand& from) {
    if (!to.is_place || to.is_const || to.type->is(type_kind::array) || to.type->is(type_kind::function)) {
        fail(NEED_AN_LVALUE);
    }
    script_operand done = to;
    done.is_place = false;
    if (to.type->is(type_kind::record)) {
        const script_operand record = convert(from, to.type);
        emit(OP_COPY, slot(address(to)), slot(address(record)), to.type->size());
        return done;
    }
    const script_operand given = is_narrow(to.type) ? convert(from, INT) : convert(from, to.type);
    if (to.at != script_operand::where::frame) {
        const bool in_data = to.at == script_operand::where::data;
        const int32_t from_slot = slot(given);
        emit(access_operation(in_data ? INTO_DATA : INTO_MEMORY, to.type), from_slot, to.number, to.offset);
    } else if (is_narrow(to.type)) {
        emit(access_operation(INTO_FRAME, to.type), slot(given), to.number);
    } else if (given.at == script_operand::where::constant && !given.type->is(type_kind::real)) {
        emit(OP_CONSTANT, to.number, 0, given.number);
    } else {
        script_operand stands = given;
        stands.number = slot(given);
        stands.at = script_operand::where::frame;
        if (!redirect(stands, to.number)) {
            emit(access_operation(FROM_FRAME, to.type), to.number, stands.number);
        }
    }
    return done;
}

script_operand script_generator::binary(int sign, script_operand a, script_operand b) {
    a = value(a);
    b = value(b);
    if (a.type->is(type_kind::record) || b.type->is(type_kind::record)) {
        fail(NOT_NUMERIC);
    }
    if (a.type->is(type_kind::pointer) || b.type->is(type_kind::pointer)) {
        return combine_pointers(sign, a, b);
    }
    return common_type(a.type, b.type) == REAL ? combine_reals(sign, convert(a, REAL), convert(b, REAL))
                                               : combine(sign, a, b);
}

namespace {

// Of two constants; a division by zero is left to the run, which says where it happened.
bool calculate(int sign, bool is_unsigned, int32_t a, int32_t b, int32_t& into) {
    const uint32_t ua = uint32_t(a), ub = uint32_t(b);
    if ((sign == '/' || sign == '%') && b == 0) {
        return false;
    }
    switch (sign) {
    case '+':
        into = int32_t(ua + ub);
        break;
    case '-':
        into = int32_t(ua - ub);
        break;
    case '*':
        into = int32_t(ua * ub);
        break;
    case '/':
        into = is_unsigned ? int32_t(ua / ub) : int32_t(int64_t(a) / b);
        break;
    case '%':
        into = is_unsigned ? int32_t(ua % ub) : int32_t(int64_t(a) % b);
        break;
    case '&':
        into = a & b;
        break;
    case '|':
        into = a | b;
        break;
    case '^':
        into = a ^ b;
        break;
    case TOKEN_SHIFT_LEFT:
        into = int32_t(ua << (ub & 31));
        break;
    case TOKEN_SHIFT_RIGHT:
        into = is_unsigned ? int32_t(ua >> (ub & 31)) : a >> (ub & 31);
        break;
    case TOKEN_EQUAL:
        into = a == b;
        break;
    case TOKEN_NOT_EQUAL:
        into = a != b;
        break;
    case '<':
        into = is_unsigned ? ua < ub : a < b;
        break;
    case '>':
        into = is_unsigned ? ua > ub : a > b;
        break;
    case TOKEN_LESS_EQUAL:
        into = is_unsigned ? ua <= ub : a <= b;
        break;
    default:
        into = is_unsigned ? ua >= ub : a >= b;
        break;
    }
    return true;
}

} // namespace

script_operand script_generator::combine(int sign, const script_operand& a, const script_operand& b) {
    const bool shifts = sign == TOKEN_SHIFT_LEFT || sign == TOKEN_SHIFT_RIGHT;
    const bool is_unsigned = common_type(a.type, shifts ? INT : b.type)->is_unsigned;
    const script_type* type = compares(sign) || !is_unsigned ? INT : UNSIGNED;
    const bool a_fixed = a.at == script_operand::where::constant;
    const bool b_fixed = b.at == script_operand::where::constant;
    if (int32_t both; a_fixed && b_fixed && calculate(sign, is_unsigned, a.number, b.number, both)) {
        return {.type = type, .number = both};
    }
    const sign_rule& rule = rule_of(sign);
    if (a_fixed && !b_fixed && rule.mirrored) {
        return combine(rule.mirrored, b, a);
    }
    const int operation = is_unsigned ? rule.unsigned_operation : rule.operation;
    const int32_t left = slot(a);
    return b_fixed ? result(operation + 1, type, left, b.number) : result(operation, type, left, slot(b));
}

script_operand script_generator::combine_reals(int sign, const script_operand& a, const script_operand& b) {
    const int operation = rule_of(sign).real_operation;
    if (operation < 0) {
        fail(INTEGER_REQUIRED);
    }
    if (a.at == script_operand::where::constant && b.at == script_operand::where::constant) {
        switch (sign) { // what initialisers and dimensions need
        case '+':
            return real(a.real + b.real);
        case '-':
            return real(a.real - b.real);
        case '*':
            return real(a.real * b.real);
        default:
            break;
        }
    }
    const int32_t left = slot(a);
    return result(operation, compares(sign) ? INT : REAL, left, slot(b));
}

script_operand script_generator::combine_pointers(int sign, const script_operand& a,
                                                  const script_operand& b) {
    const bool a_points = a.type->is(type_kind::pointer), b_points = b.type->is(type_kind::pointer);
    if (compares(sign)) {
        if (a.type->is(type_kind::real) || b.type->is(type_kind::real)) {
            fail(NOT_AN_ADDRESS);
        }
        script_operand left = a, right = b;
        left.type = right.type = UNSIGNED;
        return combine(sign, left, right);
    }
    const script_operand& pointer = a_points ? a : b;
    if (pointer.type->of->is(type_kind::nothing)) {
        fail(IMPROPER_VOID_POINTER);
    }
    const int size = pointer.type->of->size();
    if ((sign != '+' && sign != '-') || size == 0 || (sign == '-' && !a_points) ||
        (a_points && b_points && (sign == '+' || !same_type(a.type->of, b.type->of)))) {
        fail(ILLEGAL_POINTER_ARITHMETIC);
    }
    if (a_points && b_points) {
        const int32_t left = slot(a);
        return binary('/', result(OP_SUBTRACT, INT, left, slot(b)), constant(size));
    }
    script_operand count = a_points ? b : a;
    if (!count.type->is_integer()) {
        fail(ILLEGAL_POINTER_ARITHMETIC);
    }
    if (sign == '-') {
        count = negate(count);
    }
    script_operand moved = address(element(pointer, count));
    moved.type = pointer.type;
    return moved;
}

script_operand script_generator::negate(const script_operand& of) {
    script_operand fetched = value(of);
    if (!fetched.type->is_number()) {
        fail(NOT_NUMERIC);
    }
    const bool is_real = fetched.type->is(type_kind::real);
    if (fetched.at == script_operand::where::constant) {
        if (is_real) {
            return real(-fetched.real);
        }
        fetched.number = int32_t(-uint32_t(fetched.number));
        return fetched;
    }
    return result(is_real ? OP_REAL_NEGATE : OP_NEGATE, fetched.type, fetched.number);
}

script_operand script_generator::complement(const script_operand& of) {
    script_operand fetched = value(of);
    if (!fetched.type->is_integer()) {
        fail(INTEGER_REQUIRED);
    }
    if (fetched.at == script_operand::where::constant) {
        fetched.number = ~fetched.number;
        return fetched;
    }
    return result(OP_COMPLEMENT, fetched.type, fetched.number);
}

script_operand script_generator::condition_value(const script_operand& of) {
    script_operand fetched = value(of);
    if (fetched.type->is(type_kind::record)) {
        fail(NOT_NUMERIC);
    }
    if (fetched.type->is(type_kind::real)) {
        return fetched.at == script_operand::where::constant
                   ? constant(fetched.real != 0)
                   : combine_reals(TOKEN_NOT_EQUAL, fetched, real(0));
    }
    fetched.type = INT;
    return fetched;
}

script_operand script_generator::is_zero(const script_operand& of) {
    return combine(TOKEN_EQUAL, condition_value(of), constant(0));
}

script_operand script_generator::step(const script_operand& what, int sign, bool gives_old) {
    if (!what.is_place) {
        fail(NEED_AN_LVALUE);
    }
    script_operand before = value(what);
    if (gives_old && what.at == script_operand::where::frame && before.number == what.number) {
        now.copy_at = written();
        before = result(access_operation(FROM_FRAME, what.type), before.type, what.number);
        now.copy = before.number;
        assign(what, binary(sign, what, constant(1)));
        return before;
    }
    const script_operand after = assign(what, binary(sign, before, constant(1)));
    return gives_old ? before : after;
}

script_operand script_generator::address(const script_operand& of) {
    const script_type* type = program.types.pointer_to(of.type);
    switch (of.at) {
    case script_operand::where::frame:
        return result(OP_FRAME_ADDRESS, type, of.number);
    case script_operand::where::data:
        return result(OP_DATA_ADDRESS, type, of.number);
    case script_operand::where::function:
        return value(of);
    case script_operand::where::memory: {
        if (of.offset != 0) {
            return result(OP_ADD_K, type, of.number, of.offset);
        }
        script_operand pointer = in_frame(type, of.number);
        pointer.is_place = false;
        return pointer;
    }
    default:
        fail(NEED_AN_LVALUE);
    }
}

script_operand script_generator::target(const script_operand& pointer) {
    const script_operand fetched = value(pointer);
    if (!fetched.type->is(type_kind::pointer)) {
        fail(NOT_A_POINTER);
    }
    if (fetched.type->of->is(type_kind::nothing)) {
        fail(IMPROPER_VOID_POINTER);
    }
    if (fetched.type->of->is(type_kind::function)) {
        return fetched;
    }
    script_operand there = in_frame(fetched.type->of, slot(fetched));
    there.at = script_operand::where::memory;
    return there;
}

script_operand script_generator::element(const script_operand& of, const script_operand& index) {
    const script_operand number = value(index);
    if (number.type->is(type_kind::pointer)) { // 3[list]
        return value(of).type->is_integer() ? element(number, of) : (fail(NOT_A_POINTER_OR_ARRAY), of);
    }
    if (!number.type->is_integer()) {
        fail(INTEGER_REQUIRED);
    }
    const bool fixed = number.at == script_operand::where::constant;
    if (of.type->is(type_kind::array) && of.at != script_operand::where::memory && fixed &&
        number.number >= 0 && number.number < of.type->count) {
        script_operand inside = of;
        inside.type = of.type->of;
        inside.number += number.number * inside.type->size();
        inside.is_place = true;
        return inside;
    }
    const script_operand pointer = value(of);
    if (!pointer.type->is(type_kind::pointer)) {
        fail(NOT_A_POINTER_OR_ARRAY);
    }
    if (pointer.type->of->is(type_kind::nothing)) {
        fail(IMPROPER_VOID_POINTER);
    }
    const int size = pointer.type->of->size();
    if (size == 0) {
        fail(SIZE_ERROR);
    }
    script_operand there = in_frame(pointer.type->of, slot(pointer));
    there.at = script_operand::where::memory;
    if (fixed) {
        there.offset = int32_t(uint32_t(number.number) * uint32_t(size));
        return there;
    }
    const bool is_large = size > UINT16_MAX;
    const int32_t steps = is_large ? slot(binary('*', number, constant(size))) : slot(number);
    there.number = result(OP_INDEX, pointer.type, there.number, steps).number;
    now.function->code.back().scale = is_large ? 1 : uint16_t(size);
    return there;
}

script_operand script_generator::member(const script_operand& of, const std::string& name) {
    if (!of.type->is(type_kind::record)) {
        fail(NOT_A_STRUCT);
    }
    const script_member* found = of.type->record->find(name);
    if (!found) {
        fail(NOT_A_MEMBER);
    }
    script_operand inside = of;
    inside.type = found->type;
    (of.at == script_operand::where::memory ? inside.offset : inside.number) += found->offset;
    return inside;
}

script_operand script_generator::call(const script_operand& function,
                                      const std::vector<script_operand>& arguments) {
    script_call call;
    const script_type* type = nullptr;
    int32_t address_slot = 0;
    int operation = OP_CALL;
    if (function.at == script_operand::where::host) {
        call.host = function.function;
        operation = OP_CALL_HOST;
        type = function.type;
    } else if (function.at == script_operand::where::function) {
        call.function = function.number;
        type = function.type;
    } else {
        const script_operand pointer = value(function);
        if (!pointer.type->is(type_kind::pointer) || !pointer.type->of->is(type_kind::function)) {
            fail(INVALID_CALL);
        }
        type = pointer.type->of;
        address_slot = slot(pointer);
        operation = OP_CALL_ADDRESS;
    }
    if (arguments.size() < type->takes.size() ||
        (arguments.size() > type->takes.size() && !type->takes_more)) {
        fail(ARGUMENT_MISMATCH);
    }
    int to = round_up_to_4(type->of->size());
    int room = ROOM_FOR_MORE;
    for (size_t i = 0; i < arguments.size(); i++) {
        const bool is_named = i < type->takes.size();
        script_operand given = is_named ? convert(arguments[i], type->takes[i]) : value(arguments[i]);
        if (given.type->is(type_kind::record)) {
            given = whole(given);
        }
        const int size = is_narrow(given.type) ? 4 : given.type->size();
        call.arguments.push_back({slot(given), to, given.type});
        to += round_up_to_4(size);
        room -= is_named || call.host ? 0 : round_up_to_4(size);
    }
    if (room < 0) {
        fail(ARGUMENT_MISMATCH);
    }
    call.result_size = type->of->size();
    script_operand gives = {.type = NOTHING};
    if (call.result_size > 0) {
        call.result = new_result(call.result_size);
        gives = in_frame(type->of, call.result);
        gives.is_place = false;
    }
    now.function->calls.push_back(std::move(call));
    emit(operation, address_slot, 0, int32_t(now.function->calls.size() - 1));
    return gives;
}

// Finds the type of both. The first one becomes a double where it was copied.
void script_generator::agree(either& result, const script_type* second) const {
    const script_type* first = result.value.type;
    if (first->is_number() && second->is_number()) {
        result.value.type = common_type(first, second);
    } else if (first->is_integer()) { // "c ? 0 : pointer"
        result.value.type = second;
    }
    if (result.value.type == REAL && first->is_integer()) {
        now.function->code[result.written].operation =
            first->is_unsigned ? OP_UNSIGNED_TO_REAL : OP_INT_TO_REAL;
    }
}

void script_generator::keep(either& result, const script_operand& given) {
    const bool is_first = result.written == SIZE_MAX;
    if (given.type->is(type_kind::nothing)) {
        result.value = given;
        result.written = written();
        return;
    }
    script_operand fetched = value(given);
    if (fetched.type->is(type_kind::record)) {
        if (is_first) {
            result.value = in_frame(fetched.type, new_result(fetched.type->size()));
        }
        result.written = written();
        assign(result.value, fetched);
        return;
    }
    if (is_first) {
        const int32_t from = slot(fetched);
        result.value = in_frame(fetched.type, new_result(8));
        result.written = written();
        emit(access_operation(FROM_FRAME, fetched.type), result.value.number, from);
        return;
    }
    if (result.value.type->is(type_kind::nothing)) {
        return;
    }
    agree(result, fetched.type);
    fetched = convert(fetched, result.value.type, true);
    const int32_t from = slot(fetched);
    emit(access_operation(FROM_FRAME, result.value.type), result.value.number, from);
    result.value.is_place = false;
}

void script_generator::clear(const script_operand& what) {
    emit(OP_CLEAR, slot(address(what)), 0, what.type->size());
}

void script_generator::copy(const script_operand& to, const script_operand& from) {
    const int32_t target = slot(address(to));
    emit(OP_COPY, target, slot(address(from)), to.type->size());
}

void script_generator::give_back(const script_operand* result) {
    const script_type* type = now.function->type->of;
    if (result && type->is(type_kind::nothing)) {
        fail(VOID_RETURNS_VALUE);
    }
    if (!result && !type->is(type_kind::nothing)) {
        fail(SHOULD_RETURN_SOMETHING);
    }
    if (result) {
        assign(in_frame(type, 0), *result);
    }
    emit(OP_RETURN);
}

size_t script_generator::jump() {
    emit(OP_JUMP);
    return written() - 1;
}

size_t script_generator::jump_if(const script_operand& condition, bool when) {
    const script_operand fetched = condition_value(condition);
    if (fetched.at == script_operand::where::constant) {
        return (fetched.number != 0) == when ? jump() : NO_JUMP;
    }
    std::vector<script_instruction>& code = now.function->code;
    if (code.size() > now.label && is_comparison(code.back().operation) &&
        gives_result(code.back().operation) && code.back().a == fetched.number &&
        fetched.number >= now.variables) {
        script_instruction& last = code.back();
        const int form = (last.operation - OP_EQUAL) % 4;
        const int comparison = (last.operation - OP_EQUAL) / 4 ^ (when ? 0 : 1);
        last = {uint16_t(OP_EQUAL + comparison * 4 + form + 2), 0, last.b, last.c, 0};
    } else {
        emit(when ? OP_JUMP_NOT_ZERO : OP_JUMP_ZERO, fetched.number);
    }
    return written() - 1;
}

size_t script_generator::jump_if_equal(const script_operand& value, int32_t constant) {
    emit(OP_JUMP_EQUAL_K, slot(value), constant);
    return written() - 1;
}

size_t script_generator::here() {
    now.label = written();
    return now.label;
}

void script_generator::lead(size_t jump, size_t to) {
    if (jump != NO_JUMP) {
        now.function->code[jump].c = int32_t(ptrdiff_t(to) - ptrdiff_t(jump));
    }
}
