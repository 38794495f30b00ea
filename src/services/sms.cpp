#include "services/sms.h"

#include "base/files.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/text.h"
#include "drivers/uart.h"
#include "fs/wholefile.h"
#include "hub/sysvar.h"
#include "logs/sidelogs.h"
#include "net/line/connectionprofiles.h"
#include "net/line/dialup.h"
#include "net/netmgr.h"
#include "net/ping.h"
#include "net/socket.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/task.h"
#include "os/thread.h"
#include "reports/sms.h"
#include "reports/unsent.h"
#include "services/gsm.h"
#include "services/smscommands.h"
#include "sysvars/shared.h"
#include "unit/eventlog.h"
#include "unit/records.h"
#include "unit/serial.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <deque>
#include <mutex>
#include <optional>

namespace {

using namespace std::chrono_literals;

constexpr auto LOOK = 250ms;
constexpr auto POLL_PAUSE = 2s;
constexpr auto SIGNAL_PAUSE = 6s;
constexpr auto LONGEST_WAIT = 24h;
constexpr size_t LONGEST_LINE = 256;
constexpr size_t MOST_LINES = 1000;
constexpr uint16_t SERVER_PORT = 87;
constexpr int MOST_PINGS = 10;
constexpr int64_t LARGEST_SERVER_LOG = 20480;
constexpr uint32_t KEEP_REPORTS = 0x1; // in sms_enable
constexpr int REPORT_POSITION = 0x1;   // in gps_enable
constexpr char RULE[] = "======================================\n";

std::atomic<int32_t> sms_port; // 0: none
sv_text<32> pin;
sv_text<32> service_centre;
sv_text<32> password;
sv_text<32, 2> callback_profiles;
sv_text<64> link_host;
sv_text<16> signal_level("Unknown");
sv_text<16> signal_errors("Unknown");
std::atomic<bool> set_up_again = false;

int message_pipe = -1;

std::string time_line() {
    return local_time_text(time_current_secs(), "%c") + " " + utc_offset_text() + "\n";
}

void log_sent(const std::string& text) {
    append_to_log("/datadrive/logs/sms.txt", "/datadrive/logs/sms_old.txt", log_filesize, text);
}

void log_received(const std::string& text) {
    append_to_log("/datadrive/logs/sms_srv.txt", "/datadrive/logs/sms_bak.txt", LARGEST_SERVER_LOG, text);
}

// Of another module, if the unit has it
int number_setting(const char* name) {
    std::string value;
    return find_sysvar_value(name, value) == 0 ? leading_number(value).value_or(0) : 0;
}

// Hosts that let the unit send no echoes are taken to be there.
bool answers_ping(const std::string& host) {
    for (int i = 0; i < MOST_PINGS; ++i) {
        log_printf(LOG_DEBUG, "SMS: Pinging %s\n", host.c_str());
        if (ping_remote(host.c_str(), 1, 0, OS_TICKS_PER_SECOND(), nullptr, false) != 0) {
            return true;
        }
    }
    log_printf(LOG_DEBUG, "SMS: Request timed out.\r\n");
    return false;
}

void open_link(const std::string& host) {
    uint32_t address = 0;
    if (net_resolve(host.c_str(), address) != resolve_status::found) {
        log_printf(LOG_DEBUG, "SMS: failed to find host address %s\n", host.c_str());
    } else if (answers_ping(ip4_text(address))) {
        log_printf(LOG_DEBUG, "SMS: Reply from %s\n", host.c_str());
    }
}

struct message {
    std::string number;
    std::string text;
};

message message_of(const std::string& line) {
    const size_t comma = std::min(line.find(','), line.size());
    message result = {line.substr(0, comma), line.substr(std::min(comma + 1, line.size()))};
    std::ranges::replace_if(result.text, is_control, ' ');
    return result;
}

bool send_to_server(const message& sent, const std::string& server) {
    ip_endpoint to = {0, SERVER_PORT};
    if (net_resolve(server.c_str(), to.address) != resolve_status::found) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to find host address %s\n", server.c_str());
        return false;
    }
    if (!answers_ping(ip4_text(to.address))) {
        return false;
    }
    const int socket = socket_connect(to);
    if (socket < 0) {
        log_printf(LOG_DEBUG, "SMS_DRV: server daemon not active\n");
        return false;
    }
    const std::string text = sent.text + "\n";
    const bool good = socket_send(socket, text.data(), text.size()) == ssize_t(text.size());
    socket_finish(socket);
    if (!good) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to send message over network\n");
        return false;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: message delivered over TCP-IP network\n");
    log_sent("\n" + std::string(RULE) + time_line() + "TCP to:       " + server + "\nSMS message:  " + text);
    return true;
}

