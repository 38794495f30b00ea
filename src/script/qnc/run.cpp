#include "script/qnc/run.h"

#include "fs/fileapi.h"
#include "os/clock.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <set>
#include <utility>

namespace {

std::mutex lock;
std::condition_variable changed; // also when a run has to end
std::set<script_run*>& runs = *new std::set<script_run*>;

} // namespace

script_run::script_run(script_console used, std::function<void()> wait)
    : console(std::move(used)), first_wait(std::move(wait)) {
    std::lock_guard guard(lock);
    runs.insert(this);
}

script_run::~script_run() {
    things.clear(); // closing a device may last, too
    std::lock_guard guard(lock);
    runs.erase(this);
}

void script_run::stop_all() {
    std::lock_guard guard(lock);
    for (script_run* run : runs) {
        run->end();
    }
}

void script_run::look_after_clients() {
    std::lock_guard guard(lock);
    for (script_run* run : runs) {
        if (run->stop || !run->console.is_there()) { // again, for what it has opened meanwhile
            run->end();
        }
    }
}

void script_run::end() {
    stop = true;
    fs_end_waits(this);
    changed.notify_all();
}

script_run::opening::opening(const script_run& run) {
    fs_open_for(&run);
}

script_run::opening::~opening() {
    fs_open_for(nullptr);
}

void script_run::print(std::string_view text) {
    constexpr auto SOON = std::chrono::milliseconds(200);
    if (!console.write(text)) {
        stop = true;
    }
    if (const auto now = std::chrono::steady_clock::now(); now - flushed > SOON) {
        flushed = now;
        console.flush();
    }
}

int script_run::read_key() {
    will_wait();
    return console.read();
}

void script_run::will_wait() {
    console.flush();
    if (first_wait) {
        std::exchange(first_wait, nullptr)();
    }
}

bool script_run::wait(std::chrono::milliseconds time, const std::function<bool()>& condition) {
    std::unique_lock guard(lock);
    bool holds = condition();
    if (!holds && time.count() > 0) {
        guard.unlock();
        will_wait();
        guard.lock();
        os_wait_for(changed, guard, time, [&] { return (holds = condition()) || stop; });
    }
    return holds;
}

void script_run::change(const std::function<void()>& what) {
    std::lock_guard guard(lock);
    what();
    changed.notify_all();
}

void script_run::sleep(std::chrono::milliseconds time) {
    wait(time, [] { return false; });
}

uint32_t script_run::fixed(const char* name, uint32_t size) {
    uint32_t& place = places[name];
    if (!place && !(place = memory.allocate(size))) {
        throw script_fault{OUT_OF_MEMORY, {}};
    }
    return place;
}

const host_function* find_host_function(const std::string& name) {
    static const std::map<std::string_view, const host_function*> FUNCTIONS = [] {
        std::map<std::string_view, const host_function*> found;
        for (const host_functions& table : {TEXT_FUNCTIONS, NUMBER_FUNCTIONS, FILE_FUNCTIONS, TIME_FUNCTIONS,
                                            PROGRAM_FUNCTIONS, UNIT_FUNCTIONS, DOCUMENT_FUNCTIONS,
                                            TRANSFER_FUNCTIONS, FIELD_BUS_FUNCTIONS, CAMERA_FUNCTIONS}) {
            for (size_t i = 0; i < table.count; i++) {
                found[table.first[i].name] = &table.first[i];
            }
        }
        return found;
    }();
    const auto known = FUNCTIONS.find(name);
    return known == FUNCTIONS.end() ? nullptr : known->second;
}
