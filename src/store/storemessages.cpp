#include "store/storemessages.h"

#include "base/text.h"
#include "commands/filecommands.h"
#include "commands/mci.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"
#include "os/log.h"
#include "store/maintenance.h"
#include "store/timelist.h"
#include "store/writing.h"

namespace {

int clear_video(const mci_message& message) {
    std::string mode;
    if (const int result = mci_take_word(message, mode)) {
        return result;
    }
    const bool only = equal_without_case(mode, "ONLY");
    const bool restarts = equal_without_case(mode, "RESET");
    if (!only && !restarts && !equal_without_case(mode, "SYSTEM")) {
        return mci_invalid(1, 3);
    }
    log_printf(LOG_DEBUG, "Re-initialising video control files\r\n");
    log_printf(LOG_DEBUG, "Shutting down video recording.....\n");
    recording_ends();
    fs_await_closed_writes(); // an open partition would stay
    log_printf(LOG_DEBUG, "Video recording stopped\r\n");
    for (const realm_facts& realm : fs_get_realms()) {
        fs_reinitialise_realm(realm.path);
    }
    if (only) {
        log_printf(LOG_DEBUG, "The system must be re-started to record again\r\n");
        return 0;
    }
    return mci_stop_unit(restarts ? mci_stop::restart : mci_stop::off);
}

} // namespace

void store_messages_init() {
    mci_add(mci_table::main, {{"CLEARVIDEO", clear_video}});
}
