#include "board/chips/contacts.h"

#include "base/number.h"
#include "board/control.h"

#include <algorithm>
#include <mutex>

namespace {

struct wiring {
    const char* name;
    contact_state seen;
};
constexpr wiring wirings[] = {{"open", {}},
                              {"closed", {.alarm = true}},
                              {"cut", {.tamper = true}},
                              {"shorted", {.alarm = true, .tamper = true}}};

std::mutex lock; // also held while the watcher is told, which keeps the changes in order
std::vector<const wiring*> contacts;
mask64 with_resistors;
std::function<void(int, contact_state)> watching;

std::mutex outputs_lock;
int relay_count = 0;
mask64 closed_relays;
bool beeping = false;

// 0 when it isn't one of them
int number_of(const std::string& word, int count) {
    const int number = whole_number(word).value_or(0);
    return number >= 1 && number <= count ? number : 0;
}

std::string contact_command(const std::vector<std::string>& words) {
    std::lock_guard guard(lock);
    const int contact = words.size() >= 2 ? number_of(words[1], int(contacts.size())) : 0;
    if (contact == 0 || words.size() > 3) {
        return "";
    }
    const wiring*& present = contacts[size_t(contact - 1)];
    if (words.size() == 2) {
        return present->name;
    }
    const auto* wanted = std::find_if(std::begin(wirings), std::end(wirings),
                                      [&](const wiring& w) { return w.name == words[2]; });
    if (wanted == std::end(wirings)) {
        return "";
    }
    if (wanted->seen.tamper && !with_resistors.has(contact)) {
        return "error: contact " + words[1] + " has no end-of-line resistors";
    }
    if (wanted != present) {
        present = wanted;
        if (watching) {
            watching(contact, wanted->seen);
        }
    }
    return present->name;
}

std::string relay_command(const std::vector<std::string>& words) {
    std::lock_guard guard(outputs_lock);
    const auto state = [](int relay) { return closed_relays.has(relay) ? "on" : "off"; };
    if (words.size() == 2) {
        const int relay = number_of(words[1], relay_count);
        return relay ? state(relay) : "";
    }
    std::string text;
    for (int relay = 1; words.size() == 1 && relay <= relay_count; ++relay) {
        text += (relay > 1 ? "\n" : "") + std::to_string(relay) + " " + state(relay);
    }
    return text;
}

std::string beeper_command(const std::vector<std::string>&) {
    std::lock_guard guard(outputs_lock);
    return beeping ? "on" : "off";
}

} // namespace

void contacts_start(int contact_count, mask64 end_of_line, int relays) {
    contacts.assign(size_t(contact_count), &wirings[0]);
    with_resistors = end_of_line;
    relay_count = relays;
    if (contact_count > 0) {
        control_add("contact N [open|closed|cut|shorted]", contact_command);
    }
    if (relays > 0) {
        control_add("relay [N]", relay_command);
        control_add("beeper", beeper_command);
    }
}

void contacts_watch(std::function<void(int, contact_state)> watcher) {
    std::lock_guard guard(lock);
    watching = std::move(watcher);
    for (size_t i = 0; i < contacts.size(); ++i) {
        watching(int(i) + 1, contacts[i]->seen);
    }
}

void relays_set(mask64 closed) {
    std::lock_guard guard(outputs_lock);
    closed_relays = closed;
}

void beeper_set(bool on) {
    std::lock_guard guard(outputs_lock);
    beeping = on;
}
