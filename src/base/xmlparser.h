#pragma once

// How base/xml.h reads a text.

#include "base/xml.h"

#include <map>
#include <optional>

struct xml_default { // of an attribute that an element doesn't have
    std::string attribute;
    std::optional<std::string> value;
    bool keeps_spaces = true;
};

struct xml_instruction { // for programs
    std::string target;
    std::string text;
    bool behind_root = false;

    std::string written() const { return "<?" + target + (text.empty() ? "" : " ") + text + "?>"; }
};

// What a document has beside its elements
struct xml_document {
    std::map<std::string, std::vector<xml_default>, std::less<>> defaults; // by the element's name
    std::vector<xml_instruction> instructions;
    bool standalone = false;
    std::string error;

    const std::vector<xml_default>& defaults_of(std::string_view element) const;
};

class xml_parser {
  public:
    explicit xml_parser(std::string_view text);
    xml_tree run();

  private:
    enum class decoding { content, attribute, normalised_attribute, entity };
    using entities = std::map<std::string, std::string, std::less<>>;

    // Each returns false after a mistake.
    bool read_all();
    bool read_markup();
    bool read_element();
    bool read_attributes(xml_node& element);
    bool read_closing_tag();
    bool read_comment();
    bool read_literal_text();
    bool read_instruction();
    bool read_document_type();
    bool read_declarations();
    bool read_entity();
    bool read_default_attributes();
    bool decode(std::string_view encoded, decoding how, std::string& to);
    bool expand(std::string_view encoded, decoding how, std::string& to, int nesting);
    bool fail(const std::string& what);

    bool next_is(std::string_view word) const { return text.compare(at, word.size(), word) == 0; }
    void skip_spaces();
    std::string take_until(const char* ends); // one of these characters
    bool take_quoted(std::string_view& value);
    bool skip_behind(std::string_view mark);
    const std::string* find_entity(std::string_view encoded, decoding how, size_t& size) const;
    bool is_circular(const std::string& name) const;

    std::string text;
    size_t at = 0;
    xml_tree root = std::make_unique<xml_node>();
    xml_node* open = nullptr; // the innermost element that is not closed
    int depth = 0;
    entities general = {
        {"lt", "&#60;"}, {"gt", "&#62;"}, {"quot", "&#34;"}, {"apos", "&#39;"}, {"amp", "&#38;"}};
    entities parameters;
    size_t may_expand; // bytes that entities may still add
    std::shared_ptr<xml_document> document = std::make_shared<xml_document>();
};
