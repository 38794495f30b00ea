#include "board/control.h"

#include "board/kernel.h"
#include "board/localsocket.h"
#include "board/options.h"
#include "board/process.h"

#include <cerrno>
#include <cstring>
#include <map>
#include <mutex>
#include <sstream>
#include <sys/socket.h>
#include <unistd.h>

namespace {

constexpr size_t LONGEST_LINE = 4096;

struct command_row {
    std::string usage;
    control_command run;
};

std::mutex& table_lock = *new std::mutex;
std::map<std::string, command_row>& table = *new std::map<std::string, command_row>;

std::string help() {
    std::string text;
    std::lock_guard guard(table_lock);
    for (const auto& [name, row] : table) {
        text += row.usage + "\n";
    }
    return text;
}

std::string execute(const std::string& line) {
    std::istringstream stream(line);
    std::vector<std::string> words;
    for (std::string word; stream >> word;) {
        words.push_back(word);
    }
    if (words.empty()) {
        return "";
    }
    if (words[0] == "help") {
        return help();
    }
    command_row command;
    {
        std::lock_guard guard(table_lock);
        const auto found = table.find(words[0]);
        if (found == table.end()) {
            return "error: no such command, try \"help\"";
        }
        command = found->second;
    }
    const std::string answer = command.run(words);
    return answer.empty() ? "error: " + command.usage : answer;
}

bool answer(int connection, std::string text) {
    if (text.empty() || text.back() != '\n') {
        text += '\n';
    }
    return send(connection, text.data(), text.size(), MSG_NOSIGNAL) == ssize_t(text.size());
}

void serve(int connection) {
    std::string input;
    char buffer[512];
    for (ssize_t got;
         (got = recv(connection, buffer, sizeof buffer, 0)) > 0 && input.size() < LONGEST_LINE;) {
        input.append(buffer, got);
        for (size_t end; (end = input.find('\n')) != std::string::npos; input.erase(0, end + 1)) {
            answer(connection, execute(input.substr(0, end)));
        }
    }
    close(connection);
}

[[noreturn]] void accept_connections(int listener) {
    for (;;) {
        const int connection = local_socket_accept(listener);
        if (!kernel::thread_start("control", [=] { serve(connection); })) {
            close(connection);
        }
    }
}

} // namespace

void control_add(const char* usage, control_command command) {
    const std::string_view text = usage;
    std::lock_guard guard(table_lock);
    table[std::string(text.substr(0, text.find(' ')))] = {usage, std::move(command)};
}

bool control_start(std::string& problem) {
    const int listener = local_socket_listen("board.sock", 0600);
    if (listener < 0) {
        problem = "Can't listen on " + options.data + "/board.sock: " + strerror(errno) + ".";
        return false;
    }
    return kernel::thread_start("control", [=] { accept_connections(listener); });
}
