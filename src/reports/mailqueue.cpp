#include "reports/mailqueue.h"

#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "base/sections.h"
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
constexpr auto EARLY = 2min;
constexpr int32_t LONGEST_MOVE = 3600; // seconds that a camera may take to show something

constexpr std::string_view PICTURES = "/datadrive/";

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
std::string text_of(const waiting_mail& mail) {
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

waiting_mail mail_of(const std::string& text) {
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

// The clock may have been set back since.
os_clock::time_point when_shown(const mail_message& message) {
    const int64_t left = int64_t(message.shown) - time_current_secs();
    return os_clock::now() + std::chrono::seconds(left > LONGEST_MOVE ? 0 : std::max<int64_t>(left, 0));
}

// Before an upgrade each mail may have had a file of its own, "7.txt".
void take_single_files(unsent_texts::texts& texts) {
    const std::string place = "/datadrive/unsent/";
    std::vector<std::string> files;
    sys::directory* folder = sys::opendir(place.c_str());
    for (sys::directory_entry entry; folder && sys::readdir(folder, &entry);) {
        if (leading_number(entry.name).value_or(0) > 0) {
            files.push_back(place + entry.name);
        }
    }
    if (folder) {
        sys::closedir(folder);
    }
    for (const std::string& file : files) {
        if (std::string text; read_whole_file(file.c_str(), text)) {
            texts.push_back(std::move(text));
            sys::unlink(file.c_str());
        }
    }
}

void delete_picture(const waiting_mail& mail) {
    if (!mail.message.attachment.empty()) {
        sys::unlink(mail.message.attachment.c_str());
    }
}

} // namespace

void mail_message::count(const mail_message& later) {
    more += 1 + later.more;
    last = std::max(later.time, later.last);
}

void mail_queue::start(std::function<void()> wake) {
    started = os_clock::now();
    const auto add = [this, wake](unsent_texts::texts texts) {
        take_single_files(texts);
        add_left(texts);
        wake();
    };
    unsent.start("mails", {[this] { return as_texts(); }, add, [this] { forget(); }});
}

bool mail_queue::is_early() const {
    return os_clock::now() - started < EARLY;
}

// Nobody else waits while the pictures of what is gone are deleted.
void mail_queue::change(const std::function<void(mails& gone)>& work) {
    mails gone;
    {
        std::lock_guard guard(lock);
        work(gone);
    }
    std::ranges::for_each(gone, delete_picture);
    unsent.changed();
}

mail_queue::mails::iterator mail_queue::find(const waiting_mail& mail) {
    return std::ranges::find(waiting, mail.message.message_id,
                             [](const waiting_mail& other) { return other.message.message_id; });
}

// Of one cause only the first one waits, and counts the next.
void mail_queue::join(const std::string& cause, mails& gone) {
    const auto is_same = [&](const waiting_mail& mail) {
        return !mail.is_taken && !cause.empty() && mail.message.cause == cause;
    };
    const auto first = std::ranges::find_if(waiting, is_same);
    const auto next = std::find_if(first == waiting.end() ? first : first + 1, waiting.end(), is_same);
    if (next == waiting.end()) {
        return;
    }
    first->message.count(next->message);
    if (first->tries > 0) { // what has just happened has its own day, and goes soon
        first->tries = std::min(first->tries, int(std::size(PAUSES)));
        first->due = std::min(first->due, os_clock::now() + PAUSES[0]);
    }
    gone.push_back(std::move(*next));
    waiting.erase(next);
}

void mail_queue::add(waiting_mail mail) {
    const std::string cause = mail.message.cause;
    const std::string subject = one_line(mail.message.subject);
    bool has_room = true;
    mail.due = when_shown(mail.message);
    change([&](mails& gone) {
        waiting.push_back(std::move(mail));
        join(cause, gone);
        has_room = !gone.empty() || waiting.size() <= MOST_WAITING;
        if (!has_room) {
            gone.push_back(std::move(waiting.back()));
            waiting.pop_back();
        }
    });
    if (!has_room) {
        errlog_printf("Mail: dropped, since %d others wait: %s", int(MOST_WAITING), subject.c_str());
    }
}

std::optional<waiting_mail> mail_queue::take(mail_step step) {
    std::lock_guard guard(lock);
    const auto is_due = [step, now = os_clock::now()](const waiting_mail& mail) {
        return !mail.is_taken && mail.step() == step && mail.due <= now;
    };
    const auto next = std::ranges::min_element(waiting, {}, [&](const waiting_mail& mail) {
        return std::tuple(!is_due(mail), !mail.is_test, mail.tries);
    });
    if (next == waiting.end() || !is_due(*next)) {
        return {};
    }
    next->is_taken = true;
    return *next;
}

void mail_queue::give_back(waiting_mail mail) {
    mail.is_taken = false;
    change([&](mails& gone) {
        const auto known = find(mail);
        if (known == waiting.end()) { // forgotten meanwhile
            gone.push_back(mail);
            return;
        }
        *known = mail;
        join(mail.message.cause, gone); // others may have come meanwhile
    });
}

void mail_queue::put_off(waiting_mail mail) {
    const bool counts = !is_early();
    mail.tries += counts;
    if (mail.tries >= MOST_TRIES) {
        errlog_printf("Mail: given up after a day: %s", one_line(mail.message.subject).c_str());
        end(mail);
        return;
    }
    const size_t pause = counts ? size_t(mail.tries - 1) : 0;
    mail.due = os_clock::now() + PAUSES[std::min(pause, std::size(PAUSES) - 1)];
    give_back(std::move(mail));
}

void mail_queue::end(const waiting_mail& mail) {
    change([&](mails& gone) {
        gone.push_back(mail);
        if (const auto known = find(mail); known != waiting.end()) {
            waiting.erase(known);
        }
    });
}

soon_task::duration mail_queue::pause(mail_step step) {
    std::lock_guard guard(lock);
    auto next = soon_task::DONE;
    for (const waiting_mail& mail : waiting) {
        if (!mail.is_taken && mail.step() == step) {
            const auto left = std::chrono::ceil<soon_task::duration>(mail.due - os_clock::now());
            next = std::clamp(left, soon_task::duration(0), next);
        }
    }
    return next;
}

unsent_texts::texts mail_queue::as_texts() {
    std::lock_guard guard(lock);
    unsent_texts::texts texts;
    for (const waiting_mail& mail : waiting) {
        if (!mail.is_test) {
            texts.push_back(text_of(mail));
        }
    }
    return texts;
}

void mail_queue::add_left(const unsent_texts::texts& texts) {
    mails left;
    std::ranges::transform(texts, std::back_inserter(left), mail_of);
    std::erase_if(left, [](const waiting_mail& mail) { return mail.message.message_id.empty(); }); // damaged
    for (waiting_mail& mail : left) {
        mail.due = when_shown(mail.message);
    }
    change([&](mails& gone) {
        waiting.insert(waiting.begin(), left.begin(), left.end());
        for (const waiting_mail& mail : left) {
            join(mail.message.cause, gone);
        }
    });
}

void mail_queue::forget() {
    change([&](mails& gone) { gone.swap(waiting); });
}
