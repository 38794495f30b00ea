#include "alarms/alarmio.h"

#include "board/chips/contacts.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/unitvars.h"
#include "unit/sysevent.h"
#include "unit/zoneinputs.h"

#include <array>
#include <mutex>
#include <optional>

namespace {

constexpr int BITS = 16;

enum module_number : int {
    CONTACTS = 1,
    BEEPER = 2,
    TAMPER_ONLY = 13,
    OWNERS_WORD = 15,
    FIRST_VIRTUAL = 223,
    TAMPER = 1000, // added to the number of the module whose inputs are watched
};
constexpr int VIRTUAL_MODULES = 32;

struct input_word {
    uint32_t active = 0;
    uint32_t changed = 0;

    bool put(uint32_t bit, bool on) {
        if (((active & bit) != 0) == on) {
            return false;
        }
        active ^= bit;
        changed |= bit;
        return true;
    }
};

std::mutex lock;
input_word alarms;
input_word tampers; // of all contacts, however they are wired
input_word owners_word;

sv_array<int32_t, VIRTUAL_MODULES> virtual_points;
sv_array<int32_t, VIRTUAL_MODULES> virtual_changes;

struct pulse {
    os_clock::time_point end;
    bool then;
};
std::array<std::optional<pulse>, BITS> pulses;
soon_task& pulse_task = *new soon_task;

uint32_t bit_mask(int bit, int bits = BITS) {
    return bit >= 0 && bit < bits ? uint32_t(1) << bit : 0;
}

std::optional<size_t> virtual_module(int module) {
    const int index = module - FIRST_VIRTUAL;
    return index >= 0 && index < VIRTUAL_MODULES ? std::optional(size_t(index)) : std::nullopt;
}

input_word* inputs_of(int module) {
    switch (module) {
    case CONTACTS:
        return &alarms;
    case OWNERS_WORD:
        return &owners_word;
    case TAMPER + CONTACTS:
    case TAMPER + TAMPER_ONLY:
        return &tampers;
    default:
        return nullptr;
    }
}

// Contacts that may tell of tampering; the others have no resistors to tell it by.
uint32_t readable(const input_word& word) {
    return &word == &tampers ? uint32_t(unit.alm_sense) & config.end_of_line.low : UINT32_MAX;
}

void contact_changed(int contact, contact_state state) {
    const uint32_t bit = bit_mask(contact - 1);
    bool alarm_changed, tamper_changed;
    {
        std::lock_guard guard(lock);
        alarm_changed = alarms.put(bit, state.alarm);
        tamper_changed = tampers.put(bit, state.tamper);
    }
    if (alarm_changed) {
        sysevent_post(0, CONTACTS, uint32_t(contact - 1), state.alarm);
    }
    if (alarm_changed || tamper_changed) {
        log_printf(LOG_DEBUG, "ALARM_DRV: input %d alarm=%d, tamper=%d\n", contact - 1, state.alarm,
                   state.tamper);
        zones_evaluate();
    }
}

void drive_relay(int bit, bool on) {
    if (bit >= 0 && bit < config.relays) {
        on ? relay_contact_on(bit + 1) : relay_contact_off(bit + 1);
    }
}

void drive_virtual(size_t module, int bit, bool on) {
    const auto mask = int32_t(bit_mask(bit, 32));
    const int32_t before =
        on ? virtual_points[module].fetch_or(mask) : virtual_points[module].fetch_and(~mask);
    if (((before & mask) != 0) != on && mask != 0) {
        virtual_changes[module] |= mask;
        sysvar_changed("vcam_module_sense");
    }
}

// Returns when the next one ends.
soon_task::duration end_pulses() {
    bool changed = false;
    auto next = soon_task::DONE;
    {
        std::lock_guard guard(lock);
        const auto now = os_clock::now();
        for (int bit = 0; bit < BITS; ++bit) {
            std::optional<pulse>& running = pulses[size_t(bit)];
            if (running && running->end <= now) {
                changed |= owners_word.put(bit_mask(bit), running->then);
                running.reset();
            } else if (running) {
                next = std::min(next, std::chrono::ceil<soon_task::duration>(running->end - now));
            }
        }
    }
    if (changed) {
        zones_evaluate();
    }
    return next;
}

void write_owners_word(uint32_t word) {
    std::lock_guard guard(lock);
    owners_word.changed |= owners_word.active ^ uint16_t(word);
    owners_word.active = uint16_t(word);
}

} // namespace

