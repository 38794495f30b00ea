// XML documents in scripts, which know nodes by numbers.

#include "base/xml.h"
#include "script/qnc/run.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr int DEEPEST_NODE = 1000; // as documents that are read have it

uint32_t place(const host_value& value) {
    return uint32_t(value.number);
}

std::string text(script_run& run, const host_value& value) {
    return value.number ? run.memory.text(place(value)) : "";
}

size_t size_of(const xml_node& node) {
    size_t size = 2 * sizeof node + node.name.size() + node.text.size();
    for (const auto& [name, value] : node.attributes) {
        size += 2 * sizeof name + name.size() + value.size();
    }
    for (const xml_tree& child : node.children) {
        size += size_of(*child);
    }
    return size;
}

// The nodes that a run knows; those of a part that is removed are forgotten.
class document_nodes {
  public:
    int32_t keep(xml_tree tree) {
        if (!tree) {
            return 0;
        }
        xml_node* const root = tree.get();
        roots[root] = std::move(tree);
        grow(size_of(*root));
        return number_of(root);
    }
    int32_t number_of(xml_node* node) {
        if (!node) {
            return 0;
        }
        const auto [known, is_new] = numbers.emplace(node, last + 1);
        if (is_new) {
            nodes[++last] = node;
        }
        return known->second;
    }

    // So many bytes more. What was removed since is found out only when it matters.
    void grow(size_t size) {
        taken += size;
        if (taken <= MOST_BYTES) {
            return;
        }
        taken = 0;
        for (const auto& [root, tree] : roots) {
            taken += size_of(*tree);
        }
        if (taken > MOST_BYTES) {
            throw script_fault{OUT_OF_MEMORY, {}};
        }
    }
    xml_node* find(const host_value& number) const {
        const auto known = nodes.find(number.number);
        return known == nodes.end() ? nullptr : known->second;
    }
    int remove(const host_value& number) {
        xml_node* const node = find(number);
        if (!node) {
            return -1;
        }
        forget(node);
        return roots.erase(node) > 0 ? 0 : xml_api_remove(node);
    }

  private:
    void forget(const xml_node* gone) {
        std::erase_if(nodes, [&](const auto& known) {
            const xml_node* node = known.second;
            while (node && node != gone) {
                node = node->parent;
            }
            return node == gone && numbers.erase(known.second) > 0;
        });
    }

    static constexpr size_t MOST_BYTES = 32 << 20;

    std::map<int32_t, xml_node*> nodes;
    std::map<const xml_node*, int32_t> numbers;
    std::map<xml_node*, xml_tree> roots;
    int32_t last = 0;
    size_t taken = 0;
};

host_value node(script_run& run, xml_node* found) {
    return host_address(uint32_t(run.part<document_nodes>().number_of(found)));
}

xml_node* given(script_run& run, const host_value& number) {
    return run.part<document_nodes>().find(number);
}

// Texts of nodes are copied into the script's memory, once for each place that asks.
host_value copied(script_run& run, const char* found) {
    const uint32_t copy = found ? run.memory.keep_text(found) : 0;
    if (found && !copy) {
        throw script_fault{OUT_OF_MEMORY, {}};
    }
    return host_address(copy);
}

template <xml_node* (*STEP)(const xml_node*)> host_value step(script_run& run, const host_value* a, int) {
    return node(run, STEP(given(run, a[0])));
}

template <const char* (*TEXT)(const xml_node*)>
host_value text_of(script_run& run, const host_value* a, int) {
    return copied(run, TEXT(given(run, a[0])));
}

host_value remove_node(script_run& run, const host_value* a, int) {
    return host_number(run.part<document_nodes>().remove(a[0]));
}

// The state of a search in the script's own memory
struct search_record {
    int32_t state;
    int32_t element_start;
    int32_t parse_position;
    int32_t length;
    uint32_t buffer;
    char open_tag[80];
    char close_tag[84];
};
static_assert(sizeof(search_record) == 184);

class search {
  public:
    search(script_run& used, const host_value& at) : run(used), to(place(at)) {
        memcpy(&record, run.memory.at(to, sizeof record), sizeof record);
        record.open_tag[sizeof record.open_tag - 1] = record.close_tag[sizeof record.close_tag - 1] = 0;
        info.state = decltype(info.state)(std::clamp(record.state, 0, 3));
        info.open_tag = record.open_tag;
        info.close_tag = record.close_tag;
        info.buffer = bytes(0, record.length);
        info.element_start = std::min(size_t(std::max(record.element_start, 0)), info.buffer.size());
        info.parse_position = std::min(size_t(std::max(record.parse_position, 0)), info.buffer.size());
    }

    std::string bytes(int32_t from, int32_t count) const {
        return count > 0 ? std::string(reinterpret_cast<const char*>(
                                           run.memory.at(record.buffer + uint32_t(from), uint32_t(count))),
                                       size_t(count))
                         : "";
    }

