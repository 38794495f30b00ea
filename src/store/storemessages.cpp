#include "store/storemessages.h"

#include "base/text.h"
#include "commands/mci.h"
#include "os/log.h"
#include "store/videocommands.h"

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
    forget_all_video();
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
