#include "script/qnc/parser.h"

#include <algorithm>

void script_parser::compile_body(const body& function) {
    script_function& into = program.functions[size_t(function.function)];
    code.now = {.function = &into};
    labels.clear();
    open_scope();
    const script_type* returned = into.type->of;
    code.now.top = code.now.variables = into.frame_size = round_up_to_4(returned->size());
    at = function.begin;
    code.place = token().place;
    for (const parameter& each : function.parameters) {
        if (each.name.empty()) {
            fail(MISSING_IDENTIFIER);
        }
        declare(each.name, {.operand = code.new_variable(each.type), .place = into.place});
    }
    if (into.type->takes_more) {
        code.new_variable(program.types.array_of(type_table::basic(type_kind::character), ROOM_FOR_MORE));
    }
    block();
    close_scope();
    for (const auto& [name, known] : labels) {
        if (known.to == SIZE_MAX) {
            throw script_fault{UNKNOWN_LABEL, known.place};
        }
        for (const size_t jump : known.jumps) {
            code.lead(jump, known.to);
        }
    }
    code.leave_function();
}

void script_parser::block() {
    const deeper here(*this);
    expect('{', MISSING_LEFT_BRACE);
    open_scope();
    const int top = code.now.top, variables = code.now.variables;
    local_declarations();
    while (!take('}')) {
        if (is(TOKEN_END)) {
            fail(MISSING_RIGHT_BRACE);
        }
        if (begins_declaration() && tokens[at + 1].code != ':') {
            fail(MISPLACED_DECLARATION);
        }
        statement();
    }
    code.now.top = top;
    code.now.variables = variables;
    close_scope();
}

void script_parser::statement() {
    const deeper here(*this);
    code.place = token().place;
    if (is(TOKEN_NAME) && tokens[at + 1].code == ':') {
        label& named = labels[token().text];
        if (named.to != SIZE_MAX) {
            fail(ALREADY_DECLARED);
        }
        named.to = code.here();
        at += 2;
        if (!is('}')) {
            statement();
        }
        return;
    }
    switch (token().code) {
    case ';':
        next();
        return;
    case '{':
        block();
        return;
    case TOKEN_IF:
        if_statement();
        return;
    case TOKEN_WHILE:
        while_statement();
        return;
    case TOKEN_DO:
        do_statement();
        return;
    case TOKEN_FOR:
        for_statement();
        return;
    case TOKEN_SWITCH:
        switch_statement();
        return;
    case TOKEN_CASE:
    case TOKEN_DEFAULT:
        case_label();
        return;
    case TOKEN_BREAK:
        leave(false);
        return;
    case TOKEN_CONTINUE:
        leave(true);
        return;
    case TOKEN_RETURN:
        return_statement();
        return;
    case TOKEN_GOTO:
        goto_statement();
        return;
    case TOKEN_ELSE:
        fail(ELSE_STATEMENT_WITHOUT_IF);
    default:
        break;
    }
    lone_expression();
    expect(';', MISSING_SEMICOLON);
}

void script_parser::if_statement() {
    next();
    expect('(', MISSING_LEFT_PARENTHESIS);
    const size_t otherwise = code.jump_if(expression(), false);
    code.forget_results();
    expect(')', MISSING_RIGHT_BRACKET);
    statement();
    if (!take(TOKEN_ELSE)) {
        code.lead_here(otherwise);
        return;
    }
    const size_t end = code.jump();
    code.lead_here(otherwise);
    statement();
    code.lead_here(end);
}

void script_parser::end_loop(size_t go_on, size_t exit) {
    for (const size_t jump : loops.back().continues) {
        code.lead(jump, go_on);
    }
    code.lead(exit, code.here());
    for (const size_t jump : loops.back().breaks) {
        code.lead_here(jump);
    }
    loops.pop_back();
}

// The condition is written twice, before the first round and behind each one, so that a round has one jump.
void script_parser::while_statement() {
    next();
    expect('(', MISSING_LEFT_PARENTHESIS);
    const size_t condition = at;
    const size_t exit = code.jump_if(expression(), false);
    code.forget_results();
    expect(')', MISSING_RIGHT_BRACKET);
    const size_t begin = code.here();
    loops.emplace_back();
    statement();
    const size_t end = at;
    at = condition;
    const size_t go_on = code.here();
    const size_t again = code.jump_if(expression(), true);
    code.lead(again, begin);
    code.forget_results();
    at = end;
    end_loop(go_on, exit);
}

