// What scripts call of the unit: variables, contacts and relays, pictures, mail, and what tasks share.

#include "alarms/alarmio.h"
#include "alarms/sysevents.h"
#include "alarms/vmd.h"
#include "base/text.h"
#include "commands/filecommands.h"
#include "disks/device.h"
#include "fs/filesys.h"
#include "hub/sysvarlist.h"
#include "net/netmgr.h"
#include "recording/stills.h"
#include "reports/mail.h"
#include "script/memorywords.h"
#include "script/qnc/run.h"
#include "sound/messages.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <mutex>

namespace {

constexpr std::chrono::milliseconds A_MOMENT(100); // within which a run that has to end does so

uint32_t place(const host_value& value) {
    return uint32_t(value.number);
}

std::string text(script_run& run, const host_value& value) {
    return value.number ? run.memory.text(place(value)) : "";
}

void put_number(script_run& run, const host_value& to, uint32_t number) {
    memcpy(run.memory.at(place(to), 4), &number, 4);
}

// Ticks of 10 ms; below 0 for ever
std::chrono::milliseconds patience(const host_value& ticks) {
    return ticks.number < 0 ? script_run::FOR_EVER : std::chrono::milliseconds(10) * ticks.number;
}

// Variables. Those that scripts create lie in the memory that all of them see, and stay.

struct created_variable {
    void* storage;
    bool is_text;
    int size;
    int count;
    bool operator==(const created_variable&) const = default;
};

class text_storage : public sv_text_store {
  public:
    text_storage(void* first, int size, int count)
        : sv_text_store(static_cast<char*>(first), size_t(size), count) {}
};

// Other characters would break its line of the settings file, or make it another variable's.
bool can_name_variable(std::string_view name) {
    const auto is_wrong = [](char c) { return is_control(c) || c == ' ' || c == '=' || c == '['; };
    return !name.empty() && name.size() <= SV_LONGEST_NAME && name[0] != '#' &&
           std::ranges::none_of(name, is_wrong);
}

class creations {
  public:
    host_value create(int group, const std::string& name, bool is_text, int size, int count) {
        std::lock_guard guard(lock);
        const auto known = variables.find(name);
        if (known != variables.end()) { // of another run, or the same script once more
            created_variable same = {known->second.storage, is_text, size, count};
            return address(same == known->second ? same.storage : nullptr);
        }
        void* const storage = size >= 1 && count >= 1 && int64_t(size) * count <= LARGEST &&
                                      can_name_variable(name) && !find_sysvar(name)
                                  ? script_memory::take_shared(size_t(size) * size_t(count))
                                  : nullptr;
        std::string problem;
        if (!storage || !sysvar_add(group, row(name, storage, is_text, size, count), problem)) {
            return address(nullptr);
        }
        variables[name] = {storage, is_text, size, count};
        read_sysvar_from_disk(name.c_str()); // for a script that runs after the start
        return address(storage);
    }

  private:
    static constexpr int64_t LARGEST = 1 << 18;

    static host_value address(void* storage) {
        return host_address(script_memory::address_of_shared(storage));
    }

    static sv_row row(const std::string& name, void* storage, bool is_text, int size, int count) {
        if (is_text) {
            return {name, *new text_storage(storage, size, count)}; // as lasting as the variable
        }
        return {name, sv_storage(SV_INT, storage, count, count > 1)};
    }

