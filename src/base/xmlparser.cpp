/*
 * Turns the text of a document into a tree in one pass. A single position moves forward through
 * the text, and the reader of each piece of markup leaves it behind what it took. Text and
 * children go to the innermost open element: an opening tag descends, a closing tag climbs back to
 * the parent. Entities and attribute types are looked up while text is decoded, so a declaration
 * works only for what stands behind it. The first mistake leaves a message in the document and
 * travels up as false, and the tree built so far is still handed out.
 */
#include "base/xmlparser.h"

#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "base/utf8.h"

#include <algorithm>
#include <set>
#include <span>

namespace {

// A document that goes beyond these is made to hurt.
constexpr size_t MOST_EXPANDED = 1 << 20;
// Counts the elements that are open around a new one. It also bounds the stack when a tree is
// destroyed, because each node destroys its children in turn.
constexpr int DEEPEST_ELEMENT = 1000;
// Bounds the recursion of expand, which calls itself for each entity inside another.
constexpr int DEEPEST_ENTITY = 50;
// Holds for general and parameter entities separately. The five built-in ones count among the
// general ones, which leaves room for 995 more.
constexpr size_t MOST_ENTITIES = 1000;
// Counts the & and the ; as well, so the longest name that can be found has 254 bytes.
constexpr size_t LONGEST_ENTITY_NAME = 256;

constexpr size_t LONGEST_ERROR = 127;
constexpr const char* SPACES = " \t\r\n\v\f";

bool is_space(char character) {
    return std::string_view(SPACES).find(character) != std::string_view::npos;
}

// A byte with its high bit set belongs to a longer UTF-8 character and is taken as a letter
// without a closer look. The cast makes that test work whether char is signed or not.
bool begins_name(char character) {
    return (lower_case(character) >= 'a' && lower_case(character) <= 'z') || character == '_' ||
           character == ':' || static_cast<signed char>(character) < 0;
}

// Needs at least the two bytes of the mark, which the constructor has checked. An odd byte at the
// end is dropped.
std::string from_utf16(std::string_view bytes) {
    const bool big_endian = uint8_t(bytes[0]) == 0xFE;
    std::vector<uint16_t> units;
    for (size_t i = 2; i + 1 < bytes.size(); i += 2) {
        const uint8_t first = uint8_t(bytes[i]), second = uint8_t(bytes[i + 1]);
        // The letter A is 00 41 in big-endian order and 41 00 in the other; both give 0x0041.
        units.push_back(uint16_t(big_endian ? first << 8 | second : second << 8 | first));
    }
    units.push_back(0); // behind half a pair
    std::string text;
    for (size_t i = 0; i + 1 < units.size();) {
        char character[4];
        int size = 0;
        // At least one unit is passed each time, so the loop ends even if the conversion takes
        // none.
        i += size_t(std::max(utf16_to_utf8(&units[i], character, &size), 1));
        text.append(character, size_t(size));
    }
    return text;
}

// "&#65;" or "&#x41;": the bytes that it takes, 0 when it is none
size_t take_character(std::string_view encoded, std::string& to) {
    if (!encoded.starts_with("&#")) {
        return 0;
    }
    const bool is_hex = encoded.substr(2, 1) == "x";
    std::string_view rest = encoded.substr(is_hex ? 3 : 2);
    const auto code =
        rest.empty() || is_space(rest[0]) ? std::nullopt : take_number<uint32_t>(rest, is_hex ? 16 : 10);
    char bytes[4];
    // A missing number, the code 0 and a missing semicolon all give size 0, and then nothing is
    // appended.
    const int size = code.value_or(0) != 0 && rest.starts_with(';') ? codepoint_to_utf8(*code, bytes) : 0;
    to.append(bytes, size_t(size));
    // For "&#65;B" the rest is ";B", so 6 - 2 + 1 = 5 bytes are taken, the semicolon included.
    return size == 0 ? 0 : encoded.size() - rest.size() + 1;
}

// Makes one space of each run, so "a   b" becomes "a b". Looking for ' ' alone is enough for tabs
// and line ends written as such, since expand has already turned them into spaces; one written as
// a character reference stays.
void normalise_spaces(std::string& text) {
    const auto end = std::ranges::unique(text, [](char a, char b) { return a == ' ' && b == ' '; }).begin();
    text.erase(end, text.end());
    str_strip_set(text, " ");
}

} // namespace

