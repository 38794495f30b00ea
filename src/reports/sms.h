#pragma once

// Text messages to the receiver that the settings name, or another one. The service that delivers them reads
// "/tool/pipe/sms_msg".

#include "hub/sysvar.h"

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

void sms_settings_init();
extern std::atomic<int32_t> sms_enable;
extern sv_text<128> sms_dest_url; // the receiver unless "sms_destination" names one

enum sms_cause : uint32_t { // bits of "sms_enable"
    SMS_STARTUP = 0x2,
    SMS_ZONES = 0x4,
    SMS_CAMERAS = 0x8,
    SMS_MOTION = 0x40,
};
bool sms_wanted(sms_cause cause);
bool sms_for_people(); // in words, not for a program

void sms_send(std::string_view text, std::string receiver = ""); // cut to what one message holds

// What has happened, the site, the time, the unit's position and whatever else:
// "VMD?Harbour&1711197319&&&&&&1&2", or for people "VMD, Harbour, Sat Mar 23 12:35:19 2024 +0000,1,2".
void sms_report(std::string_view event, const std::vector<std::string>& details, std::string receiver = "");

std::string sms_position(); // as such texts have it
// For whoever knows the position: with a "," or a "&" in front of it, as the two forms have it.
void sms_position_hook_set(std::string (*position)(bool for_people));
