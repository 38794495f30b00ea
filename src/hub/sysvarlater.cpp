// What a change calls and may wait runs here: each group has a task while there is something to do.

#include "hub/sysvarlist.h"
#include "os/log.h"
#include "os/thread.h"

#include <algorithm>
#include <deque>
#include <map>

namespace {

constexpr size_t MOST_ACTIONS = 200; // for a group

struct later_call {
    sysvar* variable;
    int index;
    std::string text; // of an action

    void run() const {
        if (variable->type == SV_ACTION) {
            variable->set_text(text);
        } else {
            variable->changed(index);
        }
        sysvar_changed(variable);
    }
};

std::mutex& calls_lock = *new std::mutex;
std::map<int, std::deque<later_call>>& calls = *new std::map<int, std::deque<later_call>>;

void work_off(int group) {
    std::unique_lock guard(calls_lock);
    for (auto& waiting = calls[group]; !waiting.empty();) {
        const later_call next = std::move(waiting.front());
        waiting.pop_front();
        guard.unlock();
        next.run();
        guard.lock();
    }
    calls.erase(group);
}

int add(later_call call) {
    const int group = call.variable->group;
    std::lock_guard guard(calls_lock);
    const bool running = calls.contains(group);
    std::deque<later_call>& waiting = calls[group];
    if (waiting.size() >= MOST_ACTIONS && call.variable->type == SV_ACTION) {
        log_printf(LOG_ERROR, "SYS_VARS: too much is waiting for %s\n", call.variable->name.c_str());
        return -1;
    }
    waiting.push_back(std::move(call));
    if (!running && !zqthread_create(sysvar_group_name(group), [group] { work_off(group); })) {
        calls.erase(group);
        return -1;
    }
    return 0;
}

bool still_waits(const sysvar& variable, int index) {
    std::lock_guard guard(calls_lock);
    const auto group = calls.find(variable.group);
    return group != calls.end() &&
           std::any_of(group->second.begin(), group->second.end(), [&](const later_call& call) {
               return call.variable == &variable && call.index == index;
           });
}

} // namespace

void sysvar_call_later(sysvar& variable, int index) {
    if (!still_waits(variable, index)) { // the one that waits will see the new value
        add({&variable, index, ""});
    }
}

int sysvar_act_later(sysvar& variable, std::string text) {
    return add({&variable, 0, std::move(text)});
}