// Tells who answers there how the unit can be reached.
void call_back(const callback_request& request) {
    const bool ether = net_is_ether(request.profile);
    const connection_profile* profile = ether ? nullptr : hostrd_find_profile(request.profile);
    if (!ether && !profile) {
        log_printf(LOG_DEBUG, "SMS_DRV: Profile %s not found\n", request.profile.c_str());
        return;
    }
    const std::string path = "/tool/telnet/" + request.host + "/" + (ether ? "ETHER" : request.profile) +
                             "/" + std::to_string(boot_data_in_force().arc_port);
    log_printf(LOG_DEBUG, "SMS_DRV: attempt to callback using %s\n", path.c_str());
    const int connection = sys::open(path.c_str(), sys::open_read | sys::open_write);
    if (connection < 0) {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to make callback connection\n");
        return;
    }
    uint32_t address = 0;
    if (net_link_addr_get(profile ? profile->port : "eth0", address)) {
        const std::string text = "Local-IP: " + ip4_text(address) + "\r\nSite-Id: " + safe_get_site_id() +
                                 "\r\nUser-Message: " + request.message + "\r\n";
        sys::write(connection, text.data(), text.size());
    }
    sys::close(connection);
    log_printf(LOG_DEBUG, "SMS_DRV: callback complete\n");
}

void report_position(const std::string& receiver, const char* for_people, const char* for_programs) {
    sms_report(sms_for_people() ? for_people : for_programs, {}, receiver);
}

const sms_actions actions = {
    .call_back = call_back,
    .tell_position = [](const std::string& receiver) { report_position(receiver, "POSITION", "REPORT"); },
    .open_link = open_link,
    .keep_report =
        [](const std::string& line) {
            if (!write_whole_file("/tool/pipe/csv_sms", line)) {
                log_printf(LOG_DEBUG, "SMS: failed to open SMS pipe for database report\n");
            }
        },
};

sms_rules rules_now() {
    return {password.get(),
            {callback_profiles.get(0), callback_profiles.get(1)},
            link_host.get(),
            (uint32_t(sms_enable) & KEEP_REPORTS) != 0};
}

// The modem on the port that the settings name, as long as it is there
class gsm_service {
  public:
    void look_after(); // finds it, and sets it up
    bool is_ready() const { return ready; }

    gsm_modem::sending send(const message& sent);
    void read_messages();
    void read_signal();

  private:
    bool open_port(int wanted);
    void set_up();
    void lose();

    int port = 0; // 0: none is open
    std::optional<gsm_modem> modem;
    bool found = false;
    bool ready = false;
    growing_pause pause{5s, 60s}; // between attempts to find it and to set it up
    os_clock::time_point next_look;
    os_clock::time_point next_poll;
    os_clock::time_point next_signal;
};

bool gsm_service::open_port(int wanted) {
    if (wanted == port) {
        return port != 0;
    }
    lose();
    if (port != 0) {
        cw_uart_close(port - 1);
        port = 0;
    }
    if (wanted == 0 || cw_uart_open(("com" + std::to_string(wanted)).c_str()) < 0) {
        return false;
    }
    log_printf(LOG_DEBUG, "SMS_DRV: Opening serial port COM%d\n", wanted);
    ser_set_apply_port(wanted);
    port = wanted;
    modem.emplace(port - 1);
    return true;
}

void gsm_service::lose() {
    found = ready = false;
    signal_level.set("Unknown");
    signal_errors.set("Unknown");
}

void gsm_service::look_after() {
    int usage = SERIAL_DISABLED;
    serial_data settings;
    const int wanted = sms_port;
    const bool usable =
        wanted > 0 && ser_set_get_port(wanted, &settings, &usage) == 0 && usage == SERIAL_GENERAL;
    if (set_up_again.exchange(false)) {
        ready = false;
        next_look = {};
        pause.reset();
    }
    if (!open_port(usable ? wanted : 0) || ready || os_clock::now() < next_look) {
        return;
    }
    found = found || modem->find();
    if (found) {
        set_up();
    }
    if (ready) {
        pause.reset();
    } else {
        next_look = os_clock::now() + pause.after_failure();
    }
}

