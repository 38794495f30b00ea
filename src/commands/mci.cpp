#include "commands/mci.h"

#include "base/format.h"
#include "base/text.h"
#include "board/process.h"
#include "commands/mcigroups.h"
#include "commands/vt100.h"
#include "hub/command.h"
#include "os/log.h"
#include "os/os.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <mutex>

namespace {

using command_map = std::map<std::string, mci_command, std::less<>>;

std::mutex commands_lock;
command_map commands[4]; // by mci_table

std::optional<mci_command> find_command(mci_table table, std::string_view name) {
    std::lock_guard guard(commands_lock);
    const command_map& known = commands[size_t(table)];
    const auto found = known.find(str_copy_upper(name));
    return found == known.end() ? std::nullopt : std::optional(found->second);
}

bool is_local(const mci_message& message) {
    return message.text.starts_with('M') || message.text.starts_with('m');
}

// A refusal is followed by the screen that tells what there is.
int look_up(mci_table table, size_t field, const mci_message& message, void (*show_help)()) {
    const std::optional<mci_command> command =
        find_command(table, mci_get_field(message, field).value_or(""));
    const char* text = !command ? "Unknown command" : !command->handler ? "Not supported" : "";
    const int result = !command ? -1 : !command->handler ? -2 : command->handler(message);
    if (result != 0) {
        show_help();
        log_printf(LOG_DEBUG, "MCI: command parser returned <%s>\n", text);
    }
    return result;
}

int enquire(const mci_message& message) {
    if (message.fields.size() < 3) {
        return mci_refuse(3, "UNKNOWN COMMAND");
    }
    look_up(mci_table::enquire, 2, message, mci_show_enquire_help);
    return 0;
}

// Pages write a backslash as "%5c".
std::string with_backslashes(std::string_view text) {
    std::string plain;
    for (size_t at; (at = text.find("%5c")) != text.npos; text.remove_prefix(at + 3)) {
        plain.append(text.substr(0, at)) += '\\';
    }
    return plain.append(text);
}

int set(const mci_message& sent) {
    const mci_message message(with_backslashes(sent.text));
    if (message.fields.size() < 3) {
        return mci_refuse(3, "UNKNOWN COMMAND");
    }
    return look_up(mci_table::set, 2, message, mci_show_set_help) != 0;
}

int help(const mci_message& message) {
    if (message.fields.size() < 3) {
        vt100_clear_screen();
        mci_show_main_help();
        return 0;
    }
    return look_up(mci_table::help, 2, message, mci_show_main_help) != 0;
}

int reply(std::string_view kind, std::string_view text) {
    return console_printf("\033P\\%s%s%s\r\n", std::string(kind).c_str(), text.empty() ? "" : "\\",
                          std::string(text).c_str());
}

} // namespace

mci_message::mci_message(std::string_view message) : text(message), fields(str_split(text, "\\")) {}

std::optional<std::string> mci_get_field(const mci_message& message, size_t n, size_t size) {
    if (n >= message.fields.size()) {
        return {};
    }
    return std::string(message.fields[n].substr(0, size - 1));
}

int process_mci_msg(std::string_view text) {
    const mci_message message(text);
    if (!is_local(message)) {
        return mci_refuse(2, "NOT LOCAL COMMAND");
    }
    if (message.fields.size() < 2) {
        return mci_refuse(2, "UNKNOWN COMMAND");
    }
    return look_up(mci_table::main, 1, message, mci_show_main_help);
}

mci_reply mci_ask(std::string_view message) {
    char* text = nullptr;
    size_t size = 0;
    FILE* const before = OS_THREAD_STDOUT_GET();
    FILE* const output = open_memstream(&text, &size);
    OS_THREAD_STDOUT_SET(output);
    const int result = process_mci_msg(message);
    OS_THREAD_STDOUT_SET(before);
    std::fclose(output);
    const mci_reply reply = {result, std::string(text, size)};
    std::free(text);
    return reply;
}

// What is no command may be a password that was typed in the wrong place.
std::string mci_without_secrets(std::string_view text) {
    const mci_message message(with_backslashes(text));
    if (!is_local(message) || message.fields.size() < 2) {
        return "?";
    }
    const std::string name = str_copy_upper(*mci_get_field(message, 1));
    const std::optional<mci_command> command = find_command(mci_table::main, name);
    if (!command) {
        return "M\\?";
    }
    const std::pair<const char*, mci_table> tables[] = {
        {"SET", mci_table::set}, {"HELP", mci_table::help}, {"ENQUIRE", mci_table::enquire}};
    const auto table = std::ranges::find(tables, name, &std::pair<const char*, mci_table>::first);
    const bool known = table == std::end(tables) ||
                       find_command(table->second, mci_get_field(message, 2).value_or("")).has_value();
    return command->secret || !known ? "M\\" + name : std::string(text);
}

void mci_add(mci_table table, std::initializer_list<mci_command> added) {
    std::lock_guard guard(commands_lock);
    for (const mci_command& command : added) {
        const auto [known, is_new] = commands[size_t(table)].try_emplace(command.name, command);
        if (!is_new && known->second.handler && command.handler) {
            board_fail(std::string("Two modules serve the message ") + command.name + ".");
        }
        if (command.handler) {
            known->second = command;
        }
    }
}

int mci_ok(std::string_view detail) {
    reply("OK", detail);
    return 0;
}

int mci_answer(std::string_view name, std::string_view value) {
    console_printf("\033P\\%s\\%s\r\n", std::string(name).c_str(), std::string(value).c_str());
    return 0;
}

int mci_refuse(int result, std::string_view reason) {
    reply("NOK", reason);
    return result;
}

int mci_missing(int argument, int result) {
    return mci_refuse(result, "MISSING ARGUMENT\\" + std::to_string(argument));
}

int mci_invalid(int argument, int result, std::string_view why) {
    return mci_refuse(result, "INVALID ARGUMENT\\" + std::to_string(argument) + (why.empty() ? "" : "\\") +
                                  std::string(why));
}

void mci_init() {
    mci_add(mci_table::main, {{"ENQUIRE", enquire}, {"SET", set}, {"HELP", help}});
    mci_help_init();
    mci_record_commands_init();
    mci_setting_commands_init();
    mci_port_commands_init();
    mci_enquiries_init();
    mci_service_commands_init();
    mci_test_commands_init();
}
