#include "board/chips/soundcodec.h"

#include "board/chips/i2c.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <memory>

namespace {

constexpr uint8_t ADDRESS = 0x34;
constexpr int SIDES = 2;

enum register_number : size_t {
    INPUT_VOLUME = 0, // and behind it the right side's, as for the next two
    OUTPUT_VOLUME = 2,
    RESET = 15,
    LEVEL_CONTROL = 17,
    INPUT_PATH = 32,
    REGISTERS = 43,
};

constexpr std::array<uint16_t, REGISTERS> after_reset = [] {
    std::array<uint16_t, REGISTERS> values{};
    values[0] = values[1] = 0x97;
    values[2] = values[3] = values[40] = values[41] = values[42] = 0x79;
    values[5] = 0x08;
    values[7] = 0x0A;
    values[10] = values[11] = 0xFF;
    values[12] = values[13] = 0x0F;
    values[17] = 0x7B;
    values[19] = 0x32;
    values[21] = values[22] = 0xC3;
    values[23] = 0xC0;
    for (size_t mixer = 34; mixer < 40; ++mixer) {
        values[mixer] = 0x50;
    }
    return values;
}();

std::array<std::atomic<uint16_t>, REGISTERS> registers;

void reset() {
    std::ranges::copy(after_reset, registers.begin());
}

class codec_chip : public i2c_chip {
    bool read(std::span<const uint8_t>, std::span<uint8_t>) override { return false; } // it only listens

    // Two bytes: the register's number and the highest of its 9 bits, then the others
    bool write(std::span<const uint8_t> first, std::span<const uint8_t> rest) override {
        if (first.size() != 1 || rest.size() != 1 || size_t(first[0] >> 1) >= REGISTERS) {
            return false;
        }
        const size_t number = first[0] >> 1;
        registers[number] = uint16_t((first[0] & 1) << 8 | rest[0]);
        if (number == RESET) {
            reset();
        }
        return true;
    }
};

void multiply(std::span<int16_t> samples, double decibels) {
    if (decibels == 0) {
        return;
    }
    const double factor = std::pow(10, decibels / 20);
    for (int16_t& sample : samples) {
        sample = int16_t(std::clamp(sample * factor, -32768.0, 32767.0));
    }
}

// Brings voices to its target: loud ones at once, quiet ones slowly, and leaves silence as it is.
class level_control {
  public:
    void apply(std::span<int16_t> samples, int setting) {
        constexpr double UP = 0.1, SILENCE = 300;
        constexpr size_t CHANGE = 32; // samples, a millisecond: at once it would be heard as a crack
        int peak = 0;
        for (const int16_t sample : samples) {
            peak = std::max(peak, std::abs(int(sample)));
        }
        const double target = -28.5 + 1.5 * (setting & 15), most = -12 + 6 * (setting >> 4 & 7);
        const double wanted = target - 20 * std::log10(std::max(peak, 1) / 32768.0);
        const double before = gain;
        if (peak > SILENCE) {
            gain = std::min({wanted, gain + UP, most});
        }
        const size_t changing = std::min(samples.size(), CHANGE);
        for (size_t at = 0; at < changing; ++at) {
            multiply(samples.subspan(at, 1), before + (gain - before) * double(at) / CHANGE);
        }
        multiply(samples.subspan(changing), gain);
    }

  private:
    double gain = 0; // decibels
};

} // namespace

void sound_codec_start() {
    reset();
    i2c_attach(ADDRESS, std::make_unique<codec_chip>());
}

// A microphone gives so little that its sound comes out as it is at the 60th of the 64 steps.
void sound_codec_record(int channel, std::span<int16_t> samples) {
    if (channel >= SIDES) {
        return;
    }
    const size_t side = size_t(channel);
    constexpr double STEP = 0.75;
    constexpr int AS_IT_IS = 60;
    constexpr std::array<double, 4> boosts = {0, 13, 20, 29};
    const int volume = registers[INPUT_VOLUME + side];
    const int control = registers[LEVEL_CONTROL];
    multiply(samples, boosts[registers[INPUT_PATH + side] >> 4 & 3]);
    if (control & (channel == 0 ? 0x100 : 0x80)) {
        static std::array<level_control, SIDES> controls; // each of its input's thread
        controls[side].apply(samples, control);
    } else if (volume & 0x80) {
        std::ranges::fill(samples, 0);
    } else {
        multiply(samples, STEP * ((volume & 63) - AS_IT_IS));
    }
}

void sound_codec_play(int channel, std::span<int16_t> samples) {
    if (channel >= SIDES) {
        return;
    }
    constexpr int SILENT = 47, LOUDEST = 127;
    const int volume = registers[OUTPUT_VOLUME + size_t(channel)] & LOUDEST;
    if (volume <= SILENT) {
        std::ranges::fill(samples, 0);
    } else {
        multiply(samples, volume - LOUDEST);
    }
}
