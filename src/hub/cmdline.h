#pragma once

// The words of a command line and their options, in the manner of getopt.

#include <string>
#include <string_view>
#include <vector>

std::vector<std::string> cmd_words(std::string_view line); // double quotes keep blanks together

struct cmd_getopt_state {
    size_t word = 1;      // the next one; after the last option the first operand
    size_t character = 0; // within a word of several options
    std::string argument; // of the option just returned
};

// The next option's letter, -1 after the last, '?' for a bad one, which is reported on the console.
int cmd_getopt(cmd_getopt_state& state, const std::vector<std::string>& words, std::string_view options);
