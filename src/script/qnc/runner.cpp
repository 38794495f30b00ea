#include "script/qnc/runner.h"

#include "base/files.h"
#include "base/format.h"
#include "base/text.h"
#include "commands/session.h"
#include "fs/wholefile.h"
#include "hub/cgi.h"
#include "hub/cmdline.h"
#include "hub/command.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "net/daemon.h"
#include "net/zqsock.h"
#include "os/log.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "script/awaited.h"
#include "script/qnc/engine.h"
#include "script/qnc/headers.h"
#include "sysvars/statusline.h"
#include "websrv/viewers.h"

#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

namespace {

constexpr const char* FOLDER = "/appdrive/qnc/";
constexpr const char* INCLUDES = "/appdrive/qnc/include/";
constexpr uint32_t SCRAMBLED = 0xFF000001; // begins a ".t" file
constexpr char SCRAMBLE = 0x5A;
constexpr std::chrono::seconds LONGEST_START(15);
constexpr int64_t LARGEST_FILE = 8 << 20; // with its comments

sv_text<256> cscript, cscript_language("NOSCRIPT");
std::atomic<int32_t> cscript_stacksize; // kept for those who set it: frames have room enough

uint32_t checksum(std::string_view text) {
    uint32_t sum = 2166136261;
    for (const char c : text) {
        sum = (sum ^ uint8_t(c)) * 16777619;
    }
    return sum;
}

std::string scrambled(std::string text) {
    std::ranges::for_each(text, [](char& c) { c = char(c ^ SCRAMBLE); });
    return text;
}

std::string prepared_file(const std::string& text) {
    std::string file(8, 0);
    const uint32_t head[] = {SCRAMBLED, checksum(text)};
    memcpy(file.data(), head, sizeof head);
    return file + scrambled(text);
}

bool load_prepared(script_text& script) {
    uint32_t head[2] = {};
    memcpy(head, script.text.data(), std::min(script.text.size(), sizeof head));
    if (script.text.size() < sizeof head || head[0] != SCRAMBLED) {
        log_printf(LOG_DEBUG, "QNC: qnc_load_src, file is not encrypted\n");
        return true;
    }
    log_printf(LOG_DEBUG, "QNC: qnc_load_src, file is encrypted\n");
    script.text = scrambled(script.text.substr(sizeof head));
    return checksum(script.text) == head[1];
}

bool read_source(const std::string& file, std::string& text) {
    sys::file_status status;
    return sys::stat(file.c_str(), &status) == 0 && status.mode & sys::mode_regular && // no device
           status.size <= LARGEST_FILE && read_text_file(file.c_str(), text);
}

std::optional<script_text> load_script(const std::string& name) {
    script_text script = {.file = name, .text = {}};
    const size_t dot = name.rfind('.');
    if (dot == std::string::npos || dot < name.rfind('/') + 1) {
        script.file = name + ".c";
        if (sys::access(script.file.c_str(), 0) != 0) {
            script.file = name + ".t";
        }
    }
    if (!read_source(script.file, script.text)) {
        log_printf(LOG_DEBUG, "Failed to open source file %s\r\n", script.file.c_str());
        return {};
    }
    script.is_prepared = str_nicmp(script.file.substr(script.file.rfind('.')), ".t", 3) == 0;
    if (script.is_prepared && !load_prepared(script)) {
        log_printf(LOG_DEBUG, "QNC: %s is damaged\n", script.file.c_str());
        return {};
    }
    return script;
}

std::string without_extension(const std::string& file) {
    return file.substr(0, file.rfind('.'));
}

void write_beside(const std::string& script, const char* extension, const std::string& text) {
    const std::string file = without_extension(script) + extension;
    std::string before;
    if (!equal_without_case(file, script) && (!read_whole_file(file.c_str(), before) || before != text)) {
        write_whole_file(file.c_str(), text);
    }
}

std::optional<std::string> read_include(const std::string& script, std::string& name, bool in_quotes) {
    std::string text;
    if (!in_quotes) {
        name = INCLUDES + name;
    } else if (read_source(name, text)) {
        return text;
    } else { // beside the script, where one would look for it
        name = script.substr(0, script.rfind('/') + 1) + name;
    }
    return read_source(name, text) ? std::optional(text) : std::nullopt;
}

// One message for all scripts: of the last one that failed, until one ends well
class fault_message {
  public:
    void show(const std::string& text) {
        std::lock_guard guard(lock);
        remove();
        number = add_message(text.c_str(), -1);
    }
    void clear() {
        std::lock_guard guard(lock);
        remove();
    }

