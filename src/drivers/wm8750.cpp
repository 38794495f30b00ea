#include "drivers/wm8750.h"

#include "drivers/i2cdrv.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <mutex>
#include <optional>

namespace {

constexpr int ADDRESS = 0x34;
constexpr int SIDES = 2;
constexpr int MASTER_CLOCK = 24'000'000;

constexpr size_t REGISTERS = 43;
constexpr struct {
    int number;
    uint16_t value;
} power_up[] = {
    {15, 0},     // all as it was when the power came
    {25, 0x0FC}, // the inputs
    {26, 0x1E0}, // the outputs
    {34, 0x150}, // what is played reaches the left one
    {37, 0x150}, // and the right one
    {5, 0},      // aloud
    {17, 0x07F}, // gain control aims at 6 dB below the loudest
};

std::mutex lock; // for all of this
bool started = false;
std::array<uint16_t, REGISTERS> shadow{}; // the codec can't be read
std::array<std::array<std::optional<int>, SIDES>, 9> settings;

int write(int number, uint16_t value) {
    shadow[size_t(number)] = value;
    const auto low = uint8_t(value);
    return i2c_put_wait(ADDRESS, 1, uint32_t(number << 1 | value >> 8), 1, &low) == 0 ? 0 : -1;
}

int change(int number, uint16_t mask, int bits) {
    return write(number, uint16_t((shadow[size_t(number)] & ~mask) | (bits & mask)));
}

int set_sample_rate(int, int rate) {
    constexpr struct {
        int below;
        int rate;
        uint16_t bits;
    } rates[] = {{10000, 8000, 0x0C},  {11500, 11025, 0x32}, {14000, 12000, 0x10},
                 {19025, 16000, 0x14}, {23025, 22050, 0x36}, {28000, 24000, 0x38},
                 {38050, 32000, 0x18}, {46050, 44100, 0x22}, {INT32_MAX, 48000, 0}};
    constexpr uint16_t OF_24_MHZ = 0x41;
    const auto* chosen = std::ranges::find_if(rates, [rate](const auto& row) { return rate < row.below; });
    log_printf(LOG_DEBUG, "WM8750: Configuring codec for %d Hz MCLK\n", MASTER_CLOCK);
    return write(8, OF_24_MHZ | chosen->bits) == 0 ? chosen->rate : -1;
}

int set_input_volume(int side, int value) {
    constexpr int NOW = 0x100, AT_ZERO_CROSSING = 0x40, MUTE = 0x80;
    return write(side, uint16_t(NOW | AT_ZERO_CROSSING | (value == 0 ? MUTE : 0) | value >> 10));
}

int set_output_volume(int side, int value) {
    constexpr int NOW_AT_ZERO_CROSSING = 0x180;
    return write(2 + side, uint16_t(NOW_AT_ZERO_CROSSING | (value == 0 ? 0 : 48 + value * 80 / 65536)));
}

int set_gain_control(int side, int on) {
    const int bit = side == 0 ? 0x100 : 0x80;
    return change(17, uint16_t(bit), on ? bit : 0);
}

int set_input_mode(int side, int mode) {
    constexpr int USUAL_VOLUME = 0x5C00;
    if (mode < 0 || mode > 2) {
        return -1;
    }
    const int bit = side == 0 ? 0x10 : 0x20;
    const int result = change(31, uint16_t(bit), mode == 1 ? bit : 0);
    return mode == 2 && result == 0 ? set_gain_control(side, 0) | set_input_volume(side, USUAL_VOLUME)
                                    : result;
}

constexpr struct {
    int most; // a larger value is taken as this one; 0: as it is
    int (*set)(int side, int value);
} operations[] = {
    {48000, set_sample_rate},
    {65535, set_input_volume},
    {3, [](int side, int value) { return change(32 + side, 0x30, value << 4); }},
    {65535, set_output_volume},
    {0,
     [](int side, int value) { return value < 0 || value > 2 ? -2 : change(32 + side, 0xC0, value << 6); }},
    {1, [](int, int value) { return change(5, 0x01, value ? 0 : 1); }},
    {1, [](int, int value) { return change(25, 0x02, value << 1); }},
    {1, set_gain_control},
    {0, set_input_mode},
};
static_assert(std::size(operations) == settings.size());

} // namespace

void wm8750_start() {
    std::lock_guard guard(lock);
    for (const auto& [number, value] : power_up) {
        if (write(number, value) != 0) {
            log_printf(LOG_DEBUG, "WM8750: Codec dead or not present\n");
            return;
        }
    }
    started = true;
    for (size_t each = 0; each < settings.size(); ++each) {
        for (int side = 0; side < SIDES; ++side) {
            if (const std::optional<int> value = settings[each][size_t(side)]) {
                operations[each].set(side, *value);
            }
        }
    }
}

int wm8750_set(codec_setting setting, int channel, int value) {
    if (channel < 0 || channel >= SIDES) {
        return -2;
    }
    std::lock_guard guard(lock);
    const auto& operation = operations[size_t(setting)];
    if (operation.most != 0) {
        value = std::clamp(value, 0, operation.most);
    }
    settings[size_t(setting)][size_t(channel)] = value;
    return started ? operation.set(channel, value) : 0;
}
