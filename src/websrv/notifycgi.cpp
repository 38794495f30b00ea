#include "websrv/notifycgi.h"

#include "base/text.h"
#include "hub/cgi.h"
#include "net/listener.h"
#include "os/log.h"
#include "os/os.h"
#include "sysvars/notify.h"
#include "websrv/viewers.h"

#include <algorithm>
#include <functional>
#include <set>

namespace {

// Of the 128 listeners that there can be some are programs, and some leave a moment after their place is
// taken.
viewer_room& listeners = *new viewer_room(100);

std::vector<sysvar*> chosen_variables(std::string_view groups, std::string_view names) {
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

int format_named(std::string_view name) {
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

constexpr web_argument asked[] = {{"groups", "SV_NONE"}, {"svars", "zq_copyright"}, {"format", "none"}};

// None means all.
void leave_out_private(std::vector<sysvar*>& variables) {
    variables = variables.empty() ? sysvar_list() : variables;
    std::erase_if(variables, std::mem_fn(&sysvar::is_private));
}

int notify_cgi(web_answer& to, const web_query<asked>& ask) {
    std::vector<sysvar*> chosen = chosen_variables(ask["groups"], ask["svars"]);
    if (!to.client().sees_all) {
        leave_out_private(chosen);
        if (chosen.empty()) {
            return 403;
        }
    }
    const viewer_place place(to, listeners);
    if (!place) {
        return 503;
    }
    const only_waiting waiting;
    const int format = format_named(ask["format"]);
    if (!to.client().has_version) {
        to.without_head();
    }
    to.begin({format & NOTIFY_JAVASCRIPT ? "text/javascript" : "text/plain"});
    const int handle = attach_notify_stream(
        "notify.cgi", [&to](std::string_view text) { return to.write(text); }, std::move(chosen), format);
    if (handle < 0) {
        return 503;
    }
    while (to.connected() && !notify_stream_ended(handle)) {
        OS_THREAD_SLEEP(OS_TICKS_PER_SECOND() / 20);
    }
    detach_notify_stream(handle);
    return 200;
}

} // namespace

void notify_cgi_init() {
    web_cgi_register("notify.cgi", notify_cgi, cgi_effect::reads);
}
