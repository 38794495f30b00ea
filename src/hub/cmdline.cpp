#include "hub/cmdline.h"

#include "hub/command.h"

std::vector<std::string> cmd_words(std::string_view line) {
    std::vector<std::string> words;
    bool quoted = false;
    bool inside = false;
    for (char c : line) {
        if (c == '"') {
            quoted = !quoted;
        } else if ((c == ' ' || c == '\t') && !quoted) {
            inside = false;
            continue;
        }
        if (!inside) {
            words.emplace_back();
            inside = true;
        }
        if (c != '"') {
            words.back() += c;
        }
    }
    return words;
}

int cmd_getopt(cmd_getopt_state& state, const std::vector<std::string>& words, std::string_view options) {
    state.argument.clear();
    if (state.character == 0) {
        if (state.word >= words.size() || words[state.word].size() < 2 || words[state.word][0] != '-') {
            return -1;
        }
        state.character = 1;
    }
    const std::string& word = words[state.word];
    const char letter = word[state.character++];
    const size_t known = letter == ':' ? std::string_view::npos : options.find(letter);
    const bool word_done = state.character >= word.size();
    if (known == std::string_view::npos) {
        console_printf("%s: illegal option -- %c\r\n", words[0].c_str(), letter);
    } else if (known + 1 < options.size() && options[known + 1] == ':') {
        if (!word_done) {
            state.argument = word.substr(state.character);
        } else if (++state.word < words.size()) {
            state.argument = words[state.word];
        } else {
            console_printf("%s: option requires an argument -- %c\r\n", words[0].c_str(), letter);
            state.character = 0;
            return '?';
        }
        ++state.word;
        state.character = 0;
        return letter;
    }
    if (word_done) {
        ++state.word;
        state.character = 0;
    }
    return known == std::string_view::npos ? '?' : letter;
}
