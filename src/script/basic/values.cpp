/*
 * Converts BASIC values between their types, puts them into words, and raises the faults of the
 * interpreter. A conversion that can't be done ends in basic_fail(), which throws and so never
 * returns. A fault carries only its text, so its number has to be found again by comparing that
 * text with the table.
 */
#include "script/basic/values.h"

#include "base/format.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <string_view>

namespace {

// The position is the error number, so the order must match basic_error.
constexpr const char* ERRORS[] = {
    "Failed to open file %s",
    "Failed to find memory",
    "No line number",
    "No file name",
    "Line number %d not found",
    "Incomplete statement",
    "Value is out of range",
    "Syntax error",
    "Invalid device number",
    "Device error",
    "Error in operating system command",
    "Argument must be a string",
    "Incorrect argument for variable definition",
    "Type mismatch",
    "Argument is not an array name",
    "Out of data",
    "Overflow",
    "NEXT without FOR",
    "Undefined function",
    "Divide by zero",
    "Variable cannot be redimensioned",
    "OPTION BASE must be called prior to DIM",
    "Unknown command",
};

// One decimal less for each power of ten
int decimals(double number, int most) {
    // For 123.456 and at most 6 decimals, the powers 10 and 100 each take one away, which leaves
    // 4.
    for (double power = 10; std::fabs(number) >= power && most > 0; power *= 10) {
        most--;
    }
    return most;
}

} // namespace

const char* basic_error_text(int error) {
    return error >= 0 && size_t(error) < std::size(ERRORS) ? ERRORS[error] : "";
}

int basic_error_number(const std::string& text) {
    // An unknown text gives the length of the table, 23, which is BASIC_OTHER. So does an entry
    // whose %s or %d has been filled in, as it no longer equals the table's.
    return int(std::ranges::find(ERRORS, std::string_view(text)) - std::begin(ERRORS));
}

void basic_fail(basic_error error) {
    throw basic_fault{basic_error_text(error)};
}

void basic_fail(std::string text) {
    throw basic_fault{std::move(text)};
}

int32_t basic_value::integer() const {
    if (is_whole()) {
        return whole;
    }
    const double rounded = std::nearbyint(number());
    // Written as a negation so that NaN, which fails both comparisons, is a fault too.
    if (!(rounded >= INT32_MIN && rounded <= INT32_MAX)) {
        basic_fail(BASIC_OVERFLOW);
    }
    return int32_t(rounded);
}

double basic_value::number() const {
    if (is_text()) {
        basic_fail(BASIC_TYPE_MISMATCH);
    }
    return is_whole() ? whole : fraction;
}

const std::string& basic_value::text() const {
    if (!is_text()) {
        basic_fail(BASIC_NOT_A_STRING);
    }
    return letters;
}

basic_value basic_value::as(char wanted) const {
    if (wanted == '$' || is_text()) {
        // The *this behind the comma is never reached; it only gives the expression its type.
        return wanted == kind ? *this : (basic_fail(BASIC_TYPE_MISMATCH), *this);
    }
    return wanted == '%' ? basic_value(integer()) : wanted == '!' ? single(number()) : real(number());
}

std::string basic_value::written() const {
    // Moves the blank from the front to the back: " 5" becomes "5 ".
    return is_text() ? letters : printed().substr(1) + ' ';
}

std::string basic_value::printed() const {
    return is_text()    ? letters
           : is_whole() ? strprintf(" %d", whole)
                        : strprintf(" %.*f", decimals(fraction, kind == '!' ? 6 : 12), fraction);
}

char basic_type_of(const std::string& name) {
    const char last = name.empty() ? 0 : name.back();
    return last == '$' || last == '!' || last == '#' ? last : '%';
}
