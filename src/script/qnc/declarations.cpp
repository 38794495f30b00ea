#include "script/qnc/hostcall.h"
#include "script/qnc/parser.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int64_t LARGEST_VARIABLE = 1 << 20;
constexpr int MOST_DIMENSIONS = 4;
constexpr int DEEPEST_TYPE = 200;

const script_type* INT = type_table::basic(type_kind::integer);
const script_type* NOTHING = type_table::basic(type_kind::nothing);

} // namespace

script_parser::script_parser(std::vector<script_token> read, script_program& into)
    : tokens(std::move(read)), program(into), code(into) {}

void script_parser::run() {
    open_scope();
    program.setup = int(program.functions.size());
    program.functions.push_back({.name = "",
                                 .type = program.types.function(NOTHING, {}, false),
                                 .place = {},
                                 .code = {},
                                 .places = {},
                                 .calls = {}});
    code.now = {.function = &program.functions.back()};
    while (!is(TOKEN_END)) {
        outside();
    }
    for (const auto& [name, known] : scopes.front()) {
        const bool is_missing =
            known.is == symbol::what::function && !program.functions[size_t(known.operand.number)].is_defined;
        if (is_missing || (known.is == symbol::what::variable && known.is_extern)) {
            throw script_fault{is_missing ? UNDEFINED_FUNCTION : UNRESOLVED_EXTERN, known.place};
        }
    }
    run_initialisers();
    setup = code.now;
    for (const body& each : bodies) {
        compile_body(each);
    }
    code.now = setup;
    code.leave_function();
    const symbol* main = find("main");
    if (!main || main->is != symbol::what::function) {
        fail(NO_MAIN);
    }
    program.main = main->operand.number;
}

void script_parser::open_scope() {
    scopes.emplace_back();
    tags.emplace_back();
}

void script_parser::close_scope() {
    scopes.pop_back();
    tags.pop_back();
}

script_parser::symbol* script_parser::find(const std::string& name) {
    for (auto each = scopes.rbegin(); each != scopes.rend(); ++each) {
        if (const auto known = each->find(name); known != each->end()) {
            return &known->second;
        }
    }
    return nullptr;
}

script_parser::symbol& script_parser::declare(const std::string& name, symbol added) {
    const auto [known, is_new] = scopes.back().emplace(name, added);
    if (!is_new) {
        fail(ALREADY_DECLARED);
    }
    return known->second;
}

bool script_parser::take(int code) {
    const bool is_there = is(code);
    at += is_there && code != TOKEN_END;
    return is_there;
}

void script_parser::expect(int code, script_error missing) {
    if (!take(code)) {
        fail(missing);
    }
}

void script_parser::skip_brackets(int open, int close, script_error missing) {
    for (int inside = 0; !is(TOKEN_END);) {
        inside += is(open) - is(close);
        next();
        if (inside == 0) {
            return;
        }
    }
    fail(missing);
}

// Everything outside of functions

void script_parser::outside() {
    if (take(';')) {
        return;
    }
    const size_t begin = at;
    const bool has_type = begins_declaration();
    const specifiers common = has_type ? take_specifiers() : specifiers{.type = INT};
    if (!has_type && (!is(TOKEN_NAME) || tokens[at + 1].code != '(')) {
        fail(begin == at && is(TOKEN_NAME) ? TYPE_NEEDED : STATEMENT_OUTSIDE);
    }
    if (take(';')) {
        return; // only a struct, union or enumeration
    }
    while (true) {
        const declared item = take_declarator(common.type);
        if (item.type->is(type_kind::function) && !common.is_typedef && !is(',') && !is(';')) {
            function_body(common, item);
            return;
        }
        outside_declaration(common, item);
        if (!take(',')) {
            expect(';', MISSING_SEMICOLON);
            return;
        }
    }
}

void script_parser::outside_declaration(const specifiers& common, const declared& item) {
    if (common.is_typedef) {
        declare_type(item);
    } else if (item.type->is(type_kind::function)) {
        function_header(item);
    } else {
        declare_variable(common, item, true);
    }
}

