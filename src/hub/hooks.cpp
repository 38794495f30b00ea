#include "hub/hooks.h"

#include "os/log.h"

#include <mutex>
#include <vector>

notice<> factory_reset("factory reset");

namespace {

struct stop_hook {
    const char* name;
    hook_function run;
};

std::mutex hooks_lock;
std::vector<stop_hook> stop_hooks;

} // namespace

void stop_hook_add(const char* name, hook_function hook) {
    std::lock_guard guard(hooks_lock);
    stop_hooks.push_back({name, hook});
}

void stop_hooks_run() {
    std::vector<stop_hook> hooks;
    {
        std::lock_guard guard(hooks_lock);
        hooks.swap(stop_hooks); // each runs once, whoever asks again
    }
    for (auto hook = hooks.rbegin(); hook != hooks.rend(); ++hook) {
        log_printf(LOG_DEBUG, "MAIN: stop %s\n", hook->name);
        hook->run();
    }
}
