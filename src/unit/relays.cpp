#include "unit/relays.h"

#include "board/chips/contacts.h"
#include "os/log.h"

#include <mutex>

sv_mask relay_close_mask;
notice<> relays_switched("relays switched");

namespace {

sv_mask relay_contacts; // those that may be driven
std::atomic<int32_t> relay_enable;
std::atomic<int32_t> relay_extern;
std::atomic<int32_t> relay_follow_contact_val;
std::atomic<int32_t> relay_follow_msec;
std::atomic<int32_t> relay_follow_trigger;

void switch_relays() {
    static std::mutex lock; // the last who asks finds all that is wanted
    {
        std::lock_guard guard(lock);
        relays_set(relay_close_mask.get());
    }
    relays_switched.tell();
}

uint32_t relay_word(int half) {
    return relay_close_mask[half];
}

void drive_relay_word(int half, uint32_t contacts, bool closed) {
    for (int contact : half ? mask64(0, contacts) : mask64(contacts, 0)) {
        relay_contact_put(contact, closed);
    }
}

} // namespace

void relays_init() {
    create_sysvars<SV_SYSTEM>({
        {"relay_contacts", relay_contacts, ~mask64()},
        {"relay_close_mask", relay_close_mask, SV_NO_STORE, switch_relays},
        {"relay_enable", relay_enable, 0},
        {"relay_extern", relay_extern, 0},
        {"relay_close", sv_get([] { return relay_word(0); }, [](uint32_t n) { relay_contact_on(int(n)); }),
         SV_NO_STORE},
        {"relay_open", sv_get([] { return ~relay_word(0); }, [](uint32_t n) { relay_contact_off(int(n)); }),
         SV_NO_STORE},
        {"relay_close64", // these two take masks
         sv_get_array(2, relay_word,
                      [](int half, uint32_t contacts) { drive_relay_word(half, contacts, true); }),
         SV_NO_STORE},
        {"relay_open64",
         sv_get_array(
             2, [](int half) { return ~relay_word(half); },
             [](int half, uint32_t contacts) { drive_relay_word(half, contacts, false); }),
         SV_NO_STORE},
    });
    create_sysvars<SV_ZONES>({
        {"relay_follow_contact_val", relay_follow_contact_val, 0},
        {"relay_follow_msec", relay_follow_msec, 0},
        {"relay_follow_trigger", relay_follow_trigger, 0},
    });
}

void relay_contact_on(int contact) {
    relay_contact_put(contact, true);
}

void relay_contact_off(int contact) {
    relay_contact_put(contact, false);
}

void relay_contact_put(int contact, bool closed) {
    const mask64 allowed = relay_contacts.get();
    const mask64 wanted = contact < 0 ? allowed : allowed & mask64::only(contact);
    if (wanted.empty()) {
        log_printf(LOG_DEBUG, "MAIN: contact %d not enabled, relay_contacts = 0x%s\n", contact,
                   mask64_to_hex(allowed).c_str());
        return;
    }
    if (closed) {
        relay_close_mask.add(wanted);
    } else {
        relay_close_mask.remove(wanted);
    }
    switch_relays();
    sysvar_changed("relay_close_mask");
}
