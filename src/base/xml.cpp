#include "base/xml.h"

#include "base/xmlparser.h"

#include <algorithm>
#include <set>

namespace {

const xml_document* document_of(const xml_node* node) {
    while (node->parent) {
        node = node->parent;
    }
    return node->document.get();
}

const std::string* own_attribute(const xml_node& node, std::string_view name) {
    const auto found = std::ranges::find(node.attributes, name, [](const auto& each) { return each.first; });
    return found == node.attributes.end() ? nullptr : &found->second;
}

auto place_in_parent(const xml_node* node) {
    return std::ranges::find(node->parent->children, node, [](const xml_tree& each) { return each.get(); });
}

// Writing

std::string encoded(std::string_view text, bool in_attribute) {
    std::string result;
    for (const char character : text) {
        switch (character) {
        case '&':
            result += "&amp;";
            break;
        case '<':
            result += "&lt;";
            break;
        case '>':
            result += "&gt;";
            break;
        case '\r':
            result += "&#xD;";
            break;
        case '"':
            result += in_attribute ? "&quot;" : "\"";
            break;
        case '\n':
            result += in_attribute ? "&#xA;" : "\n";
            break;
        case '\t':
            result += in_attribute ? "&#x9;" : "\t";
            break;
        default:
            result += character;
        }
    }
    return result;
}

void write_attribute(std::string& to, const std::string& name, const std::string& value) {
    to += ' ' + name + "=\"" + encoded(value, true) + '"';
}

void write_attributes(std::string& to, const xml_node& node, const xml_document* document) {
    std::set<std::string_view> written;
    for (const auto& [name, value] : node.attributes) {
        if (written.insert(name).second) {
            write_attribute(to, name, value);
        }
    }
    const std::vector<xml_default> none;
    for (const xml_default& each : document ? document->defaults_of(node.name) : none) {
        if (each.value && written.insert(each.attribute).second) {
            write_attribute(to, each.attribute, *each.value);
        }
    }
}

void write_element(std::string& to, const xml_node& node, const xml_document* document) {
    to += '<' + node.name;
    write_attributes(to, node, document);
    to += '>';
    size_t written = 0;
    for (const xml_tree& child : node.children) {
        const size_t place = std::clamp(child->offset, written, std::max(written, node.text.size()));
        to += encoded(std::string_view(node.text).substr(written, place - written), false);
        written = place;
        write_element(to, *child, document);
    }
    to += encoded(std::string_view(node.text).substr(written), false) + "</" + node.name + '>';
}

// A child, all others of its name, and then the next name
std::vector<const xml_node*> by_name(const xml_node& node) {
    std::vector<const xml_node*> sorted;
    for (const xml_node* first = xml_api_first_child(&node); first; first = xml_api_sibling(first)) {
        for (const xml_tree& child : node.children) {
            if (child->name == first->name) {
                sorted.push_back(child.get());
            }
        }
    }
    return sorted;
}

void write_lines(std::string& to, const xml_node& node, size_t depth) {
    const std::string indent(depth, '\t');
    if (node.children.empty()) {
        to += indent + xml_api_to_xml(&node) + "\r\n";
        return;
    }
    to += indent + '<' + node.name + ">\r\n";
    for (const xml_node* child : by_name(node)) {
        write_lines(to, *child, depth + 1);
    }
    to += indent + "</" + node.name + ">\r\n";
}

// Where the next search begins: a tag may have come in part.
bool find_tag(XML_DOC_INFO& info, const std::string& tag, size_t& start) {
    start = info.buffer.find(tag, info.parse_position);
    if (start != std::string::npos) {
        info.parse_position = start + tag.size();
        return true;
    }
    if (info.buffer.size() > tag.size()) {
        info.parse_position = std::max(info.parse_position, info.buffer.size() - tag.size() + 1);
    }
    return false;
}

} // namespace

xml_tree xml_parse(std::string_view text) {
    return xml_parser(text).run();
}

std::string xml_error(const xml_node* root) {
    return root && root->document ? root->document->error : "";
}

xml_node* xml_api_first_child(const xml_node* node) {
    return node && !node->children.empty() ? node->children[0].get() : nullptr;
}

xml_node* xml_api_next(const xml_node* node) {
    if (!node || !node->parent) {
        return nullptr;
    }
    const auto end = node->parent->children.end();
    const auto next = std::find_if(std::next(place_in_parent(node)), end,
                                   [node](const xml_tree& each) { return each->name == node->name; });
    return next == end ? nullptr : next->get();
}

xml_node* xml_api_sibling(const xml_node* node) {
    if (!node || !node->parent) {
        return nullptr;
    }
    std::set<std::string_view> names;
    bool passed = false;
    for (const xml_tree& each : node->parent->children) {
        const bool is_first = names.insert(each->name).second;
        if (passed && is_first) {
            return each.get();
        }
        passed = passed || (each.get() == node && is_first);
    }
    return nullptr;
}