void gsm_service::set_up() {
    const std::string entered = pin.get();
    const gsm_modem::service state = modem->set_up(entered, service_centre.get());
    ready = state == gsm_modem::service::ready;
    found = found && state != gsm_modem::service::not_ready;
    if (state == gsm_modem::service::pin_refused && pin.get() == entered) {
        log_printf(LOG_ERROR, "SMS_DRV: the card refuses the PIN, which has to be set anew\n");
        pin.set("");
        sysvar_changed("sms_pin_no");
    }
}

gsm_modem::sending gsm_service::send(const message& sent) {
    std::string response;
    log_printf(LOG_DEBUG, "SMS_DRV: attempt to send over GSM network\n");
    const gsm_modem::sending result = modem->send(sent.number, sent.text, response);
    log_sent("\n" + std::string(RULE) + time_line() + "SMS to:       " + sent.number +
             "\nSMS message:  " + sent.text + "\nSMS response: " + response + "\n");
    return result;
}

void gsm_service::read_messages() {
    if (!ready || os_clock::now() < next_poll) {
        return;
    }
    std::vector<gsm_message> messages;
    if (!modem->read_messages(messages)) {
        lose();
        return;
    }
    for (const gsm_message& received : messages) {
        if (received.location < 0 || !modem->remove(received.location)) {
            continue; // it would be obeyed again and again
        }
        std::string text = RULE;
        text +=
            "SMS message received into location " + std::to_string(received.location) + "\n" + time_line();
        for (const std::string& line : received.lines) {
            text += sms_without_password(line) + "\n";
        }
        log_received(text);
        for (const std::string& line : received.lines) {
            sms_handle_message(line, rules_now(), actions);
        }
    }
    next_poll = os_clock::now() + POLL_PAUSE;
}

void gsm_service::read_signal() {
    if (!ready || os_clock::now() < next_signal) {
        return;
    }
    gsm_signal signal;
    if (modem->read_signal(signal)) {
        signal_level.set(signal.level);
        signal_errors.set(signal.errors);
    } else {
        log_printf(LOG_DEBUG, "SMS_DRV: failed to read signal strength\n");
    }
    next_signal = os_clock::now() + SIGNAL_PAUSE;
}

struct waiting_line {
    std::string line;
    uint32_t number = 0;
    os_clock::time_point since = os_clock::now();
    os_clock::time_point due{};
    growing_pause pause{5s, 30min}; // between refusals
};

// Messages on their way out. The network may refuse one because of its number, or because it is in trouble
// itself: such a message comes again for a day, and holds up no other.
class outbox {
  public:
    void start();
    void deliver(gsm_service& gsm);

  private:
    void take_lines();
    void add(const std::string& line);
    std::optional<waiting_line> first_due();
    void end(const waiting_line& sent);
    void put_off(waiting_line refused);

    unsent_texts::texts as_texts();
    void add_left(const unsent_texts::texts& texts);
    void forget();

    std::mutex lock; // for these
    std::deque<waiting_line> waiting;
    uint32_t last_number = 0;
    unsent_texts unsent;

    growing_pause pause{1s, 60s}; // while there is no way out
    os_clock::time_point next_try;
};

// With a reader of its own, since a modem may keep the one who delivers busy for long.
void outbox::start() {
    unsent.start("messages",
                 {[this] { return as_texts(); },
                  [this](const unsent_texts::texts& texts) { add_left(texts); }, [this] { forget(); }});
    zqthread_create("SMS_IN", [this] { take_lines(); });
}

void outbox::take_lines() {
    std::string text;
    char piece[4096];
    for (ssize_t length; (length = sys::read(message_pipe, piece, sizeof piece)) > 0;) {
        text.append(piece, size_t(length));
        for (size_t end; (end = text.find('\n')) != text.npos; text.erase(0, end + 1)) {
            add(text.substr(0, std::min(end, LONGEST_LINE)));
        }
        text.resize(std::min(text.size(), LONGEST_LINE));
    }
}

void outbox::add(const std::string& line) {
    if (line.empty()) {
        return;
    }
    std::unique_lock guard(lock);
    while (waiting.size() >= MOST_LINES) { // more wait in the pipe
        guard.unlock();
        os_sleep_for(LOOK);
        guard.lock();
    }
    waiting.push_back({.line = line, .number = ++last_number});
    unsent.changed();
}

