/*
 * Keeps the variables of BASIC programs as shared objects in scopes, one global and one handed in
 * by the caller, and counts the memory they take. Variables come into being through make(), either
 * on first use by find() or with a shape by dimension(). Each gives its room back when its last
 * owner lets go. The base of subscripts may change only until the first DIM.
 */
#include "script/basic/variables.h"

#include "base/format.h"

#include <algorithm>

namespace {

basic_value empty_value(char type) {
    return type == '$' ? basic_value(std::string()) : basic_value(0).as(type);
}

} // namespace

basic_value& basic_variable::at(const basic_subscripts& place) {
    if (place.empty()) {
        return elements[0];
    }
    if (place.size() != sizes.size()) {
        basic_fail(strprintf("in dim_check(): var <%s> dimensions <%d>", name.c_str(), int(sizes.size())));
    }
    // The first subscript moves fastest. With base 0 and sizes 3 and 4, place (2, 1) is 2 + 1 * 3
    // = element 5.
    size_t unit = 0, step = 1;
    for (size_t i = 0; i < sizes.size(); i++) {
        if (place[i] < base || place[i] >= base + sizes[i]) {
            basic_fail(strprintf(
                "in dim_check(): array subscript var <%s> pos <%d> val <%d> out of range <%d>-<%d>.",
                name.c_str(), int(i), place[i], base, sizes[i]));
        }
        unit += size_t(place[i] - base) * step;
        step *= size_t(sizes[i]);
    }
    return elements[unit];
}

// The weak pointer yields null once the variable is gone. The test for '%' is needed because
// define() changes the type within the same object.
basic_value* basic_element::find() const {
    const std::shared_ptr<basic_variable> known = variable.lock();
    try {
        return known && known->type == '%' ? &known->at(place)
                                           : nullptr; // its owner keeps it while it is used
    } catch (const basic_fault&) {                    // an array of another shape took its place
        return nullptr;
    }
}

bool basic_variables::is_local(const std::string& name) {
    const size_t mark = name.rfind('@');
    // The mark may have one character behind it, the type sign: "A@" and "A@$" are local, "A@B$"
    // is global.
    return mark != std::string::npos && mark + 2 >= name.size();
}

std::shared_ptr<basic_variable> basic_variables::make(basic_scope& scope, const std::string& name, char type,
                                                      const std::vector<int32_t>& sizes) {
    // A text is charged at its greatest length from the start, so later assignments need no
    // counting.
    const size_t each = sizeof(basic_value) + (type == '$' ? basic_value::LONGEST_TEXT : 0);
    uint64_t units = 1;
    for (const int32_t size : sizes) {
        units *= uint64_t(std::max(size, 1));
        // Tested after every factor, which stops the product long before it could overflow 64
        // bits. A single element is let through even when memory is used up, so plain variables
        // can always be named.
        if (units > 1 && *taken + units * each > MOST_BYTES) {
            basic_fail(BASIC_NO_MEMORY);
        }
    }
    const size_t room = size_t(units) * each;
    *taken += room;
    // The deleter holds the counter itself, so a variable that outlives basic_variables can still
    // give its room back. It returns what was charged here, whatever define() has made of the type
    // since.
    const std::shared_ptr<basic_variable> made(new basic_variable,
                                               [taken = taken, room](basic_variable* gone) {
                                                   *taken -= room;
                                                   delete gone;
                                               });
    made->name = name;
    made->type = type;
    made->base = base;
    made->sizes = sizes;
    made->elements.assign(size_t(units), empty_value(type));
    scope[name] = made;
    return made;
}

std::shared_ptr<basic_variable> basic_variables::find(basic_scope& local, const std::string& name) {
    basic_scope& scope = is_local(name) ? local : global;
    const auto known = scope.find(name);
    return known != scope.end() ? known->second : make(scope, name, basic_type_of(name), {1});
}

void basic_variables::dimension(basic_scope& local, const std::string& name,
                                const std::vector<int32_t>& bounds) {
    // Set before the bounds are checked, so even a DIM that fails rules out a later OPTION BASE.
    dimensioned = true;
    std::vector<int32_t> sizes;
    for (const int32_t bound : bounds) {
        // The upper limit keeps bound - base + 1 within int32_t when the base is 0.
        if (bound < base || bound > INT32_MAX - 1) {
            basic_fail(BASIC_OUT_OF_RANGE);
        }
        // DIM A(10) makes 11 elements with base 0 and 10 with base 1.
        sizes.push_back(bound - base + 1);
    }
    basic_scope& scope = is_local(name) ? local : global;
    const auto known = scope.find(name);
    if (known == scope.end()) {
        make(scope, name, basic_type_of(name), sizes);
        return;
    }
    // A repeated DIM of the same shape is accepted and leaves the contents alone. A variable
    // already used without DIM has the one size 1, so DIM A(10) after that is a fault.
    const std::vector<int32_t>& before = known->second->sizes;
    if (before.size() != sizes.size()) {
        basic_fail("in bas_dim(): variable <" + name + "> cannot be re-dimensioned");
    }
    for (size_t i = 0; i < sizes.size(); i++) {
        if (before[i] != sizes[i]) {
            basic_fail(strprintf("in bas_dim(): variable <%s> parameter <%d> cannot be resized", name.c_str(),
                                 int(i)));
        }
    }
}

void basic_variables::set_base(basic_scope& local, int32_t wanted, int line) {
    if (wanted != 0 && wanted != 1) {
        basic_fail(strprintf("at line %d: value for OPTION BASE must be 1 or 0.", line));
    }
    if (dimensioned) {
        basic_fail(strprintf("at line %d: OPTION BASE must be called before DIM.", line));
    }
    base = wanted;
    for (basic_scope* scope : {&local, &global}) {
        for (auto& [name, variable] : *scope) {
            // Variables made by mere use move along, so that their only element is reached by the
            // new lowest subscript.
            variable->base = base;
        }
    }
}

void basic_variables::define(basic_scope& local, char letter, char type) {
    const std::shared_ptr<basic_variable> variable = find(local, std::string(1, letter));
    // Changed in place, so whoever holds the variable sees the new type; the old value and shape
    // are lost.
    variable->type = type;
    variable->sizes = {1};
    variable->elements.assign(1, empty_value(type));
}

void basic_variables::erase(basic_scope& local, const std::string& name) {
    // The global scope is tried only when the local one has no such name.
    if (local.erase(name) == 0 && global.erase(name) == 0) {
        basic_fail(BASIC_NOT_AN_ARRAY);
    }
}

void basic_variables::clear(basic_scope& local) {
    for (basic_scope* scope : {&local, &global}) {
        for (auto& [name, variable] : *scope) {
            std::ranges::fill(variable->elements, empty_value(variable->type));
        }
    }
}

void basic_variables::forget_all() {
    // The count of taken bytes isn't reset: the variables give back their room as they go, and
    // those still held elsewhere go on counting.
    global.clear();
    base = 0;
    dimensioned = false;
}

int32_t basic_variables::room() const {
    // Plain variables may push the count above the limit, and the minimum then gives 0 instead of
    // wrapping around.
    return int32_t(MOST_BYTES - std::min(*taken, MOST_BYTES));
}
