#include "drives/cardtrouble.h"

#include "board/hostfile.h"
#include "disks/drivemgr.h"
#include "fs/mounts.h"
#include "fs/paths.h"
#include "hub/sysvar.h"
#include "os/task.h"

using namespace std::chrono_literals;

namespace {

constexpr auto EVERY = 2s;

sv_text<64> trouble;
soon_task& watcher = *new soon_task;

bool card_refuses_writes() {
    std::string path;
    std::string_view rest;
    const auto volume = fs_canonical_path("/appdrive", path) == 0 ? fs_find_mount(path, rest) : nullptr;
    return volume && volume->refuses_writes();
}

// Asked from outside: whoever writes holds the volume's lock, and mails and logs are written there, too.
soon_task::duration look() {
    const std::string now = card_refuses_writes() ? "The memory card can't be written" : "";
    if (now != trouble.get()) {
        trouble.set(now);
        sysvar_changed("card_trouble");
        const std::string said =
            now.empty() ? "The memory card can be written again"
                        : now + ": events and settings are lost at the next restart. Put in another one";
        host_say(said + ".");
        drive_mail_wanted.tell(said);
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