void script_parser::declare_type(const declared& item) {
    if (is('=')) {
        fail(INITIALIZATION_ERROR);
    }
    if (const auto known = scopes.back().find(item.name); known != scopes.back().end() &&
                                                          known->second.is == symbol::what::type &&
                                                          same_type(known->second.type, item.type)) {
        return;
    }
    declare(item.name, {.is = symbol::what::type, .operand = {}, .type = item.type, .place = item.place});
}

void script_parser::function_header(const declared& item) {
    const auto known = scopes.front().find(item.name);
    if (known == scopes.front().end()) {
        // What the unit itself brings may be declared as in any other C.
        if (find_host_function(item.name) && !is('{')) {
            return;
        }
        const int number = int(program.functions.size());
        program.functions.push_back({.name = item.name,
                                     .type = item.type,
                                     .place = item.place,
                                     .code = {},
                                     .places = {},
                                     .calls = {}});
        scopes.front()[item.name] = {
            .is = symbol::what::function,
            .operand = {.at = script_operand::where::function, .type = item.type, .number = number},
            .place = item.place};
        return;
    }
    if (known->second.is != symbol::what::function) {
        fail(ALREADY_DECLARED);
    }
    script_function& function = program.functions[size_t(known->second.operand.number)];
    if (!same_type(function.type, item.type)) {
        fail(FUNCTION_REDEFINED);
    }
    if (function.type->takes_more && function.type->takes.empty()) {
        function.type = known->second.operand.type = item.type;
    }
}

void script_parser::function_body(const specifiers&, const declared& item) {
    declared whole = item;
    if (whole.type->takes.empty()) { // a list of names, or "()", which means here that there are none
        old_parameters(whole.parameters);
        std::vector<const script_type*> taken;
        for (const parameter& each : whole.parameters) {
            taken.push_back(each.type);
        }
        whole.type = program.types.function(item.type->of, std::move(taken), false);
    }
    if (!is('{')) {
        fail(MISSING_LEFT_BRACE);
    }
    function_header(whole);
    const int number = find(whole.name)->operand.number;
    script_function& function = program.functions[size_t(number)];
    if (function.is_defined) {
        fail(ALREADY_DECLARED);
    }
    function.is_defined = true;
    function.type = whole.type;
    function.place = whole.place;
    bodies.push_back({number, at, whole.parameters});
    skip_brackets('{', '}', MISSING_RIGHT_BRACE);
}

// "f(a, b) int a; char* b; {"; without a type it is an int
void script_parser::old_parameters(std::vector<parameter>& parameters) {
    while (begins_declaration()) {
        const specifiers common = take_specifiers();
        do {
            const declared item = take_declarator(common.type);
            const auto known = std::ranges::find(parameters, item.name, &parameter::name);
            if (known == parameters.end()) {
                fail(DECLARATION_ERROR);
            }
            known->type = item.type;
        } while (take(','));
        expect(';', MISSING_SEMICOLON);
    }
}

