#pragma once

// Self-tests that modules register and the console command AUTOTEST runs. A test reports through
// autotest_fail.

struct autotest_unit;

void autotest_init(); // the command
// Null without a name or a function. Set-up and tear-down return 0 when they worked.
autotest_unit* autotest_add_unit(const char* name, int (*set_up)(), int (*tear_down)());
int autotest_add_function(autotest_unit* unit, const char* name, void (*test)());
void autotest_fail(const char* text, const char* file, int line);
void autotest_run();
