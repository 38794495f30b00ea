#include "reports/mail.h"

#include "base/errors.h"
#include "base/escape.h"
#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "commands/mci.h"
#include "fs/wholefile.h"
#include "hub/sysvar.h"
#include "net/connection.h"
#include "net/netmgr.h"
#include "net/socket.h"
#include "net/zqnet.h"
#include "os/log.h"
#include "os/task.h"
#include "os/timerfn.h"
#include "pictures/jfif.h"
#include "pictures/profiles.h"
#include "recording/stills.h"
#include "reports/mailqueue.h"
#include "reports/smtp.h"
#include "sysvars/shared.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"
#include "video/resolution.h"

#include <algorithm>
#include <random>

namespace {

using namespace std::chrono_literals;

constexpr uint32_t TEST_WANTED = 123; // set as "smtp_test", which then tells the result
constexpr uint16_t SMTP_PORT = 25;
constexpr int64_t LARGEST_LOG = 102400;
constexpr int32_t LATE = 10; // seconds after which a live picture shows something else

std::atomic<uint32_t> enabled, test, picture_4_by_3 = 1, picture_as_file, logging = 1;
sv_text<32> dial_profile;
sv_text<132> mail_server;
sv_text<1024> proven_servers; // their names without a port: "mail.example.com;smtp.example.org"
sv_text<80> recipients, recipient_names, reply_to, reply_to_name, sender, sender_name;
sv_text<256> user, password, last_error, trouble;

mail_queue& queue = *new mail_queue;
soon_task& task = *new soon_task;
soon_task& photographer = *new soon_task;

// One mail

std::string own_address() {
    return net_system_name_get() + "@" + net_host_name_get();
}

std::string sender_argument() {
    const std::string from = sender.get();
    if (from.empty()) {
        return "<" + own_address() + ">";
    }
    return " <" + from + (from.find('@') == from.npos ? "@" + net_host_name_get() : "") + ">";
}

// Analogue cameras give pictures whose pixels aren't square, some with half of their lines.
bool has_square_pixels(int width, int height) {
    return height > 576 || (2 * width > 3 * height && width < 2 * height);
}

void measure_picture(const mail_message& message, mail_content& mail) {
    std::vector<uint8_t> jpeg;
    pic_struct picture = {};
    if (get_resolution_size(message.resolution, &mail.width, &mail.height) != 0 &&
        jfif_load_file(message.attachment.c_str(), jpeg) == 0 && parse_jfif_header(jpeg, picture) >= 0) {
        mail.width = picture.width;
        mail.height = picture.height;
    }
    if (message.aspect.value_or(picture_4_by_3 != 0 && !has_square_pixels(mail.width, mail.height))) {
        mail.height = mail.width * 3 / 4;
    }
}

std::string more_line(const mail_message& message) {
    return message.more == 0
               ? ""
               : mail_line("Repeated", std::to_string(message.more) + " times, the last one at " +
                                           local_time_text(message.last, "%H:%M:%S on %d-%m-%Y"));
}

mail_content content_of(const mail_message& message) {
    mail_content mail;
    mail.from =
        sender.get().empty() ? mail_person{own_address(), ""} : mail_person{sender.get(), sender_name.get()};
    mail.reply_to = {reply_to.get(), reply_to_name.get()};
    mail.subject = message.subject;
    mail.message_id = message.message_id;
    mail.time = message.time;
    mail.html = message.text + more_line(message);
    mail.attachment = message.attachment;
    mail.as_file = message.as_file.value_or(picture_as_file != 0);
    if (!mail.attachment.empty() && !mail.as_file) {
        measure_picture(message, mail);
    }
    return mail;
}

bool is_proven(const std::string& name) {
    return (";" + proven_servers.get() + ";").find(";" + name + ";") != std::string::npos;
}

// For as long as there is room: the oldest one goes first.
void keep_proven(const std::string& name) {
    std::string names = proven_servers.get();
    names += (names.empty() ? "" : ";") + name;
    while (names.size() >= proven_servers.size()) {
        names.erase(0, names.find(';') + 1);
    }
    proven_servers.set(names);
    sysvar_changed("smtp_encrypts");
}

// "mail.example.com", or with a port behind it
smtp_result find_server(smtp_server& server) {
    const std::string typed = mail_server.get();
    const size_t colon = std::min(typed.find(':'), typed.size());
    const auto port =
        whole_number<uint16_t>(std::string_view(typed).substr(std::min(colon + 1, typed.size())));
    const std::string name = typed.substr(0, colon);
    server = {{0, port.value_or(SMTP_PORT)}, name, port.has_value(), is_proven(name)};
    switch (net_resolve(name.c_str(), server.place.address)) {
    case resolve_status::found:
        return {};
    case resolve_status::unknown_name:
        return {SMTP_UNKNOWN_SERVER, "Host " + name + " not known"};
    default:
        return {SMTP_LOOKUP_FAILED,
                strprintf("Error looking up host %s (%s)", name.c_str(), sys::error_text(sys::error()))};
    }
}

std::vector<mail_person> people_of(const mail_message& message) {
    return mail_recipients(message.recipients.empty() ? recipients.get() : message.recipients,
                           recipient_names.get());
}

// What keeps every mail from being sent, until somebody changes a setting
smtp_result check_settings(const waiting_mail& mail) {
    if (mail_server.get().empty()) {
        return {SMTP_NO_SERVER, "Error, mail server address not set", true};
    }
    if (mail.people.empty()) {
        return {SMTP_FAILED, "Error, no recipient set", true};
    }
    return {};
}

// Each recipient gets it on his own; those who may get it later remain. The result is the first failure, if
// there is one.
smtp_result deliver(waiting_mail& waiting, std::string& dialogue) {
    if (const smtp_result problem = check_settings(waiting); problem.code != 0) {
        return problem;
    }
    const std::string profile = dial_profile.get();
    const profile_line line(profile); // before the server's name is looked up over it
    if (!line.is_up()) {
        return {SMTP_NO_LINE, "Dialout (" + profile + ") failed", profile.empty()};
    }
    smtp_server server;
    if (const smtp_result found = find_server(server); found.code != 0) {
        return found;
    }
    mail_content mail = content_of(waiting.message);
    smtp_result total;
    std::erase_if(waiting.people, [&](const mail_person& person) {
        mail.to = person;
        const smtp_result result = smtp_deliver(server,
                                                {net_host_name_get(), sender_argument(), person.address,
                                                 user.get(), password.get(), mail_compose(mail)},
                                                dialogue);
        if (result.code != 0) {
            dialogue += strprintf("SMTP/socket error %d in send_mail: %s\r\n", result.code,
                                  one_line(result.error).c_str());
        }
        total = total.code != 0 ? total : result;
        return result.code == 0 || result.is_final;
    });
    if (server.is_proven && !is_proven(server.name)) {
        keep_proven(server.name);
    }
    total.is_final = waiting.people.empty();
    return total;
}

void keep_result(const smtp_result& result, bool is_test) {
    if (test == TEST_WANTED && !is_test) {
        return; // the test is still to come
    }
    last_error.set(std::string_view(result.error).substr(0, result.error.find_first_of("\r\n'\"")));
    test = uint32_t(result.code);
    sysvar_changed("smtp_error");
    sysvar_changed("smtp_test");
}

// Why the latest mail hasn't arrived, as "535 ..." with the code of "smtp_test". A test can only take it
// back. Who has neither a server nor chosen what is mailed misses none.
void keep_trouble(const smtp_result& result, bool is_test) {
    const bool is_missed = enabled != 0 || !mail_server.get().empty();
    if (result.code != 0 && (is_test || !is_missed || queue.is_early())) {
        return;
    }
    const std::string before = trouble.get();
    trouble.set(result.code == 0 ? "" : strprintf("%d ", result.code) + one_line(result.error));
    if (trouble.get() != before) {
        sysvar_changed("mail_trouble");
    }
}

// The event log hears once that mail fails, and once that it arrives again.
void tell_change(const smtp_result& result) {
    static bool works = true;
    const bool sent = result.code == 0;
    if (std::exchange(works, sent) == sent) {
        return;
    }
    if (sent) {
        errlog_printf("Mail: sent again");
    } else {
        errlog_printf("Mail: failed, %s", one_line(result.error).c_str());
    }
}

std::string addresses(const std::vector<mail_person>& people) {
    std::string text;
    for (const mail_person& person : people) {
        text += (text.empty() ? "" : ";") + person.address;
    }
    return text;
}

// False: it is to be tried again.
bool send_now(waiting_mail& mail) {
    const std::string subject = one_line(mail.message.subject);
    log_printf(LOG_DEBUG, "MAILSRV: send message (%s)\n", subject.c_str());
    mail.people = mail.people.empty() ? people_of(mail.message) : mail.people;
    std::string dialogue = "\n>>> start communication\nSending message to " +
                           one_line(addresses(mail.people)) + " at " +
                           local_time_text(time_current_secs(), "%c") + " " + utc_offset_text() + "\n";
    const smtp_result result = deliver(mail, dialogue);
    if (logging != 0) {
        append_to_log("/logdrive/logs/sendmail.txt", "/logdrive/logs/sendmail_bak.txt", LARGEST_LOG,
                      dialogue + "\n<<< end communication\n");
    }
    if (result.code == 0) {
        log_printf(LOG_DEBUG, "MAILSRV: message (%s) sent\n", subject.c_str());
    } else {
        log_printf(LOG_DEBUG, "SENDMAIL: %s\r\n", one_line(result.error).c_str());
        log_printf(LOG_DEBUG, "MAILSRV: failed to send email %s\n", subject.c_str());
    }
    tell_change(result);
    if (result.code != 0 && result.is_final && !mail.is_test) {
        errlog_printf("Mail: dropped, since it was refused: %s", subject.c_str());
    }
    keep_result(result, mail.is_test);
    keep_trouble(result, mail.is_test);
    return result.code == 0 || result.is_final || mail.is_test;
}

// The task

// Mail waits until the network has given an address, and tells so once.
bool network_is_ready() {
    static bool told = false;
    uint32_t own;
    const bool ready = !net_is_ether(dial_profile.get()) || net_link_addr_get("ethernet", own);
    if (std::exchange(told, !ready) != !ready) {
        log_printf(LOG_DEBUG, ready ? "MAILSRV: Ethernet connection ready\n"
                                    : "MAILSRV: wait for Ethernet connection\n");
    }
    return ready;
}

soon_task::duration send_waiting() {
    if (const auto pause = queue.pause(mail_step::sending); pause > soon_task::duration(0)) {
        return pause;
    }
    if (!network_is_ready()) {
        return 1s;
    }
    if (std::optional<waiting_mail> next = queue.take(mail_step::sending)) {
        if (send_now(*next)) {
            queue.end(*next);
        } else {
            queue.put_off(std::move(*next));
        }
    }
    return 0s;
}

// Live, or from the recording when that moment has passed, as after a restart. Its name has never been taken.
std::string take_picture(const mail_message& message) {
    const std::string path =
        strprintf("/datadrive/vmd_cam%d_%d.jpg", message.camera, int(timerfn_clock() & INT32_MAX));
    const std::string size = get_trans_profile_number(message.size, false) >= 0 ? message.size : "MED";
    const bool is_late = time_current_secs() - message.shown > LATE;
    const int result = is_late ? record_stored_pic(message.camera, path, message.shown, LATE)
                               : record_alarm_pic(message.camera, path, size);
    if (result != 0) {
        log_printf(LOG_DEBUG, "MAILSRV: no picture of camera %d for the mail\n", message.camera);
    }
    return result == 0 ? path : "";
}

soon_task::duration take_pictures() {
    while (std::optional<waiting_mail> next = queue.take(mail_step::picture)) {
        next->message.attachment = take_picture(next->message);
        next->message.camera = 0;
        queue.give_back(std::move(*next));
        task.run_soon();
    }
    return queue.pause(mail_step::picture);
}

void work_soon() {
    task.run_soon();
    photographer.run_soon();
}

// So that whoever gets a mail twice sees it once
std::string new_message_id() {
    static std::random_device source;
    return strprintf("<%x.%08x%08x@%s>", time_current_secs(), source(), source(),
                     net_host_name_get().c_str());
}

void post(waiting_mail mail) {
    mail.message.message_id = new_message_id();
    if (mail.message.time == 0) {
        mail.message.time = time_current_secs();
    }
    if (mail.message.camera > 0 && mail.message.shown == 0) {
        mail.message.shown = time_current_secs();
    }
    queue.add(std::move(mail));
    work_soon();
}

std::string site_line() {
    return mail_line("Site-Id", safe_get_site_id());
}

void test_changed() {
    if (test == TEST_WANTED) {
        post({{.subject = "EMAIL test message",
               .text = "Testing email settings<br>\r\n" + site_line() + "SMTP Client version: 010<br>\r\n" +
                       zqnet_addresses_html()},
              true});
    }
}

int send_test_mail(const mci_message&) {
    send_mail({.subject = "Mail test", .text = site_line() + "Test email."});
    return mci_ok();
}

} // namespace

