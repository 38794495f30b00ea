#include "sysvars/forms.h"

#include "base/escape.h"
#include "base/files.h"
#include "base/number.h"
#include "base/text.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "os/log.h"
#include "os/task.h"
#include "os/timerfn.h"
#include "sysvars/formfile.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <set>

namespace {

#define FORMS "/appdrive/frm_data"
constexpr const char* SAFE_FORM = "/SAFE_UPD" FORMS "/safevars.sfm";
constexpr const char* MASTER_FORM = FORMS "/master.sfm";
constexpr const char* DEFAULT_FORM = FORMS "/default.sfm";
constexpr const char* VERSION_FORMS[] = {FORMS "/zq_boot_ver.sfm", FORMS "/web_ver.sfm",
                                         FORMS "/pc_app_ver.sfm"};

constexpr size_t FORM_SIZE = 262144; // at least: the rest of the file is zeros
constexpr uint32_t ONE_DAY = 86400;
constexpr const char* TIME_NAME = "frm_write_time";

constexpr os_clock::duration WRITE_DELAY = std::chrono::milliseconds(500);
constexpr auto LATEST_WRITE = std::chrono::seconds(5); // for a variable that changes all the time

std::atomic<bool> time_zone_locked = false;

std::mutex files_lock;       // the master files are written by one at a time
std::string written_text;    // what both of them hold
std::string lines_of_others; // for variables that aren't there: programs that bring them may come back

soon_task writer;
std::mutex request_lock;
bool wanted = false;
bool writing_enabled = false;
os_clock::time_point latest_write; // of what is wanted

// Reading

bool is_skipped(std::string_view name) {
    struct skipped_name {
        const char* name;
        const char* shown;
        bool only_when_locked;
    };
    static constexpr skipped_name names[] = {
        {"utc_offset", "utc_offset", true},    {"locale", "locale", true},
        {"current_julian", "time_set", false}, {"EEPROM_SAVE", "EEPROM save", false},
        {"dbase_reset", "dbase_reset", false}, {"message", "message", false},
    };
    for (const skipped_name& row : names) {
        if (form_name_is(name, row.name) && (!row.only_when_locked || time_zone_locked)) {
            log_printf(LOG_DEBUG, "WEB_GETF: skipping <%s> from form\n", row.shown);
            return true;
        }
    }
    return form_name_is(name, TIME_NAME);
}

using name_set = std::set<std::string, less_without_case>;

void set_all(std::string_view text, const name_set& but = {}) {
    each_form_line(text, [&](const form_line& line) {
        if (!but.contains(form_name(line.name)) && !is_skipped(line.name)) {
            if (set_sysvar_saved(line.name, line.value) != 0) {
                log_printf(LOG_DEBUG, "SYS_VARS: a form's value for %.*s is refused\n", int(line.name.size()),
                           line.name.data());
            }
        }
        return true;
    });
}

name_set names_in(std::string_view text) {
    name_set names;
    each_form_line(text, [&](const form_line& line) {
        names.emplace(form_name(line.name));
        return true;
    });
    return names;
}

constexpr size_t MOST_OF_OTHERS = 65536;

// Lines whose variable doesn't exist now
std::string without_variable(std::string_view text) {
    std::string lines;
    each_form_line(text, [&](const form_line& line) {
        const bool is_kept = !form_name_is(line.name, TIME_NAME) && !find_sysvar(form_name(line.name)) &&
                             lines.size() + line.name.size() + line.value.size() < MOST_OF_OTHERS;
        if (is_kept) {
            lines += std::string(line.name) + '=' + std::string(line.value) + "\r\n";
        }
        return true;
    });
    return lines;
}

uint32_t write_time(const std::string& text) {
    uint32_t seconds = 0;
    each_form_line(text, [&](const form_line& line) {
        if (form_name_is(line.name, TIME_NAME)) {
            seconds = leading_number<uint32_t>(line.value).value_or(0);
            return false;
        }
        return true;
    });
    return seconds;
}

std::string time_line() {
    return std::string(TIME_NAME) + "=" + std::to_string(uint32_t(time_current_secs())) + "\r\n";
}

// A file without a single setting was never written whole, or holds what another file says.
bool has_settings(std::string_view text) {
    bool has_any = false;
    each_form_line(text, [&has_any](const form_line& line) {
        has_any = form_name_is(line.name, TIME_NAME) || find_sysvar(form_name(line.name));
        return !has_any;
    });
    return has_any;
}

bool read_form(const char* path, std::string& text) {
    const int error = read_form_file(path, text);
    if (error == -3) {
        return false;
    }
    if (error == 0 && has_settings(text)) {
        return true;
    }
    log_printf(LOG_ERROR, "SYS_VARS: Problem with SFM file %s\n", path);
    errlog_printf("System-Error : settings file %s is damaged", path);
    sys::rename(path, (std::string(path) + ".bad").c_str());
    return false;
}

std::string default_form() {
    sys::file_status status;
    if (!config.default_settings.empty() && sys::stat(DEFAULT_FORM, &status) != 0) {
        sys::mkdir(FORMS);
        write_form_text(DEFAULT_FORM, config.default_settings);
    }
    std::string text;
    read_form(DEFAULT_FORM, text);
    return text;
}

// The form in force: the saved one, unless an older program has written its own more than a day later.
std::string form_in_force() {
    std::string saved;
    std::string master;
    if (config.master_form_file) {
        const bool has_saved = read_form(SAFE_FORM, saved);
        const bool has_master = read_form(MASTER_FORM, master);
        const uint32_t saved_time = write_time(saved);
        const uint32_t master_time = write_time(master);
        log_printf(LOG_DEBUG, "SYS_VARS: Safevars update time %u vs master.sfm %u\n", saved_time,
                   master_time);
        const bool master_newer = saved_time && master_time && int64_t(master_time) - saved_time > ONE_DAY;
        if (has_master && (!has_saved || master_newer)) {
            log_printf(LOG_DEBUG, "SYS_VARS: upgrading from old-style %s\n", MASTER_FORM);
            return master;
        }
        if (has_saved) {
            if (saved == master) {
                std::lock_guard guard(files_lock);
                written_text = saved.substr(saved.find('\n') + 1); // behind the time
            }
            return saved;
        }
        if (const std::string rest = master + "\r\n" + saved; has_settings(rest)) { // better than none
            write_form_text(SAFE_FORM, rest);
            return rest;
        }
    }
    log_printf(LOG_DEBUG, "SYS_VARS: Reading default form file %s\n", DEFAULT_FORM);
    return default_form();
}

// Writing

std::vector<sysvar*> saved_variables() { // a peripheral unit's have files of their own
    std::vector<sysvar*> variables = sysvar_list();
    std::erase_if(variables, [](const sysvar* variable) { return variable->flags & SV_PERIPHERAL; });
    return variables;
}

bool write_master_forms() {
    std::lock_guard guard(files_lock);
    if (!forms_are_kept()) { // switched off since it was asked for, maybe to delete the files
        return false;
    }
    std::string settings = form_text(saved_variables()) + without_variable(lines_of_others);
    if (settings == written_text) {
        return true;
    }
    std::string text = time_line() + settings;
    text.resize(std::max(text.size(), FORM_SIZE));
    const uint32_t start = timerfn_now();
    sys::mkdir(FORMS);
    if (!write_form_text(SAFE_FORM, text)) {
        return false;
    }
    const uint32_t middle = timerfn_now();
    write_form_text(MASTER_FORM, text); // a spare copy, also read by older programs
    log_printf(LOG_DEBUG, "SYS_VARS: update_svars(%u %u)\n", middle - start, timerfn_elapsed(middle));
    written_text = std::move(settings);
    return true;
}

std::chrono::milliseconds write_wanted_forms() {
    // A card that takes writes again is called well after a minute: by then all is on it.
    static growing_pause pause(std::chrono::seconds(1), std::chrono::minutes(1));
    {
        std::lock_guard guard(request_lock);
        if (!writing_enabled) {
            return soon_task::DONE;
        }
        wanted = false;
    }
    if (write_master_forms()) {
        pause.reset();
        return soon_task::DONE;
    }
    std::lock_guard guard(request_lock);
    wanted = true;
    return pause.after_failure();
}

} // namespace