// An element without declarations gets a shared empty list, so the lookup adds nothing to the map
// and the caller can hold a reference either way.
const std::vector<xml_default>& xml_document::defaults_of(std::string_view element) const {
    static const std::vector<xml_default> none;
    const auto found = defaults.find(element);
    return found == defaults.end() ? none : found->second;
}

// Neither 0xFE nor 0xFF occurs in UTF-8, so the first byte alone tells UTF-16. The parser keeps
// its own copy, and the views that it takes while reading point into that.
xml_parser::xml_parser(std::string_view source) : may_expand(MOST_EXPANDED) {
    const bool is_utf16 = source.size() >= 2 && (source[0] == '\xFE' || source[0] == '\xFF');
    text = is_utf16 ? from_utf16(source) : std::string(source);
}

// The result of read_all isn't needed here, as a mistake is already noted in the document. The
// root is moved out, so a parser can run only once.
xml_tree xml_parser::run() {
    read_all();
    root->document = document;
    return std::move(root);
}

// Returns false so that a reader can note a mistake and give up in one statement. The line is one
// more than the number of line ends before the position. After a search that found no end, the
// position is the end of the text, and the message names the last line.
bool xml_parser::fail(const std::string& what) {
    const auto line = 1 + std::count(text.begin(), text.begin() + ptrdiff_t(std::min(at, text.size())), '\n');
    document->error = strprintf("[error near line %d]: %s", int(line), what.c_str()).substr(0, LONGEST_ERROR);
    return false;
}

// Each round starts on a '<', lets read_markup pass the markup and then decodes the text up to the
// next '<' into the open element. Text outside the root is skipped without complaint. A text
// without any '<' skips the loop and ends as "root tag missing".
bool xml_parser::read_all() {
    at = text.find('<');
    while (at < text.size()) {
        ++at;
        if (!read_markup()) {
            return false;
        }
        const size_t next = std::min(text.find('<', at), text.size());
        if (open && !decode(std::string_view(text).substr(at, next - at), decoding::content, open->text)) {
            return false;
        }
        at = next;
    }
    if (open) {
        return fail("unclosed tag <" + open->name + ">");
    }
    // A name is never empty once an element was read, because begins_name has seen its first
    // character. An empty one therefore means that there was no element.
    return !root->name.empty() || fail("root tag missing");
}

bool xml_parser::read_markup() {
    if (at < text.size() && begins_name(text[at])) {
        return read_element();
    }
    static constexpr struct {
        std::string_view start;
        bool (xml_parser::*read)();
    } kinds[] = {
        {"/", &xml_parser::read_closing_tag},         {"!--", &xml_parser::read_comment},
        {"![CDATA[", &xml_parser::read_literal_text}, {"!DOCTYPE", &xml_parser::read_document_type},
        {"?", &xml_parser::read_instruction},
    };
    for (const auto& kind : kinds) {
        if (next_is(kind.start)) {
            // The readers rely on this: they begin behind the characters that chose them.
            at += kind.start.size();
            return (this->*kind.read)();
        }
    }
    return fail("unexpected <");
}

// Stops at the end of the text, as the other moves do. The position must never go beyond it,
// because compare in next_is would throw.
void xml_parser::skip_spaces() {
    at = std::min(text.find_first_not_of(SPACES, at), text.size());
}

// Leaves the position on the character that ended the search, for the caller to test. Without one,
// the rest of the text is taken.
std::string xml_parser::take_until(const char* ends) {
    const size_t start = at;
    at = std::min(text.find_first_of(ends, at), text.size());
    return text.substr(start, at - start);
}

bool xml_parser::skip_behind(std::string_view mark) {
    const size_t place = text.find(mark, at);
    at = place == std::string::npos ? text.size() : place + mark.size();
    return place != std::string::npos;
}

