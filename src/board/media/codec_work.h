#pragma once

// The codec processor's own side of the link, and what its workers do for a call. Each module is a table of
// functions over the call's words.

#include "board/media/codec_calls.h"

#include <span>
#include <string>
#include <string_view>

ipc_message codec_take(int ring); // waits for one
void codec_answer(int ring, const ipc_message& message);

struct codec_function {
    int index;
    int words; // arguments and results
    void (*run)(uint32_t* words);
};

std::span<const codec_function> codec_module_functions(int module); // empty for a module that isn't there

// Text for the firmware's log, which is told that there is some and reads it through module 7.
void codec_log(std::string_view line);
std::string codec_take_log();
