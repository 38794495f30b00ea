#include "script/qnc/preprocessor.h"

#include "base/format.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <set>
#include <string_view>
#include <utility>

namespace {

constexpr size_t MOST_PARAMETERS = 10;
constexpr size_t MOST_CONDITIONS = 25;
constexpr int MOST_INCLUDES = 10;
constexpr int MOST_EXPANDING = 200; // macros in each other
constexpr char NO_MACRO = 1;        // stands before a word of an argument that is none any more
constexpr size_t LONGEST_ERROR_TEXT = 160;

constexpr std::pair<const char*, const char*> PREDEFINED[] = {
    {"C_INTERPRETER", "\"QNC\""},   {"QNC_INTERPRETER", "1"},   {"QNC_VERSION", "\"4.1\""},
    {"CYGPKG_KERNEL", "current"},   {"OS_ECOS", "1"},           {"__OS__", "\"ECOS\""},
    {"CYGPKG_LIBC", "current"},     {"__LIBC__", "\"CYGLIB\""}, {"DRIVE_PULSE", "1"},
    {"VMD_TRIGGER", "1"},           {"LCD_CONTROL", "1"},       {"AUD_PLAYBACK", "1"},
    {"TLM_PAN_TILT_RELATIVE", "1"}, {"TLM_ZOOM_RELATIVE", "1"}, {"SEND_EMAIL", "1"},
};

bool is_word(char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

bool is_blank(char c) {
    return c == ' ' || c == '\t' || c == '\r';
}

bool form_a_token(char before, char after) {
    if (is_word(before) && is_word(after)) {
        return true;
    }
    static constexpr std::string_view PAIRS[] = {
        "++", "--", "->", "<<", ">>", "&&", "||", "==", "!=", "<=", ">=",
        "+=", "-=", "*=", "/=", "%=", "&=", "|=", "^=", "/*", "//", "##"};
    const char pair[] = {before, after};
    return std::ranges::find(PAIRS, std::string_view(pair, 2)) != std::end(PAIRS);
}

std::string_view trimmed(std::string_view text) {
    while (!text.empty() && (is_blank(text.front()) || text.front() == '\n')) {
        text.remove_prefix(1);
    }
    while (!text.empty() && (is_blank(text.back()) || text.back() == '\n')) {
        text.remove_suffix(1);
    }
    return text;
}

std::string_view take_word(std::string_view& rest) {
    const size_t length = size_t(std::ranges::find_if_not(rest, is_word) - rest.begin());
    const std::string_view word = rest.substr(0, length);
    rest.remove_prefix(length);
    return word;
}

void skip_blanks(std::string_view& rest) {
    while (!rest.empty() && is_blank(rest.front())) {
        rest.remove_prefix(1);
    }
}

bool begins(std::string_view rest, std::string_view sign) {
    skip_blanks(rest);
    return rest.starts_with(sign);
}

struct macro {
    bool takes_arguments = false;
    std::vector<std::string> parameters;
    std::string body;
    bool operator==(const macro&) const = default;
};

struct macro_argument {
    std::string text;
    std::optional<std::string> expanded; // once it is wanted
};

using macro_names = std::set<std::string, std::less<>>;

struct condition {
    bool skips = false;
    bool taken = false;
};

class preprocessor {
  public:
    preprocessor(preprocessed_script& into, const include_reader& reader) : result(into), read(reader) {
        for (const auto& [name, body] : PREDEFINED) {
            macros[name].body = body;
        }
    }

    void run(const std::string& name, const std::string& text) {
        result.files.push_back(name);
        read_text(text);
        if (!conditions.empty()) {
            fail(IF_WITHOUT_ENDIF);
        }
    }

  private:
    [[noreturn]] void fail(script_error error) const { throw script_fault{error, place}; }

    bool skips() const { return !conditions.empty() && conditions.back().skips; }

    // The next line without its end; nothing at the end of the text
    std::optional<std::string_view> next_line() {
        if (source.empty()) {
            return {};
        }
        place.line++;
        const size_t end = source.find('\n');
        if (end == std::string_view::npos) {
            fail(LINE_TOO_LONG);
        }
        const std::string_view line = source.substr(0, end);
        source.remove_prefix(end + 1);
        return line;
    }

    void read_text(std::string_view text) {
        source = text;
        while (const auto line = next_line()) {
            std::string_view rest = *line;
            skip_blanks(rest);
            if (rest.starts_with('#')) {
                rest.remove_prefix(1);
                directive(rest);
            } else if (!skips() && !rest.empty()) {
                mark_line();
                copy_line(rest);
            }
        }
        mark_line();
    }

    void mark_line() {
        if (result.text.size() > LONGEST_SCRIPT) {
            fail(OUT_OF_MEMORY);
        }
        result.text += strprintf("\n/*%d:%d*/", place.file, place.line);
        last = '\n';
        gap = false;
    }

    // Blanks stay only where their neighbours would become one token.
    void put(char c) {
        if (gap && form_a_token(last, c)) {
            result.text += ' ';
        }
        result.text += c;
        last = c;
        gap = false;
    }

    void put_literal(std::string_view literal) {
        put(literal.front());
        result.text += literal.substr(1);
        last = literal.back();
    }

    // A macro's name within itself. As part of an argument it will be read again.
    void put_final(std::string_view word) {
        if (depth_of_arguments == 0) {
            put_literal(word);
            return;
        }
        result.text += (gap && form_a_token(last, word.front()) ? " " : "") + std::string(1, NO_MACRO);
        result.text += word;
        last = word.back();
        gap = false;
    }

    std::string_view take_literal(std::string_view& rest) const {
        const char quote = rest.front();
        for (size_t i = 1; i < rest.size(); i++) {
            if (rest[i] == '\\') {
                i++;
            } else if (rest[i] == quote) {
                const std::string_view literal = rest.substr(0, i + 1);
                rest.remove_prefix(i + 1);
                return literal;
            }
        }
        fail(quote == '"' ? UNTERMINATED_STRING : UNTERMINATED_CHARACTER);
    }

    void copy_line(std::string_view rest) {
        while (!rest.empty()) {
            const int begin = place.line;
            if (rest.starts_with("//")) {
                return;
            }
            if (rest.starts_with("/*")) {
                rest = behind_comment(rest.substr(2));
                gap = true;
            } else if (is_word(rest.front())) {
                copy_word(take_word(rest), rest);
            } else {
                copy_item(rest, {});
            }
            if (place.line != begin) {
                mark_line();
            }
        }
    }

    // The arguments of a macro may go on in further lines.
    void copy_word(std::string_view word, std::string_view& rest) {
        const auto known = macros.find(word);
        if (known == macros.end() || !known->second.takes_arguments) {
            expand(word, rest, {});
            return;
        }
        const std::string brackets = take_brackets(rest);
        std::string_view arguments = brackets;
        expand(word, arguments, {});
    }

    // All up to the last one, without comments and as one line
    std::string take_brackets(std::string_view& rest) {
        std::string text;
        for (int depth = 0;;) {
            if (rest.empty()) {
                const auto line = next_line();
                if (!line) {
                    fail(SYNTAX_ERROR);
                }
                rest = *line;
                text += ' ';
            } else if (rest.starts_with("//")) {
                rest = {};
            } else if (rest.starts_with("/*")) {
                rest = behind_comment(rest.substr(2));
                text += ' ';
            } else if (rest.front() == '"' || rest.front() == '\'') {
                text += take_literal(rest);
            } else {
                const char c = rest.front();
                rest.remove_prefix(1);
                text += c;
                depth += (c == '(') - (c == ')');
                if (depth <= 0 && !is_blank(c)) {
                    return text;
                }
            }
        }
    }

    std::string_view behind_comment(std::string_view rest) {
        size_t end;
        while ((end = rest.find("*/")) == std::string_view::npos) {
            const auto line = next_line();
            if (!line) {
                fail(UNTERMINATED_COMMENT);
            }
            rest = *line;
        }
        return rest.substr(end + 2);
    }

    // One blank, literal, word or character of a line or of a macro's text
    void copy_item(std::string_view& rest, const macro_names& expanding) {
        const char c = rest.front();
        if (is_blank(c)) {
            gap = true;
            rest.remove_prefix(1);
        } else if (c == '"' || c == '\'') {
            put_literal(take_literal(rest));
        } else if (c == NO_MACRO && rest.size() > 1 && is_word(rest[1])) {
            rest.remove_prefix(1);
            put_final(take_word(rest));
        } else if (is_word(c)) {
            expand(take_word(rest), rest, expanding);
        } else {
            put(c);
            rest.remove_prefix(1);
        }
    }

    void expand(std::string_view word, std::string_view& rest, const macro_names& expanding) {
        const auto known = macros.find(word);
        // What a macro within an argument takes may stand in the text into which it comes.
        if (known == macros.end() ||
            (depth_of_arguments > 0 && known->second.takes_arguments && !begins(rest, "("))) {
            put_literal(word);
        } else if (expanding.contains(word)) {
            put_final(word);
        } else {
            if (++depth_of_macros > MOST_EXPANDING) {
                fail(NESTING_TOO_DEEP);
            }
            macro_names inner = expanding;
            inner.emplace(word);
            const std::string text = text_of(known->second, rest, expanding);
            gap = true; // what stands beside it never joins its first or last token
            copy_all(text, inner);
            gap = true;
            depth_of_macros--;
        }
    }

    std::string text_of(const macro& used, std::string_view& rest, const macro_names& expanding) {
        std::vector<macro_argument> arguments;
        if (used.takes_arguments) {
            arguments = take_arguments(used, rest);
        }
        const std::string text = filled_in(used, arguments, expanding);
        macro_text += text.size() + 1;
        if (macro_text > LONGEST_SCRIPT) {
            fail(OUT_OF_MEMORY);
        }
        return text;
    }

    void copy_all(std::string_view text, const macro_names& expanding) {
        while (!text.empty()) {
            copy_item(text, expanding);
        }
    }

    std::vector<macro_argument> take_arguments(const macro& of, std::string_view& rest) const {
        std::vector<macro_argument> arguments = split_arguments(rest);
        for (macro_argument& argument : arguments) {
            argument.text = trimmed(argument.text);
        }
        const bool has_none = of.parameters.empty() && arguments.size() == 1 && arguments[0].text.empty();
        if (!has_none && arguments.size() != of.parameters.size()) {
            fail(MISMATCHED_MACRO_ARGUMENTS);
        }
        return arguments;
    }

    std::vector<macro_argument> split_arguments(std::string_view& rest) const {
        skip_blanks(rest);
        if (!rest.starts_with('(')) {
            fail(SYNTAX_ERROR);
        }
        rest.remove_prefix(1);
        std::vector<macro_argument> arguments(1);
        int depth = 0;
        while (!rest.empty()) {
            const char c = rest.front();
            if (c == '"' || c == '\'') {
                arguments.back().text += take_literal(rest);
                continue;
            }
            rest.remove_prefix(1);
            if (c == ')' && depth-- == 0) {
                return arguments;
            }
            if (c == ',' && depth == 0) {
                arguments.emplace_back();
                continue;
            }
            depth += c == '(';
            arguments.back().text += c;
        }
        fail(SYNTAX_ERROR);
    }

    // How an argument comes into a macro's text
    enum class way { expanded, joined, quoted };

    // A macro's text with its arguments in it
    std::string filled_in(const macro& used, std::vector<macro_argument>& arguments,
                          const macro_names& expanding) {
        std::string text;
        way next = way::expanded;
        for (std::string_view rest = used.body; !rest.empty();) {
            if (rest.starts_with("##")) {
                rest.remove_prefix(2);
                text = trimmed(text);
                next = way::joined;
            } else if (rest.front() == '#' && used.takes_arguments) {
                rest.remove_prefix(1);
                next = way::quoted;
            } else {
                text += take_piece(used, rest, arguments, std::exchange(next, way::expanded), expanding);
                if (text.size() > LONGEST_SCRIPT) {
                    fail(OUT_OF_MEMORY);
                }
                continue;
            }
            skip_blanks(rest);
        }
        return text;
    }

    std::string take_piece(const macro& used, std::string_view& rest, std::vector<macro_argument>& arguments,
                           way how, const macro_names& expanding) {
        const char c = rest.front();
        if (c == '"' || c == '\'') {
            return std::string(take_literal(rest));
        }
        if (!is_word(c)) {
            rest.remove_prefix(1);
            return {c};
        }
        const std::string_view word = take_word(rest);
        const auto parameter = std::ranges::find(used.parameters, word);
        if (parameter == used.parameters.end()) {
            return std::string(word);
        }
        const bool is_joined = how == way::expanded && begins(rest, "##");
        return put_in(arguments[size_t(parameter - used.parameters.begin())], is_joined ? way::joined : how,
                      expanding);
    }

    std::string put_in(macro_argument& argument, way how, const macro_names& expanding) {
        if (how != way::expanded) {
            std::string text = argument.text;
            std::erase(text, NO_MACRO);
            return how == way::quoted ? quoted(text) : text;
        }
        if (!argument.expanded) {
            depth_of_arguments++;
            argument.expanded = written_by([&] { copy_all(argument.text, expanding); });
            depth_of_arguments--;
        }
        return *argument.expanded;
    }

    // What would have come into the result
    template <class Write> std::string written_by(Write write) {
        std::string text;
        char last_of_text = ' ';
        bool gap_of_text = false;
        const auto exchange = [&] {
            std::swap(text, result.text);
            std::swap(last_of_text, last);
            std::swap(gap_of_text, gap);
        };
        exchange();
        write();
        exchange();
        return text;
    }

    static std::string quoted(std::string_view argument) {
        std::string text = "\"";
        for (const char c : argument) {
            if (c == '"' || c == '\\') {
                text += '\\';
            }
            text += c;
        }
        return text + '"';
    }

    void directive(std::string_view rest) {
        skip_blanks(rest);
        const std::string_view word = take_word(rest);
        static const std::map<std::string_view, void (preprocessor::*)(std::string_view)> CONDITIONS = {
            {"if", &preprocessor::begin_if},         {"ifdef", &preprocessor::begin_ifdef},
            {"ifndef", &preprocessor::begin_ifndef}, {"elif", &preprocessor::next_branch},
            {"else", &preprocessor::last_branch},    {"endif", &preprocessor::end_if},
        };
        static const std::map<std::string_view, void (preprocessor::*)(std::string_view)> OTHERS = {
            {"define", &preprocessor::define},
            {"undef", &preprocessor::undefine},
            {"include", &preprocessor::include},
            {"error", &preprocessor::stop_with_text},
        };
        if (const auto found = CONDITIONS.find(word); found != CONDITIONS.end()) {
            (this->*found->second)(rest);
        } else if (const auto other = OTHERS.find(word); other != OTHERS.end()) {
            if (!skips()) {
                (this->*other->second)(rest);
            }
        } else if (!word.empty() || !trimmed(rest).empty()) {
            fail(INVALID_DIRECTIVE);
        }
    }

    // The rest of a directive with the lines that it goes on in, without comments
    std::string whole_directive(std::string_view rest) {
        std::string text;
        while (true) {
            while (!rest.empty()) {
                if (rest.front() == '"' || rest.front() == '\'') {
                    text += take_literal(rest);
                } else if (rest.starts_with("//")) {
                    rest = {};
                } else if (rest.starts_with("/*")) {
                    rest = behind_comment(rest.substr(2));
                    text += ' ';
                } else {
                    text += rest.front();
                    rest.remove_prefix(1);
                }
            }
            text = trimmed(text);
            if (!text.ends_with('\\')) {
                return text;
            }
            text.pop_back();
            text = std::string(trimmed(text)) + ' ';
            const auto line = next_line();
            if (!line) {
                return text;
            }
            rest = trimmed(*line);
        }
    }

    void define(std::string_view line) {
        const std::string text = whole_directive(line);
        std::string_view rest = text;
        const std::string name(take_word(rest));
        macro added;
        if (rest.starts_with('(')) {
            rest.remove_prefix(1);
            added.takes_arguments = true;
            added.parameters = take_parameters(rest);
        }
        added.body = trimmed(rest);
        if (name.empty() || added.body == name) {
            fail(DEFINE_ERROR);
        }
        if (const auto [known, is_new] = macros.emplace(name, added); !is_new && known->second != added) {
            fail(MACRO_REDEFINED);
        }
    }

    std::vector<std::string> take_parameters(std::string_view& rest) const {
        const size_t end = rest.find(')');
        if (end == std::string_view::npos) {
            fail(DEFINE_ERROR);
        }
        std::vector<std::string> parameters;
        for (std::string_view list = rest.substr(0, end); !(list = trimmed(list)).empty();) {
            parameters.emplace_back(take_word(list));
            list = trimmed(list);
            if (parameters.back().empty() || parameters.size() > MOST_PARAMETERS ||
                (!list.empty() && list.front() != ',')) {
                fail(DEFINE_ERROR);
            }
            list.remove_prefix(!list.empty());
        }
        rest.remove_prefix(end + 1);
        return parameters;
    }

    void undefine(std::string_view rest) {
        skip_blanks(rest);
        if (const auto known = macros.find(take_word(rest)); known != macros.end()) {
            macros.erase(known);
        }
    }

    void include(std::string_view line) {
        if (depth == MOST_INCLUDES) {
            fail(INCLUDES_TOO_DEEP);
        }
        const std::string text = whole_directive(line);
        const char last_character = text.starts_with('"') ? '"' : text.starts_with('<') ? '>' : 0;
        const size_t end = text.find(last_character, 1);
        if (!last_character || end == std::string::npos) {
            fail(INVALID_DIRECTIVE);
        }
        std::string name = text.substr(1, end - 1);
        const std::optional<std::string> contents = read(name, last_character == '"');
        if (!contents) {
            fail(INCLUDE_NOT_FOUND);
        }
        result.files.push_back(name);
        const source_place back = place;
        const std::string_view rest = source;
        place = {int(result.files.size()) - 1, 0};
        depth++;
        read_text(*contents);
        depth--;
        source = rest;
        place = back;
    }

    void stop_with_text(std::string_view rest) {
        result.error_text = trimmed(rest).substr(0, LONGEST_ERROR_TEXT);
        fail(ERROR_DIRECTIVE);
    }

    template <class Decide> void begin(Decide is_true) {
        if (conditions.size() == MOST_CONDITIONS) {
            fail(IFS_TOO_DEEP);
        }
        const bool outer = skips();
        const bool taken = !outer && is_true();
        conditions.push_back({!taken, taken || outer});
    }

    void begin_if(std::string_view rest) {
        begin([&] { return value_of(rest) != 0; });
    }
    void begin_ifdef(std::string_view rest) {
        begin([&] { return is_defined(rest); });
    }
    void begin_ifndef(std::string_view rest) {
        begin([&] { return !is_defined(rest); });
    }

    bool is_defined(std::string_view rest) const {
        skip_blanks(rest);
        return macros.contains(take_word(rest));
    }

    void next_branch(std::string_view rest) {
        if (conditions.empty()) {
            fail(ELIF_WITHOUT_IF);
        }
        const bool chosen = !conditions.back().taken && value_of(rest) != 0;
        conditions.back() = {!chosen, conditions.back().taken || chosen};
    }

    void last_branch(std::string_view) {
        if (conditions.empty()) {
            fail(ELSE_WITHOUT_IF);
        }
        conditions.back() = {conditions.back().taken, true};
    }

    void end_if(std::string_view) {
        if (conditions.empty()) {
            fail(ENDIF_WITHOUT_IF);
        }
        conditions.pop_back();
    }

    int32_t value_of(std::string_view line) {
        const std::string text = whole_directive(line);
        std::string_view rest = text;
        const int32_t value = binary(rest, 0);
        skip_blanks(rest);
        if (!rest.empty()) {
            fail(IF_ERROR);
        }
        return value;
    }

    // Operators of one level group from the left; the levels rise.
    int32_t binary(std::string_view& rest, size_t level) {
        static const std::vector<std::vector<std::string_view>> LEVELS = {
            {"||"},     {"&&"},         {"|"}, {"^"}, {"&"}, {"==", "!="}, {"<=", ">=", "<", ">"},
            {"+", "-"}, {"*", "/", "%"}};
        if (level == LEVELS.size()) {
            return primary(rest);
        }
        int32_t value = binary(rest, level + 1);
        while (true) {
            skip_blanks(rest);
            const auto found = std::ranges::find_if(LEVELS[level], [&](std::string_view sign) {
                const bool longer =
                    sign.size() == 1 && (sign == "|" || sign == "&") && rest.size() > 1 && rest[1] == sign[0];
                return rest.starts_with(sign) && !longer;
            });
            if (found == LEVELS[level].end()) {
                return value;
            }
            rest.remove_prefix(found->size());
            value = apply(*found, value, binary(rest, level + 1));
        }
    }

    int32_t apply(std::string_view sign, int64_t a, int64_t b) const {
        if ((sign == "/" || sign == "%") && b == 0) {
            fail(IF_ERROR);
        }
        switch (sign[0]) {
        case '|':
            return int32_t(sign.size() == 2 ? a || b : a | b);
        case '&':
            return int32_t(sign.size() == 2 ? a && b : a & b);
        case '^':
            return int32_t(a ^ b);
        case '=':
            return a == b;
        case '!':
            return a != b;
        case '<':
            return sign.size() == 2 ? a <= b : a < b;
        case '>':
            return sign.size() == 2 ? a >= b : a > b;
        case '+':
            return int32_t(a + b);
        case '-':
            return int32_t(a - b);
        case '*':
            return int32_t(a * b);
        case '/':
            return int32_t(a / b);
        default:
            return int32_t(a % b);
        }
    }

    int32_t primary(std::string_view& rest) {
        skip_blanks(rest);
        const char c = rest.empty() ? 0 : rest.front();
        if (nesting > 100) {
            fail(IF_ERROR);
        }
        if (c == '(') {
            rest.remove_prefix(1);
            nesting++;
            const int32_t value = binary(rest, 0);
            nesting--;
            skip_blanks(rest);
            if (!rest.starts_with(')')) {
                fail(IF_ERROR);
            }
            rest.remove_prefix(1);
            return value;
        }
        if (c >= '0' && c <= '9') {
            std::string number(take_word(rest));
            while (!number.empty() &&
                   std::string_view("uUlL").find(number.back()) != std::string_view::npos) {
                number.pop_back();
            }
            char* end;
            const long long value = strtoll(number.c_str(), &end, 0);
            if (*end || number.empty()) {
                fail(IF_ERROR);
            }
            return int32_t(std::clamp<long long>(value, INT32_MIN, INT32_MAX));
        }
        if (c == '\'' && rest.size() > 2 && rest[1] != '\\' && rest[2] == '\'') {
            const int32_t value = rest[1];
            rest.remove_prefix(3);
            return value;
        }
        if (is_word(c)) {
            return word_value(rest);
        }
        if (std::string_view("!+-~").find(c) == std::string_view::npos) {
            fail(IF_ERROR);
        }
        rest.remove_prefix(1);
        nesting++;
        const int32_t value = primary(rest);
        nesting--;
        return c == '!' ? !value : c == '-' ? int32_t(-int64_t(value)) : c == '~' ? ~value : value;
    }

    int32_t word_value(std::string_view& rest) {
        const std::string_view word = take_word(rest);
        if (word == "defined") {
            skip_blanks(rest);
            const bool bracket = rest.starts_with('(');
            rest.remove_prefix(bracket);
            skip_blanks(rest);
            const bool defined = macros.contains(take_word(rest));
            skip_blanks(rest);
            if (bracket && !rest.starts_with(')')) {
                fail(MISSING_RIGHT_BRACKET);
            }
            rest.remove_prefix(bracket);
            return defined;
        }
        const auto known = macros.find(word);
        if (known == macros.end()) {
            return 0;
        }
        const std::string expanded = written_by([&] { expand(word, rest, {}); });
        std::string_view text = expanded;
        if (trimmed(text) == word || nesting > 100) {
            return 0;
        }
        nesting++;
        const int32_t value = trimmed(text).empty() ? 0 : binary(text, 0);
        nesting--;
        return value;
    }

    preprocessed_script& result;
    const include_reader& read;
    std::map<std::string, macro, std::less<>> macros;
    std::vector<condition> conditions;
    std::string_view source; // what is left of the text that is being read
    source_place place;
    int depth = 0; // of files in each other
    int nesting = 0;
    int depth_of_macros = 0;
    int depth_of_arguments = 0;
    size_t macro_text = 0; // written by all macros together
    char last = '\n';      // the last character written, and whether a blank came since
    bool gap = false;
};

} // namespace

void preprocess(preprocessed_script& result, const std::string& name, const std::string& text,
                const include_reader& read) {
    preprocessor(result, read).run(name, text);
}