// False when it doesn't end
bool xml_parser::take_quoted(std::string_view& value) {
    const size_t start = at + 1;
    // The value ends at the same kind of quote that began it, so the other kind may stand inside.
    // The position moves only on success; read_attributes needs it on the opening quote for its
    // message.
    const size_t end = text.find(text[at], start);
    if (end == std::string::npos) {
        return false;
    }
    value = std::string_view(text).substr(start, end - start);
    at = end + 1;
    return true;
}

bool xml_parser::read_element() {
    // The root gets its name from the first element. If it has one while nothing is open, it was
    // closed before, and this would be a second root.
    if (!open && !root->name.empty()) {
        return fail("markup outside of root element");
    }
    if (depth == DEEPEST_ELEMENT) {
        return fail("elements too deep");
    }
    const std::string name = take_until(" \t\r\n\v\f/>");
    xml_node* element = root.get();
    // The first element fills the root that exists from the start, so it has no parent and its
    // offset stays 0.
    if (open) {
        element = open->children.emplace_back(std::make_unique<xml_node>()).get();
        element->parent = open;
        // In "<a>x<b/>y</a>" the text of a is "x" when b comes, so b gets offset 1, and the text
        // ends as "xy".
        element->offset = open->text.size();
    }
    element->name = name;
    if (!read_attributes(*element)) {
        return false;
    }
    const bool is_closed = next_is("/");
    at += is_closed;
    if (!next_is(">")) {
        return fail("missing >");
    }
    ++at;
    // An element closed by "/>" never becomes the open one, so the text behind it goes on in its
    // parent.
    if (!is_closed) {
        open = element;
        ++depth;
    }
    return true;
}

bool xml_parser::read_attributes(xml_node& element) {
    for (skip_spaces(); at < text.size() && text[at] != '/' && text[at] != '>'; skip_spaces()) {
        const std::string name = take_until(" \t\r\n\v\f=/>");
        std::string value;
        // Passes the equals sign with the spaces around it. In "b c='1'" this leads from b
        // straight to c; no quote follows, so b gets an empty value and c is read in the next
        // round.
        at = std::min(text.find_first_not_of(" \t\r\n\v\f=", at), text.size());
        if (next_is("\"") || next_is("'")) {
            const std::vector<xml_default>& declared = document->defaults_of(element.name);
            const auto known = std::ranges::find(declared, name, &xml_default::attribute);
            // Spaces are kept unless a declaration gives the attribute another type than CDATA.
            // The first declaration of an attribute counts, as the search stops there.
            const bool keeps_spaces = known == declared.end() || known->keeps_spaces;
            std::string_view encoded;
            if (!take_quoted(encoded)) {
                return fail(std::string("missing ") + text[at]);
            }
            if (!decode(encoded, keeps_spaces ? decoding::attribute : decoding::normalised_attribute,
                        value)) {
                return false;
            }
        }
        if (!name.empty()) {
            element.attributes.emplace_back(name, value);
        }
    }
    return true;
}

bool xml_parser::read_closing_tag() {
    const std::string name = take_until(" \t\r\n\v\f>");
    if (!open || open->name != name) {
        return fail("unexpected closing tag </" + name + ">");
    }
    skip_spaces();
    if (!next_is(">")) {
        return fail("missing >");
    }
    ++at;
    // The root has no parent, so closing it leaves nothing open. That ends the collecting of text
    // and lets read_element recognise a second root.
    open = open->parent;
    --depth;
    return true;
}

bool xml_parser::read_comment() {
    return skip_behind("-->") || fail("unclosed <!--");
}

bool xml_parser::read_literal_text() {
    const size_t start = at;
    if (!skip_behind("]]>")) {
        return fail("unclosed <![CDATA[");
    }
    if (open) {
        // The text is added as it stands, without decoding, so "a&b" stays "a&b". The 3 takes off
        // the "]]>" that was passed.
        open->text.append(text, start, at - start - 3);
    }
    return true;
}

bool xml_parser::read_instruction() {
    const size_t start = at;
    if (!skip_behind("?>")) {
        return fail("unclosed <?");
    }
    std::string_view words = std::string_view(text).substr(start, at - start - 2);
    const std::string target(words.substr(0, words.find_first_of(SPACES)));
    words.remove_prefix(target.size());
    words.remove_prefix(std::min(words.find_first_not_of(SPACES), words.size()));
    // The XML declaration isn't kept as an instruction; only its standalone setting is taken from
    // it.
    if (target != "xml") {
        document->instructions.push_back({target, std::string(words), !root->name.empty()});
    } else if (const size_t place = words.find("standalone"); place != words.npos) {
        document->standalone = words.find("yes", place) != words.npos;
    }
    return true;
}

