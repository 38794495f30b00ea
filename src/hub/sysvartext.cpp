// Values as text: how they are set, and how they are shown.

#include "base/escape.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "hub/sysvarlist.h"
#include "os/log.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <utility>

std::recursive_mutex sysvar_set_lock;

namespace {

// Numbers

template <class T> std::atomic<T>& number(const sysvar& variable, int index) {
    return static_cast<std::atomic<T>*>(variable.storage)[index];
}

int64_t load_number(const sysvar& variable, int index) {
    if (variable.get_number) {
        return variable.get_number(index);
    }
    switch (variable.type) {
    case SV_INT:
        return number<int32_t>(variable, index);
    case SV_SHORT:
        return number<int16_t>(variable, index);
    case SV_USHORT:
        return number<uint16_t>(variable, index);
    case SV_INT8:
        return number<int8_t>(variable, index);
    case SV_UINT8:
        return number<uint8_t>(variable, index);
    default:
        return number<uint32_t>(variable, index);
    }
}

// An unsigned variable also takes the negative number with the same bits: pages write -1 for "all".
template <class T> bool fits(int64_t value) {
    return std::in_range<T>(value) || std::in_range<std::make_signed_t<T>>(value);
}

template <class T> bool store_as(const sysvar& variable, int index, int64_t value) {
    if (fits<T>(value)) {
        number<T>(variable, index) = T(value);
    }
    return fits<T>(value);
}

bool store_number(const sysvar& variable, int index, int64_t value) {
    if (variable.set_number) {
        if (fits<uint32_t>(value)) {
            variable.set_number(index, uint32_t(value));
        }
        return fits<uint32_t>(value);
    }
    switch (variable.type) {
    case SV_INT:
        return store_as<int32_t>(variable, index, value);
    case SV_SHORT:
        return store_as<int16_t>(variable, index, value);
    case SV_USHORT:
        return store_as<uint16_t>(variable, index, value);
    case SV_INT8:
        return store_as<int8_t>(variable, index, value);
    case SV_UINT8:
        return store_as<uint8_t>(variable, index, value);
    default:
        return store_as<uint32_t>(variable, index, value);
    }
}

bool store_within_limits(const sysvar& variable, int index, int64_t value) {
    const std::optional<int64_t> admitted = variable.limits ? variable.limits->admit(value) : value;
    return admitted && store_number(variable, index, *admitted);
}

std::string_view skip_blanks(std::string_view text) {
    const size_t start = text.find_first_not_of(" \t\r\n");
    return start == std::string_view::npos ? std::string_view() : text.substr(start);
}

std::string_view skip_quote(std::string_view text) {
    text = skip_blanks(text);
    return text.starts_with('"') ? text.substr(1) : text;
}

std::string parse_hex(std::string_view text, size_t size) {
    text = skip_quote(text);
    std::string bytes;
    uint8_t value = 0;
    while (text.size() >= 2 && bytes.size() < size &&
           std::from_chars(text.data(), text.data() + 2, value, 16).ptr == text.data() + 2) {
        bytes += char(value);
        text.remove_prefix(2);
    }
    bytes.resize(size);
    return bytes;
}

// Dotted or as one number
std::optional<uint32_t> parse_address(std::string_view text) {
    text = skip_quote(text);
    const std::string_view address = text.substr(0, text.find_first_of(" \t\r\n\","));
    return address.find('.') == address.npos ? whole_number<uint32_t>(address) : ip4_address(address);
}

sv_text_store& text_store(const sysvar& variable) {
    return *static_cast<sv_text_store*>(variable.storage);
}

bool store_element(const sysvar& variable, int index, std::string_view text) {
    if (variable.type == SV_HEX) {
        text_store(variable).set_bytes(parse_hex(text, text_store(variable).size()), index);
        return true;
    }
    if (variable.type == SV_IP_TEXT || variable.type == SV_IP_NUMBER) {
        const std::optional<uint32_t> address = parse_address(text);
        return address && store_number(variable, index, *address);
    }
    const std::string_view number = skip_blanks(text);
    const bool is_hex = number.starts_with("0x") || number.starts_with("0X"); // which would be taken as 0
    const std::optional<int64_t> value = is_hex ? std::nullopt : leading_number<int64_t>(number);
    return value && store_within_limits(variable, index, *value);
}

// Setting a text

enum class origin {
    user,    // all that holds for the variable
    page,    // the same, and a text that is too long is refused: others have it cut
    saved,   // texts are taken untested
    encoded, // the same, and each text is decoded on its own, so that it may hold anything
    silent,  // no callback, no change
};

class setting {
  public:
    setting(sysvar& target, origin whence) : variable(target), from(whence) {}

