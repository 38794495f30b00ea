#pragma once

// Runs the owner's programs in the C-like language: files on the unit's drives.

#include "script/qnc/run.h"

#include <string>
#include <vector>

void qnc_init();     // before the settings are read
void qnc_default();  // starts "default.c", once the unit is up
void qnc_start_up(); // runs "startup.c", until it has ended or waits for something

script_console thread_console();           // the calling task's streams
script_console log_console();              // each line into the debug log
script_console client_console(int socket); // a connection

struct script_outcome {
    bool found = false; // there is such a script
    int result = 0;     // what main returned, or the number of the fault that ended it
};
// A name without "." finds "NAME.c", or "NAME.t" where that is missing. Returns when the script has ended.
script_outcome qnc_run_script(const std::string& name, const std::vector<std::string>& arguments,
                              const script_console& console, std::function<void()> first_wait = {});
int qnc_start_script(const std::string& name,
                     const std::vector<std::string>& arguments); // as a task: 0 or -1

// Below the folder of scripts; empty for a name that leads out of it.
std::string script_path(std::string_view name);