void script_parser::declare_variable(const specifiers& common, const declared& item, bool is_global) {
    script_type type = *item.type;
    if (type.is(type_kind::nothing) || type.is(type_kind::function)) {
        fail(TYPE_NEEDED);
    }
    if (type.is(type_kind::record) && !type.record->is_complete) {
        fail(NOT_A_STRUCT);
    }
    const bool has_value = is('=');
    if (has_value && common.storage == TOKEN_EXTERN) {
        fail(INITIALIZATION_ERROR);
    }
    if (!is_global && common.storage == TOKEN_EXTERN) { // the one outside of all functions
        const auto outer = scopes.front().find(item.name);
        if (outer == scopes.front().end() || outer->second.is != symbol::what::variable) {
            fail(UNRESOLVED_EXTERN);
        }
        declare(item.name, symbol(outer->second));
        return;
    }
    const size_t begin = at + 1;
    const script_type* whole = item.type;
    if (type.is(type_kind::array) && type.count < 0 && common.storage != TOKEN_EXTERN) {
        if (!has_value) {
            fail(SIZE_ERROR);
        }
        next();
        whole = program.types.array_of(type.of, count_elements(type.of));
        at = begin - 1;
    }
    code.place = item.place;
    const bool in_data = is_global || common.storage == TOKEN_STATIC || common.storage == TOKEN_EXTERN;
    symbol added = {.operand = {.at = script_operand::where::data, .is_place = true, .type = whole},
                    .is_extern = common.storage == TOKEN_EXTERN,
                    .place = item.place};
    const auto known = scopes.back().find(item.name);
    if (known != scopes.back().end() && is_global && known->second.is == symbol::what::variable &&
        (known->second.is_extern || added.is_extern) &&
        same_type(known->second.operand.type->of ?: whole, whole->of ?: whole)) {
        if (added.is_extern) {
            return;
        }
        scopes.back().erase(known);
    }
    if (in_data) {
        if (!added.is_extern) {
            added.operand.number = code.new_data(whole->size());
        }
    } else {
        added.operand = code.new_variable(whole);
    }
    script_operand variable = added.operand;
    added.operand.is_const = common.is_const && !whole->is(type_kind::pointer);
    declare(item.name, added);
    if (!has_value) {
        return;
    }
    next();
    if (is_global) { // once all names are known
        initialisers.push_back({variable, at});
        skip_value();
    } else if (in_data) { // before the script begins
        std::swap(code.now, setup);
        in_setup = true;
        initialise(variable, false);
        in_setup = false;
        code.forget_results();
        std::swap(code.now, setup);
    } else {
        initialise(variable, false);
        code.forget_results();
    }
}

void script_parser::run_initialisers() {
    const size_t end = at;
    for (const initialiser& each : initialisers) {
        at = each.begin;
        initialise(each.variable, false);
        code.forget_results();
    }
    at = end;
}

// Up to the comma, bracket or semicolon behind it
void script_parser::skip_value() {
    for (int inside = 0; !is(TOKEN_END) && (inside > 0 || (!is(',') && !is('}') && !is(';'))); next()) {
        inside += is('{') + is('(') - is('}') - is(')');
    }
}

// Types

bool script_parser::begins_declaration() const {
    switch (token().code) {
    case TOKEN_AUTO:
    case TOKEN_CHAR:
    case TOKEN_CONST:
    case TOKEN_DOUBLE:
    case TOKEN_ENUM:
    case TOKEN_EXTERN:
    case TOKEN_FLOAT:
    case TOKEN_INT:
    case TOKEN_LONG_TYPE:
    case TOKEN_REGISTER:
    case TOKEN_SHORT:
    case TOKEN_SIGNED:
    case TOKEN_STATIC:
    case TOKEN_STRUCT:
    case TOKEN_TYPEDEF:
    case TOKEN_UNION:
    case TOKEN_UNSIGNED:
    case TOKEN_VOID:
    case TOKEN_VOLATILE:
        return true;
    case TOKEN_NAME: {
        const symbol* known = const_cast<script_parser*>(this)->find(token().text);
        return known && known->is == symbol::what::type;
    }
    default:
        return false;
    }
}

