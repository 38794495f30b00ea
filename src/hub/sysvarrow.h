#pragma once

// What a row of hub/sysvar.h can hold.

#include "hub/sysvarstorage.h"

#include <functional>
#include <initializer_list>
#include <optional>
#include <type_traits>
#include <vector>

enum sv_type : uint32_t {
    SV_INT = 1,
    SV_UINT = 2,
    SV_SHORT = 3,
    SV_USHORT = 4,
    SV_CHAR = 5,
    SV_UCHAR = 6,
    SV_INT8 = 7,
    SV_UINT8 = 8,
    SV_STRING = 9,
    SV_USTRING = 10,
    SV_ACTION = 11,
    SV_IP_NUMBER = 12, // shown as one number
    SV_F_UINT = 13,
    SV_F_UINT_ARRAY = 14,
    SV_F_STRING = 15,
    SV_IP_TEXT = 16, // shown dotted
    SV_HEX = 17,
};

enum sv_flag : uint32_t {
    SV_NO_STORE = 0x1000,
    SV_INDEXED = 0x2000,
    SV_NO_ECHO = 0x4000, // the value is never shown
    SV_READ_ONLY = 0x8000,
    SV_STICKY = 0x10000,
    SV_INDEXED_WHOLE = 0x20000, // an array whose callback runs once for a whole text
    SV_PERIPHERAL = 0x40000,
    SV_VOLATILE = 0x80000,
    SV_MAY_WAIT = 0x100000, // what a change calls may wait for a network, a disk or a device
    SV_PRIVATE = 0x400000,  // an account that lacks cameras isn't shown it
};
constexpr sv_flag operator|(sv_flag a, sv_flag b) {
    return sv_flag(uint32_t(a) | uint32_t(b));
}

// Which numbers a variable takes, and what becomes of others: unless said otherwise they are refused, and the
// value stays.
class sv_limits {
  public:
    sv_limits(int64_t lowest, int64_t highest) : least(lowest), most(highest) {}
    sv_limits(std::initializer_list<int64_t> numbers);

    sv_limits cut() const;                    // to the nearest that is taken
    sv_limits otherwise(int64_t value) const; // becomes this value
    std::optional<int64_t> admit(int64_t number) const;
    std::string text() const; // "1 to 60", or "3, 4"

  private:
    int64_t least;
    int64_t most;
    std::vector<int64_t> choices; // all between the two when empty
    enum { refused, cut_off, replaced } outside = refused;
    int64_t replacement = 0;
};
inline sv_limits sv_within(int64_t least, int64_t most) {
    return sv_limits(least, most);
}
inline sv_limits sv_one_of(std::initializer_list<int64_t> numbers) {
    return sv_limits(numbers);
}
inline const sv_limits sv_on_off = sv_within(0, 1);

// Which texts a variable takes; the others are refused. Saved texts are taken without asking, since what they
// name may come later.
struct sv_test {
    std::function<bool(const std::string& text)> suits;
};
sv_test sv_one_of_texts(std::vector<std::string> texts); // in any letter case

template <class T> inline constexpr sv_type sv_type_of = sv_type(0);
template <> inline constexpr sv_type sv_type_of<int32_t> = SV_INT;
template <> inline constexpr sv_type sv_type_of<uint32_t> = SV_UINT;
template <> inline constexpr sv_type sv_type_of<int16_t> = SV_SHORT;
template <> inline constexpr sv_type sv_type_of<uint16_t> = SV_USHORT;
template <> inline constexpr sv_type sv_type_of<int8_t> = SV_INT8;
template <> inline constexpr sv_type sv_type_of<uint8_t> = SV_UINT8;

// Where a value is: in a module's storage, which lives as long as the program, or behind functions.
struct sv_storage {
    sv_type type = SV_INT;
    int count = 1;
    bool array = false;
    void* storage = nullptr; // std::atomic numbers, or a sv_text_store
    std::function<uint32_t(int)> get_number;
    std::function<void(int, uint32_t)> set_number;
    std::function<std::string()> get_text;
    std::function<void(std::string_view)> set_text; // or does an action

