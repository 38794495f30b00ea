#include "script/basic/shell.h"

#include "alarms/sysevents.h"
#include "base/files.h"
#include "base/format.h"
#include "base/text.h"
#include "commands/session.h"
#include "hub/command.h"
#include "hub/namedpipe.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "script/basic/interpreter.h"
#include "unit/eventlog.h"
#include "unit/rtcvar.h"
#include "unit/unitclock.h"

#include <condition_variable>
#include <deque>
#include <mutex>
#include <utility>

namespace {

constexpr const char* INPUT_PIPE = "/tool/spipe/cbas_in"; // reading there waits
constexpr const char* OUTPUT_PIPE = "/tool/pipe/cbas_out";
constexpr size_t LONGEST_LINE = 128;
constexpr int BACKSPACE = 8, DELETE_KEY = 127, CONTROL_D = 4, CONTROL_X = 24;
constexpr int32_t SERIES = 1800; // seconds within which faults belong together
constexpr int MOST_RELOADS = 5;
constexpr std::chrono::seconds BEFORE_RELOAD(30);
constexpr uint32_t RELOADED = 204;

constexpr const char* PROGRAM = "/appdrive/BASIC/SYSTEM.BAS";

std::atomic<int32_t> script_disable;
sv_text<32> script_language; // for pages: what the unit's programs are written in

std::atomic<bool> is_joined = false;         // by an operator; two would share what it says
std::atomic<os_clock::time_point> last_read; // by him

// What the interpreter says. Nobody need listen: then the oldest goes. Only an operator who reads on is
// waited for; whose terminal hangs doesn't stop the program.
class output_pipe {
  public:
    output_pipe() : file(sys::open(OUTPUT_PIPE, sys::open_read | sys::open_write)) {}

    void write(std::string_view text) {
        while (!text.empty()) {
            const std::string_view piece = text.substr(0, 1024);
            while (sys::write(file, piece.data(), piece.size()) == 0) { // full
                if (os_clock::now() - last_read.load() < std::chrono::seconds(1)) {
                    os_sleep_for(std::chrono::milliseconds(1));
                } else {
                    char old[4096];
                    sys::read(file, old, sizeof old);
                }
            }
            text.remove_prefix(piece.size());
        }
    }

    FILE* stream() { // for console commands, which would else end when nobody reads what they print
        const auto write_all = [](void* pipe, const char* text, size_t size) {
            static_cast<output_pipe*>(pipe)->write({text, size});
            return ssize_t(size);
        };
        return fopencookie(this, "w", {nullptr, write_all, nullptr, nullptr});
    }

  private:
    const int file;
};

class basic_task {
  public:
    basic_task() : interpreter([this](std::string_view text) { pipe.write(text); }) {
        interpreter.on_fault = [this](const std::string& fault) {
            errlog_printf("BASIC: error in line %d: %s", interpreter.last_error_line, fault.c_str());
            pace_reload();
        };
    }

    void run() {
        OS_THREAD_STDOUT_SET(pipe.stream());
        zqthread_create("ZUVIDO input", [this] { read_keys(); });
        begin_program();
        for (;;) {
            const os_clock::duration idle = interpreter.turn();
            prompt();
            take_system_event();
            std::unique_lock guard(lock);
            const os_clock::time_point reload = reload_at.value_or(os_clock::time_point::max());
            const os_clock::duration until_reload =
                reload == os_clock::time_point::max() ? os_clock::duration::max() : reload - os_clock::now();
            const os_clock::duration longest =
                std::min({idle, until_reload,
                          interpreter.system_event_line ? LOOK_AT_EVENTS : os_clock::duration::max()});
            os_wait_for(came, guard, std::min<os_clock::duration>(longest, std::chrono::hours(24)),
                        [this] { return !lines.empty(); });
            if (!lines.empty()) {
                const std::string line = std::move(lines.front());
                lines.pop_front();
                guard.unlock();
                take(line);
            } else if (os_clock::now() >= reload) {
                guard.unlock();
                reload_program();
            }
        }
    }

  private:
    static constexpr os_clock::duration LOOK_AT_EVENTS = std::chrono::milliseconds(100);

    void take(const std::string& line) {
        if (equal_without_case(str_trimmed(line), "RUN")) {
            faults = 1;
            reload_at.reset();
        } else if (reload_at) { // what somebody is changing isn't loaded over
            reload_at = os_clock::now() + BEFORE_RELOAD;
        }
        interpreter.take_line(line);
        prompted = false;
    }

    void prompt() {
        if (!prompted && !interpreter.busy_with_line()) {
            pipe.write(">>");
            prompted = true;
        }
    }

    void begin_program() { interpreter.command(std::string("LOAD \"") + PROGRAM + "\":RUN"); }

    void reload_program() {
        reload_at.reset();
        rtcvar_set(RTC_RESTART_CODE, RELOADED);
        pipe.write(std::string("\r\nReloading ") + PROGRAM + "\r\n");
        faults++;
        begin_program();
    }

