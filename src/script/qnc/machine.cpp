#include "script/qnc/machine.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

// Frames are bytes in which everything may lie anywhere.
using slot [[gnu::may_alias, gnu::aligned(1)]] = int32_t;
using real_slot [[gnu::may_alias, gnu::aligned(1)]] = double;
template <class T> struct [[gnu::packed, gnu::may_alias]] unaligned {
    T value;
};

int32_t int_of(double number) {
    if (number > -2147483649.0 && number < 2147483648.0) {
        return int32_t(number);
    }
    return std::isnan(number) ? 0 : int32_t(uint32_t(int64_t(std::clamp(number, -9e18, 9e18))));
}

} // namespace

int script_machine::run(int count, uint32_t arguments) {
    execute(program.functions[size_t(program.setup)], {});
    const script_function& main = program.functions[size_t(program.main)];
    std::vector<int32_t> given = {count, int32_t(arguments)};
    given.resize(std::min(given.size(), main.type->takes.size()));
    const int32_t result = execute(main, given);
    return main.type->of->is_integer() ? result : 0;
}

void script_machine::enter(const script_call& call, int number) {
    if (number < 0 || size_t(number) >= program.functions.size() || number == program.setup) {
        throw script_fault{INVALID_CALL, {}};
    }
    if (stop.load(std::memory_order_relaxed)) {
        throw script_fault{INTERRUPTED, {}};
    }
    const script_function& called = program.functions[size_t(number)];
    uint8_t* const next = frame + function->frame_size;
    if (next + called.frame_size > memory.data() + script_memory::WINDOW) {
        throw script_fault{STACK_EXHAUSTED, {}};
    }
    for (const script_call::argument& each : call.arguments) {
        const int size = std::max(each.type->size(), 4);
        if (each.to + size > called.frame_size) { // by a pointer to a function that takes less
            throw script_fault{ARGUMENT_MISMATCH, {}};
        }
        memcpy(next + each.to, frame + each.from, size_t(size));
    }
    callers.push_back({function, now + 1, &call, frame});
    function = &called;
    frame = next;
    now = called.code.data();
}

// False when there is nobody to go back to
bool script_machine::leave() {
    const caller back = callers.back();
    callers.pop_back();
    if (!back.function) {
        return false;
    }
    memcpy(back.frame + back.call->result, frame,
           size_t(std::min(back.call->result_size, function->frame_size)));
    function = back.function;
    frame = back.frame;
    now = back.next;
    return true;
}

void script_machine::call_host(const script_call& call) {
    std::vector<host_value> arguments;
    arguments.reserve(call.arguments.size());
    for (const script_call::argument& each : call.arguments) {
        host_value& value = arguments.emplace_back();
        if (each.type->is(type_kind::real)) {
            value.kind = type_kind::real;
            value.real = *reinterpret_cast<const real_slot*>(frame + each.from);
        } else {
            value.kind = each.type->is(type_kind::pointer) ? type_kind::pointer : type_kind::integer;
            value.number = *reinterpret_cast<const slot*>(frame + each.from);
        }
    }
    const host_value result = call.host->call(host, arguments.data(), int(arguments.size()));
    if (call.result_size == 8) {
        *reinterpret_cast<real_slot*>(frame + call.result) = result.real;
    } else if (call.result_size == 4) {
        *reinterpret_cast<slot*>(frame + call.result) = result.number;
    }
    if (stop.load(std::memory_order_relaxed)) {
        throw script_fault{INTERRUPTED, {}};
    }
    now++;
}

#define INT(place) (*reinterpret_cast<slot*>(frame + i->place))
#define REAL(place) (*reinterpret_cast<real_slot*>(frame + i->place))
#define FAIL(error)                                                                                          \
    do {                                                                                                     \
        now = i;                                                                                             \
        throw script_fault{error, {}};                                                                       \
    } while (false)
#define NEXT goto* LABELS[(++i)->operation]
#define JUMP_THERE                                                                                           \
    do {                                                                                                     \
        if (i->c <= 0 && stop.load(std::memory_order_relaxed)) [[unlikely]] {                                \
            FAIL(INTERRUPTED);                                                                               \
        }                                                                                                    \
        i += i->c;                                                                                           \
        goto* LABELS[i->operation];                                                                          \
    } while (false)