xml_node* xml_api_child(const xml_node* node, std::string_view name) {
    if (!node) {
        return nullptr;
    }
    const auto found =
        std::ranges::find_if(node->children, [name](const xml_tree& each) { return each->name == name; });
    return found == node->children.end() ? nullptr : found->get();
}

const char* xml_api_name(const xml_node* node) {
    return node ? node->name.c_str() : nullptr;
}

const char* xml_api_text(const xml_node* node) {
    return node ? node->text.c_str() : "";
}

const char* xml_api_attr(const xml_node* node, std::string_view name) {
    if (!node) {
        return nullptr;
    }
    if (const std::string* own = own_attribute(*node, name)) {
        return own->c_str();
    }
    const xml_document* document = document_of(node);
    if (!document) {
        return nullptr;
    }
    const std::vector<xml_default>& defaults = document->defaults_of(node->name);
    const auto found = std::ranges::find(defaults, name, &xml_default::attribute);
    return found == defaults.end() || !found->value ? nullptr : found->value->c_str();
}

xml_tree xml_api_new(std::string_view name) {
    auto node = std::make_unique<xml_node>();
    node->name = name;
    return node;
}

xml_node* xml_api_add_child(xml_node* node, std::string_view name) {
    xml_tree child = xml_api_new(name);
    xml_node* added = child.get();
    return xml_api_insert(std::move(child), node) == 0 ? added : nullptr;
}

int xml_api_set_text(xml_node* node, std::string_view text) {
    if (node) {
        node->text = text;
    }
    return 0;
}

int xml_api_set_attr(xml_node* node, std::string_view name, std::string_view value) {
    if (!node) {
        return 0;
    }
    const auto known = std::ranges::find(node->attributes, name, [](const auto& each) { return each.first; });
    if (known != node->attributes.end()) {
        known->second = value;
    } else {
        node->attributes.emplace_back(name, value);
    }
    return 0;
}

int xml_api_insert(xml_tree node, xml_node* parent) {
    if (!node || !parent) {
        return -1;
    }
    node->parent = parent;
    node->offset = 0;
    const auto place =
        std::ranges::find_if(parent->children, [](const xml_tree& each) { return each->offset > 0; });
    parent->children.insert(place, std::move(node));
    return 0;
}

xml_tree xml_api_cut(xml_node* node) {
    if (!node || !node->parent) {
        return nullptr;
    }
    const auto place = place_in_parent(node);
    xml_tree cut = std::move(*place);
    node->parent->children.erase(place);
    node->parent = nullptr;
    return cut;
}

int xml_api_remove(xml_node* node) {
    xml_api_cut(node);
    return 0;
}

std::string xml_api_to_xml(const xml_node* node) {
    std::string text;
    if (!node || node->name.empty()) {
        return text;
    }
    const xml_document* document = document_of(node);
    const bool is_whole = document && !node->parent;
    for (const xml_instruction& each : is_whole ? document->instructions : std::vector<xml_instruction>()) {
        text += each.behind_root ? "" : each.written() + '\n';
    }
    write_element(text, *node, document);
    for (const xml_instruction& each : is_whole ? document->instructions : std::vector<xml_instruction>()) {
        text += each.behind_root ? '\n' + each.written() : "";
    }
    return text;
}

std::string xml_api_to_string(const xml_node* node) {
    std::string text;
    if (node && !node->name.empty()) {
        write_lines(text, *node, 0);
    }
    return text;
}

void xml_doc_init_info(XML_DOC_INFO& info, std::string_view name) {
    info = {};
    info.open_tag = "<" + std::string(name);
    info.close_tag = "</" + std::string(name) + ">";
}

bool xml_doc_from_buffer(XML_DOC_INFO& info, std::string_view piece) {
    info.buffer += piece;
    size_t place = 0;
    if (info.state == XML_DOC_INFO::OPENING && find_tag(info, info.open_tag, place)) {
        info.element_start = place;
        info.state = XML_DOC_INFO::OPENED;
    }
    if (info.state == XML_DOC_INFO::OPENED && find_tag(info, ">", place)) {
        info.state = XML_DOC_INFO::CLOSING;
    }
    if (info.state == XML_DOC_INFO::CLOSING && find_tag(info, info.close_tag, place)) {
        info.state = XML_DOC_INFO::FOUND;
        return true;
    }
    return false;
}

xml_tree xml_api_parse_doc(const XML_DOC_INFO& info) {
    const std::string_view text = info.buffer;
    return xml_parse(text.substr(info.element_start, info.parse_position - info.element_start));
}

size_t xml_doc_clean_buffer(XML_DOC_INFO& info) {
    info.buffer.erase(0, info.buffer.find('<', info.parse_position));
    info.state = XML_DOC_INFO::OPENING;
    info.element_start = info.parse_position = 0;
    return info.buffer.size();
}
