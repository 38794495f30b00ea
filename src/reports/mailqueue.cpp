#include "reports/mailqueue.h"

#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <tuple>

namespace {

using namespace std::chrono_literals;

constexpr size_t MOST_WAITING = 100;
constexpr std::chrono::minutes PAUSES[] = {1min, 5min, 15min, 30min};
constexpr int MOST_TRIES = 50; // which take a day
constexpr auto UNTIL_DRIVE_IS_THERE = 10s;

constexpr char FOLDER[] = "/datadrive/unsent";
constexpr std::string_view PICTURES = "/datadrive/";

std::string path_of(int file) {
    return strprintf("%s/%d.txt", FOLDER, file);
}

// Only what can't be anything but a picture: others may write into the folder.
std::string picture_name(std::string_view path) {
    const std::string_view name = path.starts_with(PICTURES) ? path.substr(PICTURES.size()) : "";
    return name.ends_with(".jpg") && name.find('/') == name.npos ? std::string(name) : "";
}

std::string people_text(const std::vector<mail_person>& people, std::string mail_person::*part) {
    std::string text;
    for (const mail_person& person : people) {
        text += person.*part + ";";
    }
    return text;
}

template <class Number> std::string optional_text(const std::optional<Number>& value) {
    return value ? std::to_string(*value) : "";
}

// Lines of "name=value", an empty one, and the text
std::string file_text(const waiting_mail& mail) {
    const mail_message& message = mail.message;
    std::string text;
    const auto add = [&](const char* name, const std::string& value) {
        text += std::string(name) + "=" + one_line(value) + "\n";
    };
    add("subject", message.subject);
    add("picture", picture_name(message.attachment));
    add("resolution", std::to_string(message.resolution));
    add("as_file", optional_text(message.as_file));
    add("aspect", optional_text(message.aspect));
    add("recipients", message.recipients);
    add("message_id", message.message_id);
    add("cause", message.cause);
    add("time", std::to_string(message.time));
    add("more", std::to_string(message.more));
    add("last", std::to_string(message.last));
    add("camera", std::to_string(message.camera));
    add("size", message.size);
    add("shown", std::to_string(message.shown));
    add("people", people_text(mail.people, &mail_person::address));
    add("names", people_text(mail.people, &mail_person::name));
    add("tries", std::to_string(mail.tries));
    return text + "\n" + message.text;
}

waiting_mail read_text(const std::string& text) {
    const size_t end = std::min(text.find("\n\n"), text.size());
    const std::vector<text_section> sections = read_sections("[mail]\n" + text.substr(0, end));
    const auto value = [&](std::string_view name) {
        const auto line = std::ranges::find(sections[0].lines, name, &section_line::key);
        return line == sections[0].lines.end() ? std::string() : line->value;
    };
    const auto number = [&](const char* name) { return whole_number(value(name)); };
    const auto choice = [&](const char* name) {
        const auto given = number(name);
        return given ? std::optional(*given != 0) : std::nullopt;
    };
    const std::string picture = picture_name(std::string(PICTURES) + value("picture"));
    return {.message = {.subject = value("subject"),
                        .text = text.substr(std::min(end + 2, text.size())),
                        .attachment = picture.empty() ? "" : std::string(PICTURES) + picture,
                        .resolution = number("resolution").value_or(-1),
                        .recipients = value("recipients"),
                        .message_id = value("message_id"),
                        .as_file = choice("as_file"),
                        .aspect = choice("aspect"),
                        .camera = number("camera").value_or(0),
                        .size = value("size"),
                        .shown = number("shown").value_or(0),
                        .cause = value("cause"),
                        .time = number("time").value_or(0),
                        .more = number("more").value_or(0),
                        .last = number("last").value_or(0)},
            .people = mail_recipients(value("people"), value("names")),
            .tries = number("tries").value_or(0)};
}

// The clock may be set meanwhile.
os_clock::time_point when_shown(const mail_message& message) {
    return os_clock::now() + std::chrono::seconds(std::clamp(message.shown - time_current_secs(), 0, 3600));
}

} // namespace

void mail_message::count(const mail_message& later) {
    more += 1 + later.more;
    last = std::max(later.time, later.last);
}

// What the last run has left, once the drive is there
void mail_queue::load() {
    if (loaded) {
        return;
    }
    sys::mkdir(FOLDER);
    sys::directory* folder = sys::opendir(FOLDER);
    loaded = folder != nullptr;
    for (sys::directory_entry entry; loaded && sys::readdir(folder, &entry);) {
        const int number = leading_number(entry.name).value_or(0);
        std::string text;
        if (number > 0 && read_whole_file(path_of(number).c_str(), text)) {
            waiting.push_back(read_text(text));
            waiting.back().file = number;
            waiting.back().due = when_shown(waiting.back().message);
            last_file = std::max(last_file.load(), number);
        }
    }
    if (folder) {
        sys::closedir(folder);
    }
}