std::optional<waiting_line> outbox::first_due() {
    std::lock_guard guard(lock);
    const auto now = os_clock::now();
    const auto next =
        std::ranges::find_if(waiting, [=](const waiting_line& line) { return line.due <= now; });
    return next == waiting.end() ? std::nullopt : std::optional(*next);
}

void outbox::end(const waiting_line& sent) {
    std::lock_guard guard(lock);
    std::erase_if(waiting, [&](const waiting_line& line) { return line.number == sent.number; });
    unsent.changed();
}

void outbox::put_off(waiting_line refused) {
    log_printf(LOG_DEBUG, "SMS_DRV: failed to send: %s\n", refused.line.c_str());
    refused.due = os_clock::now() + refused.pause.after_failure();
    if (refused.due - refused.since > LONGEST_WAIT) {
        errlog_printf("Text message: given up after a day: %s", refused.line.c_str());
        end(refused);
        return;
    }
    std::lock_guard guard(lock);
    std::ranges::replace_if(
        waiting, [&](const waiting_line& line) { return line.number == refused.number; }, refused);
}

unsent_texts::texts outbox::as_texts() {
    std::lock_guard guard(lock);
    unsent_texts::texts texts;
    std::ranges::transform(waiting, std::back_inserter(texts), &waiting_line::line);
    return texts;
}

void outbox::add_left(const unsent_texts::texts& texts) {
    std::lock_guard guard(lock);
    std::deque<waiting_line> newer = std::exchange(waiting, {});
    for (const std::string& text : texts) {
        waiting.push_back({.line = text, .number = ++last_number});
    }
    std::ranges::move(newer, std::back_inserter(waiting));
}

void outbox::forget() {
    std::lock_guard guard(lock);
    waiting.clear();
}

void outbox::deliver(gsm_service& gsm) {
    const std::optional<waiting_line> next = os_clock::now() < next_try ? std::nullopt : first_due();
    if (!next) {
        return;
    }
    const message sent = message_of(next->line);
    const std::string server = sms_dest_url.get();
    if (!server.empty() && send_to_server(sent, server)) {
        end(*next);
        pause.reset();
    } else if (!gsm.is_ready() || sent.number == server) {
        next_try = os_clock::now() + pause.after_failure();
    } else if (gsm.send(sent) != gsm_modem::sending::refused) {
        log_printf(LOG_DEBUG, "SMS_DRV: message delivered over GSM network\n");
        end(*next);
        pause.reset();
    } else {
        put_off(*next);
    }
}

// Every so many minutes, counted from when that was set
class position_reports {
  public:
    void look() {
        const int wanted = number_setting("gps_enable") & REPORT_POSITION ? number_setting("gps_period") : 0;
        const auto now = os_clock::now();
        if (wanted != minutes) {
            minutes = wanted;
            last = now;
        } else if (minutes > 0 && now - last >= std::chrono::minutes(minutes)) {
            last = now;
            report_position("", "TIMED", "TIMED");
        }
    }

  private:
    int minutes = 0;
    os_clock::time_point last;
};

void serve() {
    gsm_service gsm;
    outbox out;
    out.start();
    position_reports reports;
    for (;; os_sleep_for(LOOK)) {
        gsm.look_after();
        out.deliver(gsm);
        gsm.read_messages();
        gsm.read_signal();
        reports.look();
    }
}

} // namespace

void sms_init() {
    const auto changed = [] { set_up_again = true; };
    create_sysvars<SV_SYSTEM>({
        {"sms_port", sms_port, 0, sv_within(0, SERIAL_PORTS), changed},
        {"sms_pin_no", pin, SV_NO_ECHO, changed},
        {"sms_service_centre", service_centre, changed},
        {"sms_password", password, SV_NO_ECHO},
        {"sms_callback", callback_profiles},
        {"sms_link_host", link_host},
        {"sms_signal", signal_level, SV_READ_ONLY | SV_NO_STORE},
        {"sms_berr", signal_errors, SV_READ_ONLY | SV_NO_STORE},
    });
    message_pipe = sys::open("/tool/spipe/sms_msg", sys::open_read);
}

void sms_start() {
    sys::mkdir("/datadrive/logs");
    zqthread_create("SMS", serve);
}