int dfile(const char* path) {
    std::string text;
    log_printf(LOG_DEBUG, "WEB_GETF: dfile(): reading sfm file %s\n", path);
    if (const int error = read_form_file(path, text); error != 0) {
        return error;
    }
    set_all(text);
    return 0;
}

int dfile_specific(const char* path, const char* name) {
    std::string text;
    log_printf(LOG_DEBUG, "WEB_GETF: dfile_specific, reading sfm file %s, var=%s\n", path, name);
    if (const int error = read_form_file(path, text); error != 0) {
        return error;
    }
    set_form_variable(text, name);
    return 0;
}

void set_default_settings() {
    set_all(default_form());
}

int read_sysvar_from_disk(const char* name) {
    return set_form_variable(form_in_force(), name) ? 0 : -1;
}

int read_sysvars_from_disk() {
    sys::file_status status;
    if (sys::stat("/appdrive", &status) != 0) {
        // Written now, the defaults would replace the settings on a drive that only comes later.
        log_printf(LOG_ERROR, "SYS_VARS: no application drive: settings are neither read nor kept\n");
        return -1;
    }
    const std::string text = form_in_force();
    {
        std::lock_guard guard(files_lock);
        lines_of_others = without_variable(text);
    }
    set_all(default_form(), names_in(text)); // what an older program didn't know
    set_all(text);
    for (const char* path : VERSION_FORMS) {
        dfile(path);
    }
    for (sysvar* variable : sysvar_list()) {
        if (variable->flags & SV_NO_STORE) {
            sysvar_changed(variable);
        }
    }
    enable_disable_master_formfile_writing(config.master_form_file);
    schedule_update_svars();
    return text.empty() ? -1 : 0;
}

