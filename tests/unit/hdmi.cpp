#include "display/hdmi.h"

#include "../patience.h"
#include "board/chips/gpio.h"
#include "board/chips/i2c.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <gtest/gtest.h>
#include <mutex>

namespace {

constexpr int INTERRUPT_LINE = 39;
enum : uint8_t {
    STATE = 0x42,
    FIRST_EVENTS = 0x96,
    SECOND_EVENTS,
    REQUEST = 0xAF,
    AUTHENTICATED = 0xB8,
    REPEATER = 0xC6,
    KEYS,
    DDC
};

// An AD9889: it has no registers that say what it is, and a one that is written clears what has happened.
struct transmitter {
    std::mutex lock;
    std::array<uint8_t, 256> registers{}, memory{};
    bool state_was_read = false; // of the protection, since the last change

    void set(std::initializer_list<std::pair<uint8_t, uint8_t>> values) {
        {
            std::lock_guard guard(lock);
            for (const auto& [at, value] : values) {
                registers[at] = value;
            }
            state_was_read = false;
        }
        gpio_write_pin(INTERRUPT_LINE, 1);
        gpio_write_pin(INTERRUPT_LINE, 0);
    }
    uint8_t get(uint8_t at) {
        std::lock_guard guard(lock);
        return registers[at];
    }
    bool is_looked_at() {
        return becomes_true([this] {
            std::lock_guard guard(lock);
            return state_was_read;
        });
    }
};
transmitter chip;

template <std::array<uint8_t, 256> transmitter::*place> class map : public i2c_chip {
    bool read(std::span<const uint8_t> at, std::span<uint8_t> data) override {
        std::lock_guard guard(chip.lock);
        std::copy_n((chip.*place).begin() + at.back(), data.size(), data.begin());
        chip.state_was_read |= at.back() == AUTHENTICATED;
        return true;
    }
    bool write(std::span<const uint8_t> at, std::span<const uint8_t> data) override {
        std::lock_guard guard(chip.lock);
        for (size_t i = 0; i < data.size(); ++i) {
            uint8_t& byte = (chip.*place)[at.back() + i];
            const bool is_event = at.back() + i == FIRST_EVENTS || at.back() + i == SECOND_EVENTS;
            byte = is_event ? uint8_t(byte & ~data[i]) : data[i];
        }
        return true;
    }
};

bool is_logged(logger_pipe* log, std::string_view text) {
    std::string seen;
    return becomes_true([&] {
        char buffer[4096];
        seen.append(buffer, logger_read_nowait(log, buffer, sizeof buffer));
        return seen.find(text) != seen.npos;
    });
}

TEST(hdmi, asks_again_for_a_protection_that_is_lost) {
    ASSERT_EQ(logger_init("/tool/nil"), 0);
    i2c_attach(0x72, std::make_unique<map<&transmitter::registers>>());
    i2c_attach(0x7E, std::make_unique<map<&transmitter::memory>>());
    hdmi_start();
    chip.set({{STATE, 0x60}, {FIRST_EVENTS, 0x80}});
    ASSERT_TRUE(becomes_true([] { return hdmi_get_state() == 1 && chip.get(0x95) == 0xC0; }));
    logger_pipe* const log = logger_attach(LOG_ERROR | LOG_DEBUG);

    // Nobody has asked for protection.
    chip.set({{SECOND_EVENTS, 0x40}});
    EXPECT_TRUE(is_logged(log, "BKSV Interrupt with no Request"));

    std::ranges::copy(std::array<uint8_t, 5>{0x12, 0x34, 0x56, 0x78, 0x9A}, chip.registers.begin() + 0xBF);
    chip.set({{REQUEST, 0x80}, {REPEATER, 0x10}, {SECOND_EVENTS, 0x40}});
    EXPECT_TRUE(is_logged(log, "key 123456789A, repeater 1"));
    chip.memory[249] = 3;
    chip.set({{KEYS, 2}, {SECOND_EVENTS, 0x40}});
    EXPECT_TRUE(is_logged(log, ", 2 of 3"));

    // The chip lets go of its request when the other side no longer answers as it should.
    chip.set({{AUTHENTICATED, 0x40}, {REPEATER, 0x14}, {SECOND_EVENTS, 0x80}});
    EXPECT_TRUE(chip.is_looked_at());
    chip.set({{REQUEST, 0}, {AUTHENTICATED, 0}, {SECOND_EVENTS, 0x80}});
    EXPECT_TRUE(becomes_true([] { return chip.get(REQUEST) == 0x80; }));

    chip.set({{DDC, 15}, {SECOND_EVENTS, 0x80}});
    EXPECT_TRUE(becomes_true([] { return chip.get(REQUEST) == 0; }));

    // Nothing is lost where nothing was protected any more, nor with a monitor that was pulled out.
    for (const std::pair<uint8_t, uint8_t> change :
         {std::pair(REPEATER, 0x10), std::pair(FIRST_EVENTS, 0x80)}) {
        chip.set({{DDC, 0}, {REPEATER, 0x14}, {AUTHENTICATED, 0x40}, {SECOND_EVENTS, 0x80}});
        EXPECT_TRUE(chip.is_looked_at());
        chip.set({{AUTHENTICATED, 0}, {SECOND_EVENTS, 0x80}, change});
        EXPECT_TRUE(chip.is_looked_at());
        chip.set({{SECOND_EVENTS, 0x80}}); // once this is looked at, all was done before
        EXPECT_TRUE(chip.is_looked_at());
        EXPECT_EQ(chip.get(REQUEST), 0);
    }
    logger_detach(log);
}

} // namespace
