#include "board/chips/hdmi.h"

#include "board/chips/gpio.h"
#include "board/chips/i2c.h"
#include "board/hostfile.h"
#include "board/options.h"
#include "board/screen.h"

#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <numeric>

namespace {

constexpr uint8_t TRANSMITTER = 0x72, EDID = 0x7E;
constexpr int INTERRUPT_LINE = 39;
enum : uint8_t {
    STATE = 0x42, // of the plug and the receiver behind it
    ENABLED = 0x94,
    HAPPENED = 0x96,
    SEGMENT = 0xC4,
    DDC_STATE = 0xC8,
    DDC = 0xC9,
};
constexpr uint8_t PLUG = 0x80, MONITOR_SENSE = 0x40, EDID_READY = 0x04;
constexpr uint8_t READ_AGAIN = 0x10; // in DDC
constexpr size_t BLOCK = 128;

// 1280x720 at 50 and 60 Hz, and 720x576
constexpr uint8_t timings[3][18] = {{0x01, 0x1D, 0x00, 0xBC, 0x52, 0xD0, 0x1E, 0x20, 0xB8, 0x28, 0x55, 0x40,
                                     0x20, 0xC2, 0x31, 0x00, 0x00, 0x1E},
                                    {0x01, 0x1D, 0x00, 0x72, 0x51, 0xD0, 0x1E, 0x20, 0x6E, 0x28, 0x55, 0x00,
                                     0x20, 0xC2, 0x31, 0x00, 0x00, 0x1E},
                                    {0x8C, 0x0A, 0xD0, 0x90, 0x20, 0x40, 0x31, 0x20, 0x0C, 0x40, 0x55, 0x00,
                                     0x20, 0xC2, 0x31, 0x00, 0x00, 0x18}};

std::vector<uint8_t> usual_edid() {
    std::vector<uint8_t> edid = {0, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0};
    edid.resize(BLOCK);
    edid[18] = 1; // version 1.3
    edid[19] = 3;
    for (size_t at = 0; at < std::size(timings); ++at) {
        std::ranges::copy(timings[at], edid.begin() + 54 + ptrdiff_t(at * sizeof timings[at]));
    }
    edid[111] = 0x10; // the fourth place is empty
    edid.back() = uint8_t(-std::accumulate(edid.begin(), edid.end(), 0));
    return edid;
}

std::vector<uint8_t> monitor_edid() {
    std::string text;
    return host_read(options.data + "/monitor.edid", text) ? std::vector<uint8_t>(text.begin(), text.end())
                                                           : usual_edid();
}

class transmitter {
  public:
    transmitter() {
        registers[0xF5] = 0x75;
        registers[0xF6] = 0x24;
        call();
    }

    void plug(bool in) {
        std::lock_guard guard(lock);
        registers[STATE] = in ? 0x60 : 0;
        registers[HAPPENED] |= PLUG | (in ? MONITOR_SENSE : 0);
        call();
    }

    void read(uint8_t first, std::span<uint8_t> data) {
        std::lock_guard guard(lock);
        for (uint8_t& byte : data) {
            byte = registers[first++];
        }
    }

    void write(uint8_t first, std::span<const uint8_t> data) {
        std::lock_guard guard(lock);
        for (const uint8_t byte : data) {
            store(first++, byte);
        }
        call();
    }

    void read_edid(uint8_t first, std::span<uint8_t> data) {
        std::lock_guard guard(lock);
        size_t at = size_t(registers[SEGMENT]) * 2 * BLOCK + first;
        for (uint8_t& byte : data) {
            byte = registers[STATE] != 0 && at < edid.size() ? edid[at] : 0;
            ++at;
        }
    }

  private:
    void store(uint8_t at, uint8_t byte) {
        const uint8_t before = registers[at];
        if (at == HAPPENED || at == HAPPENED + 1) {
            registers[at] &= uint8_t(~byte); // a one clears it
            return;
        }
        registers[at] = byte;
        if (at == DDC && byte & ~before & READ_AGAIN && registers[STATE] != 0) {
            registers[DDC_STATE] = 2;
            registers[HAPPENED] |= EDID_READY;
        }
    }

    void call() {
        const bool calls =
            registers[HAPPENED] & registers[ENABLED] || registers[HAPPENED + 1] & registers[ENABLED + 1];
        gpio_write_pin(INTERRUPT_LINE, calls ? 0 : 1);
    }

    std::mutex lock;
    std::array<uint8_t, 256> registers{};
    const std::vector<uint8_t> edid = monitor_edid();
};

// Made when it is first used: the data folder is known by then.
transmitter& chip() {
    static transmitter& made = *new transmitter;
    return made;
}

class main_map : public i2c_chip {
    bool read(std::span<const uint8_t> sub_address, std::span<uint8_t> data) override {
        chip().read(sub_address.empty() ? 0 : sub_address.back(), data);
        return true;
    }
    bool write(std::span<const uint8_t> sub_address, std::span<const uint8_t> data) override {
        chip().write(sub_address.empty() ? 0 : sub_address.back(), data);
        return true;
    }
};

class edid_memory : public i2c_chip {
    bool read(std::span<const uint8_t> sub_address, std::span<uint8_t> data) override {
        chip().read_edid(sub_address.empty() ? 0 : sub_address.back(), data);
        return true;
    }
    bool write(std::span<const uint8_t>, std::span<const uint8_t>) override { return false; }
};

} // namespace

void hdmi_chip_start() {
    i2c_attach(TRANSMITTER, std::make_unique<main_map>());
    i2c_attach(EDID, std::make_unique<edid_memory>());
    screen_connect([](bool plugged) { chip().plug(plugged); });
}