void script_parser::do_statement() {
    next();
    const size_t begin = code.here();
    loops.emplace_back();
    statement();
    expect(TOKEN_WHILE, MISSING_WHILE);
    expect('(', MISSING_LEFT_PARENTHESIS);
    const size_t go_on = code.here();
    code.lead(code.jump_if(expression(), true), begin);
    code.forget_results();
    expect(')', MISSING_RIGHT_BRACKET);
    expect(';', MISSING_SEMICOLON);
    end_loop(go_on, SIZE_MAX);
}

void script_parser::for_statement() {
    next();
    expect('(', MISSING_LEFT_PARENTHESIS);
    if (!is(';')) {
        lone_expression();
    }
    expect(';', MISSING_SEMICOLON);
    const size_t condition = at;
    size_t exit = SIZE_MAX;
    if (!is(';')) {
        exit = code.jump_if(expression(), false);
        code.forget_results();
    }
    expect(';', MISSING_SEMICOLON);
    const size_t step = at;
    for (int inside = 0; inside > 0 || !is(')'); next()) {
        if (is(TOKEN_END)) {
            fail(MISSING_RIGHT_BRACKET);
        }
        inside += is('(') - is(')');
    }
    next();
    const size_t begin = code.here();
    loops.emplace_back();
    statement();
    const size_t end = at;
    const size_t go_on = code.here();
    at = step;
    if (!is(')')) {
        lone_expression();
    }
    if (!is(')')) {
        fail(MISSING_RIGHT_BRACKET);
    }
    at = condition;
    code.lead(is(';') ? code.jump() : code.jump_if(expression(), true), begin);
    code.forget_results();
    at = end;
    end_loop(go_on, exit);
}

void script_parser::switch_statement() {
    next();
    expect('(', MISSING_LEFT_PARENTHESIS);
    const int top = code.now.top, variables = code.now.variables;
    const script_operand value = code.new_variable(type_table::basic(type_kind::integer));
    code.assign(value, expression());
    code.forget_results();
    expect(')', MISSING_RIGHT_BRACKET);
    const size_t choose = code.jump();
    loops.push_back({.breaks = {}, .continues = {}, .is_switch = true});
    choosers.emplace_back();
    statement();
    loops.back().breaks.push_back(code.jump());
    code.lead_here(choose);
    for (const choice& each : choosers.back().cases) {
        code.lead(code.jump_if_equal(value, each.number), each.to);
    }
    if (choosers.back().otherwise != SIZE_MAX) {
        code.lead(code.jump(), choosers.back().otherwise);
    }
    choosers.pop_back();
    end_loop(0, SIZE_MAX);
    code.now.top = top;
    code.now.variables = variables;
}

void script_parser::case_label() {
    const bool is_default = is(TOKEN_DEFAULT);
    if (choosers.empty()) {
        fail(is_default ? DEFAULT_OUTSIDE : CASE_OUTSIDE);
    }
    next();
    if (!is_default) {
        const int32_t number = constant_number();
        choosers.back().cases.push_back({number, code.here()});
    } else if (choosers.back().otherwise != SIZE_MAX) {
        fail(TOO_MANY_DEFAULTS);
    } else {
        choosers.back().otherwise = code.here();
    }
    expect(':', MISSING_COLON);
    if (!is('}')) {
        statement();
    }
}

void script_parser::leave(bool goes_on) {
    const auto left = std::find_if(loops.rbegin(), loops.rend(),
                                   [=](const loop& each) { return !goes_on || !each.is_switch; });
    if (left == loops.rend()) {
        fail(goes_on ? CONTINUE_OUTSIDE : BREAK_OUTSIDE);
    }
    next();
    (goes_on ? left->continues : left->breaks).push_back(code.jump());
    expect(';', MISSING_SEMICOLON);
}

void script_parser::goto_statement() {
    next();
    if (!is(TOKEN_NAME)) {
        fail(UNKNOWN_LABEL);
    }
    label& named = labels[token().text];
    named.place = token().place;
    named.jumps.push_back(code.jump());
    next();
    expect(';', MISSING_SEMICOLON);
}

void script_parser::return_statement() {
    next();
    if (is(';')) {
        code.give_back(nullptr);
    } else {
        const script_operand result = expression();
        code.give_back(&result);
        code.forget_results();
    }
    expect(';', MISSING_SEMICOLON);
}
