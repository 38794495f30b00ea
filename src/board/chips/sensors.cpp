#include "board/chips/sensors.h"

#include "base/number.h"
#include "board/control.h"

#include <atomic>

namespace {

constexpr const char* names[SENSORS] = {"supply", "battery", "temperature"};
std::atomic<int> values[SENSORS] = {12000, 0, 30};

std::string sensor_command(const std::vector<std::string>& words) {
    for (int which = 0; which < SENSORS; ++which) {
        if (words.size() < 2 || words.size() > 3 || words[1] != names[which]) {
            continue;
        }
        if (words.size() == 3) {
            values[which] = whole_number(words[2]).value_or(values[which]);
        }
        return std::to_string(values[which]);
    }
    return "";
}

} // namespace

void sensors_start() {
    control_add("sensor supply|battery|temperature [VALUE]", sensor_command);
}

int sensor_read(sensor which) {
    return values[which];
}
