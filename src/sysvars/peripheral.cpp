#include "sysvars/peripheral.h"

#include "fs/fileapi.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/formfile.h"
#include "sysvars/forms.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <mutex>

namespace {

constexpr std::chrono::milliseconds WRITE_DELAY(250);

struct peripheral_group {
    peripheral_reader read = nullptr;
    int unit = -1; // selected
    bool write_pending = false;
};

std::mutex groups_lock;
std::map<int, peripheral_group> groups;
std::mutex files_lock;
soon_task writer;

std::string form_name(int group, const std::string& which) {
    return "/appdrive/frm_data/peripheral/" + sysvar_group_name(group) + "_" + which + ".sfm";
}

std::string unit_form(int group, int unit) {
    return form_name(group, std::to_string(unit + 1));
}

bool belongs(const sysvar* variable, int group) {
    return variable && variable->group == group && variable->flags & SV_PERIPHERAL;
}

int read_form(int group, const std::string& path) {
    std::lock_guard guard(files_lock);
    std::string text;
    if (const int error = read_form_file(path.c_str(), text)) {
        return error;
    }
    each_form_line(text, [group](const form_line& line) {
        if (belongs(find_sysvar(line.name), group)) {
            set_sysvar_silently(line.name, line.value);
        }
        return true;
    });
    return 0;
}

int fetch(sysvar& variable) {
    peripheral_group group;
    {
        std::lock_guard guard(groups_lock);
        group = groups[variable.group];
    }
    if (!group.read || group.unit < 0) {
        log_printf(LOG_DEBUG,
                   "SYS_VARS: ERROR: Peripheral sysvar requested without selecting a peripheral unit\n");
        return -1;
    }
    std::string reply;
    if (group.read(group.unit, variable.name.c_str(), reply) != 0) {
        log_printf(LOG_DEBUG, "SYS_VARS: Failed to read system variable, %s, from peripheral\n",
                   variable.name.c_str());
        return -1;
    }
    const size_t equals = std::min(reply.find('='), reply.size());
    const std::string value = reply.substr(std::min(equals + 1, reply.size()));
    if (!form_name_is(std::string_view(reply).substr(0, equals), variable.name) ||
        form_name_is(value, "undefined")) {
        log_printf(LOG_DEBUG, "SYS_VARS: ERROR: requested peripheral svar, %s, but got %s\n",
                   variable.name.c_str(), reply.substr(0, equals).c_str());
        return -1;
    }
    return set_sysvar_silently(variable.name, value);
}

bool write_pending_forms() {
    bool all_written = true;
    std::unique_lock guard(groups_lock);
    for (auto& [number, group] : groups) {
        if (std::exchange(group.write_pending, false) && group.unit >= 0) {
            const int unit = group.unit;
            guard.unlock(); // no group is ever taken out
            const bool written = write_peripheral_sfm(number, unit) == 0;
            guard.lock();
            group.write_pending |= !written;
            all_written &= written;
        }
    }
    return all_written;
}

soon_task::duration write_until_done() {
    static growing_pause pause(std::chrono::seconds(1), std::chrono::minutes(5));
    if (!write_pending_forms()) {
        return pause.after_failure();
    }
    pause.reset();
    return soon_task::DONE;
}

} // namespace

void peripheral_group_add(int group, peripheral_reader read) {
    std::lock_guard guard(groups_lock);
    if (groups.empty()) {
        sysvar_set_fetcher(fetch);
        writer.start("UPD_PERI", write_until_done);
    }
    groups[group].read = read;
}

int load_peripheral_settings(int group, int unit) {
    write_pending_forms();
    int result = read_form(group, unit_form(group, unit));
    if (result != 0) {
        log_printf(LOG_DEBUG,
                   "SYS_VARS: Peripheral sfm file %s does not exist, reading default SFM file %s\n",
                   unit_form(group, unit).c_str(), form_name(group, "def").c_str());
        result = read_form(group, form_name(group, "def"));
    }
    {
        std::lock_guard guard(groups_lock);
        groups[group].unit = unit;
    }
    for (sysvar* variable : build_group_svar_list(group)) {
        if (belongs(variable, group) && !(variable->flags & SV_VOLATILE) && !variable->stored()) {
            fetch(*variable);
        }
    }
    return result == 0 ? 0 : -1;
}

int write_peripheral_sfm(int group, int unit) {
    log_printf(LOG_DEBUG, "SYS_VARS: write_peripheral_sfm for %s %d\n", sysvar_group_name(group).c_str(),
               unit);
    std::vector<sysvar*> variables = build_group_svar_list(group);
    std::erase_if(variables, [group](const sysvar* variable) { return !belongs(variable, group); });
    const std::string path = unit_form(group, unit);
    const std::string text = form_text(variables, sv_style::plain); // their reader decodes nothing
    std::lock_guard guard(files_lock);
    fs_mktree(path.c_str());
    return write_form_text(path.c_str(), text) ? 0 : -1;
}

int restore_peripheral_defaults(int group, int unit) {
    if (read_form(group, form_name(group, "def")) != 0) {
        log_printf(LOG_DEBUG, "SYS_VARS: ERROR Default sfm file %s does not exist to restore defaults from\n",
                   form_name(group, "def").c_str());
        return -1;
    }
    return write_peripheral_sfm(group, unit);
}

void peripherals_changed(const std::vector<sysvar*>& changes) {
    std::lock_guard guard(groups_lock);
    for (const sysvar* variable : changes) {
        const auto group = groups.find(variable->group);
        if (group != groups.end() && belongs(variable, variable->group) && variable->stored()) {
            group->second.write_pending = true;
            writer.run_within(WRITE_DELAY);
        }
    }
}