  private:
    void remove() {
        if (number) {
            remove_message(*std::exchange(number, std::nullopt));
        }
    }
    std::mutex lock;
    std::optional<int> number;
};
fault_message& message = *new fault_message;

int run_loaded(const script_text& script, const std::vector<std::string>& arguments,
               const script_console& console, std::function<void()> first_wait) try {
    const bool is_default = script.file.ends_with("/default.c");
    const auto set_language = [&](const char* language) {
        if (!is_default) {
            cscript_language.set(language);
            sysvar_changed("cscript_language");
        }
    };
    set_language("CSCRIPT");
    script_run run(console, std::move(first_wait));
    const script_end end = script_execute(script, arguments, run, [&](std::string& name, bool in_quotes) {
        return read_include(script.file, name, in_quotes);
    });
    set_language("NOSCRIPT");
    if (!script.is_prepared && !end.prepared.empty()) {
        write_beside(script.file, ".cpp", end.prepared);
        write_beside(script.file, ".t", prepared_file(end.prepared));
    }
    if (end.fault.empty()) {
        message.clear();
    } else {
        log_printf(LOG_DEBUG, "QINTERP: %s\n", end.fault.c_str());
        message.show(end.fault);
        console.write(end.fault + "\n");
    }
    return end.result;
} catch (const script_fault& fault) { // there was no memory for one more run
    console.write(std::string("Veltrun: ") + script_error_text(fault.error) + "\n");
    return fault.error;
}

void qnc_command(tn_session& session) {
    std::vector<std::string> words = cmd_words(session.line);
    if (words.size() < 2) {
        console_printf("Insufficient parameters\r\n");
        return;
    }
    const bool in_background = str_icmp(words[0], "QNCEXEC") == 0;
    const std::string name = words[1];
    words.erase(words.begin(), words.begin() + 2);
    words.resize(std::min(words.size(), size_t(3)));
    if (in_background) {
        if (qnc_start_script(name, words) != 0) {
            console_printf("Failed to run %s as a background task\r\n", name.c_str());
        }
    } else if (!qnc_run_script(name, words, thread_console()).found) {
        console_printf("Failed to run %s \r\n", name.c_str());
    }
}

void script_chosen() {
    static std::string last;
    const std::string name = cscript.get();
    if (name.empty() || name == last) {
        last = name;
        return;
    }
    last = name;
    const std::string path = script_path(name);
    if (path.empty() || qnc_start_script(path, {}) != 0) {
        log_printf(LOG_DEBUG, "QNC: Failed to open source file %s\r\n", name.c_str());
    }
}

// Collects what a script prints into lines of the debug log.
class line_log {
  public:
    bool write(std::string_view text) {
        waiting += text;
        for (size_t end; (end = waiting.find('\n')) != std::string::npos || waiting.size() > LONGEST;) {
            const size_t length = std::min(end, LONGEST);
            log_printf(LOG_DEBUG, "QNC: %s\n", std::string(str_trimmed(waiting.substr(0, length))).c_str());
            waiting.erase(0, end <= LONGEST ? length + 1 : length);
        }
        return true;
    }
    ~line_log() {
        if (!waiting.empty()) {
            write("\n");
        }
    }

  private:
    static constexpr size_t LONGEST = 160;
    std::string waiting;
};

// The script answers the whole request itself, its status line too. Only for a fault that comes before it has
// said anything there is a head, without which no browser shows it.
script_console page_console(int socket) {
    script_console page = client_console(socket);
    const auto begun = std::make_shared<bool>(false); // the run has a copy of the console
    page.write = [write = page.write, begun](std::string_view text) {
        const bool is_fault =
            !std::exchange(*begun, true) && text.find("Veltrun: ") != std::string_view::npos;
        return (!is_fault || write("HTTP/1.0 500 Script error\r\nContent-Type: text/plain\r\n\r\n")) &&
               write(text);
    };
    return page;
}

constexpr web_argument asked[] = {{"prog"}, {"paramstr"}};

int script_page(web_answer& to, const web_query<asked>& ask) {
    const std::string path = ask["prog"].empty() ? "" : script_path(ask["prog"] + ".c");
    if (path.empty() || sys::access(path.c_str(), 0) != 0) {
        log_printf(LOG_DEBUG,
                   path.empty() ? "WEBGETF: cscript_cgi No script specified\n"
                                : "WEBGETF: cscript_cgi failed to run %s.c \r\n",
                   ask["prog"].c_str());
        return 404;
    }
    log_printf(LOG_DEBUG, "WEBGETF: cscript_cgi script = %s\n", ask["prog"].c_str());
    qnc_run_script(path, {ask["paramstr"]}, page_console(to.connection()));
    return 200;
}

// Strangers can't take the memory of all other scripts, nor one of them all places.
viewer_room& served = *new viewer_room(32);

void serve_connection(daemon_connection& connection) {
    const std::string& name = connection.row->script;
    const web_client client = {.address = connection.peer.address};
    const viewer_place place(web_answer(connection.socket, client), served);
    if (!place) {
        log_printf(LOG_DEBUG, "DAEMON: Too many clients of %s \r\n", name.c_str());
        return;
    }
    log_printf(LOG_DEBUG, "DAEMON: cscript_server script = %s\n", name.c_str());
    const std::string path = name.empty() ? "" : script_path(name);
    if (path.empty() || !qnc_run_script(path, {}, client_console(connection.socket)).found) {
        log_printf(LOG_DEBUG, "DAEMON: Failed to run %s \r\n", name.c_str());
    }
}

} // namespace

