// What scripts call to end themselves and to start others, and names that do nothing here.

#include "script/qnc/runner.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr int MOST_ARGUMENTS = 64;

host_value nothing(script_run&, const host_value*, int) {
    return host_number(0);
}

host_value exec_(script_run& run, const host_value* a, int) {
    std::vector<std::string> arguments;
    for (int i = 0; i < std::clamp(a[1].number, 0, MOST_ARGUMENTS); i++) {
        uint32_t text;
        memcpy(&text, run.memory.at(uint32_t(a[2].number) + uint32_t(i) * 4, 4), 4);
        arguments.push_back(run.memory.text(text));
    }
    return host_number(qnc_start_script(run.memory.text(uint32_t(a[0].number)), arguments));
}

const host_function PROGRAMS[] = {
    {"exit", ".", 'i',
     [](script_run&, const host_value* a, int count) -> host_value {
         throw script_exit{count > 0 ? a[0].number : 0};
     }},
    {"exec", "pipi", 'i', exec_},
    {"system", "p", 'i', nothing},
    {"setjmp", ".", 'i', nothing},
    {"longjmp", ".", 'i',
     [](script_run&, const host_value*, int) -> host_value { // nobody marks the place to go back to
         throw script_fault{LONGJMP_WITHOUT_SETJMP, {}};
     }},
    {"_lineno", ".", 'i', nothing},
    {"_filename", ".", 'i', nothing},
    {"_Errno", ".", 'i', nothing},
    {"playbackmask", ".", 'i', nothing},
    {"playbackfile", ".", 'i', nothing},
};

} // namespace

const host_functions PROGRAM_FUNCTIONS = {PROGRAMS, std::size(PROGRAMS)};
