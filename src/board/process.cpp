#include "board/process.h"

#include "board/kernel.h"
#include "board/options.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <optional>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <ucontext.h>
#include <unistd.h>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr timespec POLL = {1, 0};
constexpr int START_POLLS = 60;  // until the first heartbeat
constexpr int SILENT_POLLS = 10; // counted, so that a stopped or suspended parent forgives too
constexpr auto STOP_LIMIT = 5s;  // for the stop function
constexpr auto KILL_LIMIT = 8s;  // for the child after a stop request
constexpr auto SHORT_LIFE = 10s; // a child that ends sooner is restarted more and more slowly
constexpr int FREE_RESTARTS = 3;
constexpr auto LONGEST_PAUSE = 30s;

// What parent and child both see
struct shared_state {
    std::atomic<uint32_t> beats = 0;
    std::atomic<bool> watched = true;
    char cause[200] = "";
    char fault_thread[32] = "";
    bool hung = false;
};

const char* (*fault_thread_name)() = nullptr;

shared_state alone;
shared_state* shared = &alone;

process_fault last_fault = process_fault::none; // handed on to each child
std::string last_fault_thread;

std::mutex& hooks_lock = *new std::mutex;
std::function<void()> stop_function;
std::vector<std::function<void()>> power_cut_functions;

sigset_t stop_signals() {
    sigset_t set;
    sigemptyset(&set);
    for (int signal : {SIGINT, SIGTERM, SIGHUP}) {
        sigaddset(&set, signal);
    }
    return set;
}

// Only these two: flushing every stream would wait for a thread that reads from one.
void flush_output() {
    fflush(stdout);
    fflush(stderr);
}

[[noreturn]] void end(int code) {
    flush_output();
    _exit(code);
}

[[noreturn]] void call_stop_function() {
    std::function<void()> function;
    {
        std::lock_guard guard(hooks_lock);
        function = stop_function;
    }
    if (function) {
        function();
    }
    end(END_STOP);
}

[[noreturn]] void wait_for_stop() {
    const sigset_t set = stop_signals();
    int signal;
    sigwait(&set, &signal);
    kernel::thread_start("stop", call_stop_function);
    std::this_thread::sleep_for(STOP_LIMIT);
    _exit(END_STOP); // without flushing: a stream may be locked by what hangs
}

// Hosts often grant a process 1,024 open files until it asks for more.
void allow_many_connections() {
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = std::max(files.rlim_cur, std::min<rlim_t>(files.rlim_max, 65536));
    setrlimit(RLIMIT_NOFILE, &files);
}

int run_firmware(const std::function<int()>& firmware) {
    const sigset_t set = stop_signals();
    pthread_sigmask(SIG_BLOCK, &set, nullptr);
    signal(SIGPIPE, SIG_IGN);
    allow_many_connections();
    kernel::thread_start("signals", wait_for_stop);
    return firmware();
}

pid_t start_child(const std::function<int()>& firmware) {
    flush_output();
    const pid_t parent = getpid();
    const pid_t child = fork();
    if (child != 0) {
        return child;
    }
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    if (getppid() != parent) {
        _exit(END_STOP);
    }
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
    end(run_firmware(firmware));
}

// Waits for the child's end and returns its status. Passes a stop request on, and kills a child that does not
// follow it or whose heart has stopped.
int watch_child(pid_t child, const sigset_t& signals, bool& stopping) {
    uint32_t seen = shared->beats;
    int silent_polls = 0;
    std::optional<std::chrono::steady_clock::time_point> kill_time;
    for (;;) {
        const int signal = sigtimedwait(&signals, nullptr, &POLL);
        int status;
        if (waitpid(child, &status, WNOHANG) == child) {
            return status;
        }
        if (signal > 0 && signal != SIGCHLD && !stopping) {
            stopping = true;
            kill_time = std::chrono::steady_clock::now() + KILL_LIMIT;
            kill(child, SIGTERM);
        }
        if (kill_time && std::chrono::steady_clock::now() > *kill_time) {
            kill(child, SIGKILL);
        }
        if (signal > 0) {
            continue;
        }
        const uint32_t beats = shared->beats;
        silent_polls = beats == seen && shared->watched ? silent_polls + 1 : 0;
        seen = beats;
        if (silent_polls == (beats == 0 ? START_POLLS : SILENT_POLLS)) {
            snprintf(shared->cause, sizeof shared->cause, "the firmware has hung");
            shared->hung = true;
            kill(child, SIGKILL);
        }
    }
}

std::string cause_of_end(int status) {
    if (shared->cause[0]) {
        return shared->cause;
    }
    if (WIFSIGNALED(status)) {
        return std::string("ended by signal ") + std::to_string(WTERMSIG(status)) + " (" +
               strsignal(WTERMSIG(status)) + ")";
    }
    return "ended with code " + std::to_string(WEXITSTATUS(status));
}

