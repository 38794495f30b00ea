#pragma once

// The security log: the latest 16,383 refused accesses and other security messages, in a file that never
// grows. seclog_printf (unit/eventlog.h) writes to it.

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

void seclog_init();

// What was written between two times (0: not given), newest first: "Mon 05 Mar 2012 14:03:09 : text"
std::vector<std::string> seclog_lines_between(int32_t start, int32_t end, int most);

enum security_event : unsigned {
    SECURITY_TO_DATABASE = 1,
    SECURITY_TO_ZONE = 2, // holds an input of the alarm zones for a while
    SECURITY_TO_LOG = 4,
};
void seclog_zone_event(unsigned where, int camera, std::string_view event, std::string_view log_text);
