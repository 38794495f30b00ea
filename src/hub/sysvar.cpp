#include "hub/sysvar.h"

#include "base/escape.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "hub/sysvarlist.h"
#include "os/log.h"

#include <algorithm>
#include <charconv>
#include <condition_variable>
#include <cstring>
#include <memory>
#include <optional>

std::mutex sv_text_lock;
std::recursive_mutex sysvar_set_lock;

namespace {

constexpr size_t BUCKETS = 4096;

// A look-up takes no lock: records are only ever added, at the head of a bucket, and never change their
// links.
std::atomic<sysvar*> buckets[BUCKETS];

std::mutex list_lock;
std::vector<sysvar*> sorted_list;

std::atomic<sysvar*> changes = nullptr;
std::mutex changes_lock;
std::condition_variable changes_arrived;
bool changes_woken = false;

std::atomic<sysvar_fetcher> peripheral_fetcher = nullptr;

bool name_before(const sysvar* a, const sysvar* b) {
    return std::lexicographical_compare(
        a->name, a->name + std::strlen(a->name), b->name, b->name + std::strlen(b->name),
        [](char x, char y) { return uint8_t(lower_case(x)) < uint8_t(lower_case(y)); });
}

std::atomic<sysvar*>& bucket_of(std::string_view name) {
    uint32_t hash = 2166136261;
    for (char c : name) {
        hash = (hash ^ uint8_t(lower_case(c))) * 16777619;
    }
    return buckets[(hash ^ hash >> 16) % BUCKETS];
}

sysvar* find_name(std::string_view name) {
    sysvar* variable = bucket_of(name).load(std::memory_order_acquire);
    while (variable && !equal_without_case(variable->name, name)) {
        variable = variable->next_in_bucket;
    }
    return variable;
}

void enter(sysvar* variable) {
    std::lock_guard guard(list_lock);
    if (!variable->name[0] || find_name(variable->name)) {
        log_printf(LOG_ERROR, "SYS_VARS: %s is registered twice\n", variable->name);
        return;
    }
    variable->listed = true;
    sorted_list.insert(std::upper_bound(sorted_list.begin(), sorted_list.end(), variable, name_before),
                       variable);
    std::atomic<sysvar*>& bucket = bucket_of(variable->name);
    variable->next_in_bucket = bucket.load(std::memory_order_relaxed);
    bucket.store(variable, std::memory_order_release);
}

std::unique_ptr<sysvar> new_record(const char* name, sv_type type, uint32_t flags, int group) {
    auto variable = std::make_unique<sysvar>();
    std::string_view(name).substr(0, SV_NAME_SIZE - 1).copy(variable->name, SV_NAME_SIZE - 1);
    variable->type = type;
    variable->flags = flags;
    variable->group = group;
    return variable;
}

sysvar* add(std::unique_ptr<sysvar> variable) {
    enter(variable.get());
    return variable.release();
}

// Numbers

template <class T> std::atomic<T>& number(const sysvar& variable, int index) {
    return static_cast<std::atomic<T>*>(variable.storage)[index];
}

int64_t load_number(const sysvar& variable, int index) {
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
    case SV_F_UINT:
    case SV_F_UINT_ARRAY:
        return variable.get_number(index);
    default:
        return number<uint32_t>(variable, index);
    }
}

// An unsigned variable also takes the negative number with the same bits: pages write -1 for "all".
template <class T> bool store_as(const sysvar& variable, int index, int64_t value) {
    if (!std::in_range<T>(value) && !std::in_range<std::make_signed_t<T>>(value)) {
        return false;
    }
    number<T>(variable, index) = T(value);
    return true;
}

bool store_number(const sysvar& variable, int index, int64_t value) {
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
    case SV_F_UINT:
    case SV_F_UINT_ARRAY:
        variable.set_number(index, uint32_t(value));
        return true;
    default:
        return store_as<uint32_t>(variable, index, value);
    }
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

sv_text_store& text_store(const sysvar& variable) {
    return *static_cast<sv_text_store*>(variable.storage);
}

bool store_element(const sysvar& variable, int index, std::string_view text) {
    if (variable.type == SV_HEX) {
        text_store(variable).set_bytes(parse_hex(text, text_store(variable).size()), index);
        return true;
    }
    if (variable.type == SV_IP_TEXT) {
        text = skip_quote(text);
        const auto address = ip4_address(text.substr(0, text.find_first_not_of("0123456789.")));
        if (address) {
            number<uint32_t>(variable, index) = *address;
        }
        return address.has_value();
    }
    const std::optional<int64_t> value = leading_number<int64_t>(text);
    return value && store_number(variable, index, *value);
}

// Setting a text

class setting {
  public:
    setting(sysvar& target, bool is_silent) : variable(target), silent(is_silent) {}

    int run(int index, std::string_view text) {
        switch (variable.type) {
        case SV_STRING:
            return set_texts(index, text);
        case SV_ACTION:
            variable.action(text);
            mark();
            return 0;
        case SV_F_UINT:
        case SV_F_UINT_ARRAY:
            return variable.set_number ? set_elements(index, text) : -1;
        case SV_F_STRING:
            return -1;
        default:
            return set_elements(index, text);
        }
    }

