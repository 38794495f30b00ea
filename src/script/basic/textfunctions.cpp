// Functions of texts and numbers

#include "base/format.h"
#include "base/text.h"
#include "script/basic/interpreter.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>

namespace {

using arguments = std::vector<basic_value>;

// A negative count is a fault here, because the cast to size_t would turn -1 into an enormous
// length. Fractions are rounded first by integer().
size_t length_of(const basic_value& value) {
    const int32_t length = value.integer();
    if (length < 0) {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
    return size_t(length);
}

// FUNCTION is fixed at compile time, so each mathematical function gets its own instance for the
// table. LOG(0) gives minus infinity and SQR(-1) no number at all; the finite test turns both into
// a fault. A double argument gives a double, a whole or single one gives a single.
template <double (*FUNCTION)(double)> basic_value real(basic_interpreter&, arguments& given) {
    const double result = FUNCTION(given[0].number());
    if (!std::isfinite(result)) {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
    return given[0].type() == '#' ? basic_value::real(result) : basic_value::single(result);
}

// Positions count from 1, so 0 is a fault, while a start behind the text gives an empty one.
// MID$("HELLO", 2, 3) becomes substr(1, 3), which is "ELL"; without a third argument the rest of
// the text is taken.
basic_value mid(basic_interpreter&, arguments& given) {
    const size_t begin = length_of(given[1]);
    if (begin == 0) {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
    const std::string& text = given[0].text();
    return begin > text.size()
               ? std::string()
               : text.substr(begin - 1, given.size() > 2 ? length_of(given[2]) : std::string::npos);
}

// The optional start comes first, so the two texts are taken from the back of the list. INSTR(3,
// "ABCAB", "AB") searches from index 2, finds index 3 and returns 4. A start of 0 counts as 1, and
// 0 means not found.
basic_value instr(basic_interpreter&, arguments& given) {
    const size_t from = given.size() > 2 ? std::max<size_t>(length_of(given[0]), 1) - 1 : 0;
    const size_t found = given[given.size() - 2].text().find(given.back().text(), from);
    return found == std::string::npos ? 0 : int32_t(found) + 1;
}

basic_value string(basic_interpreter&, arguments& given) {
    // The added zero byte gives even an empty text a first character, so STRING$(3, "") is three
    // zero bytes.
    const char character = given[1].is_text() ? (given[1].text() + '\0')[0] : char(given[1].integer());
    return std::string(std::min(length_of(given[0]), basic_value::LONGEST_TEXT), character);
}

// Unlike STRING$, a negative count is no fault here but gives an empty text.
basic_value space(basic_interpreter&, arguments& given) {
    return std::string(size_t(std::clamp(given[0].integer(), 0, int32_t(basic_value::LONGEST_TEXT))), ' ');
}

// Reads as far as the number goes: "12AB" gives 12, and a text without a number gives 0. The
// search for a point or an E covers the whole text, so these make the result a double even behind
// the digits. The limit keeps the cast to int32_t in range.
basic_value val(basic_interpreter&, arguments& given) {
    const std::string text(str_trimmed(given[0].text()));
    const double number = strtod(text.c_str(), nullptr);
    const bool is_whole = text.find_first_of(".eE") == std::string::npos && std::fabs(number) <= INT32_MAX;
    return is_whole ? basic_value(int32_t(number)) : basic_value::real(number);
}

template <class T> basic_value packed(T value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}

// The bytes are copied, since those of a text needn't be aligned for T. A text that is too short
// is a fault; of a longer one only the first bytes count.
template <class T> T unpacked(const basic_value& text) {
    T value = {};
    if (text.text().size() < sizeof value) {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
    memcpy(&value, text.text().data(), sizeof value);
    return value;
}

int32_t bit_of(const basic_value& value) {
    const int32_t bit = value.integer();
    if (bit < 0 || bit > 31) {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
    // Shifting an unsigned 1 keeps bit 31 well defined; it comes out as the lowest negative
    // number.
    return int32_t(1U << bit);
}

// The functions index given without checking its size, so the counts in a row must fit what its
// function reads: MID$ has 2 to 3 because mid() looks at given[2] only when there are more than
// two.
const basic_function FUNCTIONS[] = {
    {"ABS", 1, 1,
     [](basic_interpreter&, arguments& given) {
         // Negated as a double, so that -2147483648 ends in an overflow fault from as() instead of
         // overflowing int32_t.
         return given[0].number() < 0 ? basic_value::real(-given[0].number()).as(given[0].type()) : given[0];
     }},
    {"ASC", 1, 1,
     [](basic_interpreter&, arguments& given) {
         // Through uint8_t, bytes above 127 give 128 to 255 and not negative numbers.
         return basic_value(given[0].text().empty() ? 0 : int32_t(uint8_t(given[0].text()[0])));
     }},
    {"ATN", 1, 1, real<atan>},
    {"BTEST", 2, 2,
     [](basic_interpreter&, arguments& given) {
         return basic_value::truth(given[0].integer() & bit_of(given[1]));
     }},
    {"CHR$", 1, 1,
     [](basic_interpreter&, arguments& given) {
         // Only the low byte counts: CHR$(321) is the same as CHR$(65).
         return basic_value(std::string(1, char(given[0].integer())));
     }},
    {"CINT", 1, 1, [](basic_interpreter&, arguments& given) { return basic_value(given[0].integer()); }},
    {"COS", 1, 1, real<cos>},
    {"CSNG", 1, 1,
     [](basic_interpreter&, arguments& given) { return basic_value::single(given[0].number()); }},
    {"CVD", 1, 1,
     [](basic_interpreter&, arguments& given) { return basic_value::real(unpacked<double>(given[0])); }},
    {"CVI", 1, 1,
     [](basic_interpreter&, arguments& given) { return basic_value(unpacked<int32_t>(given[0])); }},
    {"CVS", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value::single(double(unpacked<float>(given[0])));
     }},
    {"EXP", 1, 1, real<exp>},
    {"HEX$", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value(strprintf("%X", uint32_t(given[0].integer())));
     }},
    {"INSTR", 2, 3, instr},
    {"INT", 1, 1,
     [](basic_interpreter&, arguments& given) {
         // Rounds down, not to the nearest: INT(-2.5) is -3, while CINT(-2.5) is -2.
         return basic_value::real(floor(given[0].number())).as('%');
     }},
    {"LEFT$", 2, 2,
     [](basic_interpreter&, arguments& given) {
         return basic_value(given[0].text().substr(0, length_of(given[1])));
     }},
    {"LEN", 1, 1,
     [](basic_interpreter&, arguments& given) { return basic_value(int32_t(given[0].text().size())); }},
    {"LOG", 1, 1, real<log>},
    {"MID$", 2, 3, mid},
    {"MKD$", 1, 1, [](basic_interpreter&, arguments& given) { return packed(given[0].number()); }},
    {"MKI$", 1, 1, [](basic_interpreter&, arguments& given) { return packed(given[0].integer()); }},
    {"MKS$", 1, 1, [](basic_interpreter&, arguments& given) { return packed(float(given[0].number())); }},
    {"OCT$", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value(strprintf("%o", uint32_t(given[0].integer())));
     }},
    {"POS", 0, 1, [](basic_interpreter&, arguments&) { return basic_value(1); }},
    {"RIGHT$", 2, 2,
     [](basic_interpreter&, arguments& given) {
         const std::string& text = given[0].text();
         // The smaller of both lengths keeps the subtraction from wrapping: RIGHT$("ABC", 5)
         // starts at 0 and gives all of "ABC".
         return basic_value(text.substr(text.size() - std::min(length_of(given[1]), text.size())));
     }},
    {"RND", 0, 1,
     [](basic_interpreter&, arguments&) { return basic_value::single(rand() / (RAND_MAX + 1.0)); }},
    {"RTRIM$", 1, 1,
     [](basic_interpreter&, arguments& given) {
         std::string text = given[0].text();
         str_trim_right(text);
         return basic_value(text);
     }},
    {"SGN", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value((given[0].number() > 0) - (given[0].number() < 0));
     }},
    {"SIN", 1, 1, real<sin>},
    {"SPACE$", 1, 1, space},
    {"SPC", 1, 1, space},
    {"SQR", 1, 1, real<sqrt>},
    {"STR$", 1, 1, [](basic_interpreter&, arguments& given) { return basic_value(given[0].written()); }},
    {"STRING$", 2, 2, string},
    {"TAB", 1, 1,
     [](basic_interpreter&, arguments& given) {
         // The braces make a list of two characters, byte 2 and then the clamped argument.
         // Parentheses would repeat one character twice.
         return basic_value(std::string{2, char(std::clamp(given[0].integer(), 1, 255))});
     }},
    {"TAN", 1, 1, real<tan>},
    {"TOSTRING$", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value(std::string(str_trimmed(given[0].written())));
     }},
    {"VAL", 1, 1, val},
};

} // namespace

const basic_table<basic_function> TEXT_FUNCTIONS_OF_BASIC = {FUNCTIONS, std::size(FUNCTIONS)};
