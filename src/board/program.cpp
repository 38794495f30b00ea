#include "board/program.h"

#include "board/kernel.h"

#include <cerrno>
#include <condition_variable>
#include <csignal>
#include <cstring>
#include <deque>
#include <fcntl.h>
#include <mutex>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

namespace {

struct start_order {
    char* const* words;
    char* const* environment;
    int input;
    int output;
    int nothing;
    pid_t process = -1;
    volatile int error = 0; // written by the new process, which shares the memory until it is the program
    bool done = false;
};

// Between vfork() and the program nothing may be called that takes a lock or memory.
[[noreturn]] void become_program(start_order& order, pid_t unit) {
    setsid(); // some programs signal their whole process group
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    signal(SIGPIPE, SIG_DFL);
    dup2(order.input, STDIN_FILENO);
    dup2(order.output, STDOUT_FILENO);
    dup2(order.nothing, STDERR_FILENO);
    syscall(SYS_close_range, STDERR_FILENO + 1, ~0U, 0);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    if (getppid() == unit) {
        execvpe(order.words[0], order.words, order.environment);
    }
    order.error = errno;
    _exit(127);
}

void start_process(start_order& order) {
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const pid_t unit = getpid();
    order.process = vfork(); // copying the page tables of a unit takes long
    if (order.process == 0) {
        become_program(order, unit);
    }
    if (order.process < 0) {
        order.error = errno;
    }
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

// The host ends a program with the thread that has started it, so one thread that lasts starts them all.
class starter {
  public:
    starter() {
        kernel::thread_start("programs", [this] { run(); });
    }

    void start(start_order& order) {
        std::unique_lock guard(lock);
        waiting.push_back(&order);
        changed.notify_all();
        changed.wait(guard, [&] { return order.done; });
    }

  private:
    [[noreturn]] void run() {
        std::unique_lock guard(lock);
        for (;;) {
            changed.wait(guard, [this] { return !waiting.empty(); });
            start_order& order = *waiting.front();
            waiting.pop_front();
            guard.unlock();
            start_process(order);
            guard.lock();
            order.done = true;
            changed.notify_all();
        }
    }

    std::mutex lock;
    std::condition_variable changed;
    std::deque<start_order*> waiting;
};

std::vector<char*> pointers(const std::vector<std::string>& texts) {
    std::vector<char*> result;
    for (const std::string& text : texts) {
        result.push_back(const_cast<char*>(text.c_str()));
    }
    return result;
}

} // namespace

bool host_program::start(const program_order& plan, std::string& problem) {
    end();
    int ends[2] = {-1, -1};
    const int nothing = open("/dev/null", O_RDWR | O_CLOEXEC);
    if (nothing < 0 || (plan.prints && pipe2(ends, O_CLOEXEC) != 0)) {
        problem = strerror(errno);
        close(nothing);
        return false;
    }
    std::vector<char*> words = pointers(plan.words);
    words.push_back(nullptr);
    std::vector<char*> environment = pointers(plan.environment);
    for (char** entry = environ; *entry; ++entry) {
        environment.push_back(*entry);
    }
    environment.push_back(nullptr);

    static starter& programs = *new starter;
    start_order order = {words.data(), environment.data(), plan.input < 0 ? nothing : plan.input,
                         plan.prints ? ends[1] : nothing, nothing};
    programs.start(order);
    process = order.process;
    output = ends[0];
    close(nothing);
    close(ends[1]);
    if (order.error != 0) {
        problem = plan.words[0] + ": " + strerror(order.error);
        end();
        return false;
    }
    return true;
}

bool host_program::runs() {
    if (process > 0 && waitpid(process, nullptr, WNOHANG) == process) {
        process = -1;
    }
    return process > 0;
}

void host_program::wait() {
    while (process > 0) {
        if (waitpid(process, nullptr, 0) == process || errno != EINTR) {
            process = -1;
        }
    }
}

ssize_t host_program::read(void* buffer, size_t size, int timeout_ms) {
    pollfd waiting = {output, POLLIN, 0};
    return output < 0 ? 0 : poll(&waiting, 1, timeout_ms) > 0 ? ::read(output, buffer, size) : -1;
}

void host_program::signal(int number) {
    if (runs()) {
        kill(process, number);
    }
}

void host_program::end(int patience_ms) {
    signal(SIGTERM);
    for (int waited = 0; runs() && waited < patience_ms; waited += 10) {
        usleep(10'000);
    }
    if (runs()) {
        kill(process, SIGKILL);
        waitpid(process, nullptr, 0);
        process = -1;
    }
    if (output >= 0) {
        close(output);
        output = -1;
    }
}