int32_t script_machine::execute(const script_function& first, const std::vector<int32_t>& arguments) try {
    static const void* const LABELS[] = {
#define OPERATION(name) &&DO_##name,
        SCRIPT_OPERATIONS
#undef OPERATION
    };

    callers.assign(1, {nullptr, nullptr, nullptr, nullptr});
    function = &first;
    frame = memory.frames();
    memset(frame, 0, size_t(std::max(first.frame_size, 8)));
    for (size_t each = 0, to = size_t(round_up_to_4(first.type->of->size())); each < arguments.size();
         each++) {
        memcpy(frame + to + each * 4, &arguments[each], 4);
    }
    now = first.code.data();
    uint8_t* const data = memory.data();
    uint8_t* frame = this->frame;
    const script_instruction* i = now;
    goto* LABELS[i->operation];

#define OPERATION(name, sign)                                                                                \
    DO_##name : INT(a) = int32_t(uint32_t(INT(b)) sign uint32_t(INT(c)));                                    \
    NEXT;                                                                                                    \
    DO_##name##_K : INT(a) = int32_t(uint32_t(INT(b)) sign uint32_t(i->c));                                  \
    NEXT;
    SCRIPT_ARITHMETIC(OPERATION)
#undef OPERATION
#define OPERATION(name, type, sign)                                                                          \
    DO_##name : if (INT(c) == 0) [[unlikely]] {                                                              \
        FAIL(DIVIDE_BY_ZERO);                                                                                \
    }                                                                                                        \
    INT(a) = int32_t(type(INT(b)) sign type(INT(c)));                                                        \
    NEXT;                                                                                                    \
    DO_##name##_K : if (i->c == 0) [[unlikely]] {                                                            \
        FAIL(DIVIDE_BY_ZERO);                                                                                \
    }                                                                                                        \
    INT(a) = int32_t(type(INT(b)) sign type(i->c));                                                          \
    NEXT;
    SCRIPT_DIVISIONS(OPERATION)
#undef OPERATION
#define OPERATION(name, type, sign)                                                                          \
    DO_##name : INT(a) = int32_t(type(INT(b)) sign(INT(c) & 31));                                            \
    NEXT;                                                                                                    \
    DO_##name##_K : INT(a) = int32_t(type(INT(b)) sign(i->c & 31));                                          \
    NEXT;
    SCRIPT_SHIFTS(OPERATION)
#undef OPERATION
#define OPERATION(name, type, sign)                                                                          \
    DO_##name : INT(a) = type(INT(b)) sign type(INT(c));                                                     \
    NEXT;                                                                                                    \
    DO_##name##_K : INT(a) = type(INT(b)) sign type(i->c);                                                   \
    NEXT;                                                                                                    \
    DO_JUMP_##name : if (type(INT(a)) sign type(INT(b))) {                                                   \
        JUMP_THERE;                                                                                          \
    }                                                                                                        \
    NEXT;                                                                                                    \
    DO_JUMP_##name##_K : if (type(INT(a)) sign type(i->b)) {                                                 \
        JUMP_THERE;                                                                                          \
    }                                                                                                        \
    NEXT;
    SCRIPT_COMPARISONS(OPERATION)
#undef OPERATION
#define OPERATION(name, sign)                                                                                \
    DO_##name : REAL(a) = REAL(b) sign REAL(c);                                                              \
    NEXT;
    SCRIPT_REAL_ARITHMETIC(OPERATION)
#undef OPERATION
#define OPERATION(name, sign)                                                                                \
    DO_##name : INT(a) = REAL(b) sign REAL(c);                                                               \
    NEXT;
    SCRIPT_REAL_COMPARISONS(OPERATION)
