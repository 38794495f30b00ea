#include "sysvars/notify.h"

#include "os/clock.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "sysvars/forms.h"
#include "sysvars/peripheral.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <unordered_set>
#include <utility>

namespace {

constexpr size_t MAX_LISTENERS = 128;
constexpr size_t MAX_WAITING_TEXTS = 3;
constexpr int PAUSE_TICKS = 10;
constexpr auto KEEP_ALIVE_TIME = std::chrono::seconds(62);
constexpr int ONCE = 4;

using shared_text = std::shared_ptr<const std::string>;

struct listener {
    int handle = 0;
    std::string name;
    notify_writer write;
    std::vector<sysvar*> variables;
    int format = NOTIFY_PLAIN;
    joined_thread thread;

    std::mutex lock;
    std::condition_variable changed;
    std::deque<shared_text> texts;
    bool needs_all = true;
    bool ended = false;
    bool detach = false;
};

std::mutex listeners_lock;
std::vector<std::shared_ptr<listener>> listeners;
int last_handle = 0;

struct watch {
    std::string name;
    std::function<void(sysvar&)> watcher;
    bool told = false;
};
std::mutex watches_lock;
std::vector<std::shared_ptr<watch>> watches;

// With CR LF
void append_line(const sysvar& variable, int format, std::string& out) {
    const bool script = (format & 3) == NOTIFY_JAVASCRIPT;
    if (format & ONCE) {
        out += "var ";
    }
    out += variable.name;
    if (!script) {
        out += variable.indexed() ? "[0]=" : "=";
        sysvar_append_value(variable, format == NOTIFY_QUOTED ? sv_style::quoted : sv_style::plain, out);
        out += "\r\n";
        return;
    }
    out += variable.indexed() ? " = new Array(" : " = ";
    sysvar_append_value(variable, sv_style::javascript, out);
    out += variable.indexed() ? ");\r\n" : ";\r\n";
}

// The texts of one pass. Listeners of all variables share theirs.
class pass_texts {
  public:
    explicit pass_texts(const std::vector<sysvar*>& changed_variables)
        : changes(changed_variables), is_changed(changes.begin(), changes.end()) {}

    shared_text text_for(const listener& target, bool all) {
        if (!target.variables.empty()) {
            return format(target.variables, target.format, !all);
        }
        shared_text& text = shared[{target.format, all}];
        if (!text) {
            text = all ? format(sysvar_list(), target.format, false) : format(changes, target.format, false);
        }
        return text;
    }

  private:
    shared_text format(const std::vector<sysvar*>& variables, int format, bool only_changed) const {
        std::string values;
        std::string actions; // these stand last
        for (const sysvar* variable : variables) {
            if (variable->listed() && (!only_changed || is_changed.contains(variable))) {
                append_line(*variable, format, variable->type == SV_ACTION ? actions : values);
            }
        }
        return std::make_shared<const std::string>(values + actions);
    }

