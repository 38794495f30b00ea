/*
 * Holds what is wired to the unit: contacts that are changed from the console, and relays and a
 * beeper that the unit sets and the console shows. A contact command writes the new position to a
 * mapped file and tells the watcher, both under one lock; the outputs have a lock of their own.
 * contacts_start has to come before contacts_watch, which reports only the positions that are open
 * by then.
 */
#include "board/chips/contacts.h"

#include "base/number.h"
#include "board/control.h"
#include "board/hostfile.h"
#include "board/options.h"
#include "board/process.h"

#include <algorithm>
#include <mutex>

namespace {

struct wiring {
    const char* name;
    contact_state seen;
};
// The file stores the index of an entry as '0' to '3', so changing the order would change the
// meaning of positions already kept.
constexpr wiring wirings[] = {{"open", {}},
                              {"closed", {.alarm = true}},
                              {"cut", {.tamper = true}},
                              {"shorted", {.alarm = true, .tamper = true}}};

// A character for each contact, the number of its wiring. The file is mapped: doors and wires stay as they are
// whatever becomes of the unit.
constexpr int MOST_CONTACTS = 32;
host_file file;

std::mutex lock; // also held while the watcher is told, which keeps the changes in order
std::span<uint8_t> positions;
mask64 with_resistors;
std::function<void(int, contact_state)> watching;

std::mutex outputs_lock;
int relay_count = 0;
mask64 closed_relays;
bool beeping = false;

const wiring& wiring_of(size_t contact) {
    // A character below '0' becomes a huge number here, so it is treated like one above '3': the
    // contact counts as open.
    const size_t number = size_t(positions[contact] - '0');
    return wirings[number < std::size(wirings) ? number : 0];
}

// The file has 32 characters whatever the count, so positions outlast a change of it. A file of
// another size is replaced by one with all contacts open. The result is empty on failure; count
// may be at most 32.
std::span<uint8_t> open_positions(int count) {
    const std::string path = options.data + "/contacts";
    const bool is_whole = host_exists(path) && file.open(path) && file.size() == MOST_CONTACTS;
    if (!is_whole && !(host_replace(path, std::string(MOST_CONTACTS, '0')) && file.open(path))) {
        return {};
    }
    uint8_t* memory = file.map(MOST_CONTACTS);
    return {memory, memory ? size_t(count) : 0};
}

// 0 when it isn't one of them
int number_of(const std::string& word, int count) {
    const int number = whole_number(word).value_or(0);
    return number >= 1 && number <= count ? number : 0;
}

std::string contact_command(const std::vector<std::string>& words) {
    std::lock_guard guard(lock);
    const int contact = words.size() >= 2 ? number_of(words[1], int(positions.size())) : 0;
    if (contact == 0 || words.size() > 3) {
        return "";
    }
    const wiring& present = wiring_of(size_t(contact - 1));
    if (words.size() == 2) {
        return present.name;
    }
    const auto* wanted = std::find_if(std::begin(wirings), std::end(wirings),
                                      [&](const wiring& w) { return w.name == words[2]; });
    if (wanted == std::end(wirings)) {
        return "";
    }
    // Cut and shorted wires are refused for a contact without resistors, before anything is
    // changed.
    if (wanted->seen.tamper && !with_resistors.has(contact)) {
        return "error: contact " + words[1] + " has no end-of-line resistors";
    }
    // Both point into the same table, so equal addresses mean the same wiring. The watcher then
    // hears nothing, as nothing changed.
    if (wanted != &present) {
        positions[size_t(contact - 1)] = uint8_t('0' + (wanted - wirings));
        if (watching) {
            // The lock is held during this call, so the watcher must not call contacts_watch,
            // which would wait for it forever.
            watching(contact, wanted->seen);
        }
    }
    return wanted->name;
}

std::string relay_command(const std::vector<std::string>& words) {
    std::lock_guard guard(outputs_lock);
    const auto state = [](int relay) { return closed_relays.has(relay) ? "on" : "off"; };
    if (words.size() == 2) {
        const int relay = number_of(words[1], relay_count);
        return relay ? state(relay) : "";
    }
    std::string text;
    // Without a number each relay gets a line, such as "1 on", with line ends only between them.
    // More than two words give an empty answer.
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
    // These are set before the commands are added, because the commands read them.
    with_resistors = end_of_line;
    relay_count = relays;
    if (contact_count > 0) {
        positions = open_positions(contact_count);
        if (positions.empty()) {
            board_fail("The positions of the contacts can't be kept: " + host_problem() + ".");
        }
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
    // The watcher first hears the state of each contact. As the lock is held from before it is
    // stored, no change can slip in between or be told out of order.
    for (size_t i = 0; i < positions.size(); ++i) {
        watching(int(i) + 1, wiring_of(i).seen);
    }
}

void relays_set(mask64 closed) {
    std::lock_guard guard(outputs_lock);
    // Replaces the whole set, so a relay that isn't in it is off.
    closed_relays = closed;
}

void beeper_set(bool on) {
    std::lock_guard guard(outputs_lock);
    beeping = on;
}
