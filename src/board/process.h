#pragma once

// The program as a small parent and the firmware as its child: how the firmware ends, and what the parent
// does then.

#include <functional>
#include <string>

// Exit codes of the child. One that ends by faults soon after its start is restarted more and more slowly.
enum process_end : int {
    END_STOP = 0,
    END_ERROR = 2,
    END_RESTART = 75, // asked for
    END_HALT = 76,
    END_POWER_CUT = 77,
    END_FAULT = 78, // a restart because something went wrong
};

// Runs the firmware under the parent until it stops for good and returns the program's exit code.
int supervise(const std::function<int()>& firmware);

void heartbeat();              // the parent restarts a child whose heartbeat stops
void heartbeat_watch(bool on); // at the start it is

// How the child before this one ended, when it did not end itself, and the thread that crashed.
enum class process_fault { none, crashed, aborted, hung, other };
process_fault last_process_fault();
const char* last_process_fault_thread();

[[noreturn]] void board_reset(const char* why, process_end end = END_RESTART); // the parent prints the cause
[[noreturn]] void board_halt();
[[noreturn]] void board_fail(const std::string& sentence); // one sentence to the user, no restart
[[noreturn]] void board_power_cut();                       // as if the plug had been pulled

// Called once, on a thread of its own, when the user or the host asks the unit to stop. The process ends when
// it returns, or after 5 seconds.
void on_stop_request(std::function<void()> function);

// Called by board_power_cut(): forget what a real device would lose, and return at once.
void on_power_cut(std::function<void()> function);

// A processor fault prints one line with the name that the function gives, then ends the process.
void on_fault(const char* (*thread_name)());
