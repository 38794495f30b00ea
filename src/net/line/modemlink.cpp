#include "net/line/modemlink.h"

#include "drivers/uart.h"
#include "net/line/modems.h"
#include "os/clock.h"
#include "os/log.h"

#include <cstring>
#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr auto MODEM_LOOK = 1s;
constexpr auto LOOK = 200ms; // at the signals of a modem that is there
constexpr auto MODEM_WAKES = 1s;
constexpr auto RESET_PAUSE = 1s;
constexpr auto DIAL_PATIENCE = 90s;

// The second is the code of "Direct connection" in the list of modems.
bool is_cable(const std::string& modem) {
    return modem == "DIRECT" || modem == "NONE";
}

} // namespace

bool modem_link::start() {
    const char* device = settings.device.c_str();
    port = cw_uart_open(device + (settings.device.starts_with("/tool/") ? std::strlen("/tool/") : 0));
    if (port < 0) {
        log_printf(LOG_DEBUG, "NETMGR: Error opening %s for %s\n", device, settings.name.c_str());
        return false;
    }
    const serial_data format = {uint32_t(settings.baud), 8, 1, "none", "hware"};
    if (cw_uart_set_line(port, &format) != 0) {
        log_printf(LOG_DEBUG, "NETMGR: Error setting configuration on %s\n", device);
        cw_uart_close(port);
        return false;
    }
    return zqthread_create("MODEMMGR_" + settings.name, [this] { run(); });
}

std::future<dial_answer> modem_link::dial(const std::string& profile) {
    request asked = {request::dial, profile, {}};
    std::future<dial_answer> result = asked.answer.get_future();
    post(std::move(asked));
    return result;
}

void modem_link::hang_up() {
    leaving = state.load() >= LINK_DIALS;
    post({request::hang_up, "", {}});
}

void modem_link::set_up_again(const std::string& command) {
    {
        std::lock_guard guard(lock);
        script_command = command + "\r";
    }
    if (!connected) {
        post({request::set_up, "", {}});
    }
}

void modem_link::post(request asked) {
    std::lock_guard guard(lock);
    requests.push_back(std::move(asked));
    changed.notify_all();
}

std::string modem_link::profile() {
    if (!connected) {
        return "";
    }
    {
        std::lock_guard guard(lock);
        if (!dialled.empty()) {
            return dialled;
        }
    }
    return line.user();
}

void modem_link::pause(os_clock::duration time) {
    std::unique_lock guard(lock);
    os_wait_for(changed, guard, time, [this] { return !requests.empty(); });
}

bool modem_link::is_asked() {
    std::lock_guard guard(lock);
    return !requests.empty();
}

void modem_link::answer(dial_answer result) {
    if (dialler) {
        std::exchange(dialler, {})->set_value(result);
    }
}

void modem_link::run() {
    log_printf(LOG_DEBUG, "MODEMMGR: Starting thread for interface %s on %s\n", settings.name.c_str(),
               settings.device.c_str());
    for (;;) {
        state = step();
        if (!is_cable(settings.modem) && state > LINK_WITHOUT_MODEM &&
            !modem_has(port, modem_signal::ready)) {
            log_printf(LOG_DEBUG, "MODEMMGR: Modem has been disconnected, restarting\n");
            state = LINK_RESETS;
        }
        std::unique_lock guard(lock);
        if (!requests.empty()) {
            request asked = std::move(requests.front());
            requests.pop_front();
            guard.unlock();
            state = serve(asked);
        }
    }
}

link_state modem_link::step() {
    switch (state) {
    case LINK_BEGINS:
        log_printf(LOG_DEBUG, "MODEMMGR: Wait for a modem to be hooked up on %s\n", settings.device.c_str());
        return LINK_WITHOUT_MODEM;
    case LINK_WITHOUT_MODEM:
        return look_for_modem();
    case LINK_HAS_MODEM:
        log_printf(LOG_DEBUG, "MODEMMGR: A modem has been found on %s (code %s)\n", settings.device.c_str(),
                   settings.modem.c_str());
        modem_drive_dtr(port, true);
        os_sleep_for(MODEM_WAKES);
        return LINK_SETS_UP;
    case LINK_SETS_UP:
        return set_up_modem();
    case LINK_IS_SET_UP:
        log_printf(LOG_DEBUG, "MODEMMGR: Modem initialised, now waiting for Carrier Detect\n");
        return LINK_READY;
    case LINK_READY:
        return wait_for_call();
    case LINK_DIALS:
        return wait_for_answer();
    case LINK_HAS_CARRIER:
        return open_session();
    case LINK_OPENS:
    case LINK_CONNECTED:
        return watch_session();
    case LINK_RESETS:
        break;
    }
    return reset();
}

link_state modem_link::look_for_modem() {
    const bool cable = is_cable(settings.modem);
    modem_drive_dtr(port, cable); // which tells the other end that we are here
    if (cable) {
        return LINK_READY;
    }
    if (modem_has(port, modem_signal::ready)) {
        return LINK_HAS_MODEM;
    }
    pause(MODEM_LOOK);
    return LINK_WITHOUT_MODEM;
}

