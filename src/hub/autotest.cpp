#include "hub/autotest.h"

#include "hub/command.h"
#include "os/log.h"

#include <deque>
#include <mutex>
#include <string>

namespace {

struct autotest_function {
    std::string name;
    void (*run)();
    bool failed = false;
};

} // namespace

struct autotest_unit {
    std::string name;
    int (*set_up)();
    int (*tear_down)();
    int failed = 0;
    std::deque<autotest_function> functions;
};

namespace {

std::mutex tests_lock; // held during a run
std::deque<autotest_unit> units;
autotest_unit* current_unit = nullptr;
autotest_function* current_function = nullptr;

void run_unit(autotest_unit& unit) {
    console_printf("AUTOTEST: Running tests for unit %s\n", unit.name.c_str());
    unit.failed = 0;
    if (unit.set_up() != 0) {
        console_printf("AUTOTEST: Failed to set up unit test %s\n", unit.name.c_str());
        unit.failed++;
        return;
    }
    current_unit = &unit;
    for (autotest_function& function : unit.functions) {
        console_printf("AUTOTEST: Running test %s for unit %s\n", function.name.c_str(), unit.name.c_str());
        function.failed = false;
        current_function = &function;
        function.run();
        current_function = nullptr;
    }
    if (unit.tear_down() != 0) {
        console_printf("AUTOTEST: Failed to tear down unit test %s\n", unit.name.c_str());
        unit.failed++;
    }
    current_unit = nullptr;
}

void report_unit(const autotest_unit& unit) {
    if (unit.failed == 0) {
        console_printf("AUTOTEST: Unit %s all tests passed\n", unit.name.c_str());
        return;
    }
    console_printf("AUTOTEST: Unit %s %d tests failed\n", unit.name.c_str(), unit.failed);
    for (const autotest_function& function : unit.functions) {
        if (function.failed) {
            console_printf("AUTOTEST: Unit %s test %s failed\n", unit.name.c_str(), function.name.c_str());
        }
    }
}

} // namespace

void autotest_init() {
    tn_cmd_add(
        "AUTOTEST", [](tn_session&) { autotest_run(); }, "Run autotests\r\n");
}

autotest_unit* autotest_add_unit(const char* name, int (*set_up)(), int (*tear_down)()) {
    if (!name || !set_up || !tear_down) {
        log_printf(LOG_DEBUG, "AUTOTEST: Error registering unit\n");
        return nullptr;
    }
    std::lock_guard guard(tests_lock);
    return &units.emplace_back(autotest_unit{name, set_up, tear_down, 0, {}});
}

int autotest_add_function(autotest_unit* unit, const char* name, void (*test)()) {
    if (!unit || !name || !test) {
        log_printf(LOG_DEBUG, "AUTOTEST: Error registering test function\n");
        return -1;
    }
    std::lock_guard guard(tests_lock);
    unit->functions.push_back({name, test});
    return 0;
}

void autotest_fail(const char* text, const char* file, int line) {
    log_printf(LOG_DEBUG, "AUTOTEST: Fail %s, %s/%d\n", text, file, line);
    if (!current_unit || !current_function) {
        log_printf(LOG_DEBUG, "AUTOTEST: Error, current unit and function unknown\n");
        return;
    }
    current_unit->failed++;
    current_function->failed = true;
}

void autotest_run() {
    console_printf("AUTOTEST: Running all registered tests\n");
    std::lock_guard guard(tests_lock);
    for (autotest_unit& unit : units) {
        run_unit(unit);
    }
    for (const autotest_unit& unit : units) {
        report_unit(unit);
    }
}