    sv_storage(sv_type kind, void* first, int elements, bool is_array)
        : type(kind), count(elements), array(is_array), storage(first) {}
    template <class T> sv_storage(std::atomic<T>& value) : sv_storage(sv_type_of<T>, &value, 1, false) {
        static_assert(sv_type_of<T> != 0, "a variable is a number of 8, 16 or 32 bits or a text");
    }
    template <class T, size_t COUNT>
    sv_storage(sv_array<T, COUNT>& values) : sv_storage(sv_type_of<T>, values.data(), int(COUNT), true) {
        static_assert(sv_type_of<T> != 0, "a variable is a number of 8, 16 or 32 bits or a text");
    }
    sv_storage(sv_text_store& text) : sv_storage(SV_STRING, &text, text.count(), text.count() > 1) {}
};

// Only some of an array's elements.
template <class T, size_t COUNT> sv_storage sv_part(sv_array<T, COUNT>& values, int first, int count) {
    return {sv_type_of<T>, &values[size_t(first)], count, true};
}
// An IPv4 address in host order, shown as one number or dotted.
sv_storage sv_ip_number(std::atomic<uint32_t>& address);
sv_storage sv_ip_number(std::function<uint32_t()> get, std::function<void(uint32_t)> set);
sv_storage sv_ip_text(std::atomic<uint32_t>& address);
sv_storage sv_ip_text(std::function<uint32_t()> get, std::function<void(uint32_t)> set);
// Bytes shown as two hexadecimal digits each: all of the store's size, at most 32.
sv_storage sv_hex(sv_text_store& bytes);

// Values without storage of their own. Without a setter they are read only; a setter only stores, so that
// what takes time belongs into the function for changes.
sv_storage sv_get(std::function<uint32_t()> get, std::function<void(uint32_t)> set = {});
sv_storage sv_get_array(int count, std::function<uint32_t(int)> get,
                        std::function<void(int, uint32_t)> set = {});
sv_storage sv_get_text(std::function<std::string()> get, std::function<void(std::string_view)> set = {});
sv_storage sv_action(std::function<void(std::string_view)> action); // whatever is set is done

// What is kept of a text that is set, such as one without the password in it.
struct sv_keeps {
    std::function<std::string(int index, const std::string& text)> of;
};

// Called after a value was set as text, with the element's index (0 for a scalar, -1 when a SV_INDEXED_WHOLE
// variable was set). Settings as text are made one after the other, so it may read and set variables, but
// must not wait. With SV_MAY_WAIT it runs soon afterwards, on a task that does one after the other what was
// set in a group; several changes may then be one call.
using sv_changed = std::function<void(int index)>;

struct sv_row : sv_storage {
    std::string name;
    uint32_t flags = 0;
    std::optional<int64_t> number; // the default, for each element of an array
    std::optional<std::string> text;
    std::optional<mask64> members;
    std::optional<sv_limits> limits;
    sv_test test;
    sv_keeps keeps;
    sv_changed changed;

    template <class... REST>
    sv_row(std::string_view variable, const sv_storage& value, const REST&... rest)
        : sv_storage(value), name(variable) {
        (take(rest), ...);
    }

  private:
    void take(sv_flag flag) { flags |= flag; }
    void take(mask64 mask) { members = mask; }
    void take(const sv_limits& taken) { limits = taken; }
    void take(const sv_test& taken) { test = taken; }
    void take(const sv_keeps& taken) { keeps = taken; }
    template <class T> void take(const T& rest) {
        if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
            number = int64_t(rest);
        } else if constexpr (std::is_convertible_v<T, std::string_view>) {
            text = std::string_view(rest);
        } else if constexpr (std::is_invocable_v<T, int>) {
            changed = rest;
        } else {
            changed = [rest](int) { rest(); };
        }
    }
};