script_parser::specifiers script_parser::take_specifiers() {
    specifiers found;
    bool is_unsigned = false, has_kind = false, is_volatile = false;
    type_kind kind = type_kind::integer;
    const auto set_storage = [&](uint16_t storage) {
        if (found.storage != TOKEN_END || found.is_typedef) {
            fail(DECLARATION_ERROR);
        }
        found.storage = storage;
    };
    while (true) {
        const uint16_t word = token().code;
        switch (word) {
        case TOKEN_TYPEDEF:
            if (found.storage != TOKEN_END) {
                fail(INVALID_TYPEDEF);
            }
            found.is_typedef = true;
            break;
        case TOKEN_AUTO:
        case TOKEN_REGISTER:
        case TOKEN_STATIC:
        case TOKEN_EXTERN:
            set_storage(word);
            break;
        case TOKEN_CONST:
            found.is_const = true;
            break;
        case TOKEN_VOLATILE:
            is_volatile = true;
            break;
        case TOKEN_UNSIGNED:
            is_unsigned = has_kind = true;
            break;
        case TOKEN_SIGNED:
            has_kind = true;
            break;
        case TOKEN_VOID:
            kind = type_kind::nothing, has_kind = true;
            break;
        case TOKEN_CHAR:
            kind = type_kind::character, has_kind = true;
            break;
        case TOKEN_SHORT:
            kind = type_kind::short_integer, has_kind = true;
            break;
        case TOKEN_INT:
        case TOKEN_LONG_TYPE:
            has_kind = true;
            break; // "short int" stays short
        case TOKEN_FLOAT:
        case TOKEN_DOUBLE:
            kind = type_kind::real, has_kind = true;
            break;
        case TOKEN_STRUCT:
        case TOKEN_UNION:
            found.type = take_record();
            continue;
        case TOKEN_ENUM:
            take_enumeration(), has_kind = true;
            continue;
        case TOKEN_NAME:
            if (!has_kind && !found.type && begins_declaration()) {
                found.type = find(token().text)->type;
                break;
            }
            [[fallthrough]];
        default:
            if (is_volatile && found.is_const) {
                fail(DECLARATION_ERROR);
            }
            if (!found.type) {
                found.type = type_table::basic(kind, is_unsigned);
            }
            return found;
        }
        next();
    }
}

const script_type* script_parser::take_record() {
    const bool is_union = is(TOKEN_UNION);
    next();
    std::string tag;
    if (is(TOKEN_NAME)) {
        tag = token().text;
        next();
    }
    script_record* record = nullptr;
    if (!tag.empty()) {
        for (auto each = tags.rbegin(); each != tags.rend() && !record; ++each) {
            const auto known = each->find(tag);
            record = known == each->end() ? nullptr : known->second;
            if (is('{')) {
                break; // a definition makes one of its own in each block
            }
        }
    }
    if (!record) {
        if (tag.empty() && !is('{')) {
            fail(MISSING_IDENTIFIER);
        }
        record = program.types.new_record(tag, is_union);
        if (!tag.empty()) {
            tags.back()[tag] = record;
        }
    }
    if (is('{')) {
        if (record->is_complete) {
            fail(ALREADY_DECLARED);
        }
        take_members(*record);
    }
    return program.types.of_record(record);
}

void script_parser::take_members(script_record& record) {
    const deeper here(*this);
    next();
    int64_t size = 0;
    while (!take('}')) {
        if (!begins_declaration()) {
            fail(is(TOKEN_END) ? MISSING_RIGHT_BRACE : TYPE_NEEDED);
        }
        const specifiers common = take_specifiers();
        do {
            const declared item = take_declarator(common.type);
            if (item.type->size() == 0 || record.find(item.name)) {
                fail(item.type->size() == 0 ? SIZE_ERROR : ALREADY_DECLARED);
            }
            const int room = round_up_to_4(item.type->size());
            record.members.push_back({item.name, item.type, record.is_union ? 0 : int(size)});
            size = record.is_union ? std::max<int64_t>(size, room) : size + room;
            if (size > LARGEST_VARIABLE) {
                fail(DATA_SPACE_EXHAUSTED);
            }
        } while (take(','));
        expect(';', MISSING_SEMICOLON);
    }
    record.size = int(size);
    record.is_complete = true;
}

void script_parser::take_enumeration() {
    next();
    if (is(TOKEN_NAME)) {
        next();
    }
    if (!take('{')) {
        return;
    }
    for (int32_t number = 0; !take('}'); number++) {
        if (!is(TOKEN_NAME)) {
            fail(ENUM_ERROR);
        }
        const std::string name = token().text;
        next();
        if (take('=')) {
            number = constant_number();
        }
        declare(name, {.is = symbol::what::constant,
                       .operand = script_generator::constant(number),
                       .place = token().place});
        if (!take(',') && !is('}')) {
            fail(ENUM_ERROR);
        }
    }
}