    const std::vector<sysvar*>& changes;
    const std::unordered_set<const sysvar*> is_changed;
    std::map<std::pair<int, bool>, shared_text> shared;
};

std::vector<std::shared_ptr<listener>> all_listeners() {
    std::lock_guard guard(listeners_lock);
    return listeners;
}

std::shared_ptr<listener> find_listener(int handle) {
    std::lock_guard guard(listeners_lock);
    const auto found = std::find_if(listeners.begin(), listeners.end(),
                                    [handle](const auto& each) { return each->handle == handle; });
    return found == listeners.end() ? nullptr : *found;
}

// Sender task

shared_text next_text(listener& self) {
    static const shared_text keep_alive = std::make_shared<const std::string>("\n\r");
    std::unique_lock guard(self.lock);
    const auto has_work = [&self] { return self.detach || (!self.ended && !self.texts.empty()); };
    while (!os_wait_for(self.changed, guard, KEEP_ALIVE_TIME, has_work)) {
        if (!self.ended) {
            return keep_alive;
        }
    }
    if (self.detach) {
        return nullptr;
    }
    shared_text text = std::move(self.texts.front());
    self.texts.pop_front();
    if (self.needs_all) {
        sysvar_wake_changes(); // there is room again
    }
    return text;
}

void sender_task(listener& self) {
    while (const shared_text text = next_text(self)) {
        const bool sent = self.write(*text);
        if (!sent) {
            log_printf(LOG_DEBUG, "SYS_VARS: Error sending notification to listener %s, detaching\n",
                       self.name.c_str());
        }
        if (!sent || self.format & ONCE) {
            std::lock_guard guard(self.lock);
            self.ended = true;
            self.texts.clear();
        }
    }
}

// Notifying task

void notify(listener& target, pass_texts& texts) {
    bool all = false;
    {
        std::lock_guard guard(target.lock);
        if (target.ended || target.detach) {
            return;
        }
        if (target.texts.size() >= MAX_WAITING_TEXTS) {
            target.needs_all = true;
            return;
        }
        all = std::exchange(target.needs_all, false);
    }
    const shared_text text = texts.text_for(target, all);
    std::lock_guard guard(target.lock);
    if (!text->empty()) {
        target.texts.push_back(text);
        target.changed.notify_one();
    } else if (target.format & ONCE) {
        target.ended = true; // nothing of what it asked for may be shown
    }
}

void run_watches(const std::vector<sysvar*>& changes) {
    std::vector<std::shared_ptr<watch>> current;
    {
        std::lock_guard guard(watches_lock);
        current = watches;
    }
    for (const auto& each : current) {
        sysvar* variable = find_sysvar(each->name);
        if (variable &&
            (!each->told || std::find(changes.begin(), changes.end(), variable) != changes.end())) {
            each->told = true;
            each->watcher(*variable);
        }
    }
}

[[noreturn]] void notify_task() {
    for (;;) {
        const std::vector<sysvar*> changes = sysvar_take_changes();
        if (std::any_of(changes.begin(), changes.end(), [](const sysvar* each) { return each->stored(); })) {
            schedule_update_svars();
            peripherals_changed(changes);
        }
        run_watches(changes);
        pass_texts texts(changes);
        for (const auto& target : all_listeners()) {
            notify(*target, texts);
        }
        OS_THREAD_SLEEP(PAUSE_TICKS);
    }
}

} // namespace

int attach_notify_stream(const char* name, notify_writer write, std::vector<sysvar*> variables, int format) {
    auto added = std::make_shared<listener>();
    added->name = name;
    added->write = std::move(write);
    added->variables = std::move(variables);
    added->format = format;
    {
        std::lock_guard guard(listeners_lock);
        if (listeners.size() >= MAX_LISTENERS) {
            return -1;
        }
        added->handle = ++last_handle;
        const std::string thread_name = "notifysender_" + std::to_string(added->handle);
        if (!added->thread.start(
                thread_name, [&self = *added] { sender_task(self); }, 9)) {
            log_printf(LOG_ERROR, "SYS_VARS: Error creating notify sender thread\n");
            return -1;
        }
        listeners.push_back(added);
    }
    sysvar_wake_changes();
    return added->handle;
}

bool notify_stream_ended(int handle) {
    const std::shared_ptr<listener> target = find_listener(handle);
    if (!target) {
        return true;
    }
    std::lock_guard guard(target->lock);
    return target->ended;
}

int detach_notify_stream(int handle) {
    const std::shared_ptr<listener> target = find_listener(handle);
    if (!target) {
        log_printf(LOG_DEBUG, "SYS_VARS: Attempted to detach from closed notify stream\n");
        return -1;
    }
    {
        std::lock_guard guard(target->lock);
        target->detach = true;
        target->changed.notify_one();
    }
    target->thread.join();
    std::lock_guard guard(listeners_lock);
    std::erase(listeners, target);
    return 0;
}

void sysvar_watch(const char* name, std::function<void(sysvar&)> watcher) {
    {
        std::lock_guard guard(watches_lock);
        watches.push_back(std::make_shared<watch>(watch{name, std::move(watcher)}));
    }
    sysvar_wake_changes();
}

void notify_init() {
    zqthread_create("NOTIFY", notify_task, 9);
}
