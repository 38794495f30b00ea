// The console command FTP: an FTP client for whoever sits at the console.

#include "base/errors.h"
#include "base/files.h"
#include "base/number.h"
#include "base/text.h"
#include "commands/builtin.h"
#include "commands/console.h"
#include "commands/filecommands.h"
#include "commands/vt100.h"
#include "fs/wholefile.h"
#include "hub/cmdline.h"
#include "net/ftpcli.h"
#include "net/socket.h"
#include "os/log.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <string>
#include <vector>

namespace {

using words = std::vector<std::string>;

constexpr const char* HELP = "OPEN  XXX.XXX.XXX.XXX USERNAME PASSWORD\r\n"
                             "OPEN  DNS.NAME.COM USERNAME PASSWORD\r\n"
                             "DIR PATH | LS  PATH    | MKDIR path  | RMDIR path | DELETE FILE\r\n"
                             "CD PATH  | GET FROM TO | PUT FROM TO | TYPE I|A   | PORT number\r\n"
                             "CLOSE    | BYE         | DISCONNECT\r\n\n";

// What was typed last, in all sessions. Passwords are not kept.
class line_history {
  public:
    void add(const std::string& line) {
        constexpr size_t KEPT = 10;
        std::lock_guard guard(lock);
        lines.push_front(line);
        lines.resize(std::min(lines.size(), KEPT));
    }

    // So many lines back; the number is kept within those that there are. 0: none
    std::string get(size_t& back) {
        std::lock_guard guard(lock);
        back = std::min(back, lines.size());
        return back == 0 ? "" : lines[back - 1];
    }

  private:
    std::mutex lock;
    std::deque<std::string> lines;
};

line_history history;

class ftp_shell {
  public:
    ~ftp_shell() { close({}); }

    void run();

  private:
    struct command {
        const char* name;
        size_t arguments;
        void (ftp_shell::*run)(const words& line);
    };
    static const command commands[];

    bool read_line(std::string& line);
    void execute(const words& line);
    bool ask(const char* question, std::string& answer, bool secret = false);

    void open(const words& line);
    void close(const words& line);
    void list(const words& line);
    void get(const words& line);
    void put(const words& line);
    void print_folder(const words& line);
    void set_port(const words& line);
    void help(const words&) { console_printf("%s", HELP); }
    void bye(const words&) { finished = true; }
    template <int (*CALL)(ftpcli_conn&, const std::string&)> void call(const words& line) {
        tell(CALL(server, line[1]));
    }
    void tell(int64_t result) const; // why it failed

