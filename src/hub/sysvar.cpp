#include "hub/sysvar.h"

#include "base/text.h"
#include "base/utf8.h"
#include "board/process.h"
#include "hub/sysvarlist.h"
#include "os/log.h"

#include <algorithm>
#include <charconv>
#include <condition_variable>
#include <cstring>
#include <memory>

std::mutex sv_text_lock;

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
    return str_icmp(a->name, b->name) < 0;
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

bool enter(sysvar* variable) {
    std::lock_guard guard(list_lock);
    if (find_name(variable->name)) {
        return false;
    }
    sorted_list.insert(std::upper_bound(sorted_list.begin(), sorted_list.end(), variable, name_before),
                       variable);
    std::atomic<sysvar*>& bucket = bucket_of(variable->name);
    variable->next_in_bucket = bucket.load(std::memory_order_relaxed);
    bucket.store(variable, std::memory_order_release);
    return true;
}

uint32_t completed_flags(const sv_row& row) {
    uint32_t flags = row.flags;
    if (row.array && !(flags & SV_INDEXED_WHOLE)) {
        flags |= SV_INDEXED;
    }
    if (!row.storage && !row.set_number && !row.set_text) {
        flags |= SV_READ_ONLY;
    }
    return flags;
}

} // namespace

// Texts

std::string sv_text_store::get(int index) const {
    std::lock_guard guard(sv_text_lock);
    const char* text = storage + index * element_size;
    return std::string(text, strnlen(text, element_size));
}

void sv_text_store::set(std::string_view text, int index) {
    set_bytes(utf8_cut(text.substr(0, text.find('\0')), element_size - 1), index);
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

// Limits

sv_limits::sv_limits(std::initializer_list<int64_t> numbers)
    : least(std::min(numbers)), most(std::max(numbers)), choices(numbers) {}

sv_limits sv_limits::cut() const {
    sv_limits changed = *this;
    changed.outside = cut_off;
    return changed;
}

sv_limits sv_limits::otherwise(int64_t value) const {
    sv_limits changed = *this;
    changed.outside = replaced;
    changed.replacement = value;
    return changed;
}

std::optional<int64_t> sv_limits::admit(int64_t number) const {
    const bool chosen = choices.empty() || std::find(choices.begin(), choices.end(), number) != choices.end();
    if (number >= least && number <= most && chosen) {
        return number;
    }
    switch (outside) {
    case cut_off:
        return std::clamp(number, least, most);
    case replaced:
        return replacement;
    default:
        return {};
    }
}

std::string sv_limits::text() const {
    std::string list;
    for (const int64_t choice : choices) {
        list += (list.empty() ? "" : ", ") + std::to_string(choice);
    }
    return list.empty() ? std::to_string(least) + " to " + std::to_string(most) : list;
}

sv_test sv_one_of_texts(std::vector<std::string> texts) {
    return {[known = std::move(texts)](const std::string& text) {
        return std::any_of(known.begin(), known.end(),
                           [&](const std::string& each) { return equal_without_case(each, text); });
    }};
}

// Rows

sv_storage sv_ip_number(std::atomic<uint32_t>& address) {
    return {SV_IP_NUMBER, &address, 1, false};
}

sv_storage sv_ip_number(std::function<uint32_t()> get, std::function<void(uint32_t)> set) {
    sv_storage value = sv_get(std::move(get), std::move(set));
    value.type = SV_IP_NUMBER;
    return value;
}

sv_storage sv_ip_text(std::atomic<uint32_t>& address) {
    return {SV_IP_TEXT, &address, 1, false};
}

sv_storage sv_ip_text(std::function<uint32_t()> get, std::function<void(uint32_t)> set) {
    sv_storage value = sv_get(std::move(get), std::move(set));
    value.type = SV_IP_TEXT;
    return value;
}

sv_storage sv_hex(sv_text_store& bytes) {
    return {SV_HEX, &bytes, bytes.count(), bytes.count() > 1};
}

sv_storage sv_get(std::function<uint32_t()> get, std::function<void(uint32_t)> set) {
    sv_storage value(SV_F_UINT, nullptr, 1, false);
    value.get_number = [get = std::move(get)](int) { return get(); };
    if (set) {
        value.set_number = [set = std::move(set)](int, uint32_t number) { set(number); };
    }
    return value;
}

sv_storage sv_get_array(int count, std::function<uint32_t(int)> get, std::function<void(int, uint32_t)> set) {
    sv_storage value(SV_F_UINT_ARRAY, nullptr, count, true);
    value.get_number = std::move(get);
    value.set_number = std::move(set);
    return value;
}

sv_storage sv_get_text(std::function<std::string()> get, std::function<void(std::string_view)> set) {
    sv_storage value(set ? SV_STRING : SV_F_STRING, nullptr, 1, false);
    value.get_text = std::move(get);
    value.set_text = std::move(set);
    return value;
}

sv_storage sv_action(std::function<void(std::string_view)> action) {
    sv_storage value(SV_ACTION, nullptr, 1, false);
    value.set_text = std::move(action);
    return value;
}

sysvar* create_sysvar(int group, const sv_row& row) {
    std::string problem;
    sysvar* variable = sysvar_add(group, row, problem);
    if (!variable) {
        board_fail(problem);
    }
    return variable;
}

sysvar* sysvar_add(int group, const sv_row& row, std::string& problem) {
    if (row.name.empty() || row.name.size() > SV_LONGEST_NAME) {
        problem = "A variable can't be called \"" + row.name + "\".";
        return nullptr;
    }
    auto variable = std::make_unique<sysvar>(row);
    variable->group = group;
    variable->flags = completed_flags(row);
    if (!sysvar_take_default(*variable)) {
        problem = "The default of the variable " + row.name + " is outside its limits.";
        return nullptr;
    }
    if (!enter(variable.get())) {
        problem = "There are two variables called " + row.name + ".";
        return nullptr;
    }
    return variable.release();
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
            log_printf(LOG_DEBUG, "SYS_VARS: Index out of bounds (%s)\n", variable->name.c_str());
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

// Changes

void sysvar_changed(sysvar* variable) {
    if (!variable || variable->marked.exchange(true)) {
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
