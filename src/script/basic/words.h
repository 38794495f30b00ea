#pragma once

// A line of BASIC as words, read once when the line comes.

#include "script/basic/values.h"

#include <string>
#include <string_view>
#include <vector>

struct basic_word {
    enum class what : uint8_t { end, name, number, text, sign };
    what is = what::end;
    std::string
        text; // a name in capitals, a text, or a sign: one of + - * / \ ^ = < > <= >= <> ( ) , ; : # . @
    basic_value value;
    size_t at = 0; // where it begins in the line
};

struct basic_line {
    int number = 0; // 0: typed, to be done at once
    std::string text;
    std::vector<basic_word> words;
};

// With its number or without; a fault in the text is told only when the line runs.
basic_line basic_read_line(std::string_view text);

// Reads a statement's words one after the other.
class basic_words {
  public:
    basic_words() = default;
    basic_words(const basic_line& line, size_t from) : words(&line), next(from) {}

    const basic_word& peek() const { return words->words[next]; }
    const basic_word& take() { return words->words[next < words->words.size() - 1 ? next++ : next]; }
    bool at_end() const; // of the statement
    bool is(std::string_view sign_or_name) const;
    bool accept(std::string_view sign_or_name);
    void expect(std::string_view sign_or_name); // "Syntax error" without it
    std::string name();                         // of a variable, file or system
    int line_number();
    void skip_statement(); // up to ":" or the line's end
    void skip_line() { next = words->words.size() - 1; }
    size_t position() const { return next; }
    const basic_line& line() const { return *words; }
    std::string rest() const { return words->text.substr(std::min(peek().at, words->text.size())); }

  private:
    const basic_line* words = nullptr;
    size_t next = 0;
};