void alarm_io_init() {
    create_sysvars<SV_ALARMS>({
        {"vcam_module_sense", virtual_points, SV_NO_STORE},
        {"vcam_module_changed", virtual_changes, SV_NO_STORE},
        {"alm_contacts", sv_get([] { return uint32_t(config.contacts); }), SV_NO_STORE},
    });
    if (config.contacts > 0) {
        create_sysvar(SV_ALARMS,
                      {"virtual_cbus",
                       sv_get([] { return uint32_t(cbus_read_inputs(OWNERS_WORD)); }, write_owners_word),
                       SV_NO_STORE});
    }
    pulse_task.start("CBUS_PULSE", end_pulses);
    contacts_watch(contact_changed);
}

int cbus_read_input(int module, int bit) {
    if (const auto index = virtual_module(module)) {
        return virtual_points[*index] & int32_t(bit_mask(bit, 32));
    }
    std::lock_guard guard(lock);
    const input_word* word = inputs_of(module);
    return word && (word->active & readable(*word) & bit_mask(bit)) != 0;
}

int cbus_read_changed(int module, int bit) {
    if (const auto index = virtual_module(module)) {
        const auto mask = int32_t(bit_mask(bit));
        return virtual_changes[*index].fetch_and(~mask) & mask;
    }
    std::lock_guard guard(lock);
    input_word* word = inputs_of(module);
    const uint32_t changed = word ? word->changed & readable(*word) & bit_mask(bit) : 0;
    if (changed) {
        word->changed &= ~changed;
    }
    return changed != 0;
}

int cbus_read_inputs(int module) {
    std::lock_guard guard(lock);
    const input_word* word = inputs_of(module);
    const bool is_there = module % TAMPER >= 1 && module % TAMPER <= OWNERS_WORD && module / TAMPER <= 1;
    return word ? int(word->active & readable(*word) & 0xFFFF) : is_there ? 0 : -1;
}

void cbus_drive_output(int module, int bit, bool on) {
    if (const auto index = virtual_module(module)) {
        drive_virtual(*index, bit, on);
    } else if (module == CONTACTS) {
        drive_relay(bit, on);
    } else if (module == BEEPER) {
        beeper_set(on);
    } else if (module == OWNERS_WORD) {
        bool changed;
        {
            std::lock_guard guard(lock);
            changed = bit_mask(bit) && owners_word.put(bit_mask(bit), on);
        }
        if (changed) {
            zones_evaluate();
        }
    }
}

void cbus_write_outputs(int module, uint16_t word) {
    if (module == OWNERS_WORD) {
        write_owners_word(word);
        return;
    }
    if (module == BEEPER) {
        beeper_set(word & 1);
        return;
    }
    for (int bit = 0; module == CONTACTS && bit < config.relays; ++bit) {
        drive_relay(bit, word & bit_mask(bit));
    }
}

int cbus_pulse_output(int module, int bit, bool on, int ms) {
    if (module != OWNERS_WORD || bit_mask(bit) == 0) {
        return -1;
    }
    bool changed;
    {
        std::lock_guard guard(lock);
        changed = owners_word.put(bit_mask(bit), on);
        pulses[size_t(bit)].reset();
        if (ms > 0) {
            pulses[size_t(bit)] = pulse{os_clock::now() + std::chrono::milliseconds(ms), !on};
        }
    }
    if (ms > 0) {
        log_printf(LOG_DEBUG, "CBUS_LIB: pulse extend to %d mS\n", ms);
        pulse_task.run_within(std::chrono::milliseconds(ms));
    }
    if (changed) {
        zones_evaluate();
    }
    return ms > 0;
}
