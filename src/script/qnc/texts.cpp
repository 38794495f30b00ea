// What scripts call of the C library for texts, memory and numbers, and the unit's own helpers for texts.

#include "base/text.h"
#include "script/qnc/run.h"

#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <iterator>

namespace {

uint32_t place(const host_value& value) {
    return uint32_t(value.number);
}

// Bytes of the script; a negative size is a fault as any other that leads outside.
uint8_t* bytes(script_run& run, const host_value& at, int32_t size) {
    return run.memory.at(place(at), uint32_t(size));
}

template <int (*FUNCTION)(int)> host_value character(script_run&, const host_value* a, int) {
    return host_number(FUNCTION(uint8_t(a[0].number)));
}

template <double (*FUNCTION)(double)> host_value real(script_run&, const host_value* a, int) {
    return host_real(FUNCTION(a[0].real));
}

host_value compare(int difference) {
    return host_number((difference > 0) - (difference < 0));
}

host_value copy_text(script_run& run, const host_value& to, const std::string& text) {
    run.memory.put_text(place(to), text);
    return to;
}

host_value strncpy_(script_run& run, const host_value* a, int) {
    const std::string text = run.memory.text(place(a[1])).substr(0, size_t(std::max(a[2].number, 0)));
    uint8_t* const to = bytes(run, a[0], a[2].number);
    memset(to, 0, size_t(a[2].number));
    memcpy(to, text.data(), text.size());
    return a[0];
}

host_value found(const host_value& text, size_t at) {
    return host_address(at == std::string::npos ? 0 : place(text) + uint32_t(at));
}

host_value strchr_(script_run& run, const host_value* a, int) {
    const std::string text = run.memory.text(place(a[0]));
    return found(a[0], std::string_view(text.c_str(), text.size() + 1).find(char(a[1].number)));
}

host_value strrchr_(script_run& run, const host_value* a, int) {
    const std::string text = run.memory.text(place(a[0]));
    return found(a[0], std::string_view(text.c_str(), text.size() + 1).rfind(char(a[1].number)));
}

host_value memchr_(script_run& run, const host_value* a, int) {
    const std::string_view where(reinterpret_cast<const char*>(bytes(run, a[0], a[2].number)),
                                 size_t(a[2].number));
    return found(a[0], where.find(char(a[1].number)));
}

// The next piece between separators; what is left is kept in "rest".
host_value next_piece(script_run& run, uint32_t from, const host_value& separators, uint32_t& rest) {
    const uint32_t start = from ? from : rest;
    if (start == 0) {
        return host_address(0);
    }
    const std::string text = run.memory.text(start), set = run.memory.text(place(separators));
    const size_t begin = text.find_first_not_of(set);
    if (begin == std::string::npos) {
        rest = 0;
        return host_address(0);
    }
    const size_t end = text.find_first_of(set, begin);
    rest = 0;
    if (end != std::string::npos) {
        *run.memory.at(start + uint32_t(end), 1) = 0;
        rest = start + uint32_t(end) + 1;
    }
    return host_address(start + uint32_t(begin));
}

struct rest_of_text {
    uint32_t place = 0;
};

host_value strtok_(script_run& run, const host_value* a, int) {
    return next_piece(run, place(a[0]), a[1], run.part<rest_of_text>().place);
}

host_value strtok_r_(script_run& run, const host_value* a, int) {
    uint32_t rest;
    memcpy(&rest, bytes(run, a[2], 4), 4);
    const host_value piece = next_piece(run, place(a[0]), a[1], rest);
    memcpy(bytes(run, a[2], 4), &rest, 4);
    return piece;
}

template <std::string (*FUNCTION)(std::string_view)>
host_value with_case(script_run& run, const host_value* a, int count) {
    std::string text = run.memory.text(place(a[1]));
    if (count > 2) {
        text = text.substr(0, size_t(std::max(a[2].number, 0)));
    }
    return copy_text(run, a[0], FUNCTION(text));
}

template <size_t (*FUNCTION)(std::string&)> host_value trim(script_run& run, const host_value* a, int) {
    std::string text = run.memory.text(place(a[0]));
    const int32_t removed = int32_t(FUNCTION(text));
    copy_text(run, a[0], text);
    return host_number(removed);
}

template <size_t (*FUNCTION)(std::string&, std::string_view)>
host_value strip(script_run& run, const host_value* a, int) {
    std::string text = run.memory.text(place(a[0]));
    const int32_t removed = int32_t(FUNCTION(text, run.memory.text(place(a[1]))));
    copy_text(run, a[0], text);
    return host_number(removed);
}

host_value strpad(script_run& run, const host_value* a, int) {
    std::string text = run.memory.text(place(a[0]));
    const size_t before = text.size();
    bytes(run, a[0], a[1].number); // there must be room for all of it
    str_pad_right(text, char(a[2].number), size_t(std::max(a[1].number, 0)));
    copy_text(run, a[0], text);
    return host_number(int32_t(before));
}

// "*" any run of characters, "?" any one, "[a-z]" one of a set, "[!a-z]" one outside of it
bool matches(std::string_view text, std::string_view pattern, bool ignore_case) {
    const auto same = [&](char c) { return ignore_case ? lower_case(c) : c; };
    size_t at = 0, next = 0, star = std::string_view::npos, retry = 0;
    while (at < text.size()) {
        bool fits = false;
        size_t length = 1;
        if (next < pattern.size() && pattern[next] == '*') {
            star = next++;
            retry = at;
            continue;
        }
        const size_t end = next < pattern.size() && pattern[next] == '[' ? pattern.find(']', next + 2)
                                                                         : std::string_view::npos;
        if (end != std::string_view::npos) {
            const bool inverse = pattern[next + 1] == '!' || pattern[next + 1] == '^';
            for (size_t i = next + 1 + inverse; i < end; i++) {
                const bool is_range = i + 2 < end && pattern[i + 1] == '-';
                fits |= same(text[at]) >= same(pattern[i]) &&
                        same(text[at]) <= same(pattern[is_range ? i + 2 : i]);
                i += is_range ? 2 : 0;
            }
            fits = fits != inverse;
            length = end + 1 - next;
        } else if (next < pattern.size()) {
            fits = pattern[next] == '?' || same(pattern[next]) == same(text[at]);
        }
        if (fits) {
            at++;
            next += length;
        } else if (star != std::string_view::npos) { // the last "*" takes one more
            next = star + 1;
            at = ++retry;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', next) == std::string_view::npos;
}

host_value match(script_run& run, const host_value* a, int) {
    return host_number(matches(run.memory.text(place(a[0])), run.memory.text(place(a[1])), a[2].number != 0));
}

host_value submatch(script_run& run, const host_value* a, int) {
    const std::string text = run.memory.text(place(a[0]));
    std::string pattern = run.memory.text(place(a[1]));
    pattern.erase(0, std::min(pattern.find_first_not_of("?*%\\"), pattern.size()));
    if (pattern.empty()) {
        return a[0];
    }
    for (size_t at = 0; at < text.size(); at++) {
        const bool begins =
            a[2].number ? tolower(uint8_t(text[at])) == tolower(uint8_t(pattern[0])) : text[at] == pattern[0];
        if (begins && matches(text.substr(at), pattern + '*', a[2].number != 0)) {
            return found(a[0], at);
        }
    }
    return host_address(0);
}

std::string number_text(script_run& run, const host_value& from) {
    if (from.number == 0) {
        throw script_fault{INCOMPATIBLE_POINTERS, {}};
    }
    return run.memory.text(place(from));
}

const host_function TEXTS[] = {
    {"memcmp", "ppi", 'i',
     [](script_run& run, const host_value* a, int) {
         return compare(
             memcmp(bytes(run, a[0], a[2].number), bytes(run, a[1], a[2].number), size_t(a[2].number)));
     }},
    {"memcpy", "ppi", 'p',
     [](script_run& run, const host_value* a, int) {
         memmove(bytes(run, a[0], a[2].number), bytes(run, a[1], a[2].number), size_t(a[2].number));
         return a[0];
     }},
    {"memset", "pii", 'p',
     [](script_run& run, const host_value* a, int) {
         memset(bytes(run, a[0], a[2].number), a[1].number, size_t(a[2].number));
         return a[0];
     }},
    {"memchr", "pii", 'p', memchr_},
    {"strcmp", "pp", 'i',
     [](script_run& run, const host_value* a, int) {
         return compare(run.memory.text(place(a[0])).compare(run.memory.text(place(a[1]))));
     }},
    {"strncmp", "ppi", 'i',
     [](script_run& run, const host_value* a, int) {
         const size_t size = size_t(std::max(a[2].number, 0));
         return compare(run.memory.text(place(a[0]))
                            .substr(0, size)
                            .compare(run.memory.text(place(a[1])).substr(0, size)));
     }},
    {"stricmp", "pp", 'i',
     [](script_run& run, const host_value* a, int) {
         return compare(str_icmp(run.memory.text(place(a[0])), run.memory.text(place(a[1]))));
     }},
    {"strcpy", "pp", 's',
     [](script_run& run, const host_value* a, int) {
         return copy_text(run, a[0], run.memory.text(place(a[1])));
     }},
    {"strncpy", "ppi", 's', strncpy_},
    {"strcat", "pp", 's',
     [](script_run& run, const host_value* a, int) {
         return copy_text(run, a[0], run.memory.text(place(a[0])) + run.memory.text(place(a[1])));
     }},
    {"strncat", "ppi", 's',
     [](script_run& run, const host_value* a, int) {
         return copy_text(run, a[0],
                          run.memory.text(place(a[0])) +
                              run.memory.text(place(a[1])).substr(0, size_t(std::max(a[2].number, 0))));
     }},
    {"strlen", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(int32_t(run.memory.text(place(a[0])).size()));
     }},
    {"strchr", "pi", 's', strchr_},
    {"strrchr", "pi", 's', strrchr_},
    {"strstr", "pp", 's',
     [](script_run& run, const host_value* a, int) {
         return found(a[0], run.memory.text(place(a[0])).find(run.memory.text(place(a[1]))));
     }},
    {"strtok", "pp", 's', strtok_},
    {"strtok_r", "ppp", 's', strtok_r_},
    {"str_tolower", "pp", 's', with_case<str_copy_lower>},
    {"str_toupper", "pp", 's', with_case<str_copy_upper>},
    {"strn_tolower", "ppi", 's', with_case<str_copy_lower>},
    {"strn_toupper", "ppi", 's', with_case<str_copy_upper>},
    {"strpad", "pii", 'i', strpad},
    {"strtrim", "p", 'i', trim<str_trim_right>},
    {"strtriml", "p", 'i', trim<str_trim_left>},
    {"strtrimlr", "p", 'i', trim<str_trim>},
    {"strtrims", "pp", 'i', strip<str_strip_right_set>},
    {"strtrimsl", "pp", 'i', strip<str_strip_left_set>},
    {"strtrimslr", "pp", 'i', strip<str_strip_set>},
    {"match", "ppi", 'i', match},
    {"submatch", "ppi", 's', submatch},
    {"isdigit", "i", 'i', character<isdigit>},
    {"isupper", "i", 'i', character<isupper>},
    {"islower", "i", 'i', character<islower>},
    {"isalpha", "i", 'i', character<isalpha>},
    {"isalnum", "i", 'i', character<isalnum>},
    {"isprint", "i", 'i', character<isprint>},
    {"isspace", "i", 'i', character<isspace>},
    {"toupper", "i", 'i', character<toupper>},
    {"tolower", "i", 'i', character<tolower>},
};

const host_function NUMBERS[] = {
    {"atof", "p", 'd',
     [](script_run& run, const host_value* a, int) {
         return host_real(strtod(number_text(run, a[0]).c_str(), nullptr));
     }},
    {"atoi", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(int32_t(strtoll(number_text(run, a[0]).c_str(), nullptr, 10)));
     }},
    {"atol", "p", 'l',
     [](script_run& run, const host_value* a, int) {
         return host_number(int32_t(strtoll(number_text(run, a[0]).c_str(), nullptr, 10)));
     }},
    {"abs", "i", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(a[0].number < 0 ? int32_t(-uint32_t(a[0].number)) : a[0].number);
     }},
    {"acos", "d", 'd', real<acos>},
    {"asin", "d", 'd', real<asin>},
    {"atan", "d", 'd', real<atan>},
    {"ceil", "d", 'd', real<ceil>},
    {"cos", "d", 'd', real<cos>},
    {"cosh", "d", 'd', real<cosh>},
    {"exp", "d", 'd', real<exp>},
    {"fabs", "d", 'd', real<fabs>},
    {"floor", "d", 'd', real<floor>},
    {"sin", "d", 'd', real<sin>},
    {"sinh", "d", 'd', real<sinh>},
    {"sqrt", "d", 'd', real<sqrt>},
    {"tan", "d", 'd', real<tan>},
    {"tanh", "d", 'd', real<tanh>},
    {"log", "d", 'd', real<log>},
    {"log10", "d", 'd', real<log10>},
    {"pow", "dd", 'd',
     [](script_run&, const host_value* a, int) { return host_real(pow(a[0].real, a[1].real)); }},
    {"atan2", "dd", 'd',
     [](script_run&, const host_value* a, int) { return host_real(atan2(a[0].real, a[1].real)); }},
    {"rand", "", 'i',
     [](script_run& run, const host_value*, int) { return host_number(int32_t(run.random() & 0x7FFFFFFF)); }},
    {"srand", "i", '-',
     [](script_run& run, const host_value* a, int) {
         run.random.seed(uint32_t(a[0].number));
         return host_value{};
     }},
    {"malloc", "i", 'p',
     [](script_run& run, const host_value* a, int) {
         return host_address(run.memory.allocate(uint32_t(a[0].number)));
     }},
    {"calloc", "ii", 'p',
     [](script_run& run, const host_value* a, int) {
         const int64_t size = int64_t(a[0].number) * a[1].number;
         const uint32_t block =
             size < 0 || size > script_memory::WINDOW ? 0 : run.memory.allocate(uint32_t(size));
         if (block) {
             memset(run.memory.at(block, uint32_t(size)), 0, size_t(size));
         }
         return host_address(block);
     }},
    {"free", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         if (a[0].number && !run.memory.release(place(a[0]))) {
             throw script_fault{NOT_AN_ADDRESS, {}};
         }
         return host_number(0);
     }},
};

} // namespace

const host_functions TEXT_FUNCTIONS = {TEXTS, std::size(TEXTS)};
const host_functions NUMBER_FUNCTIONS = {NUMBERS, std::size(NUMBERS)};
