#pragma once

// Values of BASIC: whole numbers (%), numbers of single (!) and double (#) precision, and texts ($). A fault
// ends what runs; it is thrown inside the interpreter and caught in its loop.

#include <cstdint>
#include <string>

struct basic_fault {
    std::string text;
};

// The faults that ERR knows by number; all other texts are number 23.
enum basic_error : int {
    BASIC_OPEN_FAILED = 0,
    BASIC_NO_MEMORY = 1,
    BASIC_NO_LINE_NUMBER = 2,
    BASIC_NO_FILE_NAME = 3,
    BASIC_LINE_NOT_FOUND = 4,
    BASIC_INCOMPLETE = 5,
    BASIC_OUT_OF_RANGE = 6,
    BASIC_SYNTAX = 7,
    BASIC_BAD_DEVICE = 8,
    BASIC_DEVICE_ERROR = 9,
    BASIC_SYSTEM_COMMAND = 10,
    BASIC_NOT_A_STRING = 11,
    BASIC_BAD_DEFINITION = 12,
    BASIC_TYPE_MISMATCH = 13,
    BASIC_NOT_AN_ARRAY = 14,
    BASIC_OUT_OF_DATA = 15,
    BASIC_OVERFLOW = 16,
    BASIC_NEXT_WITHOUT_FOR = 17,
    BASIC_UNDEFINED_FUNCTION = 18,
    BASIC_DIVIDE_BY_ZERO = 19,
    BASIC_UNKNOWN_COMMAND = 22,
    BASIC_OTHER = 23,
};
const char* basic_error_text(int error); // as it stands in the table; empty above 22
int basic_error_number(const std::string& text);
inline constexpr const char* BASIC_NOT_HERE = "This unit has nothing of the kind";
[[noreturn]] void basic_fail(basic_error error);
[[noreturn]] void basic_fail(std::string text);

class basic_value {
  public:
    basic_value() = default;
    basic_value(int32_t number) : kind('%'), whole(number) {}
    basic_value(std::string written) : kind('$'), letters(std::move(written).substr(0, LONGEST_TEXT)) {}
    static basic_value single(double number) { return basic_value('!', double(float(number))); }
    static basic_value real(double number) { return basic_value('#', number); }
    static basic_value truth(bool holds) { return basic_value(holds ? -1 : 0); }

    char type() const { return kind; }
    bool is_text() const { return kind == '$'; }
    bool is_whole() const { return kind == '%'; }

    // Converted; a text where a number is needed is a fault, and the other way round.
    int32_t integer() const;
    double number() const;
    const std::string& text() const;
    basic_value as(char wanted) const;

    std::string written() const; // the text itself, or a number and a blank
    std::string printed() const; // a number behind a blank
    bool operator==(const basic_value&) const = default;

    static constexpr size_t LONGEST_TEXT = 255;

  private:
    basic_value(char type, double number) : kind(type), fraction(number) {}

    char kind = '%';
    int32_t whole = 0;
    double fraction = 0;
    std::string letters;
};

char basic_type_of(const std::string& name); // by its last character
