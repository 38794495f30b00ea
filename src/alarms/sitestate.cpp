#include "alarms/sitestate.h"

#include "alarms/alarmio.h"
#include "alarms/globalrelays.h"
#include "alarms/schedule.h"
#include "base/format.h"
#include "hub/sysvar.h"
#include "logs/errlog.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/recordprofiles.h"
#include "reports/arc.h"
#include "sysvars/statusline.h"
#include "unit/eeprom.h"
#include "unit/eventlog.h"
#include "unit/events.h"
#include "unit/rtcvar.h"
#include "unit/unitclock.h"
#include "unit/zoneinputs.h"

#include <algorithm>

namespace {

constexpr auto PASS = std::chrono::seconds(1);
constexpr auto TIME_TO_LEAVE = std::chrono::seconds(30);
constexpr int TITLE_SECONDS = 60; // on the status line

enum : uint32_t { KEYSWITCH_ON = 4, KEYSWITCH_INVERTED = 8 }; // in timer_enable

constexpr int LAST_OWN_INPUT_MODULE = 16; // the keyswitch of a higher one is closed when it reads 0

struct asker {
    const char* name;
    const char* short_name;
};
constexpr asker KEYSWITCH = {"KEYSWITCH input", "KEYSWITCH"};
constexpr asker CONTACT = {"contact", "CONTACT"};
constexpr asker TIMER = {"timer", "TIMER"};
constexpr asker USER = {"user", "USER"};

struct site_request {
    const asker* by = nullptr; // null: nobody asks for anything new
    site_state state = SITE_UNKNOWN;
};

struct forced_state {
    const char* name;
    const char* loud_name;
    site_state state;
    const char* event;
    void (*keep_end)(int32_t time); // over a restart