script_parser::declared script_parser::take_declarator(const script_type* type) {
    const deeper here(*this);
    while (is('*') || is(TOKEN_CONST) || is(TOKEN_VOLATILE)) {
        type = is('*') ? program.types.pointer_to(type) : type;
        next();
    }
    declared item;
    const uint16_t second = tokens[std::min(at + 1, tokens.size() - 1)].code;
    if (is('(') &&
        (second == '*' || second == '(')) { // what stands behind the brackets belongs to the type first
        const size_t inner = at;
        skip_brackets('(', ')', MISSING_RIGHT_BRACKET);
        std::vector<parameter> ignored;
        const script_type* outer = take_suffixes(type, ignored);
        const size_t end = at;
        at = inner + 1;
        item = take_declarator(outer);
        expect(')', MISSING_RIGHT_BRACKET);
        at = end;
        return item;
    }
    item.place = token().place;
    if (is(TOKEN_NAME)) {
        item.name = token().text;
        next();
    }
    item.type = take_suffixes(type, item.parameters);
    if (item.type->depth > DEEPEST_TYPE) {
        fail(NESTING_TOO_DEEP);
    }
    return item;
}

const script_type* script_parser::take_suffixes(const script_type* type, std::vector<parameter>& parameters) {
    if (is('[')) {
        return take_dimension(type);
    }
    return is('(') ? take_parameters(type, parameters) : type;
}

const script_type* script_parser::take_dimension(const script_type* element) {
    const deeper here(*this);
    next();
    int count = -1;
    if (!is(']')) {
        count = constant_number();
        if (count < 0) {
            fail(NEGATIVE_DIMENSION);
        }
    }
    expect(']', MISSING_RIGHT_BRACKET);
    if (is('[')) {
        element = take_dimension(element);
    }
    int dimensions = 1;
    for (const script_type* inner = element; inner->is(type_kind::array); inner = inner->of) {
        dimensions++;
    }
    if (dimensions > MOST_DIMENSIONS) {
        fail(TOO_MANY_DIMENSIONS);
    }
    if (element->is(type_kind::nothing) || element->is(type_kind::function) ||
        (element->is(type_kind::array) && element->count < 0)) {
        fail(SIZE_ERROR);
    }
    if (int64_t(count) * element->size() > LARGEST_VARIABLE) {
        fail(DATA_SPACE_EXHAUSTED);
    }
    return program.types.array_of(element, count);
}

const script_type* script_parser::take_parameters(const script_type* returned,
                                                  std::vector<parameter>& parameters) {
    next();
    bool more = is(')'); // "()" says nothing
    if (is(TOKEN_VOID) && tokens[at + 1].code == ')') {
        next();
    }
    std::vector<const script_type*> taken;
    while (!take(')')) {
        if (take(TOKEN_MORE)) {
            more = true;
        } else if (!begins_declaration()) { // an old list of names, whose types follow
            if (!is(TOKEN_NAME)) {
                fail(is(TOKEN_END) ? MISSING_RIGHT_BRACKET : TYPE_NEEDED);
            }
            parameters.push_back({token().text, INT});
            next();
        } else {
            declared item = take_declarator(take_specifiers().type);
            if (item.type->is(type_kind::array)) {
                item.type = program.types.pointer_to(item.type->of);
            } else if (item.type->is(type_kind::function)) {
                item.type = program.types.pointer_to(item.type);
            }
            parameters.push_back({item.name, item.type});
            taken.push_back(item.type);
        }
        if (!take(',') && !is(')')) {
            fail(MISSING_RIGHT_BRACKET);
        }
    }
    return program.types.function(returned, std::move(taken), more);
}

const script_type* script_parser::take_type_name() {
    const specifiers common = take_specifiers();
    return take_declarator(common.type).type;
}

// First values

// How many elements the list or text that begins here gives to an array without a size
int script_parser::count_elements(const script_type* element) {
    if (is(TOKEN_TEXT)) {
        return int(token().text.size()) + 1;
    }
    if (!is('{')) {
        fail(INITIALIZATION_ERROR);
    }
    if (element->is(type_kind::character) && tokens[at + 1].code == TOKEN_TEXT) {
        return int(tokens[at + 1].text.size()) + 1;
    }
    next();
    int count = is('}') ? 0 : 1;
    for (skip_initialiser(element); take(',') && !is('}'); skip_initialiser(element)) {
        count++;
    }
    return count;
}

