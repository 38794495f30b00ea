#include "sysvars/statusline.h"

#include "os/log.h"
#include "os/timerfn.h"

#include <algorithm>
#include <list>
#include <mutex>
#include <string>

sv_text<256> img_status_msg;

namespace {

struct status_message {
    int number;
    std::string text;
    int seconds;
};

std::mutex messages_lock;
std::list<status_message> messages;
auto current = messages.end(); // the one shown last
std::string shown;
int last_number = 0;

void remove(std::list<status_message>::iterator message) {
    log_printf(LOG_DEBUG, "STATUS_LINE: remove message %s\n", message->text.c_str());
    const auto next = messages.erase(message);
    if (message == current) {
        current = next;
    }
}

void remove_expired() {
    for (auto message = messages.begin(); message != messages.end(); ++message) {
        if (message->seconds > 0) {
            message->seconds--;
        }
        if (message->seconds == 0) {
            remove(message);
            return; // the next one has its last turn first
        }
    }
}

void show(const std::string& text) {
    if (text == shown) {
        return;
    }
    log_printf(LOG_DEBUG, "STATUS_LINE: %s\n", text.c_str());
    shown = text;
    img_status_msg.set(text);
    sysvar_changed("img_status_msg");
}

} // namespace

void status_line_init() {
    log_printf(LOG_DEBUG, "init status message\n");
    create_sysvar(SV_IMAGE, {"img_status_msg", img_status_msg, SV_NO_STORE});
    timerfn_add_second_hook([](int32_t, uintptr_t) { status_line_tick(); }, 0);
}

void status_line_tick() {
    std::lock_guard guard(messages_lock);
    remove_expired();
    if (current != messages.end()) {
        ++current;
    }
    if (current == messages.end()) {
        current = messages.begin();
    }
    show(current == messages.end() ? "" : current->text);
}

int add_message(const char* text, int seconds) {
    log_printf(LOG_DEBUG, "STATUS_LINE: add message <%s> for %d seconds\n", text, seconds);
    std::lock_guard guard(messages_lock);
    const auto place = current == messages.end() ? current : std::next(current);
    messages.insert(place, {++last_number, text, seconds});
    return last_number;
}

void remove_message(int number) {
    std::lock_guard guard(messages_lock);
    const auto known = std::ranges::find(messages, number, &status_message::number);
    if (known != messages.end()) {
        remove(known);
    }
}
