#include "board/chips/gpio.h"

#include "base/number.h"
#include "board/control.h"

#include <array>
#include <atomic>
#include <map>
#include <mutex>
#include <vector>

namespace {

struct pin_range {
    int first;
    int end;
};
constexpr pin_range ranges[] = {{0, 96}, {1024, 1280}, {2048, 2176}, {3072, 3136}};
constexpr int PINS = 3136;

std::array<std::atomic<uint8_t>, PINS> levels;
std::array<std::atomic<uint8_t>, PINS> outputs;

std::mutex watchers_lock;
std::multimap<int, std::function<void(int)>> watchers;

bool exists(int pin) {
    for (const pin_range& range : ranges) {
        if (pin >= range.first && pin < range.end) {
            return true;
        }
    }
    return false;
}

std::string gpio_command(const std::vector<std::string>& words) {
    const int pin = words.size() == 2 || words.size() == 3 ? whole_number(words[1]).value_or(-1) : -1;
    if (!exists(pin)) {
        return "";
    }
    if (words.size() == 3) {
        gpio_write_pin(pin, words[2] != "0");
    }
    return std::to_string(gpio_read_pin(pin));
}

} // namespace

void gpio_start() {
    control_add("gpio NUMBER [0|1]", gpio_command);
}

int gpio_read_pin(int pin) {
    return exists(pin) ? levels[size_t(pin)].load() : 0;
}

void gpio_write_pin(int pin, int level) {
    const uint8_t wanted = level != 0;
    if (!exists(pin) || levels[size_t(pin)].exchange(wanted) == wanted) {
        return;
    }
    std::vector<std::function<void(int)>> told;
    {
        std::lock_guard guard(watchers_lock);
        const auto [first, last] = watchers.equal_range(pin);
        for (auto watcher = first; watcher != last; ++watcher) {
            told.push_back(watcher->second);
        }
    }
    for (const auto& changed : told) {
        changed(wanted);
    }
}

void gpio_set_direction(int pin, bool output) {
    if (exists(pin)) {
        outputs[size_t(pin)] = output;
    }
}

bool gpio_is_output(int pin) {
    return exists(pin) && outputs[size_t(pin)];
}

void gpio_watch(int pin, std::function<void(int)> changed) {
    std::lock_guard guard(watchers_lock);
    watchers.emplace(pin, std::move(changed));
}
