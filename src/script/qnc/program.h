#pragma once

// A script that is ready to run: code of three addresses for each function, whose operands are places in the
// function's frame. Frames, variables and texts lie in the script's own memory, code does not.

#include "script/qnc/faults.h"
#include "script/qnc/types.h"

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

// Each has a form whose right side is a constant, with "_K".
#define SCRIPT_ARITHMETIC(X)                                                                                 \
    X(ADD, +)                                                                                                \
    X(SUBTRACT, -)                                                                                           \
    X(MULTIPLY, *)                                                                                           \
    X(AND, &)                                                                                                \
    X(OR, |)                                                                                                 \
    X(XOR, ^)

#define SCRIPT_DIVISIONS(X)                                                                                  \
    X(DIVIDE, int64_t, /)                                                                                    \
    X(REMAINDER, int64_t, %)                                                                                 \
    X(UNSIGNED_DIVIDE, uint32_t, /)                                                                          \
    X(UNSIGNED_REMAINDER, uint32_t, %)

#define SCRIPT_SHIFTS(X)                                                                                     \
    X(SHIFT_LEFT, uint32_t, <<)                                                                              \
    X(SHIFT_RIGHT, int32_t, >>)                                                                              \
    X(UNSIGNED_SHIFT_RIGHT, uint32_t, >>)

// Each stands beside its opposite. Four forms: the result as 0 or 1, and a jump when it is so, each with a
// place or a constant at the right side.
#define SCRIPT_COMPARISONS(X)                                                                                \
    X(EQUAL, int32_t, ==)                                                                                    \
    X(NOT_EQUAL, int32_t, !=)                                                                                \
    X(LESS, int32_t, <)                                                                                      \
    X(GREATER_EQUAL, int32_t, >=)                                                                            \
    X(GREATER, int32_t, >)                                                                                   \
    X(LESS_EQUAL, int32_t, <=)                                                                               \
    X(UNSIGNED_LESS, uint32_t, <)                                                                            \
    X(UNSIGNED_GREATER_EQUAL, uint32_t, >=)                                                                  \
    X(UNSIGNED_GREATER, uint32_t, >)                                                                         \
    X(UNSIGNED_LESS_EQUAL, uint32_t, <=)

#define SCRIPT_REAL_ARITHMETIC(X)                                                                            \
    X(REAL_ADD, +)                                                                                           \
    X(REAL_SUBTRACT, -)                                                                                      \
    X(REAL_MULTIPLY, *)

#define SCRIPT_REAL_COMPARISONS(X)                                                                           \
    X(REAL_EQUAL, ==)                                                                                        \
    X(REAL_NOT_EQUAL, !=)                                                                                    \
    X(REAL_LESS, <)                                                                                          \
    X(REAL_GREATER_EQUAL, >=)                                                                                \
    X(REAL_GREATER, >)                                                                                       \
    X(REAL_LESS_EQUAL, <=)

// Each is loaded from and stored into a frame, a variable of the script, or wherever an address leads.
#define SCRIPT_WIDTHS(X)                                                                                     \
    X(CHAR, int8_t, int32_t)                                                                                 \
    X(UNSIGNED_CHAR, uint8_t, int32_t)                                                                       \
    X(SHORT, int16_t, int32_t)                                                                               \
    X(UNSIGNED_SHORT, uint16_t, int32_t)                                                                     \
    X(INT, int32_t, int32_t)                                                                                 \
    X(REAL, double, double)

