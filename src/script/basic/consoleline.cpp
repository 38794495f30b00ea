#include "script/basic/consoleline.h"

#include "base/files.h"
#include "hub/command.h"
#include "os/os.h"
#include "os/thread.h"
#include "script/awaited.h"
#include "script/basic/values.h"

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <optional>

namespace {

constexpr int MOST_LINES = 50; // at once; those of programs that were stopped go on
std::atomic<int> lines;

std::string current_folder() {
    char folder[1024];
    return sys::getcwd(folder, sizeof folder) ? folder : "/";
}

} // namespace

struct console_line::running {
    running() { lines++; }
    ~running() { lines--; }

    void end(int status) {
        std::lock_guard guard(lock);
        result = status;
        changed.notify_all();
    }

    std::mutex lock;
    std::condition_variable changed;
    std::optional<int> result;
    std::atomic<bool> is_awaited = true;
};

console_line::console_line(const std::string& text, bool of_process) : line(std::make_shared<running>()) {
    const auto run = [line = line, text, of_process, folder = current_folder(),
                      screen = OS_THREAD_STDOUT_GET()] {
        OS_THREAD_STDOUT_SET(screen);
        sys::chdir(folder.c_str());
        program_is_awaited = [line, of_process] { return line->is_awaited || !of_process; };
        line->end(tn_cmd_run_line(text.c_str()));
    };
    if (lines > MOST_LINES || !zqthread_create("ZUVIDO line", run)) {
        basic_fail(BASIC_NO_MEMORY);
    }
}

console_line::~console_line() {
    line->is_awaited = false;
}

bool console_line::has_ended(os_clock::duration patience) {
    std::unique_lock guard(line->lock);
    const bool is_over =
        os_wait_for(line->changed, guard, patience, [this] { return line->result.has_value(); });
    if (is_over && *line->result != 0) {
        basic_fail(BASIC_SYSTEM_COMMAND);
    }
    return is_over;
}