script_console log_console() {
    const auto lines = std::make_shared<line_log>();
    return {[] { return EOF; }, [lines](std::string_view text) { return lines->write(text); },
            [] { return true; }};
}

script_console client_console(int socket) {
    return {[socket] {
                uint8_t character;
                return zq_read(socket, &character, 1) == 1 ? character : EOF;
            },
            [socket](std::string_view text) { return zq_write(socket, text) == ssize_t(text.size()); },
            [socket] { return zq_is_connected(socket); }};
}

// A console session reads for the script, since only it knows what telnet says in between.
script_console thread_console() {
    console_session* const session = console_session::current();
    FILE* const input = OS_THREAD_STDIN_GET();
    FILE* const output = OS_THREAD_STDOUT_GET();
    const int socket = session ? session->connection() : -1;
    return {[=] {
                const int key = session ? session->wait_for_key() : input ? fgetc(input) : EOF;
                return key == console_session::AT_END ? EOF : key;
            },
            [=](std::string_view text) {
                std::string lines;
                for (const char c : text) { // a terminal wants both
                    lines += c == '\n' && !lines.ends_with('\r') ? "\r\n" : std::string(1, c);
                }
                return output && fwrite(lines.data(), 1, lines.size(), output) == lines.size();
            },
            [=, awaited = program_is_awaited] {
                return (socket < 0 || zq_is_connected(socket)) && (!awaited || awaited());
            },
            [=] {
                if (output) {
                    fflush(output);
                }
            }};
}

std::string script_path(std::string_view name) {
    for (const std::string_view piece : str_split(name, "/\\")) {
        if (str_trimmed(piece) == "..") {
            return "";
        }
    }
    return std::string(FOLDER) + std::string(name);
}

script_outcome qnc_run_script(const std::string& name, const std::vector<std::string>& arguments,
                              const script_console& console, std::function<void()> first_wait) {
    const std::optional<script_text> script = load_script(name);
    return script ? script_outcome{true, run_loaded(*script, arguments, console, std::move(first_wait))}
                  : script_outcome{};
}

int qnc_start_script(const std::string& name, const std::vector<std::string>& arguments) {
    std::optional<script_text> script = load_script(name);
    return script && zqthread_create("QNC", [script = std::move(*script),
                                             arguments] { run_loaded(script, arguments, log_console(), {}); })
               ? 0
               : -1;
}

void qnc_default() {
    const std::string name = script_path("default.c");
    if (sys::access(name.c_str(), 0) == 0) {
        qnc_start_script(name, {});
    }
}

void qnc_start_up() {
    script_headers_provide(INCLUDES);
    struct progress {
        std::mutex lock;
        std::condition_variable changed;
        bool goes_on = false;
    };
    const auto start = std::make_shared<progress>();
    const auto go_on = [start] {
        std::lock_guard guard(start->lock);
        start->goes_on = true;
        start->changed.notify_all();
    };
    const std::string name = script_path("startup.c");
    if (sys::access(name.c_str(), 0) != 0 || !zqthread_create("QNC", [name, go_on] {
            qnc_run_script(name, {}, log_console(), go_on);
            go_on();
        })) {
        return;
    }
    std::unique_lock guard(start->lock);
    os_wait_for(start->changed, guard, LONGEST_START, [&] { return start->goes_on; });
}

void qnc_init() {
    create_sysvars<SV_SYSTEM>({
        {"cscript", cscript, SV_NO_STORE | SV_MAY_WAIT, script_chosen},
        {"cscript_language", cscript_language, SV_READ_ONLY | SV_NO_STORE},
        {"cscript_stacksize", cscript_stacksize, 65536},
    });
    tn_cmd_add("QNC", qnc_command, "<filename> <args 0..2> Run a C program through the interpreter\r\n");
    tn_cmd_add("QNCEXEC", qnc_command,
               "<filename> Run a C program through the interpreter as a background task\r\n");
    timerfn_add_second_hook([](int32_t, uintptr_t) { script_run::look_after_clients(); }, 0);
    stop_hook_add("scripts", script_run::stop_all);
    web_cgi_register("cscript.cgi", script_page);
    web_cgi_register("cscript.frm", script_page);
    daemon_serve_scripts(serve_connection);
}
