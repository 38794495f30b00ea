// Groups of variables, and variables that scripts bring along.

#include "hub/sysvarlist.h"
#include "os/log.h"

#include <algorithm>
#include <memory>

namespace {

constexpr size_t MAX_GROUPS = 2048;
constexpr int MAX_SCRIPT_ELEMENTS = 65536;

std::mutex groups_lock;
std::vector<std::string> groups = {
    "SV_NONE",    "SV_SYSTEM",   "SV_ALARMS",  "SV_CONFIG",     "SV_DISK",       "SV_IMAGE",  "SV_IPCAM",
    "SV_NETWORK", "SV_PROFILE",  "SV_SMTP",    "SV_TEXT",       "SV_TELEM",      "SV_VIDOUT", "SV_VIEWERS",
    "SV_VMD",     "SV_ZONES",    "SV_AUDIO",   "SV_SERIAL",     "SV_VOUTCONFIG", "SV_DOME",   "SV_INST",
    "SV_DBASE",   "SV_FEATURES", "SV_CONSOLE", "SV_UDP_STATUS",
};

int find_locked(std::string_view name) {
    const auto found = std::find(groups.begin(), groups.end(), name);
    return found == groups.end() ? -1 : int(found - groups.begin());
}

class script_texts : public sv_text_store {
  public:
    script_texts(int size, int count) : script_texts(new char[size_t(size) * size_t(count)](), size, count) {}

  private:
    script_texts(char* first, int size, int count)
        : sv_text_store(first, size_t(size), count), letters(first) {}

    std::unique_ptr<char[]> letters;
};

bool usable(int group, const char* name, int count, int size) {
    if (name && *name && count > 0 && count <= MAX_SCRIPT_ELEMENTS && size > 0 &&
        size <= MAX_SCRIPT_ELEMENTS && group >= 0 && group < sysvar_group_count()) {
        return true;
    }
    log_printf(LOG_ERROR, "SYS_VARS: failed to create %d %s [%d] - illegal parameter\n", group,
               name ? name : "", count);
    return false;
}

// The storage when the variable could be had.
template <class T> auto add(int group, const sv_row& row, std::unique_ptr<T> storage) {
    std::string problem;
    if (!sysvar_add(group, row, problem)) {
        log_printf(LOG_ERROR, "SYS_VARS: %s\n", problem.c_str());
        storage.reset();
    }
    return storage.release();
}

} // namespace

int create_sysvar_group(const char* name) {
    std::lock_guard guard(groups_lock);
    if (const int known = find_locked(name); known >= 0) {
        return known;
    }
    if (!*name || groups.size() >= MAX_GROUPS) {
        log_printf(LOG_ERROR, "SYS_VARS: failed to create_sysvar_group %s\n", name);
        return -1;
    }
    groups.push_back(name);
    return int(groups.size()) - 1;
}

int find_sysvar_group(std::string_view name) {
    std::lock_guard guard(groups_lock);
    return find_locked(name);
}

std::string sysvar_group_name(int group) {
    std::lock_guard guard(groups_lock);
    return group >= 0 && size_t(group) < groups.size() ? groups[group] : "";
}

int sysvar_group_count() {
    std::lock_guard guard(groups_lock);
    return int(groups.size());
}

std::atomic<int32_t>* sv_create_numeric(int group, const char* name, int count) {
    if (!usable(group, name, count, 1)) {
        return nullptr;
    }
    std::unique_ptr<std::atomic<int32_t>[]> values(new std::atomic<int32_t>[size_t(count)]());
    const sv_storage storage(SV_INT, values.get(), count, count > 1);
    return add(group, {name, storage}, std::move(values));
}

sv_text_store* sv_create_string(int group, const char* name, int size) {
    return sv_create_string_array(group, name, 1, size);
}

sv_text_store* sv_create_hexstr(int group, const char* name, int size) {
    size = std::min(size, 32);
    if (!usable(group, name, 1, size)) {
        return nullptr;
    }
    auto bytes = std::make_unique<script_texts>(size, 1);
    return add(group, {name, sv_hex(*bytes)}, std::move(bytes));
}

sv_text_store* sv_create_string_array(int group, const char* name, int count, int size, uint32_t flags,
                                      sv_changed changed) {
    if (!usable(group, name, count, size)) {
        return nullptr;
    }
    auto texts = std::make_unique<script_texts>(size, count);
    return add(group, {name, *texts, sv_flag(flags), changed}, std::move(texts));
}
