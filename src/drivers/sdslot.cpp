#include "drivers/sdslot.h"

#include "drivers/gpiopins.h"
#include "hub/config.h"

#include <cstdint>
#include <mutex>

namespace {

constexpr int RECORDER_LINE = 80;
constexpr int CAMERA_LINE = 2071;

} // namespace

int sdmmc_slot_enable(int slot, int reserved, int on) {
    static std::mutex lock;
    static uint32_t enabled = 0;
    if ((slot != 0 && slot != 16) || reserved != 0) {
        return -1;
    }
    const int line = config.recorder ? RECORDER_LINE : CAMERA_LINE;
    std::lock_guard guard(lock);
    enabled = on ? enabled | 1u << slot : enabled & ~(1u << slot);
    gpio_write_pin(line, enabled == 0);
    gpio_set_direction(line, true);
    return 0;
}
