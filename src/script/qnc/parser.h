#pragma once

// Reads the tokens of a script and has the code written. Functions may be called before they are written
// down: the first pass takes all that stands outside of functions, the second one the bodies.

#include "script/qnc/generator.h"
#include "script/qnc/tokens.h"

#include <map>
#include <string>
#include <vector>

class script_parser {
  public:
    script_parser(std::vector<script_token> read, script_program& into);
    void run();

  private:
    // What a name stands for
    struct symbol {
        enum class what : uint8_t { variable, function, type, constant };
        what is = what::variable;
        script_operand operand; // a variable, function or constant
        const script_type* type = nullptr;
        bool is_extern = false;
        source_place place;
    };
    using scope = std::map<std::string, symbol>;
    using tag_scope = std::map<std::string, script_record*>;

    struct specifiers {
        const script_type* type = nullptr;
        uint16_t storage = TOKEN_END;
        bool is_const = false;
        bool is_typedef = false;
    };
    struct parameter {
        std::string name;
        const script_type* type;
    };
    struct declared {
        std::string name;
        const script_type* type = nullptr;
        std::vector<parameter> parameters; // of a function
        source_place place;
    };
    struct body {
        int function;
        size_t begin; // its first token
        std::vector<parameter> parameters;
    };
    struct initialiser {
        script_operand variable;
        size_t begin;
    };

    // Declarations
    void outside();
    void outside_declaration(const specifiers& common, const declared& item);
    void function_header(const declared& item);
    void function_body(const specifiers& common, const declared& item);
    void old_parameters(std::vector<parameter>& parameters);
    void declare_variable(const specifiers& common, const declared& item, bool is_global);
    void declare_type(const declared& item);
    specifiers take_specifiers();
    bool begins_declaration() const;
    const script_type* take_record();
    void take_members(script_record& record);
    void take_enumeration();
    declared take_declarator(const script_type* type);
    const script_type* take_suffixes(const script_type* type, std::vector<parameter>& parameters);
    const script_type* take_dimension(const script_type* element);
    const script_type* take_parameters(const script_type* returned, std::vector<parameter>& parameters);
    const script_type* take_type_name();
    int count_elements(const script_type* element);
    void skip_initialiser(const script_type* type);
    void skip_value();
    static int places_in(const script_type* type);
    bool take_comma();
    void initialise(const script_operand& what, bool in_list);
    void initialise_list(const script_operand& what);
    bool initialise_text(const script_operand& what);
    void run_initialisers();
    void local_declarations();

    // Statements
    void compile_body(const body& function);
    void statement();
    void block();
    void if_statement();
    void while_statement();
    void do_statement();
    void for_statement();
    void switch_statement();
    void case_label();
    void leave(bool goes_on);
    void goto_statement();
    void return_statement();
    void end_loop(size_t go_on, size_t exit);

    // Expressions
    script_operand expression(); // with commas
    script_operand assignment();
    script_operand conditional();
    script_operand chosen(bool first);
    script_operand logical(int level);
    script_operand binary(int level);
    script_operand unary();
    script_operand postfix(script_operand operand);
    script_operand primary();
    script_operand name();
    script_operand size_of();
    script_operand call(const script_operand& function);
    int32_t constant_number();
    void lone_expression(); // whose value nobody wants
    script_operand host(const std::string& called);

    // Tokens
    const script_token& token() const { return tokens[at]; }
    bool is(int code) const { return tokens[at].code == code; }
    bool take(int code);
    void expect(int code, script_error missing);
    void skip_brackets(int open, int close, script_error missing); // stands on the first one
    void next() { at += !is(TOKEN_END); }
    [[noreturn]] void fail(script_error error) const { throw script_fault{error, token().place}; }

    symbol* find(const std::string& name);
    symbol& declare(const std::string& name, symbol added);
    void open_scope();
    void close_scope();

    struct loop {
        std::vector<size_t> breaks, continues;
        bool is_switch = false;
    };
    struct choice {
        int32_t number;
        size_t to;
    };
    struct chooser {
        std::vector<choice> cases;
        size_t otherwise = SIZE_MAX;
    };
    struct label {
        size_t to = SIZE_MAX;
        std::vector<size_t> jumps;
        source_place place;
    };

    std::vector<script_token> tokens;
    size_t at = 0;
    script_program& program;
    script_generator code;
    std::vector<scope> scopes;
    std::vector<tag_scope> tags;
    std::vector<body> bodies;
    std::vector<initialiser> initialisers;
    std::map<size_t, int> texts; // by their tokens, since some are read twice
    std::vector<loop> loops;
    std::vector<chooser> choosers;
    std::map<std::string, label> labels;
    script_generator::work setup; // what gives variables their first values
    bool in_setup = false;
    int depth = 0; // of brackets and blocks in each other

    class deeper {
      public:
        explicit deeper(script_parser& parser) : count(parser.depth) {
            if (count >= 200) {
                parser.fail(NESTING_TOO_DEEP);
            }
            count++;
        }
        ~deeper() { count--; }

      private:
        int& count;
    };
};
