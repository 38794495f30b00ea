// notify.cgi: a web page's listener for chosen variables.

#include "base/text.h"
#include "hub/cgi.h"
#include "os/log.h"
#include "os/os.h"
#include "sysvars/notify.h"

#include <algorithm>
#include <set>

namespace {

std::vector<sysvar*> chosen_variables(const char* groups, const char* names) {
    std::set<int> wanted;
    for (const std::string_view name : str_split(groups, ",")) {
        const int group = find_sysvar_group(str_copy_upper(name));
        if (group < 0) {
            log_printf(LOG_DEBUG, "SYS_VARS: notify_cgi: group %.*s not found\n", int(name.size()),
                       name.data());
        } else {
            wanted.insert(group);
        }
    }
    std::vector<sysvar*> variables = sysvar_list();
    std::erase_if(variables, [&wanted](const sysvar* each) { return !wanted.contains(each->group); });
    for (const std::string_view name : str_split(names, ",")) {
        if (sysvar* variable = find_sysvar(name)) {
            variables.push_back(variable);
        } else {
            log_printf(LOG_DEBUG, "SYS_VARS: notify_cgi: couldn't find system variable %.*s\n",
                       int(name.size()), name.data());
        }
    }
    return variables;
}

int format_named(const char* name) {
    struct format_name {
        const char* name;
        int format;
    };
    static constexpr format_name formats[] = {
        {"quotestrings", NOTIFY_QUOTED}, {"jsdeclare", NOTIFY_DECLARE}, {"jsupdate", NOTIFY_JAVASCRIPT}};
    for (const format_name& row : formats) {
        if (equal_without_case(name, row.name)) {
            return row.format;
        }
    }
    return NOTIFY_PLAIN;
}

void notify_cgi(int socket, int, const char* const* argv) {
    const int format = format_named(argv[2]);
    if (web_current_request().has_version) {
        web_send_header(socket, 200, format & NOTIFY_JAVASCRIPT ? "text/javascript" : "text/plain", -1);
    }
    const int handle = attach_notify_stream(
        "notify.cgi",
        [socket](std::string_view text) { return zq_write(socket, text) == ssize_t(text.size()); },
        chosen_variables(argv[0], argv[1]), format);
    if (handle < 0) {
        return;
    }
    while (zq_is_connected(socket) && !notify_stream_ended(handle)) {
        OS_THREAD_SLEEP(OS_TICKS_PER_SECOND() / 20);
    }
    detach_notify_stream(handle);
}

} // namespace

void notify_cgi_init() {
    static constexpr const char* names[] = {"groups", "svars", "format", nullptr};
    static constexpr const char* defaults[] = {"SV_NONE", "zq_copyright", "none", nullptr};
    web_cgi_register("notify.cgi", notify_cgi, names, defaults);
}
