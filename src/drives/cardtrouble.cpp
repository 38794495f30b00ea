#include "drives/cardtrouble.h"

#include "base/errors.h"
#include "base/format.h"
#include "board/hostfile.h"
#include "disks/drivemgr.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/task.h"

#include <algorithm>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr auto EVERY = 2s;   // a failure that the next look doesn't see was none
constexpr auto PROOF = 1min; // without a failure: a worn card may take some writes, and refuse others

sv_text<80> trouble;
soon_task& watcher = *new soon_task;

constexpr int FULL = -1; // while its disk takes writes

struct card_fault {
    int error;
    const char* tells;
    const char* is_lost;
    const char* helps;
};
constexpr card_fault faults[] = {
    {sys::eio, "The memory card can't be written", "Events and settings are", "Copy it onto a new one"},
    {sys::enospc, "The memory card can't be written: this machine's disk is full", "Events and settings are",
     "Make room there"},
    {sys::enomedium, "The memory card is missing", "Events and settings are", "Put it back"},
    {FULL, "The memory card is full", "New events may be", "Delete files there"},
};

std::shared_ptr<file_system> find_card() {
    std::string path;
    std::string_view rest;
    return fs_canonical_path("/appdrive", path) == 0 ? fs_find_mount(path, rest) : nullptr;
}

void tell(const std::string& now, const std::string& said) {
    trouble.set(now);
    sysvar_changed("card_trouble");
    host_say(said + ".");
    drive_mail_wanted.tell(said);
}

// Asked from outside: whoever writes holds the volume's lock, and mails and logs are written there, too.
soon_task::duration look() {
    static os_clock::time_point last_failure;
    static int last_error = 0;
    const auto card = find_card();
    int error = card ? card->write_error() : int(sys::enomedium);
    error = error == 0 && card->is_full() ? FULL : error;
    const bool lasts = std::exchange(last_error, error) == error;
    const auto fault = std::ranges::find(faults, error, &card_fault::error);
    const std::string before = trouble.get();
    if (fault != std::end(faults)) {
        last_failure = os_clock::now();
        if (lasts && before != fault->tells) {
            tell(fault->tells, strprintf("%s. %s lost at the next restart. %s", fault->tells, fault->is_lost,
                                         fault->helps));
        }
    } else if (error == 0 && !before.empty() && os_clock::now() - last_failure >= PROOF) {
        tell("", "The memory card can be written again");
    }
    return EVERY;
}

} // namespace

void card_trouble_init() {
    create_sysvar(SV_SYSTEM, {"card_trouble", trouble, SV_READ_ONLY | SV_NO_STORE});
}

void card_trouble_start() {
    watcher.start("CARDTROUBLE", look);
    watcher.run_soon();
}
