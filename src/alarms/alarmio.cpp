#include "alarms/alarmio.h"

#include "base/number.h"
#include "board/chips/contacts.h"
#include "bus/busdevices.h"
#include "bus/ioboard.h"
#include "commands/mci.h"
#include "drivers/systemboard.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "sysvars/shared.h"
#include "unit/relays.h"
#include "unit/zoneinputs.h"
#include "video/levels.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <mutex>
#include <optional>
#include <span>

notice<int, int, bool> input_changed("input changed");
notice<int, int> own_tone_wanted("own tone wanted");
notice<int, int> own_message_wanted("own message wanted");

namespace {

constexpr int BITS = 16;

enum module_number : int {
    CONTACTS = 1,
    BEEPER = 2,
    TAMPER_ONLY = 13,
    CONTRAST = 14,
    OWNERS_WORD = 15,
    FIRST_BUS_INPUT = 96,
    LAST_BUS_INPUT = 111,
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

std::atomic<int32_t> alm_address;
std::atomic<int32_t> alm_sense; // a bit for each contact that is wired with end-of-line resistors
std::atomic<int32_t> alm_test;

sv_array<int32_t, VIRTUAL_MODULES> virtual_points;
sv_array<int32_t, VIRTUAL_MODULES> virtual_changes;

struct pulse {
    os_clock::time_point end;
    bool then;
};
std::array<std::optional<pulse>, BITS> pulses;
soon_task& pulse_task = *new soon_task;

os_clock::time_point started;

uint32_t bit_mask(int bit, int bits = BITS) {
    return bit >= 0 && bit < bits ? uint32_t(1) << bit : 0;
}

// The unit's own contacts, and its owner's word

input_word* inputs_of(int module) {
    return module == CONTACTS ? &alarms : module == OWNERS_WORD ? &owners_word : &tampers;
}

// Contacts that may tell of tampering; the others have no resistors to tell it by.
uint32_t readable(const input_word& word) {
    return &word == &tampers ? uint32_t(alm_sense) & config.end_of_line.low : UINT32_MAX;
}

int read_own(int module, int bit) {
    std::lock_guard guard(lock);
    const input_word& word = *inputs_of(module);
    return (word.active & readable(word) & bit_mask(bit)) != 0;
}

int take_own_change(int module, int bit) {
    std::lock_guard guard(lock);
    input_word& word = *inputs_of(module);
    const uint32_t changed = word.changed & readable(word) & bit_mask(bit);
    word.changed &= ~changed;
    return changed != 0;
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
        input_changed.tell(CONTACTS, contact - 1, state.alarm);
    }
    if (alarm_changed || tamper_changed) {
        log_printf(LOG_DEBUG, "ALARM_DRV: input %d alarm=%d, tamper=%d\n", contact - 1, state.alarm,
                   state.tamper);
        zones_evaluate();
    }
}

void drive_relay(int, int bit, int on) {
    if (bit >= 0 && bit < config.relays) {
        relay_contact_put(bit + 1, on);
    }
}

void write_relays(int, uint16_t word) {
    for (int bit = 0; bit < config.relays; ++bit) {
        drive_relay(CONTACTS, bit, word >> bit & 1);
    }
}

void drive_owners_word(int, int bit, int on) {
    std::unique_lock guard(lock);
    const bool changed = bit_mask(bit) && owners_word.put(bit_mask(bit), on);
    guard.unlock();
    if (changed) {
        zones_evaluate();
    }
}

void write_owners_word(int, uint16_t word) {
    std::unique_lock guard(lock);
    const uint32_t changed = owners_word.active ^ word;
    owners_word.changed |= changed;
    owners_word.active = word;
    guard.unlock();
    if (changed != 0) {
        zones_evaluate();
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

// Virtual modules

size_t virtual_index(int module) {
    return size_t(module - FIRST_VIRTUAL);
}

int read_virtual(int module, int bit) {
    return virtual_points[virtual_index(module)] & int32_t(bit_mask(bit, 32));
}

int take_virtual_change(int module, int bit) {
    const auto mask = int32_t(bit_mask(bit));
    return virtual_changes[virtual_index(module)].fetch_and(~mask) & mask;
}

void drive_virtual(int module, int bit, int on) {
    const auto mask = int32_t(bit_mask(bit, 32));
    std::atomic<int32_t>& points = virtual_points[virtual_index(module)];
    const int32_t before = on ? points.fetch_or(mask) : points.fetch_and(~mask);
    if (((before & mask) != 0) != (on != 0) && mask != 0) {
        virtual_changes[virtual_index(module)] |= mask;
        sysvar_changed("vcam_module_sense");
    }
}

// Devices on the peripheral bus, whose inputs are active when they are 0. One that has gone is an alarm; one
// that has not been heard yet becomes one when the bus has had time to find it.
int read_bus_input(int module, int bit) {
    constexpr auto SETTLING = std::chrono::minutes(2);
    const auto mask = int(bit_mask(bit));
    const cbus_device device = cbus_get_device(module);
    if (device.online && device.reported) {
        return ~device.inputs & mask;
    }
    const bool has_gone = device.type != 0 && !device.online;
    return has_gone || os_clock::now() - started > SETTLING ? mask : -1;
}

int take_bus_change(int module, int bit) {
    return cbus_take_input_changes(module, uint16_t(bit_mask(bit)));
}

void drive_bus_output(int module, int bit, int on) {
    cbus_io_drive_output(module, bit, on);
}

void tell_inputs(const bus_inputs& module) {
    for (int bit = 0; bit < BITS; ++bit) {
        if (module.changed >> bit & 1) {
            input_changed.tell(module.address, bit, module.inputs >> bit & 1);
        }
    }
}

void bus_module_changed(const bus_inputs& module) {
    if (module.address >= FIRST_BUS_INPUT && module.address <= LAST_BUS_INPUT) {
        tell_inputs(module);
    }
}

void board_module_changed(bus_inputs module) {
    constexpr uint16_t ALARMS = 0xFF; // then the same contacts' tampers
    module.changed &= ALARMS;
    tell_inputs(module);
    zones_evaluate();
}

struct module_kind {
    int first, last;
    int (*read)(int module, int bit) = nullptr;
    int (*take_change)(int module, int bit) = nullptr;
    void (*drive)(int module, int bit, int state) = nullptr;
    void (*write)(int module, uint16_t word) = nullptr;
};
constexpr module_kind kinds[] = {
    {CONTACTS, CONTACTS, read_own, take_own_change, drive_relay, write_relays},
    {BEEPER, BEEPER, nullptr, nullptr, [](int, int, int on) { beeper_set(on); },
     [](int, uint16_t word) { beeper_set(word & 1); }},
    {IO_BOARD_FIRST, IO_BOARD_LAST, comms_sense, comms_changed, comms_drive, comms_write_outputs},
    {CONTRAST, CONTRAST, [](int, int index) { return int(safe_contrast_alarm(camera_number::at(index))); },
     [](int, int index) { return int(safe_update_contrast_alarm(camera_number::at(index))); },
     [](int, int output, int on) { safe_set_soft_output(output, on); }},
    {OWNERS_WORD, OWNERS_WORD, read_own, take_own_change, drive_owners_word, write_owners_word},
    {FIRST_BUS_INPUT, LAST_BUS_INPUT, read_bus_input, take_bus_change},
    {160, 161, nullptr, nullptr, drive_bus_output},
    {FIRST_VIRTUAL, FIRST_VIRTUAL + VIRTUAL_MODULES - 1, read_virtual, take_virtual_change, drive_virtual},
    {TAMPER + CONTACTS, TAMPER + CONTACTS, read_own, take_own_change},
    {TAMPER + IO_BOARD_FIRST, TAMPER + IO_BOARD_LAST,
     [](int module, int bit) { return comms_tamper(module - TAMPER, bit); },
     [](int module, int bit) { return comms_tamper_changed(module - TAMPER, bit); }},
    {TAMPER + TAMPER_ONLY, TAMPER + TAMPER_ONLY, read_own, take_own_change},
};

// A system board stands for the I/O board: its banks are the unit's own contacts.
constexpr int FIRST_BANK = 4, LAST_BANK = 6;
int contact_of_bank(int bank, int bit) {
    return bit >= 0 && bit < 8 ? 8 * (bank - FIRST_BANK) + bit : -1;
}
constexpr module_kind on_system_board[] = {
    {3, 3, nullptr, nullptr, drive_relay, write_relays},
    {FIRST_BANK, LAST_BANK, [](int bank, int bit) { return read_own(CONTACTS, contact_of_bank(bank, bit)); },
     [](int bank, int bit) { return take_own_change(CONTACTS, contact_of_bank(bank, bit)); }},
    {TAMPER + FIRST_BANK, TAMPER + LAST_BANK,
     [](int bank, int bit) { return read_own(TAMPER_ONLY, contact_of_bank(bank - TAMPER, bit)); },
     [](int bank, int bit) { return take_own_change(TAMPER_ONLY, contact_of_bank(bank - TAMPER, bit)); }},
    {7, 7, nullptr, nullptr, [](int, int tone, int volume) { own_tone_wanted.tell(tone, volume); }},
    {8, 8, [](int, int) { return -1; }, nullptr,
     [](int, int message, int volume) { own_message_wanted.tell(message, volume); }},
    {9, 9, [](int, int input) { return e3sp_read_stu_input(input); }, nullptr,
     [](int, int output, int on) { e3sp_set_stu_output(output, on); }},
    {10, 10, nullptr, nullptr, [](int, int output, int on) { e3sp_set_aux_output(output, on); }},
    {11, 11, [](int, int input) { return e3sp_get_input(input); },
     [](int, int input) { return e3sp_input_changed(input); }},
};

const module_kind* find_kind(std::span<const module_kind> table, int module) {
    const auto found = std::ranges::find_if(
        table, [module](const module_kind& kind) { return module >= kind.first && module <= kind.last; });
    return found == table.end() ? nullptr : &*found;
}

const module_kind& kind_of(int module) {
    static constexpr module_kind nothing = {};
    const module_kind* const on_board = config.system_board ? find_kind(on_system_board, module) : nullptr;
    const module_kind* const found = on_board ? on_board : find_kind(kinds, module);
    return found ? *found : nothing;
}

// REL_DRIVE, for the first two relays
int drive_relay_message(const mci_message& message) {
    int numbers[2];
    for (int i = 0; i < 2; ++i) {
        const auto text = mci_get_field(message, size_t(i) + 2);
        if (!text) {
            return mci_missing(i + 1);
        }
        const auto number = leading_number(*text);
        if (!number || *number < 1 - i || *number > 2 - i) {
            return mci_invalid(i + 1);
        }
        numbers[i] = *number;
    }
    relay_contact_put(numbers[0], numbers[1]);
    return mci_ok();
}

} // namespace

void alarm_io_init() {
    create_sysvars<SV_SYSTEM>({
        {"alm_address", alm_address, 0},
        {"alm_sense", alm_sense, 0, zones_evaluate},
        {"alm_test", alm_test, 0, SV_NO_STORE},
    });
    create_sysvars<SV_ALARMS>({
        {"vcam_module_sense", virtual_points, SV_NO_STORE},
        {"vcam_module_changed", virtual_changes, SV_NO_STORE},
        {"alm_contacts", sv_get([] { return uint32_t(config.contacts); }), SV_NO_STORE},
    });
    if (config.contacts > 0) {
        create_sysvar(SV_ALARMS,
                      {"virtual_cbus",
                       sv_get([] { return uint32_t(cbus_read_inputs(OWNERS_WORD)); },
                              [](uint32_t word) { write_owners_word(OWNERS_WORD, uint16_t(word)); }),
                       SV_NO_STORE});
    }
    if (config.relays > 0) {
        mci_add(mci_table::main, {{"REL_DRIVE", drive_relay_message}});
    }
    started = os_clock::now();
    bus_inputs_changed.listen(bus_module_changed);
    io_board_inputs_changed.listen(board_module_changed);
    pulse_task.start("CBUS_PULSE", end_pulses);
    contacts_watch(contact_changed);
}

int cbus_read_input(int module, int bit) {
    const auto read = kind_of(module).read;
    return read ? read(module, bit) : 0;
}

int cbus_read_changed(int module, int bit) {
    const auto take_change = kind_of(module).take_change;
    return take_change ? take_change(module, bit) : 0;
}

int cbus_read_inputs(int module) {
    if (module >= FIRST_BUS_INPUT && module < FIRST_BUS_INPUT + 32) {
        const cbus_device device = cbus_get_device(module);
        return device.reported ? device.inputs : -1;
    }
    if (module / TAMPER > 1 || module % TAMPER < CONTACTS || module % TAMPER > OWNERS_WORD) {
        return -1;
    }
    int word = 0;
    for (int bit = 0; bit < BITS; ++bit) {
        const int input = cbus_read_input(module, bit);
        if (input < 0) {
            return -1;
        }
        word |= input ? 1 << bit : 0;
    }
    return word;
}

void cbus_drive_output(int module, int bit, int state) {
    if (const auto drive = kind_of(module).drive) {
        drive(module, bit, state);
    }
}

void cbus_write_outputs(int module, uint16_t word) {
    if (module > OWNERS_WORD) {
        cbus_io_write_outputs(module, word);
    } else if (const auto write = kind_of(module).write) {
        write(module, word);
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
