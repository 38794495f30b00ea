#include "base/format.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <string_view>

namespace {

constexpr int NO_PRECISION = -1;
constexpr int LONGEST_TEXT = 10000;
constexpr int LARGEST_PRECISION = 128;                  // of a floating-point number
constexpr size_t NUMBER_SIZE = 320 + LARGEST_PRECISION; // 309 digits before the point

// Digits of a floating-point number, produced one at a time from a value scaled to 1..10.
struct decimal {
    double value;
    int exponent = 0;

    explicit decimal(double number) : value(number) {
        while (value >= 1e10) {
            value /= 1e10;
            exponent += 10;
        }
        while (value >= 10) {
            value /= 10;
            exponent++;
        }
        while (value != 0 && value <= 1e-10) {
            value *= 1e10;
            exponent -= 10;
        }
        while (value != 0 && value < 1) {
            value *= 10;
            exponent--;
        }
    }

    char next_digit() {
        const int digit = int(value);
        value = (value - digit) * 10;
        return char('0' + digit);
    }
};

struct number_text {
    char text[NUMBER_SIZE];
    size_t length = 0;

    void add(char character) { text[length++] = character; }
    void add(char character, int count) {
        for (; count > 0; count--) {
            add(character);
        }
    }

    // True when the carry left the first digit and a 1 was put in front.
    bool round_up() {
        for (size_t i = length; i-- > 0;) {
            if (text[i] == '.') {
                continue;
            }
            if (text[i] != '9') {
                text[i]++;
                return false;
            }
            text[i] = '0';
        }
        std::memmove(text + 1, text, length++);
        text[0] = '1';
        return true;
    }

    void remove_trailing_zeros() {
        if (!std::memchr(text, '.', length)) {
            return;
        }
        while (text[length - 1] == '0') {
            length--;
        }
        if (text[length - 1] == '.') {
            length--;
        }
    }
};

class formatter {
  public:
    formatter(xvformat_output output, void* context, va_list list, int limit)
        : send(output), sink(context), room(limit >= 5 ? limit - 5 : INT_MAX) {
        va_copy(arguments, list);
    }
    ~formatter() { va_end(arguments); }
    formatter(const formatter&) = delete;
    formatter& operator=(const formatter&) = delete;

    int run(const char* format) {
        for (;;) {
            if (count == room) {
                for (const char* mark = "...\n"; *mark; mark++, count++) {
                    send(*mark, sink);
                }
                return count;
            }
            if (!*format) {
                return count;
            }
            if (*format != '%') {
                put(*format++);
                continue;
            }
            format = convert(format + 1);
        }
    }

  private:
    enum length_kind { length_none, length_char, length_short, length_long, length_double };

    void put(char character) {
        if (count < room) {
            send(character, sink);
            count++;
        }
    }
    void put(std::string_view text) {
        for (const char character : text) {
            put(character);
        }
    }
    void fill(char character, int number) {
        for (; number > 0 && count < room; number--) {
            put(character);
        }
    }

    int read_number(const char*& format) {
        if (*format == '*') {
            format++;
            return va_arg(arguments, int);
        }
        int number = 0;
        for (; *format >= '0' && *format <= '9'; format++) {
            number = std::min(number, INT_MAX / 10 - 1) * 10 + (*format - '0');
        }
        return number;
    }

    const char* read_flags(const char* format) {
        left = zeros = alternate = false;
        sign = 0;
        for (;; format++) {
            switch (*format) {
            case '-':
                left = true;
                break;
            case '0':
                zeros = true;
                break;
            case '#':
                alternate = true;
                break;
            case '+':
                sign = '+';
                break;
            case ' ':
                sign = sign ? sign : ' ';
                break;
            default:
                return format;
            }
        }
    }

    const char* read_length(const char* format) {
        length = length_none;
        for (;; format++) {
            switch (*format) {
            case 'h':
                length = length == length_short ? length_char : length_short;
                break;
            case 'l':
            case 'z':
            case 'j':
            case 't':
                length = length_long;
                break;
            case 'L':
                length = length_double;
                break;
            default:
                return format;
            }
        }
    }

