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

// The C library rounds a tie to the even digit, the system up: then the next larger value is printed.
double without_tie(char conversion, int precision, double value) {
    constexpr int DIGITS = 64; // no other value is so near a tie that these don't tell it from one
    const bool fixed = conversion == 'f';
    const bool shortest = conversion == 'g' || conversion == 'G';
    const int places = shortest ? std::max(precision, 1) - 1 : precision;
    char text[NUMBER_SIZE + DIGITS];
    std::snprintf(text, sizeof text, fixed ? "%.*f" : "%.*e", places + DIGITS, value);
    const char* point = std::strchr(text, '.');
    const std::string_view rest = point ? std::string_view(point + 1 + places, DIGITS) : "";
    const bool tie = rest.starts_with('5') && rest.find_first_not_of('0', 1) == rest.npos;
    return tie ? std::nextafter(value, INFINITY) : value;
}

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
            put_unsigned('u', next_unsigned(), "");
            break;
        case 'o':
            put_unsigned('o', next_unsigned(), "0");
            break;
        case 'x':
            put_unsigned('x', next_unsigned(), "0x");
            break;
        case 'X':
            put_unsigned('X', next_unsigned(), "0X");
            break;
        case 'p':
            alternate = false;
            put_unsigned('X', uintptr_t(va_arg(arguments, void*)), "");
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
        put_unsigned('u', value < 0 ? -uint64_t(value) : uint64_t(value), "");
    }

    void put_unsigned(char conversion, uint64_t value, std::string_view prefix) {
        const char pattern[] = {'%', 'l', 'l', conversion, 0};
        char digits[24];
        const int size =
            std::snprintf(digits, sizeof digits, pattern, static_cast<unsigned long long>(value));
        if (precision == NO_PRECISION && zeros) {
            precision = width - (sign ? 1 : 0);
        }
        const int zero_count = std::max(precision - size, 0);
        const bool has_prefix = alternate && zero_count == 0 && digits[0] != '0';
        put_field(has_prefix ? prefix : "", zero_count, {digits, size_t(size)});
    }

    void put_float(char conversion, double value) {
        if (std::signbit(value)) {
            sign = '-';
            value = -value;
        }
        precision = precision == NO_PRECISION ? 6 : std::min(precision, LARGEST_PRECISION);
        const char plain[] = {'%', '.', '*', conversion, 0};
        const char with_point[] = {'%', '#', '.', '*', conversion, 0};
        char digits[NUMBER_SIZE];
        const int size = std::snprintf(digits, sizeof digits, alternate ? with_point : plain, precision,
                                       without_tie(conversion, precision, value));
        const int room_for_zeros = width - size - (sign ? 1 : 0);
        put_field("", zeros && std::isfinite(value) ? std::max(room_for_zeros, 0) : 0,
                  {digits, size_t(size)});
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

} // namespace

int xvformat(const char* format, xvformat_output output, void* context, va_list arguments, int limit) {
    return formatter(output, context, arguments, limit).run(format);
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