    int run(int index, std::string_view text) {
        if (variable.type == SV_ACTION) {
            return act(text);
        }
        const int result = variable.type == SV_STRING ? set_texts(index, text) : set_elements(index, text);
        if (any_stored && variable.flags & SV_INDEXED_WHOLE) {
            call(-1);
        }
        return result;
    }

  private:
    void mark() {
        if (from != origin::silent) {
            sysvar_changed(&variable);
        }
    }

    bool suits(const std::string& text) const {
        const bool tested = from == origin::user || from == origin::page;
        return !tested || !variable.test.suits || variable.test.suits(text);
    }

    int act(std::string_view text) {
        if (variable.flags & SV_MAY_WAIT) {
            return sysvar_act_later(variable, std::string(text));
        }
        variable.set_text(text);
        mark();
        return 0;
    }

    // The value is marked before the callback, which may take long, and again after it, as it may correct it.
    void call(int index) {
        if (!variable.changed || from == origin::silent) {
            return;
        }
        if (variable.flags & SV_MAY_WAIT) {
            sysvar_call_later(variable, index);
            return;
        }
        variable.changed(index);
        mark();
    }

    void stored(int index) {
        any_stored = true;
        mark();
        if (!(variable.flags & SV_INDEXED_WHOLE)) {
            call(index);
        }
    }

    int set_elements(int index, std::string_view text) {
        int result = 0;
        while (!text.empty() && index < variable.count) {
            const size_t comma = text.find(',');
            if (skip_blanks(text.substr(0, comma)).empty()) {
                // a field left empty changes nothing
            } else if (suits(std::string(text.substr(0, comma))) && store_element(variable, index, text)) {
                stored(index);
            } else {
                result = -1;
            }
            ++index;
            text.remove_prefix(comma == std::string_view::npos ? text.size() : comma + 1);
        }
        return result;
    }

    // What comes from a page is stored whole or not at all.
    bool store_text(int index, const std::string& text) {
        if (variable.storage) {
            const bool fits = from != origin::page || text.size() < text_store(variable).size();
            if (fits) {
                text_store(variable).set(text, index);
            }
            return fits;
        }
        const std::string before = variable.get_text();
        variable.set_text(text);
        const std::string kept = variable.get_text();
        const bool is_cut = kept.size() < text.size() && text.starts_with(kept);
        if (from == origin::page && is_cut && !variable.test.suits) { // tested ones may have short forms
            variable.set_text(before);
            return false;
        }
        return true;
    }

    bool set_text(int index, const std::string& text) {
        if (!suits(text) || !store_text(index, variable.keeps.of ? variable.keeps.of(index, text) : text)) {
            return false;
        }
        stored(index);
        return true;
    }

    int set_texts(int index, std::string_view text) {
        const auto decoded = [this](std::string_view part) {
            return from == origin::encoded ? http_url_decode(part) : std::string(part);
        };
        if (!variable.indexed() || !text.starts_with('"')) {
            return set_text(index, decoded(text)) ? 0 : -1;
        }
        int result = 0;
        while (text.starts_with('"') && index < variable.count) {
            text.remove_prefix(1);
            const size_t end = closing_quote(text);
            if (!set_text(index, decoded(text.substr(0, end)))) {
                result = -1;
            }
            ++index;
            text.remove_prefix(std::min(text.size(), end + 2));
        }
        return result;
    }

    // A text may hold quotes itself: the closing one stands at the end or before the comma and the next text.
    static size_t closing_quote(std::string_view text) {
        for (size_t quote = text.find('"'); quote != std::string_view::npos;
             quote = text.find('"', quote + 1)) {
            const std::string_view rest = text.substr(quote + 1);
            if (rest.empty() || rest == "," || rest.starts_with(",\"")) {
                return quote;
            }
        }
        return text.size();
    }

    sysvar& variable;
    const origin from;
    bool any_stored = false;
};

int refuse_read_only(const sysvar& variable) {
    log_printf(LOG_DEBUG, "SYS_VARS: attempting to set a read only system variable '%s'\n",
               variable.name.c_str());
    return -1;
}

int set_found(std::string_view name, std::string_view text, origin from) {
    int index = 0;
    sysvar* variable = find_sysvar(name, &index);
    if (!variable) {
        log_printf(LOG_DEBUG, "SYS_VARS: Couldn't find %.*s\n", int(std::min<size_t>(name.size(), 64)),
                   name.data());
        return -1;
    }
    if (variable->flags & SV_READ_ONLY && (from != origin::silent || !variable->storage)) {
        return refuse_read_only(*variable);
    }
    std::lock_guard guard(sysvar_set_lock);
    return setting(*variable, from).run(std::max(index, 0), text);
}

// Showing a text

void append_number(std::string& out, int64_t value) {
    char digits[24];
    out.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
}

void append_text(std::string& out, std::string_view text, sv_style style) {
    switch (style) {
    case sv_style::bare:
        out += text;
        break;
    case sv_style::javascript:
        out += script_encode(text);
        break;
    case sv_style::form:
        out += form_encode(text);
        break;
    default: // a value is one line
        const size_t start = out.size();
        out += text;
        std::replace_if(
            out.begin() + start, out.end(), [](char c) { return c == '\r' || c == '\n'; }, ' ');
    }
}

bool needs_quotes(const sysvar& variable, sv_style style) {
    switch (variable.type) {
    case SV_IP_TEXT:
    case SV_HEX:
        return style != sv_style::bare;
    case SV_STRING:
    case SV_F_STRING:
        return style == sv_style::quoted || style == sv_style::javascript ||
               (variable.indexed() && style != sv_style::bare);
    default:
        return false;
    }
}

} // namespace

