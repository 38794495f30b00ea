// Stopping the unit, and its clock.

#include "base/files.h"
#include "base/number.h"
#include "base/text.h"
#include "commands/mci.h"
#include "commands/mcigroups.h"
#include "hub/command.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "os/log.h"
#include "os/os.h"
#include "os/thread.h"
#include "sysvars/clock.h"
#include "unit/events.h"
#include "unit/records.h"
#include "unit/restart.h"
#include "unit/unitclock.h"

#include <array>

namespace {

void end_later(mci_stop then) {
    zqthread_create("SHUTDOWN", [=] {
        OS_THREAD_SLEEP(OS_TICKS_PER_SECOND()); // until the reply has arrived
        if (then == mci_stop::off) {
            system_halt(RESTART_BY_USER);
        }
        system_restart(RESTART_BY_USER);
    });
}

int shut_down(const mci_message& message) {
    std::string mode;
    if (const int result = mci_take_word(message, mode)) {
        return result;
    }
    const bool restores = equal_without_case(mode, "RESTORE");
    const bool restarts = restores || equal_without_case(mode, "RESET");
    if (!restarts && !equal_without_case(mode, "SYSTEM")) {
        return mci_invalid(1, 3);
    }
    if (restores) {
        factory_reset.tell();
    }
    return mci_stop_unit(restarts ? mci_stop::restart : mci_stop::off);
}

int reboot(const mci_message&) {
    end_later(mci_stop::restart);
    return 0;
}

int refuse_format(const mci_message& message) {
    const auto drive = mci_get_field(message, 2, 8);
    if (!drive) {
        return mci_missing(1);
    }
    const char letter = lower_case((*drive)[0]);
    return letter < 'a' || letter > 'z' ? mci_invalid(1) : mci_refuse(0, "Format not currently supported");
}

int show_time(const mci_message&) {
    console_printf("Current time %s %s\r\n", local_time_text(time_current_secs(), "%c").c_str(),
                   utc_offset_text().c_str());
    return 0;
}

// Year, month, day, hour and minute in UTC; those left empty stay as they are.
int set_time(const mci_message& message) {
    struct part {
        int rtc_time::*value;
        int least;
        int most;
    };
    constexpr part parts[] = {{&rtc_time::year, 1970, 2037},
                              {&rtc_time::month, 1, 12},
                              {&rtc_time::day, 1, 31},
                              {&rtc_time::hour, 0, 23},
                              {&rtc_time::minute, 0, 59}};
    rtc_time time = rtc_time_of(time_current_secs());
    time.second = 0;
    for (int i = 0; i < int(std::size(parts)); ++i) {
        const auto text = mci_get_field(message, size_t(i) + 2);
        if (!text || text->empty()) {
            continue;
        }
        int value = whole_number(*text).value_or(-1);
        if (i == 0 && value >= 0 && value < 100) {
            value += value < 70 ? 2000 : 1900;
        }
        if (value < parts[i].least || value > parts[i].most) {
            return mci_invalid(i + 1);
        }
        time.*parts[i].value = value;
    }
    if (rtc_time_of(rtc_time_seconds(time)).day != time.day) { // 31 April
        return mci_invalid(3);
    }
    set_rtc_date_and_time(time);
    const int32_t now = time_current_secs();
    event_line_write(now, 0, "RTC reset (MCI)", utc_time_text(now, "(%H:%M:%S %d/%b/%Y)"));
    return mci_ok();
}

} // namespace

int mci_take_word(const mci_message& message, std::string& word) {
    const auto text = mci_get_field(message, 2, 22);
    if (!text) {
        return mci_missing(1);
    }
    std::string_view rest = *text;
    word = str_take_word(rest);
    return word.empty() ? mci_invalid(1) : 0;
}

int mci_stop_unit(mci_stop then, bool says_power_may_go) {
    log_printf(LOG_DEBUG, "Shutting down video recording.....\n");
    const int32_t down = 0;
    system_up_state_update(&down);
    log_printf(LOG_DEBUG, "Flushing data to drives....\n");
    const char* unit = config.product_name.c_str();
    if (says_power_may_go) {
        log_printf(LOG_DEBUG, "It is safe to shut down your %s when the HDD light turns off\n", unit);
    }
    if (then == mci_stop::restart) {
        log_printf(LOG_DEBUG, "The %s will restart automatically in 30 seconds if the power is not removed\n",
                   unit);
    }
    mci_save_now();
    sys::sync();
    end_later(then);
    return mci_ok();
}

void mci_service_commands_init() {
    mci_add(mci_table::main, {{"SHUTDOWN", shut_down},
                              {"GDB", reboot},
                              {"FORMAT", refuse_format},
                              {"TIME", show_time},
                              {"SET_TIME", set_time}});
}