    const char* read_specification(const char* format) {
        format = read_flags(format);
        width = read_number(format);
        if (width < 0) {
            left = true;
            width = -std::max(width, -INT_MAX);
        }
        precision = NO_PRECISION;
        if (*format == '.') {
            format++;
            precision = std::max(read_number(format), NO_PRECISION);
        }
        return read_length(format);
    }

    // format stands behind the "%"; returns what follows the conversion.
    const char* convert(const char* format) {
        if (*format == '%') {
            put('%');
            return format + 1;
        }
        format = read_specification(format);
        switch (*format) {
        case 'd':
        case 'i':
            put_signed(next_signed());
            break;
        case 'u':
            put_unsigned(next_unsigned(), 10, false, "");
            break;
        case 'o':
            put_unsigned(next_unsigned(), 8, false, "0");
            break;
        case 'x':
            put_unsigned(next_unsigned(), 16, false, "0x");
            break;
        case 'X':
            put_unsigned(next_unsigned(), 16, true, "0X");
            break;
        case 'p':
            alternate = false;
            put_unsigned(uintptr_t(va_arg(arguments, void*)), 16, true, "");
            break;
        case 'c': {
            const char character = char(va_arg(arguments, int));
            put_field("", 0, {&character, 1});
            break;
        }
        case 's':
            put_text(va_arg(arguments, const char*));
            break;
        case 'n':
            store_count();
            break;
        case 'f':
        case 'e':
        case 'E':
        case 'g':
        case 'G':
            put_float(*format, length == length_double ? double(va_arg(arguments, long double))
                                                       : va_arg(arguments, double));
            break;
        default:
            put("???");
            return *format ? format + 1 : format;
        }
        return format + 1;
    }

    int64_t next_signed() {
        switch (length) {
        case length_char:
            return static_cast<signed char>(va_arg(arguments, int));
        case length_short:
            return short(va_arg(arguments, int));
        case length_none:
            return va_arg(arguments, int);
        default:
            return va_arg(arguments, int64_t);
        }
    }

    uint64_t next_unsigned() {
        switch (length) {
        case length_char:
            return static_cast<unsigned char>(va_arg(arguments, int));
        case length_short:
            return static_cast<unsigned short>(va_arg(arguments, int));
        case length_none:
            return va_arg(arguments, unsigned);
        default:
            return va_arg(arguments, uint64_t);
        }
    }

    void store_count() {
        switch (length) {
        case length_char:
            *va_arg(arguments, signed char*) = static_cast<signed char>(count);
            break;
        case length_short:
            *va_arg(arguments, short*) = short(count);
            break;
        case length_none:
            *va_arg(arguments, int*) = count;
            break;
        default:
            *va_arg(arguments, int64_t*) = count;
        }
    }

    // The field's text is the prefix, a number of zeros and the body; the sign stands before it.
    void put_field(std::string_view prefix, int zero_count, std::string_view body) {
        const int pad = width - int(prefix.size()) - zero_count - int(body.size()) - (sign ? 1 : 0);
        if (!left) {
            fill(' ', pad);
        }
        if (sign) {
            put(sign);
        }
        put(prefix);
        fill('0', zero_count);
        put(body);
        if (left) {
            fill(' ', pad);
        }
    }

    void put_text(const char* text) {
        if (!text) {
            text = "(null pointer)";
        }
        put_field("", 0, {text, strnlen(text, precision == NO_PRECISION ? LONGEST_TEXT : precision)});
    }

    void put_signed(int64_t value) {
        if (value < 0) {
            sign = '-';
        }
        put_unsigned(value < 0 ? -uint64_t(value) : uint64_t(value), 10, false, "");
    }

    void put_unsigned(uint64_t value, unsigned base, bool upper, const char* prefix) {
        const char* digits = upper ? "0123456789ABCDEF" : "0123456789abcdef";
        char text[24];
        char* const end = text + sizeof text;
        char* first = end;
        do {
            *--first = digits[value % base];
            value /= base;
        } while (value);
        if (precision == NO_PRECISION && zeros) {
            precision = width - (sign ? 1 : 0);
        }
        const int zero_count = std::max(precision - int(end - first), 0);
        const bool has_prefix = alternate && zero_count == 0 && *first != '0';
        put_field(has_prefix ? prefix : "", zero_count, {first, size_t(end - first)});
    }