std::string form_text(const std::vector<sysvar*>& variables, sv_style style) {
    std::string values;
    std::string actions; // these stand last
    for (const sysvar* variable : variables) {
        if (variable->stored()) {
            append_form_lines(*variable, style, variable->type == SV_ACTION ? actions : values);
        }
    }
    return values + actions;
}

int write_form_file(const char* path) {
    return write_form_text(path, time_line() + form_text(saved_variables())) ? 0 : -1;
}

int restore_form_file(const char* path) {
    std::string text;
    const auto is_known = [](const std::string& name) { return find_sysvar(name) != nullptr; };
    if (read_form_file(path, text) != 0 || std::ranges::none_of(names_in(text), is_known)) {
        return -1;
    }
    const int previous = enable_disable_master_formfile_writing(0);
    std::unique_lock guard(files_lock);
    if (write_form_text(SAFE_FORM, text)) {
        write_form_text(MASTER_FORM, text);
        return 0;
    }
    written_text.clear(); // the file may be cut: it is written again
    guard.unlock();
    enable_disable_master_formfile_writing(previous);
    schedule_update_svars();
    return -1;
}

void schedule_update_svars() {
    std::lock_guard guard(request_lock);
    const os_clock::time_point now = os_clock::now();
    if (!std::exchange(wanted, true)) {
        latest_write = now + LATEST_WRITE;
    }
    writer.run_after(std::chrono::ceil<std::chrono::milliseconds>(std::min(WRITE_DELAY, latest_write - now)));
}

int enable_disable_master_formfile_writing(int enable) {
    std::lock_guard guard(request_lock);
    const int previous = writing_enabled;
    log_printf(LOG_DEBUG, "SYS_VARS: enable_disable_master_formfile_writing(%d), previously %d\n", enable,
               previous);
    writing_enabled = enable != 0;
    if (writing_enabled && wanted) {
        writer.run_soon();
    }
    return previous;
}

bool forms_are_kept() {
    std::lock_guard guard(request_lock);
    return writing_enabled;
}

void delete_form_files() {
    if (!config.master_form_file) {
        return;
    }
    log_printf(LOG_DEBUG, "SYS_VARS: Deleting form files\n");
    enable_disable_master_formfile_writing(0);
    std::lock_guard guard(files_lock);
    for (const char* path : {SAFE_FORM, MASTER_FORM, FORMS "/master.old", FORMS "/master.new"}) {
        sys::unlink(path);
    }
}

void forms_lock_time_zone(bool locked) {
    time_zone_locked = locked;
}

void forms_init() {
    writer.start("UPD_MF", write_wanted_forms);
    stop_hook_add("settings", [] { write_master_forms(); });
    factory_reset.listen(delete_form_files);
}
