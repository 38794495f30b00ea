#include "drivers/gpiopins.h"
#include "hub/command.h"
#include "os/os.h"

#include <gtest/gtest.h>

namespace {

TEST(Gpio, OtherNumbersAreNoLines) {
    for (const int pin : {-1, 96, 1023, 1280, 3136}) {
        gpio_write_pin(pin, 1);
        EXPECT_EQ(gpio_read_pin(pin), 0) << pin;
    }
}

void type_lines(uintptr_t, uintptr_t) {
    OS_THREAD_STDOUT_SET(stderr);
    gpio_control_command_init();
    const struct {
        const char* line;
        int pin;
        int level;
    } cases[] = {
        {"GPIOCTRL x b 5 1", 1061, 1},  {"gpioctrl 0 A 31 1", 31, 1}, {"GPIOCTRL Y c 15 1", 2095, 1},
        {"GPIOCTRL x b -1 1", 1055, 0}, // not the last line of port A
        {"GPIOCTRL z a 8 1", 3080, 0},  {"GPIOCTRL 0 d 0 1", 96, 0},  {"GPIOCTRL 0 a 3 2", 3, 0},
    };
    for (const auto& row : cases) {
        tn_cmd_run_line(row.line);
        EXPECT_EQ(gpio_read_pin(row.pin), row.level) << row.line;
        EXPECT_EQ(gpio_is_output(row.pin), row.level != 0) << row.line;
    }
    OS_THREAD_AWAIT_DELETION();
}

TEST(Gpio, ConsoleSetsOneLine) {
    OS_THREAD thread;
    OS_THREAD_CREATE(&thread, "console", type_lines, 0, 0, 65536, 10);
    OS_THREAD_DELETE_WAIT(&thread);
}

TEST(Gpio, SerialPortSendsHighBitsFirst) {
    static std::string bits;
    gpio_watch(82, [](int level) { bits += level ? char('0' + gpio_read_pin(81)) : '\0'; });
    gpio_watch(83, [](int level) { bits += level ? 's' : '\0'; });
    gpio_serial_write_hex(0, "A5f");
    std::erase(bits, '\0');
    EXPECT_EQ(bits, "1010010111110000s");
}

} // namespace