    void write_back() {
        record.state = info.state;
        record.element_start = int32_t(info.element_start);
        record.parse_position = int32_t(info.parse_position);
        record.length = int32_t(info.buffer.size());
        memcpy(run.memory.at(to, sizeof record), &record, sizeof record);
    }

    script_run& run;
    const uint32_t to;
    search_record record;
    XML_DOC_INFO info;
};

host_value init_info(script_run& run, const host_value* a, int) {
    if (!a[0].number) {
        return host_number(0);
    }
    const std::string name = text(run, a[1]).substr(0, sizeof search_record::open_tag - 2);
    search_record record = {};
    record.buffer = place(a[2]);
    if (!name.empty()) {
        ("<" + name).copy(record.open_tag, sizeof record.open_tag - 1);
        ("</" + name + ">").copy(record.close_tag, sizeof record.close_tag - 1);
    }
    memcpy(run.memory.at(place(a[0]), sizeof record), &record, sizeof record);
    return host_number(a[2].number != 0);
}

host_value from_buffer(script_run& run, const host_value* a, int) {
    search state(run, a[0]);
    const bool found = xml_doc_from_buffer(state.info, state.bytes(state.record.length, a[1].number));
    state.write_back();
    return host_number(found);
}

host_value clean_buffer(script_run& run, const host_value* a, int) {
    search state(run, a[0]);
    const size_t left = xml_doc_clean_buffer(state.info);
    run.memory.put_text(state.record.buffer, state.info.buffer);
    state.write_back();
    return host_number(int32_t(left));
}

host_value add_child(script_run& run, const host_value* a, int) {
    xml_node* const parent = given(run, a[0]);
    int depth = 0;
    for (const xml_node* above = parent; above; above = above->parent) {
        depth++;
    }
    if (depth >= DEEPEST_NODE) {
        throw script_fault{NESTING_TOO_DEEP, {}};
    }
    xml_node* const child = xml_api_add_child(parent, text(run, a[1]));
    if (child) {
        run.part<document_nodes>().grow(size_of(*child));
    }
    return node(run, child);
}

const host_function DOCUMENTS[] = {
    {"xml_doc_create", "p", 'p',
     [](script_run& run, const host_value* a, int) {
         return host_address(uint32_t(run.part<document_nodes>().keep(xml_api_new(text(run, a[0])))));
     }},
    {"xml_doc_delete", "p", 'i', remove_node},
    {"xml_doc_release", "p", 'i', remove_node},
    {"xml_doc_remove_node", "p", 'i', remove_node},
    {"xml_doc_parse", "p", 'p',
     [](script_run& run, const host_value* a, int) {
         const search state(run, a[0]);
         return host_address(uint32_t(run.part<document_nodes>().keep(xml_api_parse_doc(state.info))));
     }},
    {"xml_doc_to_string", "p", 's',
     [](script_run& run, const host_value* a, int) {
         return copied(run, xml_api_to_xml(given(run, a[0])).c_str());
     }},
    {"xml_doc_get_child", "p", 'p', step<xml_api_first_child>},
    {"xml_doc_get_next_node", "p", 'p', step<xml_api_next>},
    {"xml_doc_get_sibling", "p", 'p', step<xml_api_sibling>},
    {"xml_doc_get_node_name", "p", 's', text_of<xml_api_name>},
    {"xml_doc_get_text", "p", 's', text_of<xml_api_text>},
    {"xml_doc_get_attr", "pp", 's',
     [](script_run& run, const host_value* a, int) {
         return copied(run, xml_api_attr(given(run, a[0]), text(run, a[1])));
     }},
    {"xml_doc_set_attr", "ppp", 'i',
     [](script_run& run, const host_value* a, int) {
         const std::string name = text(run, a[1]), value = text(run, a[2]);
         const int result = xml_api_set_attr(given(run, a[0]), name, value);
         run.part<document_nodes>().grow(2 * sizeof name + name.size() + value.size());
         return host_number(result);
     }},
    {"xml_doc_set_text", "pp", 'i',
     [](script_run& run, const host_value* a, int) {
         const std::string written = text(run, a[1]);
         const int result = xml_api_set_text(given(run, a[0]), written);
         run.part<document_nodes>().grow(written.size());
         return host_number(result);
     }},
    {"xml_doc_add_child", "pp", 'p', add_child},
    {"xml_doc_init_info", "ppp", 'i', init_info},
    {"xml_doc_from_buffer", "pi", 'i', from_buffer},
    {"xml_doc_clean_buffer", "p", 'i', clean_buffer},
};

} // namespace

const host_functions DOCUMENT_FUNCTIONS = {DOCUMENTS, std::size(DOCUMENTS)};