    std::mutex lock;
    std::map<std::string, created_variable, less_without_case> variables;
};
creations& created = *new creations;

host_value getsysvar(script_run& run, const host_value* a, int) {
    std::string value;
    find_sysvar_value(text(run, a[0]).c_str(), value);
    run.memory.put_text(place(a[1]), value);
    return host_number(0);
}

// What scripts share by name: it lives as long as one of them holds it.

struct shared_bits {
    uint32_t bits = 0;
};
struct shared_count {
    int32_t count = 0;
};

template <class T> std::shared_ptr<T> shared_by_name(const std::string& name, const T& first) {
    static std::mutex& lock = *new std::mutex;
    static auto& known = *new std::map<std::string, std::weak_ptr<T>>;
    std::lock_guard guard(lock);
    std::shared_ptr<T> found = known[name].lock();
    if (!found) {
        std::erase_if(known, [](const auto& each) { return each.second.expired(); });
        found = std::make_shared<T>(first);
        known[name] = found;
    }
    return found;
}

host_value set_events(script_run& run, const host_value* a, int) {
    const auto group = run.find<shared_bits>(a[0].number);
    if (!group) {
        return host_number(-1);
    }
    script_run::change([&] { group->bits |= uint32_t(a[1].number); });
    return host_number(0);
}

host_value retrieve_events(script_run& run, const host_value* a, int) {
    const auto group = run.find<shared_bits>(a[0].number);
    if (!group) {
        return host_number(-1);
    }
    uint32_t came = 0;
    const bool any = run.wait(patience(a[3]), [&] {
        came = group->bits & uint32_t(a[1].number);
        group->bits &= ~came;
        return came != 0;
    });
    if (any || a[3].number == 0) {
        put_number(run, a[2], came);
    }
    return host_number(any || a[3].number == 0);
}

host_value obtain_semaphore(script_run& run, const host_value* a, int) {
    const auto semaphore = run.find<shared_count>(a[0].number);
    if (!semaphore) {
        return host_number(-1);
    }
    const bool obtained = run.wait(patience(a[1]), [&] {
        const bool is_free = semaphore->count > 0;
        semaphore->count -= is_free;
        return is_free;
    });
    return host_number(obtained ? 1 : a[1].number == 0 ? -1 : 0);
}

host_value release_semaphore(script_run& run, const host_value* a, int) {
    const auto semaphore = run.find<shared_count>(a[0].number);
    if (!semaphore) {
        return host_number(-1);
    }
    script_run::change([&] { semaphore->count++; });
    return host_number(0);
}

template <class T> host_value drop(script_run& run, const host_value* a, int) {
    return host_number(run.find<T>(a[0].number) && run.drop(a[0].number) ? 0 : -1);
}

host_value drive_info(script_run& run, const host_value* a, int) {
    volume_parameter asked = {.code = uint32_t(a[1].number)};
    return host_number(
        sys::path_ioctl(text(run, a[0]).c_str(), FS_GET_PARAMETER, &asked) == 0 ? int32_t(asked.value) : 0);
}

host_value sysevent_read_(script_run& run, const host_value* a, int) {
    sysevent_reader& reader = run.part<sysevent_reader>();
    const os_clock::time_point end = os_clock::now() + patience(a[1]);
    sysevent event;
    run.will_wait();
    while (!reader.take(event, std::clamp<os_clock::duration>(end - os_clock::now(), {}, A_MOMENT))) {
        if (os_clock::now() >= end || run.stop) {
            return host_number(-1);
        }
    }
    memcpy(run.memory.at(place(a[0]), sizeof event), &event, sizeof event);
    return host_number(0);
}

host_value send_mail_(script_run& run, const host_value* a, int) {
    const std::string file = text(run, a[3]);
    send_mail({.subject = text(run, a[1]),
               .text = text(run, a[2]),
               .attachment = file,
               .resolution = a[6].number,
               .recipients = text(run, a[0]),
               .as_file = a[4].number != 0,
               .aspect = a[5].number != 0});
    return host_number(0);
}

const host_function UNIT[] = {
    {"getsysvar", "pp", 'i', getsysvar},
    {"setsysvar", "pp", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(set_sysvar(text(run, a[0]).c_str(), text(run, a[1]).c_str()));
     }},
    {"create_sysvar_group", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(create_sysvar_group(text(run, a[0]).c_str()));
     }},
    {"sv_create_numeric", "ipi", 'n',
     [](script_run& run, const host_value* a, int) {
         return created.create(a[0].number, text(run, a[1]), false, 4, a[2].number);
     }},
    {"sv_create_string", "ipi", 's',
     [](script_run& run, const host_value* a, int) {
         return created.create(a[0].number, text(run, a[1]), true, a[2].number, 1);
     }},
    {"sv_create_string_array", "ipii", 's',
     [](script_run& run, const host_value* a, int) {
         return created.create(a[0].number, text(run, a[1]), true, a[2].number, a[3].number);
     }},
    {"create_events", "p", 'p',
     [](script_run& run, const host_value* a, int) {
         return host_address(uint32_t(run.keep(shared_by_name(text(run, a[0]), shared_bits()))));
     }},
    {"delete_events", "p", 'i', drop<shared_bits>},
    {"set_events", "pi", 'i', set_events},
    {"retrieve_events", "pipi", 'i', retrieve_events},
    {"create_semaphore", "pi", 'p',
     [](script_run& run, const host_value* a, int) {
         return host_address(uint32_t(run.keep(shared_by_name(text(run, a[0]), shared_count{a[1].number}))));
     }},
    {"delete_semaphore", "p", 'i', drop<shared_count>},
    {"obtain_semaphore", "pi", 'i', obtain_semaphore},
    {"release_semaphore", "p", 'i', release_semaphore},
    {"drive", "iii", 'i',
     [](script_run&, const host_value* a, int) {
         cbus_drive_output(a[0].number, a[1].number, a[2].number);
         return host_number(0);
     }},
    {"drive_pulse", "iiii", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(cbus_pulse_output(a[0].number, a[1].number, a[2].number != 0, a[3].number));
     }},
    {"drive_multiple", "ii", 'i',
     [](script_run&, const host_value* a, int) {
         cbus_write_outputs(a[0].number, uint16_t(a[1].number));
         return host_number(0);
     }},
    {"sense", "ii", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(cbus_read_input(a[0].number, a[1].number));
     }},
    {"sense_multiple", "i", 'i',
     [](script_run&, const host_value* a, int) { return host_number(cbus_read_inputs(a[0].number)); }},
    {"drive_info", "pi", 'i', drive_info},
    {"vmd_trigger", "ii", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(
             a[1].number == 0 || vmd_trigger({.camera = camera_number(a[0].number), .text = {}}) ? 0 : -1);
     }},
    {"sysevent_read", "pi", 'i', sysevent_read_},
    {"device_ready", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(net_device_ready(text(run, a[0])));
     }},
    {"nvread", "i", 'i',
     [](script_run&, const host_value* a, int) { return host_number(int32_t(memory_word(a[0].number))); }},
    {"nvwrite", "ii", 'i',
     [](script_run&, const host_value* a, int) {
         return host_number(set_memory_word(a[0].number, uint32_t(a[1].number)));
     }},
    {"record_alarm_pic", "ipppi", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(record_alarm_pic(a[0].number, text(run, a[1]), text(run, a[2]), text(run, a[3])));
     }},
    {"record_pic", "ipp", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(record_pic(a[0].number, text(run, a[1]), text(run, a[2])));
     }},
    {"record_stored_pic", "ipiip", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(
             record_stored_pic(a[0].number, text(run, a[1]), a[2].number, a[3].number, text(run, a[4])));
     }},
    {"delete_stored_pic", "p", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(delete_stored_pic(text(run, a[0])));
     }},
    {"file_copy", "ppi", 'i',
     [](script_run& run, const host_value* a, int) {
         run.will_wait();
         const script_run::opening owned(run);
         return host_number(file_copy_silent(text(run, a[0]), text(run, a[1])) ? 0 : -1);
     }},
    {"send_mail", "ppppiii", 'i', send_mail_},
    {"playaudfile", "pii", 'i',
     [](script_run& run, const host_value* a, int) {
         return host_number(audio_play_file(text(run, a[0]), a[1].number, a[2].number));
     }},
    // The unit has no display at its front, so these only answer.
    {"lcd_add_line", "ip", 'i', [](script_run&, const host_value*, int) { return host_number(-1); }},
    {"lcd_remove_line", "ii", 'i',
     [](script_run&, const host_value* a, int) { return host_number(a[1].number); }},
    {"lcd_update_disable", "i", 'i',
     [](script_run&, const host_value* a, int) { return host_number(a[0].number); }},
    {"lcd_update_line", "iip", 'i',
     [](script_run&, const host_value* a, int) { return host_number(a[1].number); }},
    {"lcd_update_override", "iip", 'i',
     [](script_run&, const host_value* a, int) { return host_number(a[1].number); }},
};

} // namespace

const host_functions UNIT_FUNCTIONS = {UNIT, std::size(UNIT)};
