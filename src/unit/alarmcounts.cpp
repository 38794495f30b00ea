#include "unit/alarmcounts.h"

#include "os/log.h"

#include <array>
#include <atomic>

namespace {

std::array<std::atomic<uint32_t>, ALARM_COUNTERS> counters;

bool is_counter(int counter) {
    return counter >= 0 && counter < ALARM_COUNTERS;
}

} // namespace

void snmp_alarms_count(int counter, uint32_t more) {
    if (!is_counter(counter)) {
        log_printf(LOG_DEBUG, "SNMP_ALARMS: illegal counter value\n");
        return;
    }
    counters[size_t(counter)] += more;
}

uint32_t snmp_alarms_counted(int counter) {
    return is_counter(counter) ? counters[size_t(counter)].load() : 0;
}
