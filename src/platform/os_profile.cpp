/*
 * Measures how the CPU time is shared among the threads between two console commands. start_run()
 * notes each thread's time so far, and report() subtracts those notes from the present figures. A
 * PROFILE command other than "off" prints the run that is under way, if there is one, and then
 * starts the next, so the first command shows no shares.
 */
#include "platform/command.h"
#include "platform/format.h"
#include "platform/os_private.h"

#include <map>
#include <strings.h>

namespace {

bool profiling = false;
std::map<int, uint64_t> cpu_at_start; // by thread number

std::string start_run() {
    cpu_at_start.clear();
    for (const kernel::thread_usage& thread : kernel::threads()) {
        cpu_at_start[thread.id] = thread.cpu_us;
    }
    profiling = true;
    return "Initialising counters for profile run\r\n";
}

std::string report(const std::string& wanted, bool all) {
    std::string text;
    std::vector<kernel::thread_usage> threads = kernel::threads();
    uint64_t total = 0;
    for (kernel::thread_usage& thread : threads) {
        // A thread born after the start of the run has no entry; the map then supplies 0 and its
        // whole time counts.
        thread.cpu_us -= cpu_at_start[thread.id];
        total += thread.cpu_us;
    }
    for (const kernel::thread_usage& thread : threads) {
        // In hundredths of a percent: 250000 of 2000000 us give 1250, shown as 12.50%. A run
        // without any CPU time gives 0 instead of a division by zero.
        const int share = total ? int(thread.cpu_us * 10000 / total) : 0;
        const std::string name = os_thread_details(thread).name;
        if (all || (wanted.empty() ? share != 0 : name.starts_with(wanted))) {
            text += strprintf("%2.2d.%2.2d%%  %s\r\n", share / 100, share % 100, name.c_str());
        }
    }
    if (!all) {
        text += strprintf("%d tasks, use PROFILE ALL to list all tasks\r\n", int(threads.size()));
    }
    return text;
}

std::string profile(const char* word) {
    // Sessions share one set of counters, so a command reports and restarts in one step.
    static std::mutex lock;
    std::lock_guard guard(lock);
    if (strncasecmp(word, "off", 3) == 0) {
        profiling = false;
        return "Disabling profile\r\n";
    }
    const std::string text = profiling ? report(word, strncasecmp(word, "all", 3) == 0) : "";
    return text + start_run();
}

void profile_command(tn_session& session) {
    char word[11] = "";
    sscanf(tn_cmd_arguments(session), "%10s", word);
    console_printf("%s", profile(word).c_str());
}

} // namespace

void thread_profile_register() {
    tn_cmd_add_exact(
        "PROFEN", [](tn_session&) { console_printf("%s", profile("").c_str()); }, "Turn profiling on");
    tn_cmd_add(
        "PROFILE", profile_command,
        "Thread profile.  Use \"profile off\" to stop, \r\n\t\t   \"profile all\" to list all threads or\r\n"
        "\t\t   \"profile <name>\" for a single thread or\r\n\t\t   \"profile\" for only active thread\r\n");
}