#undef OPERATION
#define OPERATION(name, stored, held)                                                                        \
    DO_FRAME_LOAD_##name : reinterpret_cast<unaligned<held>*>(frame + i->a)->value =                         \
        reinterpret_cast<unaligned<stored>*>(frame + i->b)->value;                                           \
    NEXT;                                                                                                    \
    DO_DATA_LOAD_##name : reinterpret_cast<unaligned<held>*>(frame + i->a)->value =                          \
        reinterpret_cast<unaligned<stored>*>(data + i->b)->value;                                            \
    NEXT;                                                                                                    \
    DO_LOAD_##name : now = i;                                                                                \
    reinterpret_cast<unaligned<held>*>(frame + i->a)->value =                                                \
        reinterpret_cast<unaligned<stored>*>(memory.at(uint32_t(INT(b)) + uint32_t(i->c), sizeof(stored)))   \
            ->value;                                                                                         \
    NEXT;                                                                                                    \
    DO_FRAME_STORE_##name : reinterpret_cast<unaligned<stored>*>(frame + i->b)->value =                      \
        stored(reinterpret_cast<unaligned<held>*>(frame + i->a)->value);                                     \
    NEXT;                                                                                                    \
    DO_DATA_STORE_##name : reinterpret_cast<unaligned<stored>*>(data + i->b)->value =                        \
        stored(reinterpret_cast<unaligned<held>*>(frame + i->a)->value);                                     \
    NEXT;                                                                                                    \
    DO_STORE_##name : now = i;                                                                               \
    reinterpret_cast<unaligned<stored>*>(memory.at(uint32_t(INT(b)) + uint32_t(i->c), sizeof(stored)))       \
        ->value = stored(reinterpret_cast<unaligned<held>*>(frame + i->a)->value);                           \
    NEXT;
    SCRIPT_WIDTHS(OPERATION)
#undef OPERATION

DO_CONSTANT:
    INT(a) = i->c;
    NEXT;
DO_REAL_CONSTANT:
    REAL(a) = program.reals[size_t(i->c)];
    NEXT;
DO_FRAME_ADDRESS:
    INT(a) = int32_t(memory.address_of(frame + i->b));
    NEXT;
DO_DATA_ADDRESS:
    INT(a) = int32_t(memory.address() + uint32_t(i->b));
    NEXT;
DO_INDEX:
    INT(a) = int32_t(uint32_t(INT(b)) + uint32_t(INT(c)) * i->scale);
    NEXT;
DO_COPY:
    now = i;
    memmove(memory.at(uint32_t(INT(a)), uint32_t(i->c)), memory.at(uint32_t(INT(b)), uint32_t(i->c)),
            size_t(i->c));
    NEXT;
DO_CLEAR:
    now = i;
    memset(memory.at(uint32_t(INT(a)), uint32_t(i->c)), 0, size_t(i->c));
    NEXT;
DO_NEGATE:
    INT(a) = int32_t(-uint32_t(INT(b)));
    NEXT;
DO_COMPLEMENT:
    INT(a) = ~INT(b);
    NEXT;
DO_REAL_NEGATE:
    REAL(a) = -REAL(b);
    NEXT;
DO_REAL_DIVIDE:
    if (REAL(c) == 0) {
        FAIL(DIVIDE_BY_ZERO);
    }
    REAL(a) = REAL(b) / REAL(c);
    NEXT;
DO_INT_TO_REAL:
    REAL(a) = INT(b);
    NEXT;
DO_UNSIGNED_TO_REAL:
    REAL(a) = uint32_t(INT(b));
    NEXT;
DO_REAL_TO_INT:
    INT(a) = int_of(REAL(b));
    NEXT;
DO_JUMP:
    JUMP_THERE;
DO_JUMP_ZERO:
    if (INT(a) == 0) {
        JUMP_THERE;
    }
    NEXT;
DO_JUMP_NOT_ZERO:
    if (INT(a) != 0) {
        JUMP_THERE;
    }
    NEXT;
DO_CALL:
    now = i;
    enter(function->calls[size_t(i->c)], function->calls[size_t(i->c)].function);
    goto elsewhere;
DO_CALL_ADDRESS:
    now = i;
    enter(function->calls[size_t(i->c)], int(uint32_t(INT(a)) - FUNCTION_ADDRESSES));
    goto elsewhere;
DO_CALL_HOST:
    now = i;
    call_host(function->calls[size_t(i->c)]);
    goto elsewhere;
DO_RETURN:
    if (!leave()) {
        return *reinterpret_cast<slot*>(frame);
    }
elsewhere:
    frame = this->frame;
    i = now;
    goto* LABELS[i->operation];
} catch (const script_fault& fault) {
    const size_t place = size_t(now - function->code.data());
    throw script_fault{fault.error,
                       place < function->places.size() ? function->places[place] : source_place{}};
}
