// The unit's clock, variables, memory, lines and messages

#include "base/format.h"
#include "base/ip4.h"
#include "base/text.h"
#include "commands/mci.h"
#include "drivers/rtc.h"
#include "fs/fileapi.h"
#include "fs/filesys.h"
#include "hub/command.h"
#include "hub/config.h"
#include "hub/sysvarlist.h"
#include "net/line/dialup.h"
#include "net/netmgr.h"
#include "net/ping.h"
#include "os/timerfn.h"
#include "script/basic/consoleline.h"
#include "script/basic/interpreter.h"
#include "script/memorywords.h"
#include "store/protection.h"
#include "sysvars/clock.h"
#include "sysvars/forms.h"
#include "unit/eventlog.h"
#include "unit/restart.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <iterator>
#include <memory>

namespace {

using arguments = std::vector<basic_value>;

constexpr int32_t DAY = 86400;

int32_t local_now() {
    return time_current_secs() + safe_get_utc_offset();
}

void set_date(basic_interpreter& unit, basic_words& words) {
    const int32_t day = unit.integer(words), month = unit.operand(words), year = unit.operand(words) % 100;
    set_rtc_date(day, month, year < 70 ? 2000 + year : 1900 + year);
}

void set_time(basic_interpreter& unit, basic_words& words) {
    const int32_t first = unit.integer(words);
    if (words.accept(",")) {
        set_rtc_time(first, unit.integer(words), 0);
    } else {
        set_rtc_date_and_time(rtc_time_of(first));
    }
}

void set_zone(basic_interpreter& unit, basic_words& words) {
    const int32_t offset = unit.integer(words);
    std::string name = safe_get_locale();
    if (words.accept(",")) {
        const basic_value given = unit.evaluate(words);
        if (!given.is_text()) {
            basic_fail("in bas_alarmpic(): expected string for filename");
        }
        name = given.text();
    }
    time_set_utc_offset_and_locale(offset, name.c_str());
}

void set_variable(basic_interpreter& unit, basic_words& words) {
    const std::string name = unit.text(words);
    words.expect(",");
    if (set_sysvar(name.c_str(), std::string(str_trimmed(unit.evaluate(words).written())).c_str()) != 0) {
        basic_fail("\"" + name + "\" doesn't take this value");
    }
}

void list_variables(basic_interpreter& unit, basic_words&) {
    std::string text;
    for (const sysvar* variable : sysvar_list()) {
        if (variable->listed()) {
            text += variable->name + " = ";
            sysvar_append_value(*variable, sv_style::plain, text);
            text += "\n";
        }
    }
    unit.print(text);
}

void restart(basic_interpreter& unit, basic_words& words) {
    const int32_t code = words.at_end() ? int32_t(RESTART_BY_SCRIPT) : unit.integer(words);
    if (code != 101 && code != 104 && code != 105) {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
    system_restart(code);
}

void execute(basic_interpreter& unit, basic_words& words) {
    constexpr auto A_MOMENT = std::chrono::milliseconds(50); // most lines need no more
    const auto line = std::make_shared<console_line>(unit.text(words), unit.current().number >= 0);
    if (!line->has_ended(A_MOMENT)) {
        unit.wait(
            basic_waits::input, [line] { return line->has_ended({}); }, os_clock::duration::max());
    }
}

template <int BIT_VALUE> void set_bit(basic_interpreter& unit, basic_words& words) {
    std::shared_ptr<basic_variable> variable;
    basic_subscripts place;
    const int32_t before = unit.variable(words, &variable, &place).integer();
    const int32_t bit = unit.operand(words);
    if (bit < 0 || bit > 31 || variable->type != '%') {
        basic_fail(BASIC_OUT_OF_RANGE);
    }
    variable->at(place) = int32_t(BIT_VALUE ? uint32_t(before) | 1U << bit : uint32_t(before) & ~(1U << bit));
}

void modem(basic_interpreter& unit, basic_words& words) {
    const std::string link = unit.text(words);
    words.expect(",");
    const std::string command = unit.text(words);
    if (net_mdm_control(link, command, words.accept(",") && unit.integer(words) != 0) != 0) {
        basic_fail(BASIC_DEVICE_ERROR);
    }
}

void protect(basic_interpreter& unit, basic_words& words) {
    const int32_t start = unit.integer(words), count = unit.operand(words), until = unit.operand(words);
    if (fs_protect(start, start + count, until == 1 ? -1 : until) < 0) { // 1 stands for "for ever"
        basic_fail(BASIC_DEVICE_ERROR);
    }
}

void not_here(basic_interpreter&, basic_words&) {
    basic_fail(BASIC_NOT_HERE);
}

const basic_command SYSTEM[] = {
    {"DSET", set_date},
    {"TSET", set_time},
    {"SETZONE", set_zone},
    {"LOGGING",
     [](basic_interpreter& unit, basic_words& words) { errlog_logging(uint32_t(unit.integer(words))); }},
    {"VARSET", set_variable},
    {"SVARS", list_variables},
    {"SSET",
     [](basic_interpreter& unit, basic_words& words) {
         const int32_t number = unit.integer(words);
         if (set_memory_word(number, uint32_t(unit.operand(words))) != 0) {
             basic_fail(BASIC_OUT_OF_RANGE);
         }
     }},
    {"SYSBOOT", restart},
    {"SHUTDOWN",
     [](basic_interpreter& unit, basic_words& words) {
         const std::string reason = words.at_end() ? "" : " " + std::to_string(unit.integer(words));
         if (tn_cmd_run_line(("SHUTDOWN" + reason).c_str()) != 0) {
             basic_fail(BASIC_SYSTEM_COMMAND);
         }
     }},
    {"EXEC", execute},
    {"DFILE",
     [](basic_interpreter& unit, basic_words& words) {
         const std::string file = unit.text(words);
         if (dfile(file.c_str()) != 0) {
             basic_fail(strprintf(basic_error_text(BASIC_OPEN_FAILED), file.c_str()));
         }
     }},
    {"MODEM", modem},
    {"HANGUP", [](basic_interpreter& unit, basic_words& words) { net_ppp_hangup(unit.text(words)); }},
    {"PROTECT", protect},
    {"BSET", set_bit<1>},
    {"BCLR", set_bit<0>},
    {"ENGFILE", not_here},
    {"IOCTL", not_here},
    {"MDEBUG", not_here},
    {"RESPOND", not_here},
};

basic_value moment_text(int64_t seconds) {
    return utc_time_text(seconds, "%H:%M:%S on %m-%d-%Y");
}

basic_value julian(basic_interpreter&, arguments& given) {
    const int32_t now = time_current_secs(), local = local_now();
    switch (given.empty() ? 0 : given[0].integer()) {
    case 1:
        return now / 60;
    case 2:
        return now / 3600;
    case 3:
        return now / DAY;
    case 4:
        return local;
    case 5:
        return local / 60;
    case 6:
        return local / 3600;
    case 7:
        return local / DAY;
    default:
        return now;
    }
}

basic_value variable_text(basic_interpreter&, arguments& given) {
    std::string value;
    find_sysvar_value(given[0].text().c_str(), value);
    return value;
}

basic_value ping(basic_interpreter&, arguments& given) {
    constexpr int TICKS = 100;
    const uint64_t begin = timerfn_now64();
    return ping_remote(given[0].text().c_str(), 1, 0, TICKS, nullptr, false) > 0
               ? int32_t(timerfn_now64() - begin)
               : -1;
}

basic_value volume_fact(basic_interpreter&, arguments& given) {
    volume_parameter asked = {.code = uint32_t(given[1].integer())};
    return sys::path_ioctl(given[0].text().c_str(), FS_GET_PARAMETER, &asked) == 0 ? int32_t(asked.value) : 0;
}

basic_device& open_device(basic_interpreter& unit, const basic_value& number) {
    basic_device& device = unit.devices.at(number.integer());
    if (!device.stream) {
        basic_fail(BASIC_BAD_DEVICE);
    }
    return device;
}

basic_value at_end(basic_interpreter& unit, arguments& given) {
    if (const auto& lines = unit.devices.at(given[0].integer()).lines) {
        return basic_value::truth(lines->has_nothing_now());
    }
    FILE* const stream = open_device(unit, given[0]).stream.get();
    const int next = fgetc(stream);
    if (next != EOF) {
        ungetc(next, stream);
    }
    return basic_value::truth(next == EOF);
}

basic_value length(basic_interpreter& unit, arguments& given) {
    FILE* const stream = open_device(unit, given[0]).stream.get();
    const long before = ftell(stream);
    fseek(stream, 0, SEEK_END);
    const long size = ftell(stream);
    fseek(stream, before, SEEK_SET);
    return int32_t(std::min<long>(size, INT32_MAX));
}

basic_value location(basic_interpreter& unit, arguments& given) {
    basic_device& device = open_device(unit, given[0]);
    const long place = ftell(device.stream.get());
    return int32_t(device.record.empty() ? place : place / long(device.record.size()));
}

std::string port_address(const std::string& name) {
    uint32_t address = 0;
    return net_link_addr_get(name, address) ? ip4_text(address) : "";
}

const basic_function FUNCTIONS[] = {
    {"BASERR$", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value(std::string(basic_error_text(given[0].integer())));
     }},
    {"BASVER$", 0, 0, [](basic_interpreter&, arguments&) { return basic_value(std::string(BASIC_VERSION)); }},
    {"DATE$", 0, 0,
     [](basic_interpreter&, arguments&) { return basic_value(utc_time_text(local_now(), "%m-%d-%Y")); }},
    {"TIME$", 0, 0,
     [](basic_interpreter&, arguments&) { return basic_value(utc_time_text(local_now(), "%H:%M:%S")); }},
    {"TIMESTR$", 1, 1,
     [](basic_interpreter&, arguments& given) {
         const int64_t moment = given[0].integer();
         return moment_text(moment + utc_offset_at(moment));
     }},
    {"GMTSTR$", 1, 1, [](basic_interpreter&, arguments& given) { return moment_text(given[0].integer()); }},
    {"DAY", 0, 0,
     [](basic_interpreter&, arguments&) { return basic_value((local_now() / DAY + 4) % 7); }}, // Sunday: 0
    {"TIMER", 0, 0, [](basic_interpreter&, arguments&) { return basic_value(local_now() % DAY); }},
    {"JULIAN", 0, 1, julian},
    {"TDIFF", 0, 0, [](basic_interpreter&, arguments&) { return basic_value(safe_get_utc_offset()); }},
    {"DRIVEINFO", 2, 2, volume_fact},
    {"ENVIRON$", 0, 1, [](basic_interpreter&, arguments&) { return basic_value(std::string()); }},
    {"IOCTL$", 0, 1, [](basic_interpreter&, arguments&) { return basic_value(std::string()); }},
    {"EOF", 1, 1, at_end},
    {"LOC", 1, 1, location},
    {"LOF", 1, 1, length},
    {"ERL", 0, 0, [](basic_interpreter& unit, arguments&) { return basic_value(unit.last_error_line); }},
    {"ERR", 0, 0, [](basic_interpreter& unit, arguments&) { return basic_value(unit.last_error); }},
    {"MCI$", 1, 1,
     [](basic_interpreter&, arguments& given) { return basic_value(mci_ask(given[0].text()).text); }},
    {"MEMORY", 0, 0, [](basic_interpreter& unit, arguments&) { return basic_value(unit.variables.room()); }},
    {"PING", 1, 1, ping},
    {"PORTIP$", 1, 1,
     [](basic_interpreter&, arguments& given) { return basic_value(port_address(given[0].text())); }},
    {"PSTAT$", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value(std::string(net_device_ready(given[0].text()) == 1 ? "UP" : "DOWN"));
     }},
    {"PROCESS", 0, 0, [](basic_interpreter& unit, arguments&) { return basic_value(unit.current().number); }},
    {"SGET", 1, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value(int32_t(memory_word(given[0].integer())));
     }},
    {"SYSERR$", 0, 1,
     [](basic_interpreter&, arguments& given) {
         return basic_value(std::string(sys::error_text(given.empty() ? sys::error() : given[0].integer())));
     }},
    {"SYSVER$", 0, 0,
     [](basic_interpreter&, arguments&) { return basic_value(config.product_name + " " + config.version); }},
    {"VARGET$", 1, 1, variable_text},
};

} // namespace

const basic_table<basic_command> SYSTEM_COMMANDS = {SYSTEM, std::size(SYSTEM)};
const basic_table<basic_function> SYSTEM_FUNCTIONS = {FUNCTIONS, std::size(FUNCTIONS)};