int set_sysvar(const char* name, const char* text) {
    return set_found(name, text, origin::user);
}

int set_sysvar_whole(std::string_view name, std::string_view text) {
    return set_found(name, text, origin::page);
}

int set_sysvar_silently(std::string_view name, std::string_view text) {
    return set_found(name, text, origin::silent);
}

int set_sysvar_saved(std::string_view name, std::string_view value) {
    return value.starts_with('"') ? set_found(name, value, origin::encoded)
                                  : set_found(name, http_url_decode(value), origin::saved);
}

int write_sysvar_value(sysvar* variable, int index, std::string_view text) {
    if (variable->flags & SV_READ_ONLY) {
        return refuse_read_only(*variable);
    }
    if (index < 0 || index >= variable->count) {
        log_printf(LOG_DEBUG, "SYS_VARS: Index out of bounds (%s) index = %d, n_elements = %d\n",
                   variable->name.c_str(), index, variable->count);
        return -1;
    }
    std::lock_guard guard(sysvar_set_lock);
    return setting(*variable, origin::user).run(index, text);
}

bool sysvar_take_default(sysvar& variable) {
    if (!variable.storage) {
        return true;
    }
    for (int index = 0; index < variable.count; ++index) {
        if (variable.number && !(store_within_limits(variable, index, *variable.number) &&
                                 load_number(variable, index) == *variable.number)) {
            return false;
        }
        if (variable.text) {
            text_store(variable).set(*variable.text, index);
        }
        if (variable.members) {
            store_number(variable, index, index == 0 ? variable.members->low : variable.members->high);
        }
    }
    return true;
}

namespace {

// Ready to be shown, with an empty value; else null, and the value says "undefined".
sysvar* readable_sysvar(const char* name, int& index, std::string& value) {
    sysvar* variable = find_sysvar(name, &index);
    const bool readable = variable && sysvar_refresh(*variable) == 0;
    value = readable ? "" : "undefined";
    return readable ? variable : nullptr;
}

} // namespace

int find_sysvar_value(const char* name, std::string& value) {
    int index = 0;
    sysvar* variable = readable_sysvar(name, index, value);
    if (!variable) {
        return -1;
    }
    sysvar_append_element(*variable, std::max(index, 0), sv_style::bare, value);
    return 0;
}

int echo_ssi_var(const char* name, std::string& value) {
    int index = 0;
    sysvar* variable = readable_sysvar(name, index, value);
    if (!variable) {
        return -1;
    }
    if (variable->hidden()) {
        value = "********"; // not even its length
    } else if (variable->indexed() && !std::strchr(name, '[')) {
        sysvar_append_value(*variable, sv_style::plain, value);
    } else {
        sysvar_append_element(*variable, std::max(index, 0), sv_style::bare, value);
    }
    return 0;
}

void sysvar_append_element(const sysvar& variable, int index, sv_style style, std::string& out) {
    const bool quotes = needs_quotes(variable, style);
    if (quotes) {
        out += '"';
    }
    switch (variable.type) {
    case SV_STRING:
        append_text(out, variable.storage ? text_store(variable).get(index) : variable.get_text(), style);
        break;
    case SV_F_STRING:
        append_text(out, variable.get_text(), style);
        break;
    case SV_ACTION:
        out += '0';
        break;
    case SV_IP_TEXT:
        out += ip4_text(uint32_t(load_number(variable, index)));
        break;
    case SV_HEX:
        for (char byte : text_store(variable).bytes(index)) {
            out += hex_byte(uint8_t(byte));
        }
        break;
    default:
        append_number(out, load_number(variable, index));
    }
    if (quotes) {
        out += '"';
    }
}

void sysvar_append_value(const sysvar& variable, sv_style style, std::string& out) {
    for (int index = 0; index < variable.count; ++index) {
        if (index > 0) {
            out += ',';
        }
        sysvar_append_element(variable, index, style, out);
    }
}
