#include "reports/sms.h"

#include "base/text.h"
#include "fs/wholefile.h"
#include "os/log.h"
#include "sysvars/shared.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <atomic>
#include <utility>

std::atomic<int32_t> sms_enable;
sv_text<128> sms_dest_url;

namespace {

sv_text<32> sms_destination;

constexpr uint32_t FOR_PEOPLE = 0x100; // in "sms_enable"
constexpr size_t LONGEST_TEXT = 159;

std::string no_position(bool for_people) {
    return for_people ? "" : "&&&&&";
}
std::atomic<std::string (*)(bool)> position_text = no_position;

// What would end the line or begin a new field
std::string field(std::string text, char separator) {
    std::ranges::replace_if(
        text, [=](char c) { return is_control(c) || c == separator; }, ' ');
    return text;
}

} // namespace

void sms_settings_init() {
    create_sysvars<SV_SYSTEM>({
        {"sms_dest_url", sms_dest_url},
        {"sms_destination", sms_destination},
        {"sms_enable", sms_enable, 0},
    });
}

bool sms_wanted(sms_cause cause) {
    return has_feature(FEATURE_SMS) && uint32_t(sms_enable) & cause;
}

bool sms_for_people() {
    return uint32_t(sms_enable) & FOR_PEOPLE;
}

void sms_send(std::string_view text, std::string receiver) {
    if (receiver.empty()) {
        receiver = sms_destination.get();
    }
    if (receiver.empty()) {
        receiver = sms_dest_url.get();
    }
    if (receiver.empty()) {
        log_printf(LOG_DEBUG, "SMS: sms destination not set\n");
        return;
    }
    const std::string line = receiver + "," + std::string(text.substr(0, LONGEST_TEXT)) + "\n";
    if (!write_whole_file("/tool/pipe/sms_msg", line)) {
        log_printf(LOG_DEBUG, "SMS: failed to open SMS pipe\n");
    }
}

void sms_report(std::string_view event, const std::vector<std::string>& details, std::string receiver) {
    const bool for_people = sms_for_people();
    const char separator = for_people ? ',' : '&';
    const int32_t now = time_current_secs();
    const std::string site = field(safe_get_site_id(), separator);
    std::string text(event);
    text += for_people ? ", " + site + ", " + local_time_text(now, "%c") + " " + utc_offset_text()
                       : "?" + site + "&" + std::to_string(now);
    text += sms_position();
    for (const std::string& detail : details) {
        text += separator + field(detail, separator);
    }
    sms_send(text, std::move(receiver));
}

std::string sms_position() {
    return position_text.load()(sms_for_people());
}

void sms_position_hook_set(std::string (*position)(bool for_people)) {
    position_text = position;
}
