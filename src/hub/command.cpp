#include "hub/command.h"

#include "board/process.h"
#include "hub/sysvarlist.h"
#include "hub/userlog.h"
#include "os/log.h"
#include "os/os.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <mutex>
#include <string>
#include <strings.h>

namespace {

std::mutex commands_lock;
std::vector<tn_command> commands;

// Of two with one name the second could never be called.
void add_command(const tn_command& added) {
    std::lock_guard guard(commands_lock);
    for (const tn_command& command : commands) {
        if (command.exact == added.exact && strcasecmp(command.name, added.name) == 0) {
            board_fail(std::string("Two modules register the command ") + added.name + ".");
        }
    }
    commands.push_back(added);
}

// The exact names stand first; of the others the longest that the line begins with.
tn_command find_command(const char* line) {
    std::lock_guard guard(commands_lock);
    tn_command found = {};
    size_t longest = 0;
    for (const tn_command& command : commands) {
        const size_t length = std::strlen(command.name);
        if (command.exact && strcasecmp(line, command.name) == 0) {
            return command;
        }
        if (!command.exact && length > longest && strncasecmp(line, command.name, length) == 0) {
            longest = length;
            found = command;
        }
    }
    return found;
}

// The line up to what must not be kept: the arguments of PASSWORD, and the new value of a variable that is
// hidden or may hold a password.
std::string without_secrets(const char* line) {
    const std::string text = line;
    const size_t first_end = std::min(text.find(' '), text.size());
    const std::string word = text.substr(0, first_end);
    for (const char* name : {"PASSWORD", "USERNAME"}) {
        if (strncasecmp(word.c_str(), name, std::strlen(name)) == 0) {
            return word;
        }
    }
    size_t start = 0;
    while ((start = text.find_first_not_of(" =\"", start)) != std::string::npos) {
        const size_t end = std::min(text.find_first_of(" =\"", start), text.size());
        std::string name = text.substr(start, end - start);
        name.erase(0, name.starts_with('-') && name.size() > 2 ? 2 : 0); // "-vNAME"
        const sysvar* variable = find_sysvar(name);
        if (variable && variable->takes_secrets()) {
            return word + " " + name;
        }
        start = end;
    }
    return text;
}

} // namespace

void tn_cmd_add(const char* name, tn_handler handler, const char* help) {
    add_command({name, handler, help, false});
}

void tn_cmd_add_exact(const char* name, tn_handler handler, const char* help) {
    add_command({name, handler, help, true});
}

std::vector<tn_command> tn_commands() {
    std::lock_guard guard(commands_lock);
    return commands;
}

void tn_log_line(const tn_session& session, const char* mark, const char* line) {
    user_log(user_log_category::telnet_access, session.user, "\"%s\" %s%s",
             session.peer[0] ? session.peer : "terminal", mark, without_secrets(line).c_str());
}

int tn_cmd_execute(const char* line, tn_session& session) {
    const tn_command command = find_command(line);
    if (!command.handler) {
        return 1;
    }
    tn_log_line(session, "", session.line);
    command.handler(session);
    if (FILE* output = OS_THREAD_STDOUT_GET()) {
        std::fflush(output);
    }
    return 0;
}

int tn_cmd_run_line(const char* line) {
    tn_session session;
    const std::string_view text = std::string_view(line).substr(0, sizeof session.line - 4);
    text.copy(session.line, text.size());
    session.length = int(text.size());
    const std::string word(text.substr(0, text.find(' ')));
    const int result = tn_cmd_execute(word.c_str(), session);
    if (result != 0) {
        log_printf(LOG_DEBUG, "TN_CMD: Error %d executing %s\n", result, word.c_str());
    }
    return result;
}

int console_printf(const char* format, ...) {
    FILE* output = OS_THREAD_STDOUT_GET();
    if (!output) {
        return 0;
    }
    va_list arguments;
    va_start(arguments, format);
    const int length = std::vfprintf(output, format, arguments);
    va_end(arguments);
    return length;
}

const char* tn_cmd_arguments(const tn_session& session) {
    const char* text = session.line + std::strcspn(session.line, " ");
    return text + std::strspn(text, " ");
}
