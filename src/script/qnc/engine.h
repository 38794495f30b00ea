#pragma once

// A script from its text to its result.

#include "script/qnc/preprocessor.h"
#include "script/qnc/run.h"

#include <string>
#include <vector>

struct script_text {
    std::string file; // its name, for what is said of faults
    std::string text;
    bool is_prepared = false; // its directives are done already
};

struct script_end {
    int result = 0;       // what main returned, or the number of the fault
    std::string fault;    // "Veltrun: error 27 : divide by 0 (gate.c:12)"; empty when there was none
    std::string prepared; // the text without directives; empty when that was at fault
};
script_end script_execute(const script_text& script, const std::vector<std::string>& arguments,
                          script_run& run, const include_reader& read);
