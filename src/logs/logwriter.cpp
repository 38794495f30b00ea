#include "logs/logwriter.h"

#include "os/log.h"
#include "os/task.h"

#include <algorithm>
#include <thread>

using namespace std::chrono_literals;

void log_writer_start(const char* name, line_queue& lines, log_write write) {
    zqthread_create(name, [&lines, write = std::move(write)] {
        for (;;) {
            log_write_patiently(lines, lines.take(), write);
        }
    });
}

void log_write_patiently(line_queue& lines, std::string text, const log_write& write) {
    for (growing_pause pause(10ms, 5s); !write(text);) {
        lines.set_stuck();
        std::this_thread::sleep_for(pause.after_failure());
    }
}

bool log_append(const char* path, std::string& text, uint32_t flags) {
    const int file = sys::open(path, sys::open_write | sys::open_create | flags);
    if (file < 0) {
        return false;
    }
    const ssize_t written = sys::write(file, text.data(), text.size());
    if (sys::close(file) != 0 || written < 0) {
        return false;
    }
    text.erase(0, size_t(written));
    return text.empty();
}