    // After a fault the program begins again, but not for ever.
    void pace_reload() {
        rtcvar_set(RTC_ERROR_DETAIL, uint32_t(interpreter.last_error_line));
        rtcvar_set(RTC_SCRIPT_ERROR, uint32_t(interpreter.last_error));
        const int32_t now = time_current_secs();
        if (faults == 0 || now - first_fault > SERIES) {
            first_fault = now;
            faults = 1;
        }
        reload_at = faults > MOST_RELOADS ? std::nullopt : std::optional(os_clock::now() + BEFORE_RELOAD);
    }

    void take_system_event() {
        sysevent event;
        if (!interpreter.system_event_line) {
            events.reset();
            return;
        }
        if (!events) {
            events = std::make_unique<sysevent_reader>();
        }
        while (events->take(event)) {
            const basic_value told(strprintf("%u,%u,%u,%u", event.code, event.arguments[0],
                                             event.arguments[1], event.arguments[2]));
            interpreter.start_at(interpreter.system_event_line, told);
        }
    }

    // Echoes what is typed and gathers lines.
    void read_keys() {
        std::string line;
        for (char key; sys::read(input, &key, 1) == 1;) {
            if (key == '\r' || key == '\n') {
                if (key == '\r' || !after_return) {
                    pipe.write("\n");
                    hand_over(std::exchange(line, ""));
                }
                after_return = key == '\r';
                continue;
            }
            after_return = false;
            if (key == BACKSPACE || key == DELETE_KEY) {
                if (!line.empty()) {
                    line.pop_back();
                    pipe.write("\b \b");
                }
            } else if (key == CONTROL_X) {
                for (; !line.empty(); line.pop_back()) {
                    pipe.write("\b \b");
                }
            } else if (uint8_t(key) >= ' ') {
                line += key;
                pipe.write({&key, 1});
                if (line.size() == LONGEST_LINE) {
                    hand_over(std::exchange(line, ""));
                }
            }
        }
    }

    void hand_over(std::string line) {
        std::lock_guard guard(lock);
        lines.push_back(std::move(line));
        came.notify_all();
    }

    const int input = sys::open(INPUT_PIPE, sys::open_read);
    output_pipe pipe;
    basic_interpreter interpreter;
    std::unique_ptr<sysevent_reader> events;
    std::mutex lock;
    std::condition_variable came;
    std::deque<std::string> lines;
    bool after_return = false;
    bool prompted = false;
    int faults = 0;
    int32_t first_fault = 0;
    std::optional<os_clock::time_point> reload_at;
};

// Between an operator and the pipes, until he types Ctrl-D or has left
void join(tn_session&) {
    console_session* const session = console_session::current();
    if (!session || !pipe_exists("cbas_in")) {
        console_printf(
            "BASIC isn't running: it does when /appdrive/BASIC/SYSTEM.BAS is there at the start.\r\n");
        return;
    }
    if (is_joined.exchange(true)) {
        console_printf("ZUVIDO is currently in use, cannot connect\r\n\n");
        return;
    }
    const int from = sys::open(OUTPUT_PIPE, sys::open_read);
    const int to = sys::open("/tool/pipe/cbas_in", sys::open_write);
    if (from < 0 || to < 0) {
        log_printf(LOG_DEBUG,
                   from < 0 ? "failed to open ZUvido output pipe\n" : "failed to open ZUvido input pipe\n");
    } else {
        FILE* const screen = OS_THREAD_STDOUT_GET();
        console_printf(">>>>>ZUvido Command Interpreter<<<<<<<<\r\n\r%s %s\r\n",
                       "BASIC Interpreter/Shell, version", BASIC_VERSION);
        clearerr(screen);
        int key = console_session::NOTHING_YET;
        while (key != console_session::AT_END && key != CONTROL_D && !ferror(screen)) { // else he hangs
            last_read = os_clock::now();
            char text[127];
            const ssize_t size = sys::read(from, text, sizeof text);
            for (ssize_t i = 0; i < size; i++) {
                if (text[i] == '\n') {
                    fputc('\r', screen);
                }
                if (text[i] != '\r') {
                    fputc(text[i], screen);
                }
            }
            fflush(screen);
            key = session->next(size > 0 ? 0 : 20);
            if (key >= 0 && key != CONTROL_D) {
                const char typed = char(key);
                sys::write(to, &typed, 1);
            }
        }
    }
    log_printf(LOG_DEBUG, "BASIC: exit ZUvido IO function\n");
    for (const int file : {from, to}) {
        if (file >= 0) {
            sys::close(file);
        }
    }
    is_joined = false;
}

} // namespace

void basic_init() {
    create_sysvars<SV_SYSTEM>({
        {"script_disable", script_disable, 0},
        {"script_language", script_language},
    });
    tn_cmd_add("ZUVIDO", join, "Talk to the BASIC interpreter, until Ctrl-D\r\n");
}

void basic_start() {
    if (script_disable || sys::access(PROGRAM, 0) != 0) {
        return;
    }
    basic_task* const task = new basic_task; // for as long as the unit runs
    zqthread_create("ZUVIDO", [task] { task->run(); });
}