link_state modem_link::set_up_modem() {
    if (modem_wake(port) != 0) { // whatever is there, it is no modem yet
        const auto end = os_clock::now() + retry.after_failure();
        while (os_clock::now() < end && modem_has(port, modem_signal::ready) && !is_asked()) {
            pause(LOOK);
        }
        return LINK_WITHOUT_MODEM;
    }
    retry.reset();
    std::string type = settings.modem;
    if (type.empty() && modem_detect(port, type) != 0) {
        return LINK_RESETS;
    }
    log_printf(LOG_DEBUG, "MODEMMGR: Send initialisation commands to modem (type %s)\n", type.c_str());
    if (modem_init(port, type) != 0) {
        log_printf(LOG_DEBUG, "MODEMMGR: Modem initialisation failed, restarting modem manager\n");
        return LINK_RESETS;
    }
    std::string command;
    {
        std::lock_guard guard(lock);
        command.swap(script_command); // tried once: a bad one must not keep the modem from its work
    }
    if (!command.empty() && (modem_send(port, command) != 0 || modem_wait_ok(port) != 0)) {
        log_printf(LOG_DEBUG, "MODEMMGR: ZUVIDO init string failed to respond OK\n");
        return LINK_RESETS;
    }
    return LINK_IS_SET_UP;
}

link_state modem_link::wait_for_call() {
    if (!modem_has(port, modem_signal::carrier)) {
        pause(LOOK);
        return LINK_READY;
    }
    std::lock_guard guard(lock);
    dialled.clear();
    wanted = session_settings(nullptr);
    return LINK_HAS_CARRIER;
}

link_state modem_link::wait_for_answer() {
    if (!modem_has(port, modem_signal::carrier)) {
        if (os_clock::now() < dial_end) {
            pause(LOOK);
            return LINK_DIALS;
        }
        log_printf(LOG_DEBUG, "MODEMMGR: Timed out on dialling %s\n", dialled.c_str());
        answer(dial_answer::timed_out);
        return LINK_RESETS;
    }
    wanted = session_settings(hostrd_find_profile(dialled));
    return LINK_HAS_CARRIER;
}

ppp_settings modem_link::session_settings(const connection_profile* profile) const {
    ppp_settings session;
    session.idle_limit = owner.idle_limit();
    session.lost_echoes = owner.lost_echoes();
    if (profile) {
        session.name = profile->station;
        session.password = profile->password;
        return session;
    }
    session.answers = true;
    session.patient = is_cable(settings.modem);
    session.name = owner.unit_name();
    session.own_address = settings.own_address;
    session.peer_address = settings.peer_address;
    return session;
}

link_state modem_link::open_session() {
    if (!wanted.patient) {
        log_printf(LOG_DEBUG, "MODEMMGR: Carrier Detected on %s. Now bringing up PPP\n",
                   settings.device.c_str());
    }
    return line.start(port, settings.name, wanted) ? LINK_OPENS : LINK_RESETS;
}

link_state modem_link::watch_session() {
    if (const std::string reason = line.ended(); !reason.empty()) {
        log_printf(LOG_DEBUG, "MODEMMGR: PPP on %s has ended: %s\n", settings.name.c_str(), reason.c_str());
        return LINK_RESETS;
    }
    if (!modem_has(port, modem_signal::carrier)) {
        log_printf(LOG_DEBUG, "MODEMMGR: Carrier has been lost on %s. Bring down PPP and reset the modem\n",
                   settings.name.c_str());
        return LINK_RESETS;
    }
    if (state == LINK_OPENS && line.is_up()) {
        connected = true;
        owner.changed(settings.name, true);
        answer(dial_answer::connected);
        return LINK_CONNECTED;
    }
    pause(LOOK);
    return state;
}

link_state modem_link::reset() {
    answer(dial_answer::failed);
    const bool was_connected = connected.exchange(false);
    line.stop();
    if (was_connected) {
        owner.changed(settings.name, false);
    }
    modem_hang_up(port);
    leaving = false;
    os_sleep_for(RESET_PAUSE);
    return LINK_WITHOUT_MODEM;
}

link_state modem_link::serve(request& asked) {
    switch (asked.kind) {
    case request::dial:
        return dial_out(asked);
    case request::hang_up:
        if (state >= LINK_DIALS) {
            return LINK_RESETS;
        }
        leaving = false; // it had ended by itself
        return state;
    case request::set_up:
        log_printf(LOG_DEBUG, "MODEMMGR: Restarting modem manager on request\n");
        return LINK_RESETS;
    }
    return state;
}

link_state modem_link::dial_out(request& asked) {
    const connection_profile* profile = hostrd_find_profile(asked.profile);
    if (state != LINK_READY || !profile) {
        log_printf(LOG_DEBUG, "MODEMMGR: Not currently ready to dialout. Ignoring dialout command.\n");
        asked.answer.set_value(dial_answer::failed);
        return state;
    }
    log_printf(LOG_DEBUG, "MODEMMGR: Dialling out: %s\n", profile->dial_number.c_str());
    dialler = std::move(asked.answer);
    if (modem_send(port, "ATD" + profile->dial_number + "\r") != 0) {
        return LINK_RESETS;
    }
    dial_end = os_clock::now() + DIAL_PATIENCE;
    std::lock_guard guard(lock);
    dialled = profile->station;
    return LINK_DIALS;
}
