// printf() and scanf() with the arguments of a script, of which only the kinds are known.

#include "base/format.h"
#include "script/qnc/run.h"

#include <algorithm>
#include <climits>
#include <cstdlib>
#include <cstring>

namespace {

constexpr int WIDEST = 4096;

bool is_digit(int c) {
    return c >= '0' && c <= '9';
}

class formatter {
  public:
    formatter(script_run& used, const host_value* given, int number, int format)
        : run(used), arguments(given), count(number), next(format + 1),
          pattern(used.memory.text(uint32_t(given[format].number))) {}

    std::string text() {
        for (size_t at = 0; at < pattern.size();) {
            const size_t end = std::min(pattern.find('%', at), pattern.size());
            result.append(pattern, at, end - at);
            at = end < pattern.size() ? put(end + 1) : end;
            if (result.size() > script_memory::WINDOW) {
                throw script_fault{OUT_OF_MEMORY, {}};
            }
        }
        return std::move(result);
    }

  private:
    const host_value& take() {
        if (next >= count) {
            throw script_fault{ARGUMENT_MISMATCH, {}};
        }
        return arguments[next++];
    }

    int32_t number() {
        const host_value& value = take();
        return value.kind == type_kind::real ? int32_t(int64_t(std::clamp(value.real, -9e18, 9e18)))
                                             : value.number;
    }

    int size(size_t& at) {
        if (pattern[at] == '*') {
            at++;
            return std::clamp(number(), -WIDEST, WIDEST);
        }
        int size = 0;
        for (; is_digit(pattern[at]); at++) {
            size = std::min(size * 10 + pattern[at] - '0', WIDEST);
        }
        return size;
    }

    // One conversion behind its "%"; where the text goes on
    size_t put(size_t at) {
        std::string spec = "%";
        while (pattern[at] && strchr("-+ #0", pattern[at])) {
            spec += pattern[at++];
        }
        spec += "*.*";
        const int width = size(at);
        int precision = -1;
        if (pattern[at] == '.') {
            precision = size(++at);
        }
        while (pattern[at] && strchr("hlLqjzt", pattern[at])) {
            at++;
        }
        const char kind = pattern[at];
        if (!kind) {
            return at;
        }
        switch (kind) {
        case 'd':
        case 'i':
        case 'u':
        case 'x':
        case 'X':
        case 'o':
        case 'c':
            result += strprintf((spec + kind).c_str(), width, precision, number());
            break;
        case 'p':
            result += strprintf("0x%x", uint32_t(number()));
            break;
        case 'e':
        case 'E':
        case 'f':
        case 'F':
        case 'g':
        case 'G': {
            const host_value& value = take();
            const double real = value.kind == type_kind::real ? value.real : value.number;
            result += strprintf((spec + kind).c_str(), width, precision, real);
            break;
        }
        case 's': {
            const int32_t place = number();
            const std::string text = place ? run.memory.text(uint32_t(place)) : "(null)";
            result += strprintf((spec + 's').c_str(), width, precision, text.c_str());
            break;
        }
        case 'n': {
            const int32_t written = int32_t(result.size());
            memcpy(run.memory.at(uint32_t(number()), 4), &written, 4);
            break;
        }
        default:
            result += kind;
            break;
        }
        return at + 1;
    }

    script_run& run;
    const host_value* arguments;
    const int count;
    int next;
    const std::string pattern;
    std::string result;
};

bool is_space(int c) {
    return c == ' ' || (c >= '\t' && c <= '\r');
}

class reader {
  public:
    reader(script_run& used, const host_value* given, int number, int format,
           const std::function<int()>& source, const std::function<void(int)>& back)
        : run(used), arguments(given), count(number), argument(format + 1), get(source), put_back(back),
          pattern(used.memory.text(uint32_t(given[format].number))) {}

    int scan() {
        ahead = get();
        const bool was_empty = ahead == EOF;
        size_t at = 0;
        while (at < pattern.size() && step(at)) {
        }
        if (ahead != EOF) {
            put_back(ahead);
        }
        return was_empty || (done == 0 && ended) ? EOF : done;
    }

  private:
    void advance() { ahead = get(); }

    void skip_spaces() {
        while (is_space(ahead)) {
            advance();
        }
    }