  private:
    void mark() {
        if (!silent) {
            sysvar_changed(&variable);
        }
    }

    // The value is marked before the callback, which may take long, and again after it, as it may correct it.
    void stored(int index) {
        mark();
        if (variable.changed && !silent && !(variable.flags & SV_INDEXED_WHOLE)) {
            variable.changed(index);
            mark();
        }
    }

    void finished() {
        if (variable.changed && !silent && variable.flags & SV_INDEXED_WHOLE) {
            variable.changed(-1);
            mark();
        }
    }

    int set_elements(int index, std::string_view text) {
        bool any = skip_blanks(text).empty(); // a form field left empty changes nothing
        while (!text.empty() && index < variable.count) {
            if (store_element(variable, index, text)) {
                any = true;
                stored(index);
            }
            ++index;
            const size_t comma = text.find(',');
            text.remove_prefix(comma == std::string_view::npos ? text.size() : comma + 1);
        }
        if (any) {
            finished();
        }
        return any ? 0 : -1;
    }

    int set_texts(int index, std::string_view text) {
        if (!variable.indexed() || !text.starts_with('"')) {
            text_store(variable).set(text, index);
            stored(index);
            finished();
            return 0;
        }
        while (text.starts_with('"') && index < variable.count) {
            text.remove_prefix(1);
            const size_t end = closing_quote(text);
            text_store(variable).set(text.substr(0, end), index);
            stored(index);
            ++index;
            text.remove_prefix(std::min(text.size(), end + 2));
        }
        finished();
        return 0;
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
    const bool silent;
};

int set_found(std::string_view name, std::string_view text, bool silent) {
    int index = 0;
    sysvar* variable = find_sysvar(name, &index);
    if (!variable) {
        log_printf(LOG_DEBUG, "SYS_VARS: Couldn't find %.*s\n", int(std::min<size_t>(name.size(), 64)),
                   name.data());
        return -1;
    }
    if (variable->flags & SV_READ_ONLY && !silent) {
        log_printf(LOG_DEBUG, "SYS_VARS: attempting to set a read only system variable '%s'\n",
                   variable->name);
        return -1;
    }
    std::lock_guard guard(sysvar_set_lock);
    return setting(*variable, silent).run(std::max(index, 0), text);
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

// Texts

std::string sv_text_store::get(int index) const {
    std::lock_guard guard(sv_text_lock);
    const char* text = storage + index * element_size;
    return std::string(text, strnlen(text, element_size));
}

void sv_text_store::set(std::string_view text, int index) {
    text = text.substr(0, text.find('\0'));
    if (text.size() >= element_size) {
        size_t length = element_size - 1;
        while (length > 0 && (text[length] & 0xC0) == 0x80) {
            --length;
        }
        text = text.substr(0, length);
    }
    set_bytes(text, index);
}

std::string sv_text_store::bytes(int index) const {
    std::lock_guard guard(sv_text_lock);
    return std::string(storage + index * element_size, element_size);
}

void sv_text_store::set_bytes(std::string_view bytes, int index) {
    const size_t length = std::min(bytes.size(), element_size);
    std::lock_guard guard(sv_text_lock);
    char* element = storage + index * element_size;
    std::memcpy(element, bytes.data(), length);
    std::memset(element + length, 0, element_size - length);
}

// Registering

sysvar* create_sysvar_numbers(const char* name, sv_type type, void* first, int count, uint32_t flags,
                              int group, sv_changed changed) {
    auto variable = new_record(name, type, flags, group);
    variable->storage = first;
    variable->count = count;
    variable->changed = std::move(changed);
    return add(std::move(variable));
}

sysvar* create_sysvar(const char* name, sv_text_store& text, uint32_t flags, int group, sv_changed changed) {
    const bool plain_array = text.count() > 1 && !(flags & SV_INDEXED_WHOLE);
    return create_sysvar_numbers(name, SV_STRING, &text, text.count(),
                                 plain_array ? flags | SV_INDEXED : flags, group, std::move(changed));
}

sysvar* create_sysvar_ip(const char* name, std::atomic<uint32_t>& address, sv_type form, uint32_t flags,
                         int group, sv_changed changed) {
    return create_sysvar_numbers(name, form, &address, 1, flags, group, std::move(changed));
}

sysvar* create_sysvar_hex(const char* name, sv_text_store& bytes, uint32_t flags, int group,
                          sv_changed changed) {
    return create_sysvar_numbers(name, SV_HEX, &bytes, bytes.count(), flags, group, std::move(changed));
}

sysvar* create_sysvar_getter(const char* name, std::function<uint32_t()> get,
                             std::function<void(uint32_t)> set, uint32_t flags, int group) {
    auto variable = new_record(name, SV_F_UINT, set ? flags : flags | SV_READ_ONLY, group);
    variable->get_number = [get = std::move(get)](int) { return get(); };
    if (set) {
        variable->set_number = [set = std::move(set)](int, uint32_t value) { set(value); };
    }
    return add(std::move(variable));
}

sysvar* create_sysvar_array_getter(const char* name, std::function<uint32_t(int)> get,
                                   std::function<void(int, uint32_t)> set, int count, uint32_t flags,
                                   int group) {
    auto variable =
        new_record(name, SV_F_UINT_ARRAY, (set ? flags : flags | SV_READ_ONLY) | SV_INDEXED, group);
    variable->count = count;
    variable->get_number = std::move(get);
    variable->set_number = std::move(set);
    return add(std::move(variable));
}

sysvar* create_sysvar_text_getter(const char* name, std::function<std::string()> get, uint32_t flags,
                                  int group) {
    auto variable = new_record(name, SV_F_STRING, flags | SV_READ_ONLY, group);
    variable->get_text = std::move(get);
    return add(std::move(variable));
}

sysvar* create_sysvar_action(const char* name, std::function<void(std::string_view)> action, uint32_t flags,
                             int group) {
    auto variable = new_record(name, SV_ACTION, flags, group);
    variable->action = std::move(action);
    return add(std::move(variable));
}

// Finding

sysvar* find_sysvar(std::string_view name, int* index) {
    const size_t bracket = name.find('[');
    sysvar* variable = find_name(name.substr(0, bracket));
    if (!variable) {
        return nullptr;
    }
    int wanted = 0;
    if (bracket != std::string_view::npos) {
        const std::string_view digits = name.substr(bracket + 1);
        const std::errc error = std::from_chars(digits.data(), digits.data() + digits.size(), wanted).ec;
        if (error == std::errc::invalid_argument) {
            wanted = -1;
        } else if (error != std::errc() || wanted < 0 || wanted >= variable->count) {
            log_printf(LOG_DEBUG, "SYS_VARS: Index out of bounds (%s)\n", variable->name);
            return nullptr;
        }
    }
    if (index) {
        *index = wanted;
    }
    return variable;
}

std::vector<sysvar*> sysvar_list() {
    std::lock_guard guard(list_lock);
    return sorted_list;
}

std::vector<sysvar*> build_group_svar_list(int group) {
    std::vector<sysvar*> members = sysvar_list();
    std::erase_if(members, [group](const sysvar* variable) { return variable->group != group; });
    return members;
}

// Values

int set_sysvar(const char* name, const char* text) {
    return set_found(name, text, false);
}

int set_sysvar_silently(const char* name, std::string_view text) {
    return set_found(name, text, true);
}

int write_sysvar_value(sysvar* variable, int index, std::string_view text) {
    if (variable->flags & SV_READ_ONLY) {
        log_printf(LOG_DEBUG, "SYS_VARS: attempting to set a read only system variable '%s'\n",
                   variable->name);
        return -1;
    }
    if (index < 0 || index >= variable->count) {
        log_printf(LOG_DEBUG, "SYS_VARS: Index out of bounds (%s) index = %d, n_elements = %d\n",
                   variable->name, index, variable->count);
        return -1;
    }
    std::lock_guard guard(sysvar_set_lock);
    return setting(*variable, false).run(index, text);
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
        append_text(out, text_store(variable).get(index), style);
        break;
    case SV_F_STRING:
        append_text(out, variable.get_text(), style);
        break;
    case SV_ACTION:
        out += '0';
        break;
    case SV_IP_TEXT:
        out += ip4_text(number<uint32_t>(variable, index));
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

// Changes

void sysvar_changed(sysvar* variable) {
    if (!variable || !variable->listed || variable->marked.exchange(true)) {
        return;
    }
    sysvar* head = changes.load(std::memory_order_relaxed);
    do {
        variable->next_change = head;
    } while (!changes.compare_exchange_weak(head, variable));
    if (!head) {
        std::lock_guard guard(changes_lock);
        changes_arrived.notify_one();
    }
}

void sysvar_changed(const char* name) {
    sysvar_changed(find_name(name));
}

std::vector<sysvar*> sysvar_take_changes() {
    std::vector<sysvar*> taken;
    {
        std::unique_lock guard(changes_lock);
        changes_arrived.wait(guard, [] { return changes.load() || changes_woken; });
        changes_woken = false;
    }
    sysvar* variable = changes.exchange(nullptr);
    while (variable) {
        taken.push_back(variable);
        sysvar* next = variable->next_change;
        variable->marked.exchange(false); // before its value is read: a change from now on comes again
        variable = next;
    }
    std::sort(taken.begin(), taken.end(), name_before);
    return taken;
}

void sysvar_wake_changes() {
    std::lock_guard guard(changes_lock);
    changes_woken = true;
    changes_arrived.notify_one();
}

void sysvar_set_fetcher(sysvar_fetcher fetcher) {
    peripheral_fetcher = fetcher;
}

int sysvar_refresh(sysvar& variable) {
    constexpr uint32_t remote = SV_PERIPHERAL | SV_VOLATILE;
    if ((variable.flags & remote) != remote) {
        return 0;
    }
    const sysvar_fetcher fetch = peripheral_fetcher;
    return fetch ? fetch(variable) : -1;
}
