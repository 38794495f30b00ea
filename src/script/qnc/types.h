#pragma once

// The types of the language. Sizes: char 1, short 2, int, long and pointers 4, float and double 8; members of
// a struct begin at multiples of 4.

#include "script/qnc/faults.h"

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

enum class type_kind : uint8_t {
    nothing, // void
    character,
    short_integer,
    integer, // long too
    real,
    pointer,
    array,
    record, // struct and union
    function,
};

struct script_type;

struct script_member {
    std::string name;
    const script_type* type;
    int offset;
};

struct script_record {
    std::string tag;
    bool is_union = false;
    bool is_complete = false;
    int size = 0;
    std::vector<script_member> members;

    const script_member* find(const std::string& name) const;
};

struct script_type {
    type_kind kind = type_kind::integer;
    bool is_unsigned = false;
    const script_type* of = nullptr; // what it points to, consists of or returns
    int count = 0;                   // of an array's elements; -1: as many as its initialiser has
    const script_record* record = nullptr;
    std::vector<const script_type*> takes; // what a function takes
    bool takes_more = false;               // "...", or nobody said what it takes
    bool is_handle = false;                // a stream's pointer, for which its number will do
    int depth = 0;                         // of types in each other

    bool is(type_kind wanted) const { return kind == wanted; }
    bool is_integer() const { return kind >= type_kind::character && kind <= type_kind::integer; }
    bool is_number() const { return kind >= type_kind::character && kind <= type_kind::real; }
    bool is_scalar() const { return is_number() || kind == type_kind::pointer; }
    int size() const; // 0 when it has none
};

bool same_type(const script_type* a, const script_type* b);                 // but for the sign of integers
const script_type* common_type(const script_type* a, const script_type* b); // of two numbers that meet

constexpr int round_up_to_4(int size) {
    return (size + 3) & ~3;
}

// Owns the types of one script.
class type_table {
  public:
    static const script_type* basic(type_kind kind, bool is_unsigned = false);
    const script_type* pointer_to(const script_type* target);
    const script_type* array_of(const script_type* element, int count);
    const script_type* function(const script_type* returned, std::vector<const script_type*> taken,
                                bool more);
    const script_type* handle();
    const script_type* of_record(const script_record* record);
    script_record* new_record(const std::string& tag, bool is_union);

  private:
    const script_type* add(script_type type);

    std::deque<script_type> types;
    std::deque<script_record> records;
};