    bool step(size_t& at) {
        const char c = pattern[at++];
        if (is_space(c)) {
            skip_spaces();
            return true;
        }
        if (c != '%' || pattern[at] == '%') {
            at += c == '%';
            if (ahead != uint8_t(c)) {
                return false;
            }
            advance();
            return true;
        }
        const bool ignored = pattern[at] == '*';
        at += ignored;
        int width = 0;
        for (; is_digit(pattern[at]); at++) {
            width = std::min(width * 10 + pattern[at] - '0', WIDEST);
        }
        int size = 4;
        for (; pattern[at] && strchr("hlL", pattern[at]); at++) {
            size = pattern[at] == 'h' ? size / 2 : 4;
        }
        const char kind = pattern[at];
        at += kind != 0;
        std::string set;
        if (kind == '[') {
            const size_t end = pattern.find(']', at + 1 + (pattern[at] == '^'));
            set = pattern.substr(at, end - at);
            at = end == std::string::npos ? pattern.size() : end + 1;
        }
        if (kind != 'c' && kind != '[') {
            skip_spaces();
        }
        if (ahead == EOF) {
            ended = true;
            return false;
        }
        return take(kind, width, size, set, ignored);
    }

    template <class Accept> std::string collect(int width, Accept accept) {
        std::string text;
        while (ahead != EOF && (width == 0 || int(text.size()) < width) && accept(ahead, text)) {
            text += char(ahead);
            advance();
        }
        return text;
    }

    static bool in_set(const std::string& set, int c) {
        const bool inverse = set.starts_with('^');
        for (size_t i = inverse; i < set.size(); i++) {
            const bool is_range = i + 2 < set.size() && set[i + 1] == '-';
            if (is_range ? c >= uint8_t(set[i]) && c <= uint8_t(set[i + 2]) : c == uint8_t(set[i])) {
                return !inverse;
            }
            i += is_range ? 2 : 0;
        }
        return inverse;
    }

    bool take(char kind, int width, int size, const std::string& set, bool ignored) {
        std::string text;
        switch (kind) {
        case 's':
        case '[':
            text = collect(width, [&](int c, const std::string&) {
                return kind == 's' ? !is_space(c) : in_set(set, c);
            });
            return !text.empty() && store(text.c_str(), text.size() + 1, ignored);
        case 'c':
            text = collect(std::max(width, 1), [](int, const std::string&) { return true; });
            return store(text.data(), text.size(), ignored);
        case 'e':
        case 'f':
        case 'g': {
            text = collect(width, [](int c, const std::string& before) {
                return is_digit(c) || c == '.' || (c | 0x20) == 'e' ||
                       ((c == '-' || c == '+') && (before.empty() || (before.back() | 0x20) == 'e'));
            });
            char* end;
            const double value = strtod(text.c_str(), &end);
            return end != text.c_str() && store(&value, 8, ignored);
        }
        case 'd':
        case 'i':
        case 'u':
        case 'x':
        case 'X':
        case 'o': {
            const int base = kind == 'i' ? 0 : kind == 'o' ? 8 : (kind | 0x20) == 'x' ? 16 : 10;
            text = collect(width, [&](int c, const std::string& before) {
                const bool hex = base == 16 || (base == 0 && before.size() > 1);
                return is_digit(c) || (before.empty() && (c == '-' || c == '+')) ||
                       (hex && (c | 0x20) >= 'a' && (c | 0x20) <= 'f') ||
                       ((c | 0x20) == 'x' && (base == 16 || base == 0) && before.ends_with('0') &&
                        before.size() <= 2);
            });
            char* end;
            const int32_t value = int32_t(strtoll(text.c_str(), &end, base));
            return end != text.c_str() && store(&value, size_t(size), ignored);
        }
        default:
            return false;
        }
    }

    bool store(const void* value, size_t size, bool ignored) {
        if (ignored) {
            return true;
        }
        if (argument >= count) {
            throw script_fault{ARGUMENT_MISMATCH, {}};
        }
        memcpy(run.memory.at(uint32_t(arguments[argument++].number), uint32_t(size)), value, size);
        done++;
        return true;
    }

    script_run& run;
    const host_value* arguments;
    const int count;
    int argument;
    const std::function<int()>& get;
    const std::function<void(int)>& put_back;
    const std::string pattern;
    int ahead = EOF;
    int done = 0;
    bool ended = false;
};

} // namespace

std::string script_format(script_run& run, const host_value* arguments, int count, int format) {
    return formatter(run, arguments, count, format).text();
}

int script_scan(script_run& run, const host_value* arguments, int count, int format,
                const std::function<int()>& next, const std::function<void(int)>& put_back) {
    return reader(run, arguments, count, format, next, put_back).scan();
}