// The document type, with declarations between square brackets

bool xml_parser::read_document_type() {
    take_until("[>");
    if (next_is("[") && !read_declarations()) {
        return false;
    }
    return skip_behind(">") || fail("unclosed <!DOCTYPE");
}

bool xml_parser::read_declarations() {
    static constexpr struct {
        std::string_view start;
        bool (xml_parser::*read)();
    } kinds[] = {
        {"<!ENTITY", &xml_parser::read_entity},
        {"<!ATTLIST", &xml_parser::read_default_attributes},
        {"<!--", &xml_parser::read_comment},
        {"<?", &xml_parser::read_instruction},
    };
    // Goes to the next '<' or ']' before it tests. A ']' or the end of the text ends the loop
    // without a mistake, and read_document_type then looks for the '>'.
    while (take_until("<]"), next_is("<")) {
        const auto kind =
            std::ranges::find_if(kinds, [this](const auto& each) { return next_is(each.start); });
        if (kind == std::end(kinds)) {
            // Declarations of other kinds, such as <!ELEMENT, aren't mistakes. Passing their '<'
            // is enough, as the search goes on from there.
            ++at;
            continue;
        }
        at += kind->start.size();
        if (!(this->*kind->read)()) {
            return false;
        }
    }
    return true;
}

bool xml_parser::read_entity() {
    skip_spaces();
    const bool is_parameter = next_is("%");
    at += is_parameter;
    skip_spaces();
    const std::string name = take_until(" \t\r\n\v\f>");
    skip_spaces();
    // An entity without a quoted value here, such as one with SYSTEM, is passed and not stored.
    // References to it then stay in the text as they are written.
    if (next_is("\"") || next_is("'")) {
        entities& known = is_parameter ? parameters : general;
        std::string_view encoded;
        std::string value;
        if (!take_quoted(encoded)) {
            return fail("unclosed <!DOCTYPE");
        }
        // Character references and parameter entities are replaced now, references to general
        // entities later. "&#38;b;" is therefore stored as "&b;", which is what is_circular must
        // see.
        if (!decode(encoded, decoding::entity, value)) {
            return false;
        }
        if (known.size() == MOST_ENTITIES) {
            return fail("too many entities");
        }
        // An existing entry is kept, so the first declaration of a name counts and the built-in
        // ones can't be replaced.
        known.emplace(name, value);
        if (is_circular(name)) {
            return fail("circular entity declaration &" + name);
        }
    }
    return skip_behind(">") || fail("unclosed <!DOCTYPE");
}

// Follows the references from one general entity to the next until it meets the name again or runs
// out. Unknown names are skipped: with a as "&b;" nothing is found until b is declared as "&a;",
// and then the way from b over a leads back to b. The set keeps entities from being searched
// twice.
bool xml_parser::is_circular(const std::string& name) const {
    std::set<std::string_view> seen;
    std::vector<std::string_view> waiting = {name};
    while (!waiting.empty()) {
        const auto entity = general.find(waiting.back());
        waiting.pop_back();
        if (entity == general.end() || !seen.insert(entity->first).second) {
            continue;
        }
        const std::vector<std::string_view> pieces = str_split(entity->second, "&");
        // The first piece stands in front of the first & and so names nothing.
        for (const std::string_view piece : std::span(pieces).subspan(1)) {
            const std::string_view inner = piece.substr(0, piece.find(';'));
            if (inner == name) {
                return true;
            }
            waiting.push_back(inner);
        }
    }
    return false;
}