    void put_float(char conversion, double value) {
        if (std::signbit(value)) {
            sign = '-';
            value = -value;
        }
        const bool upper = conversion == 'E' || conversion == 'G';
        if (!std::isfinite(value)) {
            put_field("", 0, std::isnan(value) ? (upper ? "NAN" : "nan") : (upper ? "INF" : "inf"));
            return;
        }
        if (precision == NO_PRECISION) {
            precision = 6;
        }
        precision = std::min(precision, LARGEST_PRECISION);

        number_text number;
        decimal source(value);
        if (conversion == 'f') {
            make_fixed(number, source, precision);
        } else if (conversion == 'e' || conversion == 'E') {
            make_exponent(number, source, precision, upper, false);
        } else {
            const int digits = std::max(precision, 1);
            if (source.exponent >= -4 && source.exponent < digits) {
                make_fixed(number, source, digits - 1 - source.exponent);
                if (!alternate) {
                    number.remove_trailing_zeros();
                }
            } else {
                make_exponent(number, source, digits - 1, upper, !alternate);
            }
        }
        const int room_for_zeros = width - int(number.length) - (sign ? 1 : 0);
        put_field("", zeros ? std::max(room_for_zeros, 0) : 0, {number.text, number.length});
    }

    void make_fixed(number_text& number, decimal& source, int places) {
        if (source.exponent >= 0) {
            for (int i = 0; i <= source.exponent; i++) {
                number.add(source.next_digit());
            }
        } else {
            number.add('0');
        }
        if (places > 0 || alternate) {
            number.add('.');
        }
        const int leading = source.exponent < 0 ? -source.exponent - 1 : 0;
        if (leading > places) {
            number.add('0', places); // too small to reach the last place, even rounded
            return;
        }
        number.add('0', leading);
        for (int i = leading; i < places; i++) {
            number.add(source.next_digit());
        }
        if (source.value >= 5) {
            number.round_up();
        }
    }

    void make_exponent(number_text& number, decimal& source, int places, bool upper, bool trim) {
        number.add(source.next_digit());
        if (places > 0 || alternate) {
            number.add('.');
        }
        for (int i = 0; i < places; i++) {
            number.add(source.next_digit());
        }
        if (source.value >= 5 && number.round_up()) {
            number.length--; // "10.00" becomes "1.000"
            if (number.length > 1) {
                std::swap(number.text[1], number.text[2]);
            }
            source.exponent++;
        }
        if (trim) {
            number.remove_trailing_zeros();
        }
        const int exponent = std::abs(source.exponent);
        number.add(upper ? 'E' : 'e');
        number.add(source.exponent < 0 ? '-' : '+');
        if (exponent >= 100) {
            number.add(char('0' + exponent / 100));
        }
        number.add(char('0' + exponent / 10 % 10));
        number.add(char('0' + exponent % 10));
    }

    xvformat_output send;
    void* sink;
    int room;
    int count = 0;
    va_list arguments;

    bool left = false;
    bool zeros = false;
    bool alternate = false;
    char sign = 0;
    int width = 0;
    int precision = NO_PRECISION;
    length_kind length = length_none;
};

struct bounded_buffer {
    char* next;
    char* last; // kept for the terminator
};

void store_bounded(char character, void* context) {
    auto& buffer = *static_cast<bounded_buffer*>(context);
    if (buffer.next < buffer.last) {
        *buffer.next++ = character;
    }
}

void store(char character, void* context) {
    *(*static_cast<char**>(context))++ = character;
}

} // namespace

int xvformat(const char* format, xvformat_output output, void* context, va_list arguments, int limit) {
    return formatter(output, context, arguments, limit).run(format);
}

int xsprintf(char* buffer, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length = xvformat(format, store, &buffer, arguments, 0);
    va_end(arguments);
    *buffer = 0;
    return length;
}

int xsnprintf(char* buffer, size_t size, const char* format, ...) {
    bounded_buffer bounded{buffer, size ? buffer + size - 1 : buffer};
    va_list arguments;
    va_start(arguments, format);
    const int length = xvformat(format, store_bounded, &bounded, arguments, 0);
    va_end(arguments);
    if (size) {
        *bounded.next = 0;
    }
    return length;
}

std::string strprintf(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    va_list again;
    va_copy(again, arguments);
    std::string text(std::max(std::vsnprintf(nullptr, 0, format, arguments), 0), '\0');
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    return text;
}