bool mail_wanted(mail_cause cause) {
    return has_feature(FEATURE_MAIL) && enabled & cause;
}

void send_mail(mail_message message) {
    post({std::move(message), false});
}

std::string mail_line(std::string_view name, std::string_view value) {
    return std::string(name) + ": " + html_encode(value) + "<br>\r\n";
}

void mail_init() {
    create_sysvars<SV_SMTP>({
        {"smtp_enabled", enabled, 0},
        {"smtp_dial_profile", dial_profile},
        {"smtp_mail_server", mail_server},
        {"smtp_encrypts", proven_servers},
        {"smtp_username", user},
        {"smtp_password", password, SV_NO_ECHO},
        {"smtp_sender", sender},
        {"smtp_s_name", sender_name},
        {"smtp_recipient", recipients},
        {"smtp_rcpt_name", recipient_names},
        {"smtp_reply_to", reply_to},
        {"smtp_r_to_name", reply_to_name},
        {"smtp_attachment", picture_as_file, 0},
        {"smtp_aspect", picture_4_by_3, 1},
        {"smtp_logging", logging, 1},
        {"smtp_test", test, SV_NO_STORE | SV_MAY_WAIT, test_changed},
        {"smtp_error", last_error, SV_READ_ONLY | SV_NO_STORE},
        {"mail_trouble", trouble, SV_READ_ONLY | SV_NO_STORE},
    });
    mci_add(mci_table::main, {{"MAILTEST", send_test_mail}});
}

void mail_start() {
    queue.start(work_soon);
    task.start("MAIL", send_waiting);
    photographer.start("MAIL_PICTURES", take_pictures);
}