// Reads the element's name and then, for each attribute, its name, its type and its default. For
// "a b (x|y) 'x'" that is the element a with the attribute b, a list as its type and the default
// x.
bool xml_parser::read_default_attributes() {
    skip_spaces();
    const std::string element = take_until(" \t\r\n\v\f>");
    for (skip_spaces(); at < text.size() && text[at] != '>'; skip_spaces()) {
        xml_default declared;
        declared.attribute = take_until(" \t\r\n\v\f>");
        skip_spaces();
        declared.keeps_spaces = next_is("CDATA");
        if (next_is("NOTATION")) {
            take_until("(>");
        }
        take_until(next_is("(") ? ")>" : " \t\r\n\v\f>");
        at += next_is(")");
        skip_spaces();
        // A fixed value is kept like any other default; only the word in front of it is passed.
        if (next_is("#FIXED")) {
            take_until(SPACES);
            skip_spaces();
        }
        std::string_view encoded;
        // Words such as #REQUIRED or #IMPLIED leave the value unset. The entry is still kept,
        // because read_attributes needs the type.
        if (next_is("#")) {
            take_until(" \t\r\n\v\f>");
        } else if ((next_is("\"") || next_is("'")) && take_quoted(encoded)) {
            const decoding how = declared.keeps_spaces ? decoding::attribute : decoding::normalised_attribute;
            if (!decode(encoded, how, declared.value.emplace())) {
                return false;
            }
        } else {
            return fail("malformed <!ATTLIST");
        }
        document->defaults[element].push_back(std::move(declared));
    }
    return skip_behind(">") || fail("unclosed <!ATTLIST");
}

// Text that may hold references

bool xml_parser::decode(std::string_view encoded, decoding how, std::string& to) {
    if (!expand(encoded, how, to, 0)) {
        return fail("entities too large");
    }
    // Done after the expansion, so that spaces from entities count too. It works on the whole of
    // the target, which must be empty before the call.
    if (how == decoding::normalised_attribute) {
        normalise_spaces(to);
    }
    return true;
}

// Copies plain text up to the next special character, deals with that one and goes on. Values of
// entities are expanded straight into the target and never read as markup: "&lt;" gives "&#60;"
// and then a plain '<'.
bool xml_parser::expand(std::string_view encoded, decoding how, std::string& to, int nesting) {
    const bool in_attribute = how == decoding::attribute || how == decoding::normalised_attribute;
    const char* special = in_attribute ? "&\r\n\t\v\f" : how == decoding::entity ? "&%\r" : "&\r";
    while (!encoded.empty()) {
        const size_t plain = std::min(encoded.find_first_of(special), encoded.size());
        to += encoded.substr(0, plain);
        encoded.remove_prefix(plain);
        if (encoded.empty()) {
            break;
        }
        size_t used = take_character(encoded, to);
        if (const std::string* value = used == 0 ? find_entity(encoded, how, used) : nullptr) {
            if (nesting == DEEPEST_ENTITY || value->size() >= may_expand) {
                return false;
            }
            // The budget is shared by the whole document and never refilled. The extra 1 makes
            // empty entities cost something as well, and the test above keeps the subtraction from
            // going below zero.
            may_expand -= value->size() + 1;
            if (!expand(*value, how, to, nesting + 1)) {
                return false;
            }
        } else if (used == 0) {
            // What is no known reference keeps its & or %. A line end of two characters counts as
            // one: it becomes a single space in an attribute and '\n' elsewhere.
            used = encoded.starts_with("\r\n") ? 2 : 1;
            to += !is_space(encoded[0]) ? encoded[0] : in_attribute ? ' ' : '\n';
        }
        encoded.remove_prefix(used);
    }
    return true;
}

// The value of the reference that the text begins with, and how long that is. References to general entities
// stay in the values of others until these are used.
const std::string* xml_parser::find_entity(std::string_view encoded, decoding how, size_t& size) const {
    const bool in_entity = how == decoding::entity;
    const size_t end = encoded.substr(0, LONGEST_ENTITY_NAME).find(';');
    if (encoded[0] != (in_entity ? '%' : '&') || end == encoded.npos) {
        return nullptr;
    }
    const entities& known = in_entity ? parameters : general;
    const auto found = known.find(encoded.substr(1, end - 1));
    // For "&lt;" the semicolon is at 3, the name has two characters and the size is 4. An unknown
    // name gives size 0, and expand then copies the & as text.
    size = found == known.end() ? 0 : end + 1;
    return found == known.end() ? nullptr : &found->second;
}
