#include "script/qnc/types.h"

#include <algorithm>
#include <utility>

const script_member* script_record::find(const std::string& name) const {
    const auto found = std::ranges::find(members, name, &script_member::name);
    return found == members.end() ? nullptr : &*found;
}

int script_type::size() const {
    switch (kind) {
    case type_kind::character:
        return 1;
    case type_kind::short_integer:
        return 2;
    case type_kind::integer:
    case type_kind::pointer:
        return 4;
    case type_kind::real:
        return 8;
    case type_kind::array:
        return count < 0 ? 0 : count * of->size();
    case type_kind::record:
        return record->size;
    default:
        return 0;
    }
}

bool same_type(const script_type* a, const script_type* b) {
    if (a == b) {
        return true;
    }
    if (a->kind != b->kind || a->record != b->record) {
        return false;
    }
    if (a->of && !same_type(a->of, b->of)) {
        return false;
    }
    return !a->is(type_kind::function) || a->takes_more || b->takes_more ||
           std::ranges::equal(a->takes, b->takes, same_type);
}

const script_type* common_type(const script_type* a, const script_type* b) {
    if (a->is(type_kind::real) || b->is(type_kind::real)) {
        return type_table::basic(type_kind::real);
    }
    const auto needs_unsigned = [](const script_type* type) { // shorter ones fit into an int
        return type->is(type_kind::integer) && type->is_unsigned;
    };
    return type_table::basic(type_kind::integer, needs_unsigned(a) || needs_unsigned(b));
}

const script_type* type_table::basic(type_kind kind, bool is_unsigned) {
    static const std::vector<script_type> TYPES = [] {
        std::vector<script_type> made;
        for (const bool without_sign : {false, true}) {
            for (int each = 0; each <= int(type_kind::real); each++) {
                made.push_back({.kind = type_kind(each), .is_unsigned = without_sign, .takes = {}});
            }
        }
        return made;
    }();
    return &TYPES[size_t(kind) + (is_unsigned ? TYPES.size() / 2 : 0)];
}

const script_type* type_table::add(script_type type) {
    type.depth = type.of ? type.of->depth + 1 : 0;
    for (const script_type* taken : type.takes) {
        type.depth = std::max(type.depth, taken->depth + 1);
    }
    return &types.emplace_back(std::move(type));
}

const script_type* type_table::pointer_to(const script_type* target) {
    return add({.kind = type_kind::pointer, .of = target, .takes = {}});
}

const script_type* type_table::array_of(const script_type* element, int count) {
    return add({.kind = type_kind::array, .of = element, .count = count, .takes = {}});
}

const script_type* type_table::function(const script_type* returned, std::vector<const script_type*> taken,
                                        bool more) {
    return add({.kind = type_kind::function, .of = returned, .takes = std::move(taken), .takes_more = more});
}

const script_type* type_table::handle() {
    return add({.kind = type_kind::pointer, .of = basic(type_kind::nothing), .takes = {}, .is_handle = true});
}

const script_type* type_table::of_record(const script_record* record) {
    return add({.kind = type_kind::record, .record = record, .takes = {}});
}

script_record* type_table::new_record(const std::string& tag, bool is_union) {
    return &records.emplace_back(script_record{.tag = tag, .is_union = is_union, .members = {}});
}
