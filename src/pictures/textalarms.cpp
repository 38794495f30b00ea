#include "pictures/textalarms.h"

#include "base/text.h"
#include "base/utf8.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "pictures/textmatch.h"
#include "unit/eeprom.h"
#include "unit/events.h"
#include "unit/zoneinputs.h"

#include <algorithm>
#include <array>

namespace {

constexpr size_t INPUTS = 32;
constexpr size_t KEYWORDS = 32;
constexpr int NONE = -1;

enum trigger : uint32_t { TRIGGER_NEVER = 0, TRIGGER_ALWAYS = 2 }; // others: by keywords

sv_text<21, KEYWORDS> keywords;
sv_text<17, KEYWORDS> key_values;
sv_text<123> archive_exceptions;
sv_array<uint32_t, 2 * KEYWORDS> keyword_channels; // two words for each, the lower first
sv_array<uint32_t, KEYWORDS> operands;
sv_array<uint32_t, KEYWORDS> links;
sv_array<int32_t, INPUTS> pulse_seconds;
sv_array<uint32_t, INPUTS> triggers;
sv_array<uint32_t, INPUTS> actions;

std::mutex inputs_lock;
mask64 set_inputs;
std::array<os_clock::time_point, INPUTS> set_until;

bool applies(size_t keyword, int channel) {
    return config.text_conditions ||
           mask64(keyword_channels[2 * keyword], keyword_channels[2 * keyword + 1]).has(channel + 1);
}

int text_keyword_match(int channel, std::string_view line) {
    for (size_t keyword = 0; keyword < KEYWORDS; ++keyword) {
        const std::string pattern = keywords.get(int(keyword));
        if (!pattern.empty() && applies(keyword, channel) &&
            text_wildcard_match(line, pattern) != line.npos) {
            log_printf(LOG_DEBUG, "ADDTEXT: Alarm keyword match on keyword %s.\n", pattern.c_str());
            return int(keyword);
        }
    }
    return NONE;
}

bool text_keyval_check(int keyword, std::string_view line) {
    log_printf(LOG_DEBUG, "ADDTEXT: Alarm keyword match on keyword %s - now trying numerical exception.\n",
               keywords.get(keyword).c_str());
    const std::string value = key_values.get(keyword);
    if (value.empty() || !text_compare_value(line, value, int(operands[size_t(keyword)]))) {
        return false;
    }
    log_printf(LOG_DEBUG, "ADDTEXT: Alarm keyword/keyval match for keyword_id %d\n", keyword);
    return true;
}

void set_input(int input) {
    // The shortest lasts until the zones have seen it.
    const auto pulse = std::chrono::seconds(std::max(pulse_seconds[size_t(input)].load(), 1));
    std::unique_lock guard(inputs_lock);
    set_until[size_t(input)] = os_clock::now() + pulse;
    if (set_inputs.has(input + 1)) {
        return;
    }
    log_printf(LOG_DEBUG, "ADDTEXT: Setting text zone input for channel %d.\n", input + 1);
    set_inputs.add(input + 1);
    guard.unlock();
    zones_evaluate();
}

void add_event(int channel, int input, std::string_view line) {
    event_entry entry = {};
    entry.camera = uint32_t(channel + 1);
    const auto begin = std::ranges::find_if(line, [](char c) { return uint8_t(c) > ' '; });
    const auto end = std::find_if(begin, line.end(), [](char c) { return uint8_t(c) < ' '; });
    set_field(entry.text, utf8_cut({begin, end}, sizeof entry.text - 1));
    entry.sub_number = uint32_t(input + 1);
    entry.type = EVENT_TEXT;
    entry.after = 1;
    entry.status = EVENT_CLOSED;
    dbase_add_entry(entry);
}

} // namespace

void text_alarms_init() {
    create_sysvars<SV_TEXT>({
        {"ti_keywords", keywords},
        {"ti_status", keyword_channels},
        {"ti_pulse_ext", pulse_seconds},
        {"ti_alarm_trigger", triggers},
        {"ti_actions", actions},
    });
    if (config.text_conditions) {
        create_sysvars<SV_TEXT>({
            {"ti_keyvals", key_values},
            {"ti_operands", operands},
            {"ti_links", links},
            {"ti_arch_excep", archive_exceptions},
        });
    }
}

bool text_event_wanted(int channel) {
    return channel >= 0 && size_t(channel) < INPUTS && actions[size_t(channel)] & 1;
}

void text_keyword_alarm(int channel, std::string_view line) {
    if (channel < 0 || size_t(channel) >= INPUTS || triggers[size_t(channel)] == TRIGGER_NEVER ||
        std::ranges::none_of(line, [](char c) { return uint8_t(c) > ' '; })) {
        return;
    }
    int linked = NONE;
    if (triggers[size_t(channel)] != TRIGGER_ALWAYS) {
        const int keyword = text_keyword_match(channel, line);
        if (keyword == NONE || (config.text_conditions && !text_keyval_check(keyword, line))) {
            return;
        }
        const uint32_t link = config.text_conditions ? links[size_t(keyword)].load() : 0;
        linked = link <= INPUTS ? int(link) - 1 : NONE;
    }
    set_input(linked == NONE ? channel : linked);
    if (text_event_wanted(channel)) {
        add_event(channel, config.text_conditions ? linked : channel, line);
    }
}

bool text_alarms_expire() {
    std::unique_lock guard(inputs_lock);
    const mask64 before = set_inputs;
    for (size_t input = 0; input < INPUTS; ++input) {
        if (set_until[input] <= os_clock::now()) {
            set_inputs.remove(int(input) + 1);
        }
    }
    const mask64 left = set_inputs;
    guard.unlock();
    if (left != before) {
        log_printf(LOG_DEBUG, "ADDTEXT: Clearing text zone input.\n");
        zones_evaluate();
    }
    return !left.empty();
}

mask64 text_zone_inputs() {
    std::lock_guard guard(inputs_lock);
    return set_inputs;
}
