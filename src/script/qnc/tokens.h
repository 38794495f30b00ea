#pragma once

// The second stage: the preprocessed text as a list of tokens.

#include "script/qnc/faults.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// A sign of one character is its own code.
enum token_code : uint16_t {
    TOKEN_END = 0,
    TOKEN_NAME = 256, // text: the name
    TOKEN_INTEGER,
    TOKEN_LONG,
    TOKEN_REAL,
    TOKEN_CHARACTER,
    TOKEN_TEXT, // neighbours are one

    TOKEN_NOT_EQUAL,
    TOKEN_AND,
    TOKEN_OR,
    TOKEN_INCREMENT,
    TOKEN_DECREMENT,
    TOKEN_ARROW,
    TOKEN_SHIFT_LEFT,
    TOKEN_SHIFT_RIGHT,
    TOKEN_LESS_EQUAL,
    TOKEN_GREATER_EQUAL,
    TOKEN_EQUAL,
    TOKEN_MORE, // "..."

    TOKEN_AUTO,
    TOKEN_BREAK,
    TOKEN_CASE,
    TOKEN_CHAR,
    TOKEN_CONST,
    TOKEN_CONTINUE,
    TOKEN_DEFAULT,
    TOKEN_DO,
    TOKEN_DOUBLE,
    TOKEN_ELSE,
    TOKEN_ENUM,
    TOKEN_EXTERN,
    TOKEN_FLOAT,
    TOKEN_FOR,
    TOKEN_GOTO,
    TOKEN_IF,
    TOKEN_INT,
    TOKEN_LONG_TYPE,
    TOKEN_REGISTER,
    TOKEN_RETURN,
    TOKEN_SHORT,
    TOKEN_SIGNED,
    TOKEN_SIZEOF,
    TOKEN_STATIC,
    TOKEN_STRUCT,
    TOKEN_SWITCH,
    TOKEN_TYPEDEF,
    TOKEN_UNION,
    TOKEN_UNSIGNED,
    TOKEN_VOID,
    TOKEN_VOLATILE,
    TOKEN_WHILE,

    TOKEN_ASSIGNS = 0x1000, // added to an operator that "=" follows
};

struct script_token {
    uint16_t code = TOKEN_END;
    bool is_unsigned = false;
    source_place place;
    int32_t number = 0;
    double real = 0;
    std::string text;
};

std::vector<script_token> script_tokens(std::string_view text); // ends with TOKEN_END; throws script_fault