process_fault fault_of(int status) {
    if (shared->hung) {
        return process_fault::hung;
    }
    if (WIFEXITED(status)) {
        const int code = WEXITSTATUS(status);
        return code == END_RESTART || code == END_FAULT ? process_fault::none : process_fault::other;
    }
    switch (WTERMSIG(status)) {
    case SIGSEGV:
    case SIGBUS:
        return process_fault::crashed;
    case SIGABRT:
        return process_fault::aborted;
    }
    return process_fault::other;
}

// Waits before the next start; true when a stop request came meanwhile.
bool pause_before_restart(int short_lives, const sigset_t& signals) {
    if (short_lives <= FREE_RESTARTS) {
        return false;
    }
    const auto pause = std::min<std::chrono::seconds>(
        LONGEST_PAUSE, std::chrono::seconds(1 << std::min(short_lives - FREE_RESTARTS - 1, 5)));
    fprintf(stderr, "It has ended soon after its start %d times: the next one begins in %d s.\n", short_lives,
            int(pause.count()));
    const auto until = std::chrono::steady_clock::now() + pause;
    while (std::chrono::steady_clock::now() < until) {
        const int signal = sigtimedwait(&signals, nullptr, &POLL);
        if (signal > 0 && signal != SIGCHLD) {
            return true;
        }
    }
    return false;
}

void report_fault(int signal, siginfo_t* information, void* data) {
    snprintf(shared->fault_thread, sizeof shared->fault_thread, "%s", fault_thread_name());
    const greg_t* registers = static_cast<ucontext_t*>(data)->uc_mcontext.gregs;
    char line[160];
    const int length = snprintf(line, sizeof line, "Except: %llX,%llX,%llX,%lX (%s)\n", registers[REG_RIP],
                                registers[REG_RSP], registers[REG_RBP],
                                reinterpret_cast<uintptr_t>(information->si_addr), fault_thread_name());
    if (write(STDERR_FILENO, line, std::min<size_t>(length, sizeof line - 1)) < 0) {
        _exit(END_RESTART);
    }
    raise(signal); // the handler is gone: this ends the process, and the parent sees by what
}

} // namespace

int supervise(const std::function<int()>& firmware) {
    if (!options.supervisor) {
        return run_firmware(firmware);
    }
    void* memory =
        mmap(nullptr, sizeof(shared_state), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    sigset_t signals = stop_signals();
    sigaddset(&signals, SIGCHLD);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    int short_lives = 0;
    for (bool stopping = false;;) {
        shared = new (memory) shared_state;
        const auto started = std::chrono::steady_clock::now();
        const pid_t child = start_child(firmware);
        if (child < 0) {
            board_fail(std::string("The unit can't start a process: ") + strerror(errno) + ".");
        }
        const int status = watch_child(child, signals, stopping);
        const int code = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
        if (code == END_STOP || code == END_ERROR || code == END_POWER_CUT) {
            return code;
        }
        if (code == END_HALT || stopping) {
            return END_STOP;
        }
        options.restarted = true;
        last_fault = fault_of(status);
        last_fault_thread = shared->fault_thread;
        const bool short_life = std::chrono::steady_clock::now() - started < SHORT_LIFE;
        short_lives = short_life && code != END_RESTART ? short_lives + 1 : 0;
        fprintf(stderr, "The unit restarts: %s\n", cause_of_end(status).c_str());
        if (pause_before_restart(short_lives, signals)) {
            return END_STOP;
        }
    }
}

void heartbeat() {
    shared->beats.fetch_add(1, std::memory_order_relaxed);
}

void heartbeat_watch(bool on) {
    shared->watched = on;
}

process_fault last_process_fault() {
    return last_fault;
}

const char* last_process_fault_thread() {
    return last_fault_thread.c_str();
}

void board_reset(const char* why, process_end reason) {
    if (shared == &alone) {
        fprintf(stderr, "The unit restarts: %s\n", why);
    }
    static std::atomic<bool> told = false;
    if (!told.exchange(true)) { // a stop that takes too long is ended by another thread
        snprintf(shared->cause, sizeof shared->cause, "%s", why);
    }
    end(reason);
}

void board_halt() {
    end(END_HALT);
}

void board_fail(const std::string& sentence) {
    fprintf(stderr, "%s\n", sentence.c_str());
    end(END_ERROR);
}

void board_power_cut() {
    std::unique_lock guard(hooks_lock);
    for (const auto& function : power_cut_functions) {
        function();
    }
    _exit(END_POWER_CUT);
}

void on_stop_request(std::function<void()> function) {
    std::lock_guard guard(hooks_lock);
    stop_function = std::move(function);
}

void on_power_cut(std::function<void()> function) {
    std::lock_guard guard(hooks_lock);
    power_cut_functions.push_back(std::move(function));
}

void on_fault(const char* (*thread_name)()) {
    fault_thread_name = thread_name;
    struct sigaction action = {};
    action.sa_sigaction = report_fault;
    action.sa_flags = SA_SIGINFO | SA_RESETHAND;
    for (int signal : {SIGSEGV, SIGBUS, SIGFPE, SIGILL}) {
        struct sigaction present;
        sigaction(signal, nullptr, &present);
        if (present.sa_handler == SIG_DFL) { // a sanitizer's own report says more
            sigaction(signal, &action, nullptr);
        }
    }
}
