#pragma once

// XML documents as trees that are read, changed and written. Whoever has a tree owns it whole. The calls take
// null for a node, and then give null, an empty text or -1.

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

struct xml_document;

struct xml_node {
    std::string name;
    std::string text; // its own, without that of its children
    std::vector<std::pair<std::string, std::string>> attributes;
    std::vector<std::unique_ptr<xml_node>> children; // as they stand in the document
    size_t offset = 0;                               // where it stands in its parent's text
    xml_node* parent = nullptr;
    std::shared_ptr<const xml_document> document; // of a root that was read
};
using xml_tree = std::unique_ptr<xml_node>;

// UTF-8, or UTF-16 with its mark. Never null: after a mistake in the text the tree holds what stood before
// it.
xml_tree xml_parse(std::string_view text);
std::string xml_error(const xml_node* root); // "[error near line 3]: ...", or empty

xml_node* xml_api_first_child(const xml_node* node);
xml_node* xml_api_next(const xml_node* node);    // of the same name and parent
xml_node* xml_api_sibling(const xml_node* node); // from the first of a name: the first of another
xml_node* xml_api_child(const xml_node* node, std::string_view name);
const char* xml_api_name(const xml_node* node);
const char* xml_api_text(const xml_node* node);
const char* xml_api_attr(const xml_node* node,
                         std::string_view name); // or its default; null when there is none

xml_tree xml_api_new(std::string_view name);
xml_node* xml_api_add_child(xml_node* node, std::string_view name);
int xml_api_set_text(xml_node* node, std::string_view text);
int xml_api_set_attr(xml_node* node, std::string_view name, std::string_view value);
int xml_api_insert(xml_tree node, xml_node* parent); // in front of what stands behind text
xml_tree xml_api_cut(xml_node* node);                // null for a root
int xml_api_remove(xml_node* node);

std::string xml_api_to_xml(const xml_node* node);    // compact, with all that the document has
std::string xml_api_to_string(const xml_node* node); // a line for each element, for people

// Finds elements of one name in a text that comes in pieces.
struct XML_DOC_INFO {
    enum { OPENING, OPENED, CLOSING, FOUND } state = OPENING;
    size_t element_start = 0;
    size_t parse_position = 0; // behind the element when one was found
    std::string buffer;
    std::string open_tag;
    std::string close_tag;
};
void xml_doc_init_info(XML_DOC_INFO& info, std::string_view name);
bool xml_doc_from_buffer(XML_DOC_INFO& info, std::string_view piece); // true: one has come whole
xml_tree xml_api_parse_doc(const XML_DOC_INFO& info);                 // that one
size_t xml_doc_clean_buffer(XML_DOC_INFO& info); // goes on behind it; returns the bytes that wait