    std::atomic<int32_t> end = 0; // UTC; 0: not forced
    std::atomic<int32_t> enable = 0;
    std::atomic<bool> asked = false;
    sv_text<33> asked_by{};
};
forced_state forced_states[] = {
    {"override", "OVERRIDE", SITE_OVERRIDE, "System Override (VAVI)", rtcvar_set_forced_override_end},
    {"set", "SET", SITE_SET, "System Set (VAVI)", rtcvar_set_forced_set_end},
    {"unset", "UNSET", SITE_UNSET, "System Unset (VAVI)", rtcvar_set_forced_unset_end},
};

sv_text<32, 3> dual_mode_title;
std::atomic<uint32_t> dual_mode;
std::atomic<uint16_t> keyswitch_module;
std::atomic<uint16_t> keyswitch_contact;

std::atomic<uint32_t> shown_requests;
std::atomic<site_state> wanted_by_contact = SITE_UNKNOWN;

// All that follows belongs to this task.
soon_task& task = *new soon_task;
site_state present = SITE_UNKNOWN;
os_clock::time_point exit_end;
int title_message = 0;

forced_state* in_force = nullptr;

constexpr int NOTHING_YET = -1;
struct requests_seen {
    int timer = NOTHING_YET;
    int keyswitch = NOTHING_YET;
    int contact = NOTHING_YET;
} last;

// "global_timer_states": what each of them asks for, in four bits; 15: nothing
uint32_t requests_word() {
    return uint32_t(last.timer & 15) | uint32_t(last.keyswitch & 15) << 4 | uint32_t(last.contact & 15) << 8;
}

void write_event(const std::string& text) {
    event_entry event{};
    event.type = EVENT_SYSTEM;
    event.status = EVENT_CLOSED;
    set_field(event.text, text);
    dbase_add_entry(event);
}

// Entering a state

site_state final_state(site_state state) {
    return state == SITE_SET_IN_PROGRESS        ? SITE_SET
           : state == SITE_OVERRIDE_IN_PROGRESS ? SITE_OVERRIDE
                                                : state;
}

std::string title_of(site_state state) {
    const std::string mode = dual_mode_title.get(final_state(state));
    switch (state) {
    case SITE_SET_IN_PROGRESS:
        return "Set in Progress";
    case SITE_OVERRIDE_IN_PROGRESS:
        return "Override in Progress";
    case SITE_UNSET:
        return "System Unset (" + mode + " mode)";
    default:
        return "System Set (" + mode + " mode)";
    }
}

const char* status_of(site_state state) {
    switch (state) {
    case SITE_UNSET:
        return "System Unset";
    case SITE_SET:
        return "System Secure";
    case SITE_OVERRIDE:
        return "System Xtra Secure";
    case SITE_SET_IN_PROGRESS:
        return "System Set In Progress";
    default:
        return "System Override In Progress";
    }
}

// The I/O board sounds while people leave, and has an output that tells whether the site is set.
void tell_board(site_state state) {
    constexpr int TONES = 7, DIALLER = 9, SET_OUTPUT = 3, LOUD = 2;
    cbus_drive_output(TONES, 0, state == final_state(state) ? 0 : LOUD);
    cbus_drive_output(DIALLER, SET_OUTPUT, state != SITE_UNSET);
}

void set_system_state(site_state state) {
    if (state == SITE_SET_IN_PROGRESS) {
        seclog_printf("System-Status : Requested change to SET state");
    }
    const std::string title = title_of(state);
    seclog_printf("System-Status : %s", title.c_str());
    remove_message(title_message);
    title_message = add_message(title.c_str(), TITLE_SECONDS);
    const std::string status =
        status_of(state) + local_time_text(time_current_secs(), " at %H:%M:%S on %d-%m-%Y");
    log_printf(LOG_DEBUG, "TIMER: %s\n", status.c_str());
    arc_set_site_status(status);

    present = state;
    exit_end = os_clock::now() + TIME_TO_LEAVE;
    rtcvar_set_system_state(uint32_t(state));
    update_record_profiles(state);
    if (record_profiles_mask_in(SITE_UNSET).empty()) {
        seclog_printf("System-Status : Standard %s recording selected",
                      dual_mode_title.get(final_state(state)).c_str());
    }
    tell_board(state);
    zones_evaluate();
}

void follow(const site_request& request) {
    if (!request.by || request.state == final_state(present)) {
        return;
    }
    static constexpr const char* wanted[] = {"System Unset", "Requested System Set",
                                             "Requested System Override"};
    static constexpr const char* events[] = {"System unset", "System set", "System Override"};
    const std::string line = strprintf("%s (%s) by %s", wanted[request.state],
                                       dual_mode_title.get(request.state).c_str(), request.by->name);
    log_printf(LOG_DEBUG, "TIMER: %s\n", line.c_str());
    seclog_printf("System-Status : %s", line.c_str());
    const bool by_hand = request.by != &TIMER && request.state != SITE_UNSET;
    write_event(
        strprintf("%s%s (%s)", events[request.state], by_hand ? " in progress" : "", request.by->short_name));
    set_system_state(request.state == SITE_SET        ? SITE_SET_IN_PROGRESS
                     : request.state == SITE_OVERRIDE ? SITE_OVERRIDE_IN_PROGRESS
                                                      : SITE_UNSET);
}

void end_time_to_leave() {
    if (present == final_state(present) || os_clock::now() < exit_end) {
        return;
    }
    write_event(present == SITE_SET_IN_PROGRESS ? "System set (Exit Timer)" : "System Override (Exit Timer)");
    set_system_state(final_state(present));
}

// Forced states

void clear_forced(forced_state& forced) {
    if (forced.end.exchange(0) != 0) {
        sysvar_changed(("forced_" + std::string(forced.name)).c_str());
    }
    forced.keep_end(0);
}

void end_forced(forced_state& forced) {
    clear_forced(forced);
    if (in_force == &forced) {
        in_force = nullptr;
        last = {}; // what the schedule says now holds again
    }
}

void force(forced_state& forced) {
    for (forced_state& other : forced_states) {
        if (&other != &forced) {
            end_forced(other);
        }
    }
    in_force = &forced;
    forced.keep_end(forced.end);
    set_system_state(forced.state);
    write_event(forced.event);
}

void answer_operator(forced_state& forced) {
    if (!forced.asked.exchange(false)) {
        return;
    }
    const bool to_come = forced.end > time_current_secs();
    const bool allowed = forced.enable == 1;
    if (to_come) {
        seclog_printf("System-Status : %s %s until %s by operator %s%s",
                      allowed ? "Forced" : "Attempted Forced", forced.loud_name,
                      local_time_text(forced.end, "%H:%M:%S %d-%m-%Y").c_str(), forced.asked_by.get().c_str(),
                      allowed ? "" : ", not permitted as currently disabled.");
    }
    if (to_come && allowed) {
        force(forced);
    } else {
        end_forced(forced);
    }
}

void end_forced_time() {
    if (!in_force || (in_force->enable == 1 && in_force->end > time_current_secs())) {
        return;
    }
    log_printf(LOG_DEBUG, "TIMER: forced %s timer %s\n", in_force->name,
               in_force->enable == 1 ? "expired" : "disabled");
    end_forced(*in_force);
    if (!schedule_is_on() && wanted_by_contact == SITE_UNKNOWN) {
        follow({&TIMER, SITE_UNSET});
    }
}

// Schedule and keyswitch

int read_keyswitch() {
    const uint32_t mode = timer_enable;
    if (!(mode & KEYSWITCH_ON)) {
        return NOTHING_YET;
    }
    const int input = cbus_read_input(keyswitch_module, keyswitch_contact);
    const bool is_known = input >= 0;
    const bool closed = keyswitch_module > LAST_OWN_INPUT_MODULE ? input == 0 : input != 0;
    return is_known && closed != ((mode & KEYSWITCH_INVERTED) != 0);
}

// Whoever turns a key or a contact ends what an operator has forced.
void end_forced_by_hand(const asker& by) {
    if (in_force) {
        log_printf(LOG_DEBUG, "TIMER: clear the forced %s timer from %s\n", in_force->name, by.name);
        clear_forced(*in_force);
        in_force = nullptr;
    }
}

site_request request_of_contact(site_state wanted) {
    const int before = std::exchange(last, {.contact = wanted}).contact;
    if (before != NOTHING_YET && before != wanted) {
        end_forced_by_hand(CONTACT);
    }
    return in_force || before == wanted ? site_request() : site_request{&CONTACT, wanted};
}

site_request next_request() {
    if (const site_state wanted = wanted_by_contact; wanted != SITE_UNKNOWN) {
        return request_of_contact(wanted);
    }
    if (!schedule_is_on()) {
        last = {};
        return in_force ? site_request() : site_request{&USER, SITE_UNSET};
    }
    const auto before = last;
    last = {scheduled_state(int64_t(time_current_secs()) + safe_get_utc_offset()), read_keyswitch()};
    const site_state by_key =
        last.keyswitch == 1 && last.timer == SITE_OVERRIDE ? SITE_OVERRIDE : site_state(last.keyswitch);
    const bool key_came_or_went = (before.keyswitch == NOTHING_YET) != (last.keyswitch == NOTHING_YET);
    const bool key_turned = !key_came_or_went && before.keyswitch != last.keyswitch;
    if (key_turned) {
        end_forced_by_hand(KEYSWITCH);
    }
    if (in_force) {
        return {};
    }
    if (key_turned) {
        return {&KEYSWITCH, by_key};
    }
    if (before.timer == NOTHING_YET || key_came_or_went) { // nothing to compare with: what holds now?
        return last.keyswitch == 1 ? site_request{&KEYSWITCH, by_key}
                                   : site_request{&TIMER, site_state(last.timer)};
    }
    return before.timer == last.timer ? site_request() : site_request{&TIMER, site_state(last.timer)};
}

soon_task::duration check_system_state() {
    for (forced_state& forced : forced_states) {
        answer_operator(forced);
    }
    end_forced_time();
    end_time_to_leave();
    follow(next_request());
    if (const uint32_t word = requests_word(); shown_requests.exchange(word) != word) {
        sysvar_changed("global_timer_states");
    }
    grelay_set_state(present);
    return PASS;
}

// Start

void restore_forced_state(const alarm_timers& saved) {
    const int32_t ends[] = {saved.override_end, saved.set_end, saved.unset_end};
    const auto latest = std::max_element(std::begin(ends), std::end(ends));
    if (*latest > time_current_secs()) {
        in_force = &forced_states[latest - ends];
        in_force->end = *latest;
    }
}

// Nobody needs time to leave: the site is as it was.
site_state state_at_start() {
    const alarm_timers saved = rtcvar_get_timer_state();
    restore_forced_state(saved);
    const site_request request = next_request();
    if (in_force) {
        return in_force->state;
    }
    const int scheduled_at_halt =
        scheduled_state(last_halt_time() + int64_t(utc_offset_at(last_halt_time())));
    const bool opened_with_key = // and not before the time at which the site is set
        last.keyswitch == 0 && saved.state == SITE_UNSET && scheduled_at_halt == last.timer;
    return opened_with_key ? SITE_UNSET : request.state;
}

} // namespace