// Passes over what a variable of the type takes, in braces or without.
void script_parser::skip_initialiser(const script_type* type) {
    const bool is_text = is(TOKEN_TEXT) && type->is(type_kind::array) && type->of->is(type_kind::character);
    if (is('{')) {
        skip_brackets('{', '}', MISSING_RIGHT_BRACE);
        return;
    }
    if (is_text || type->is_scalar()) {
        skip_value();
        return;
    }
    for (int i = 0; i < places_in(type); i++) {
        if (i > 0 && !take_comma()) {
            return;
        }
        skip_initialiser(type->is(type_kind::array) ? type->of : type->record->members[size_t(i)].type);
    }
}

void script_parser::initialise(const script_operand& what, bool in_list) {
    const deeper here(*this);
    code.place = token().place;
    if (initialise_text(what)) {
        return;
    }
    const bool is_many = what.type->is(type_kind::array) || what.type->is(type_kind::record);
    if (!is_many) {
        const bool in_braces = take('{');
        code.assign(what, assignment());
        if (in_braces) {
            take(',');
            expect('}', is(',') ? TOO_MANY_INITIALIZERS : MISSING_RIGHT_BRACE);
        }
        if (!in_list) {
            code.forget_results();
        }
        return;
    }
    if (is('{')) {
        if (!in_list) {
            code.clear(what);
        }
        next();
        initialise_list(what);
        take(',');
        if (!take('}')) {
            fail(is(TOKEN_END) || is(';') ? MISSING_RIGHT_BRACE : TOO_MANY_INITIALIZERS);
        }
    } else if (in_list) {
        initialise_list(what);
    } else if (what.type->is(type_kind::record)) {
        code.assign(what, assignment());
    } else {
        fail(INITIALIZATION_ERROR);
    }
}

// How many values the list of an array or record has at most
int script_parser::places_in(const script_type* type) {
    if (!type->is(type_kind::record)) {
        return type->count;
    }
    const int members = int(type->record->members.size());
    return type->record->is_union ? std::min(members, 1) : members;
}

bool script_parser::take_comma() { // but for one that ends a list
    return is(',') && tokens[at + 1].code != '}' && take(',');
}

// Value after value, as far as there are any; the last comma stays.
void script_parser::initialise_list(const script_operand& what) {
    const bool is_array = what.type->is(type_kind::array);
    for (int i = 0; i < places_in(what.type) && !is('}'); i++) {
        if (i > 0 && !take_comma()) {
            return;
        }
        initialise(is_array ? code.element(what, script_generator::constant(i))
                            : code.member(what, what.type->record->members[size_t(i)].name),
                   true);
    }
}

bool script_parser::initialise_text(const script_operand& what) {
    if (!what.type->is(type_kind::array) || !what.type->of->is(type_kind::character)) {
        return false;
    }
    const bool in_braces = is('{') && tokens[at + 1].code == TOKEN_TEXT;
    if (!in_braces && !is(TOKEN_TEXT)) {
        return false;
    }
    at += in_braces;
    const int length = int(token().text.size());
    if (length > what.type->count) {
        fail(INITIALIZATION_ERROR);
    }
    script_operand text = primary();
    script_operand place = what;
    text.type = place.type = program.types.array_of(what.type->of, std::min(length + 1, what.type->count));
    code.clear(what);
    code.copy(place, text);
    if (in_braces) {
        expect('}', MISSING_RIGHT_BRACE);
    }
    return true;
}

void script_parser::local_declarations() {
    while (begins_declaration() && tokens[at + 1].code != ':') {
        const specifiers common = take_specifiers();
        if (take(';')) {
            continue;
        }
        do {
            const declared item = take_declarator(common.type);
            if (item.name.empty()) {
                fail(MISSING_IDENTIFIER);
            }
            if (common.is_typedef) {
                declare_type(item);
            } else if (item.type->is(type_kind::function)) {
                function_header(item);
            } else {
                declare_variable(common, item, false);
            }
        } while (take(','));
        expect(';', MISSING_SEMICOLON);
    }
}