    ftpcli_conn server;
    bool was_connected = false; // before the command
    bool finished = false;
};

const ftp_shell::command ftp_shell::commands[] = {
    {"OPEN", 0, &ftp_shell::open},
    {"DIR", 0, &ftp_shell::list},
    {"LS", 0, &ftp_shell::list},
    {"GET", 2, &ftp_shell::get},
    {"PUT", 2, &ftp_shell::put},
    {"CD", 1, &ftp_shell::call<ftpcli_cwd>},
    {"PWD", 0, &ftp_shell::print_folder},
    {"RMDIR", 1, &ftp_shell::call<ftpcli_rmdir>},
    {"MKDIR", 1, &ftp_shell::call<ftpcli_mkdir>},
    {"DELETE", 1, &ftp_shell::call<ftpcli_delete>},
    {"TYPE", 1, &ftp_shell::call<ftpcli_type>},
    {"PORT", 1, &ftp_shell::set_port},
    {"HELP", 0, &ftp_shell::help},
    {"CLOSE", 0, &ftp_shell::close},
    {"DISCONNECT", 0, &ftp_shell::close},
    {"BYE", 0, &ftp_shell::bye},
};

void report() {
    console_printf("FTPSHELL: %s\r\n", sys::error_text(sys::error()));
}

void ftp_shell::run() {
    console_printf("Interactive FTP client Type HELP\r\n    OPEN first, Then Use Other Commands\r\n\n%s",
                   HELP);
    std::string line;
    while (!finished && read_line(line)) {
        words parts;
        for (std::string_view rest = line; parts.size() < 4;) {
            const std::string_view word = str_take_word(rest);
            if (word.empty()) {
                break;
            }
            parts.emplace_back(word);
        }
        if (!parts.empty()) {
            execute(parts);
        }
    }
}

bool ftp_shell::read_line(std::string& line) {
    size_t back = 0;
    line.clear();
    int key;
    while ((key = vt100_edit_line("FTP> ", line)) > 0) {
        back = key == 1 ? back + 1 : back - std::min<size_t>(back, 1);
        line = history.get(back);
        console_printf("\033[2K\r");
    }
    return key == 0;
}

void ftp_shell::execute(const words& line) {
    const std::string name = str_copy_upper(line[0]);
    const size_t kept = name == "OPEN" ? 3 : line.size(); // without the password
    std::string shown = line[0];
    for (size_t i = 1; i < std::min(kept, line.size()); ++i) {
        shown += " " + line[i];
    }
    history.add(shown);
    const auto found = std::ranges::find_if(commands, [&](const command& one) {
        return name == one.name || (name.starts_with("DISCONN") && one.run == &ftp_shell::close);
    });
    const char* problem = nullptr;
    if (found == std::end(commands)) {
        problem = "Unknown command\r\n";
    } else if (line.size() <= found->arguments) {
        problem = found->arguments == 1 ? "One argument required \r\n" : "Two arguments required \r\n";
    }
    if (problem) {
        console_printf("%s%s", problem, HELP);
    } else {
        was_connected = server.socket >= 0;
        (this->*found->run)(line);
    }
}

void ftp_shell::tell(int64_t result) const {
    if (result < 0) {
        console_printf("%s\r\n", !was_connected         ? "Not connected"
                                 : server.reply.empty() ? "The connection has failed"
                                                        : server.reply.c_str());
    }
}

bool ftp_shell::ask(const char* question, std::string& answer, bool secret) {
    return !answer.empty() || vt100_edit_line(question, answer, secret) == 0;
}

void ftp_shell::open(const words& line) {
    if (server.socket >= 0) {
        console_printf("DISCONNECT first; already connected\r\n");
        return;
    }
    words account(line.begin() + 1, line.end());
    account.resize(3);
    if (!ask("Enter remote IP address/DNS name: ", account[0]) || !ask("Enter user: ", account[1]) ||
        !ask("Enter password: ", account[2], true)) {
        return;
    }
    uint32_t address;
    switch (net_resolve(account[0].c_str(), address)) {
    case resolve_status::found:
        if (ftpcli_connect(server, address, account[1], account[2]) != 0) {
            console_printf("%s\r\n", server.reply.empty() ? "No connection" : server.reply.c_str());
        } else {
            ftpcli_type(server, "I"); // a new session would change the ends of lines
        }
        break;
    case resolve_status::unknown_name:
        console_printf("Host %s not known\r\n", account[0].c_str());
        break;
    default:
        console_printf("Couldn't resolve %s\r\n", account[0].c_str());
    }
}

void ftp_shell::close(const words&) {
    ftpcli_quit(server);
}

void ftp_shell::list(const words& line) {
    const bool names_only = equal_without_case(line[0], "LS");
    tell(ftpcli_dir(server, names_only, line.size() > 1 ? line[1] : "",
                    [](const std::string& entry) { console_printf("%s\r\n", entry.c_str()); }));
}

void ftp_shell::get(const words& line) {
    std::string path;
    if (!file_command_path(line[2], path)) {
        return;
    }
    const std::string written = place_to_write(path);
    const int file = sys::open(written.c_str(), sys::open_write | sys::open_create | sys::open_truncate);
    if (file < 0) {
        log_printf(LOG_DEBUG, "FTPSHELL: failed to open %s for writing\n", path.c_str());
        return report();
    }
    const int64_t count = ftpcli_xfer(server, line[1], false, [&](const char* data, size_t size) -> ssize_t {
        if (sys::write(file, data, size) == ssize_t(size)) {
            return 0;
        }
        report();
        return -1;
    });
    const bool has_come = count >= 0 && server.has_sent_all();
    tell(has_come ? 0 : -1);
    const bool whole = sys::close(file) == 0 && has_come;
    if (!finish_writing(written, path, whole) && has_come) {
        report();
    }
}

void ftp_shell::put(const words& line) {
    std::string path;
    if (!file_command_path(line[1], path)) {
        return;
    }
    const int file = sys::open(path.c_str(), sys::open_read);
    if (file < 0) {
        log_printf(LOG_DEBUG, "FTPSHELL: failed to open %s for reading\n", path.c_str());
        return report();
    }
    tell(ftpcli_xfer(server, line[2], true,
                     [&](char* data, size_t size) { return sys::read(file, data, size); }));
    sys::close(file);
}

void ftp_shell::print_folder(const words&) {
    std::string folder;
    const int result = ftpcli_pwd(server, folder);
    tell(result);
    if (result == 0) {
        console_printf("%s\r\n", folder.c_str());
    }
}

void ftp_shell::set_port(const words& line) {
    server.port = whole_number<uint16_t>(line[1]).value_or(server.port);
}

} // namespace

void ftp_command_init() {
    tn_cmd_add(
        "FTP", [](tn_session&) { ftp_shell().run(); }, "Copy files from and to an FTP server");
}