void site_state_init() {
    dual_mode_title.set("UNSET", SITE_UNSET);
    dual_mode_title.set("SET", SITE_SET);
    dual_mode_title.set("OVERRIDE", SITE_OVERRIDE);
    create_sysvars<SV_SYSTEM>({
        {"dual_mode", dual_mode, 0},
        {"dual_mode_title", dual_mode_title},
        {"global_timer_states", shown_requests, SV_READ_ONLY | SV_NO_STORE},
        {"timer_keyswitch_module", keyswitch_module, 0},
        {"timer_keyswitch_contact", keyswitch_contact, 0},
    });
    for (forced_state& forced : forced_states) {
        const std::string name = "forced_" + std::string(forced.name);
        const auto changed = [&forced] {
            forced.asked_by.set(acting_user.empty() ? "not authenticated" : acting_user);
            forced.asked = true;
            task.run_soon();
        };
        create_sysvars<SV_SYSTEM>({
            {name, forced.end, 0, sv_within(0, INT32_MAX), SV_NO_STORE, changed},
            {name + "_enable", forced.enable, 0, sv_on_off},
        });
    }
    schedule_init();
}

void site_state_follow_contact(site_state wanted) {
    if (wanted_by_contact.exchange(wanted) != wanted) {
        task.run_soon();
    }
}

void site_state_start() {
    set_system_state(state_at_start());
    task.start("EE_UPD", check_system_state);
    task.run_within(PASS);
}