#define SCRIPT_OTHERS(X)                                                                                     \
    X(CONSTANT)      /* a = c */                                                                             \
    X(REAL_CONSTANT) /* a = the program's number c */                                                        \
    X(FRAME_ADDRESS) /* a = address of b */                                                                  \
    X(DATA_ADDRESS)                                                                                          \
    X(INDEX) /* a = address b + c * scale */                                                                 \
    X(COPY)  /* c bytes to address a from address b */                                                       \
    X(CLEAR) /* c bytes at address a */                                                                      \
    X(NEGATE)                                                                                                \
    X(COMPLEMENT)                                                                                            \
    X(REAL_NEGATE)                                                                                           \
    X(REAL_DIVIDE)                                                                                           \
    X(INT_TO_REAL)                                                                                           \
    X(UNSIGNED_TO_REAL)                                                                                      \
    X(REAL_TO_INT)                                                                                           \
    X(JUMP)                                                                                                  \
    X(JUMP_ZERO)                                                                                             \
    X(JUMP_NOT_ZERO)                                                                                         \
    X(CALL)         /* the call c */                                                                         \
    X(CALL_ADDRESS) /* the same, of the function whose address stands in a */                                \
    X(CALL_HOST)                                                                                             \
    X(RETURN)

// What a row of the lists above stands for, and all operations in their order. Whoever needs them defines
// OPERATION(name).
#define SCRIPT_WITH_CONSTANT(name, ...) OPERATION(name) OPERATION(name##_K)
#define SCRIPT_WITH_JUMPS(name, ...)                                                                         \
    SCRIPT_WITH_CONSTANT(name) OPERATION(JUMP_##name) OPERATION(JUMP_##name##_K)
#define SCRIPT_ALONE(name, ...) OPERATION(name)
#define SCRIPT_WITH_PLACES(name, ...)                                                                        \
    OPERATION(FRAME_LOAD_##name)                                                                             \
    OPERATION(DATA_LOAD_##name)                                                                              \
    OPERATION(LOAD_##name) OPERATION(FRAME_STORE_##name) OPERATION(DATA_STORE_##name) OPERATION(STORE_##name)
#define SCRIPT_OPERATIONS                                                                                    \
    SCRIPT_ARITHMETIC(SCRIPT_WITH_CONSTANT)                                                                  \
    SCRIPT_DIVISIONS(SCRIPT_WITH_CONSTANT)                                                                   \
    SCRIPT_SHIFTS(SCRIPT_WITH_CONSTANT)                                                                      \
    SCRIPT_COMPARISONS(SCRIPT_WITH_JUMPS)                                                                    \
    SCRIPT_REAL_ARITHMETIC(SCRIPT_ALONE)                                                                     \
    SCRIPT_REAL_COMPARISONS(SCRIPT_ALONE)                                                                    \
    SCRIPT_OTHERS(SCRIPT_ALONE)                                                                              \
    SCRIPT_WIDTHS(SCRIPT_WITH_PLACES)

enum script_operation : uint16_t {
#define OPERATION(name) OP_##name,
    SCRIPT_OPERATIONS
#undef OPERATION
};

struct script_instruction {
    uint16_t operation;
    uint16_t scale;
    int32_t a, b, c;
};

struct host_function;

struct script_call {
    struct argument {
        int32_t from; // in the caller's frame
        int32_t to;   // in the called one's
        const script_type* type;
    };
    int function = -1;
    const host_function* host = nullptr;
    std::vector<argument> arguments;
    int32_t result = 0; // in the caller's frame
    int32_t result_size = 0;
};

struct script_function {
    std::string name;
    const script_type* type = nullptr;
    source_place place;
    bool is_defined = false;
    std::vector<script_instruction> code;
    std::vector<source_place> places; // of each instruction
    std::vector<script_call> calls;
    int frame_size = 0; // the result, what the function takes, its variables, and what it computes with
};

// Room behind what a function with "..." takes by name
inline constexpr int ROOM_FOR_MORE = 128;
// What a pointer to the first function holds; the second has the next number.
inline constexpr uint32_t FUNCTION_ADDRESSES = 0x70000000;

struct script_program {
    type_table types;
    std::deque<script_function> functions;
    int main = -1;
    int setup = 0;             // gives variables their first values
    std::vector<uint8_t> data; // texts, and room for variables; it begins the script's memory
    std::vector<double> reals;
};