// The old file stays until the new one is whole.
void mail_queue::keep(waiting_mail& mail) {
    if (mail.is_test || !loaded) {
        return;
    }
    const int newer = ++last_file;
    if (!write_lasting_file(path_of(newer).c_str(), file_text(mail))) {
        sys::unlink(path_of(newer).c_str()); // the older one stays
        return;
    }
    if (const int older = std::exchange(mail.file, newer); older != 0) {
        sys::unlink(path_of(older).c_str());
    }
}

void mail_queue::add(waiting_mail mail) {
    std::unique_lock guard(lock);
    load();
    if (const auto same = find_same(mail); same != waiting.end()) {
        same->message.count(mail.message);
        same->tries = std::min(same->tries, int(std::size(PAUSES))); // what has just happened has its own day
        guard.unlock();
        end(mail);
        return;
    }
    if (waiting.size() >= MOST_WAITING) {
        guard.unlock();
        errlog_printf("Mail: dropped, since %d others wait: %s", int(MOST_WAITING),
                      one_line(mail.message.subject).c_str());
        end(mail);
        return;
    }
    guard.unlock();
    mail.due = when_shown(mail.message);
    keep(mail);
    guard.lock();
    waiting.push_back(std::move(mail));
}

std::deque<waiting_mail>::iterator mail_queue::find_same(const waiting_mail& mail) {
    return std::ranges::find_if(waiting, [&cause = mail.message.cause](const waiting_mail& other) {
        return !cause.empty() && other.message.cause == cause;
    });
}

std::optional<waiting_mail> mail_queue::take() {
    std::lock_guard guard(lock);
    const auto now = os_clock::now();
    const auto next = std::ranges::min_element(waiting, {}, [now](const waiting_mail& mail) {
        return std::tuple(mail.due > now || mail.message.camera > 0, !mail.is_test, mail.tries);
    });
    if (next == waiting.end() || next->due > now || next->message.camera > 0) {
        return {};
    }
    waiting_mail taken = std::move(*next);
    waiting.erase(next);
    return taken;
}

void mail_queue::give_back(waiting_mail mail) {
    if (++mail.tries >= MOST_TRIES) {
        errlog_printf("Mail: given up after a day: %s", one_line(mail.message.subject).c_str());
        end(mail);
        return;
    }
    mail.due = os_clock::now() + PAUSES[std::min(size_t(mail.tries), std::size(PAUSES)) - 1];
    std::optional<waiting_mail> newer;
    {
        std::lock_guard guard(lock);
        const auto same = find_same(mail);
        if (same != waiting.end()) { // it came while this one was on its way
            newer = std::move(*same);
            waiting.erase(same);
            mail.message.count(newer->message);
            mail.tries = std::min(mail.tries, int(std::size(PAUSES)));
        }
    }
    keep(mail);
    if (newer) {
        end(*newer);
    }
    std::lock_guard guard(lock);
    waiting.push_back(std::move(mail));
}

void mail_queue::end(const waiting_mail& mail) {
    if (mail.file != 0) {
        sys::unlink(path_of(mail.file).c_str());
    }
    if (!mail.message.attachment.empty()) {
        sys::unlink(mail.message.attachment.c_str());
    }
}

std::optional<mail_message> mail_queue::without_picture() {
    std::lock_guard guard(lock);
    const auto next = std::ranges::find_if(waiting, [now = os_clock::now()](const waiting_mail& mail) {
        return mail.message.camera > 0 && mail.due <= now;
    });
    return next == waiting.end() ? std::nullopt : std::optional(next->message);
}

void mail_queue::add_picture(const std::string& message_id, const std::string& path) {
    std::lock_guard guard(lock);
    const auto mail = std::ranges::find_if(waiting, [&](const waiting_mail& other) {
        return other.message.camera > 0 && other.message.message_id == message_id;
    });
    if (mail == waiting.end()) {
        sys::unlink(path.c_str());
        return;
    }
    mail->message.attachment = path;
    mail->message.camera = 0;
    keep(*mail);
}

soon_task::duration mail_queue::pause_for(bool pictures) {
    std::lock_guard guard(lock);
    load();
    auto next = loaded ? soon_task::DONE : UNTIL_DRIVE_IS_THERE;
    for (const waiting_mail& mail : waiting) {
        if ((mail.message.camera > 0) == pictures) {
            const auto left = std::chrono::ceil<soon_task::duration>(mail.due - os_clock::now());
            next = std::clamp(left, soon_task::duration(0), next);
        }
    }
    return next;
}

soon_task::duration mail_queue::pause() {
    return pause_for(false);
}

soon_task::duration mail_queue::pause_for_pictures() {
    return pause_for(true);
}

void mail_queue::clear() {
    std::unique_lock guard(lock);
    load();
    const std::deque<waiting_mail> dropped = std::exchange(waiting, {});
    guard.unlock();
    std::ranges::for_each(dropped, end);
}
