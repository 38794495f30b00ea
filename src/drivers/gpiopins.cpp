#include "drivers/gpiopins.h"

#include "hub/command.h"

#include <cctype>
#include <cstdio>
#include <cstring>

namespace {

constexpr int SOC_PINS = 96;
constexpr int SOC_VECTOR = 68;

struct pin_range {
    char letter;
    int first;
    int width; // lines of one port
};
constexpr pin_range ranges[] = {{'0', 0, 32}, {'X', 1024, 32}, {'Y', 2048, 16}, {'Z', 3072, 8}};
constexpr int COMMAND_PORTS = 3; // A to C

struct serial_pins {
    int enable;
    int data;
    int clock;
    int strobe;
};
constexpr serial_pins serial_port = {-1, 81, 82, 83};

const pin_range* find_range(char letter) {
    for (const pin_range& range : ranges) {
        if (range.letter == toupper(letter)) {
            return &range;
        }
    }
    return nullptr;
}

void control_command(tn_session& session) {
    char letter = 0;
    char port_letter = 0;
    int number = 0;
    int state = 0;
    const int fields = sscanf(session.line, "%*s %1c %1c %d %d", &letter, &port_letter, &number, &state);
    const pin_range* range = find_range(letter);
    const int port = toupper(port_letter) - 'A';
    if (fields != 4 || !range || port < 0 || port >= COMMAND_PORTS || number < 0 || number >= range->width ||
        state < 0 || state > 1) {
        console_printf("%s\r\n",
                       "Usage: GPIO_CONTROL <range(0,X,Y,Z)> <port(A-E)> <pin(0-31)> <state(0/1)>\r\n");
        return;
    }
    const int pin = range->first + port * range->width + number;
    console_printf("Setting GPIO pin %c[%d] (%d) to state %d\r\n", toupper(port_letter), number, pin, state);
    gpio_write_pin(pin, state);
    gpio_set_direction(pin, true);
}

int hex_digit(char character) {
    const char* digits = "0123456789ABCDEF";
    const char* found = character ? strchr(digits, toupper(character)) : nullptr;
    return found ? int(found - digits) : 0;
}

void send_byte(int byte) {
    for (int bit = 7; bit >= 0; --bit) {
        gpio_write_pin(serial_port.data, byte >> bit & 1);
        gpio_write_pin(serial_port.clock, 1);
        gpio_write_pin(serial_port.clock, 0);
    }
}

} // namespace

void gpio_pulse_pin(int pin, int level) {
    gpio_write_pin(pin, level);
    gpio_write_pin(pin, !level);
}

int gpio_pin_to_vector(int pin) {
    return gpio_pin_is_soc(pin) ? pin + SOC_VECTOR : -1;
}

int gpio_pin_is_soc(int pin) {
    return pin >= 0 && pin < SOC_PINS;
}

void gpio_control_command_init() {
    tn_cmd_add("GPIOCTRL", control_command, "<range(0,X,Y,Z)> <port(A-E)> <pin_num(0-31)> <state(0/1)>\r\n");
}

int gpio_serial_write_hex(int port, const char* text) {
    if (port != 0) {
        return -1;
    }
    for (const int pin : {serial_port.clock, serial_port.data, serial_port.strobe}) {
        gpio_set_direction(pin, true);
        gpio_write_pin(pin, 0);
    }
    for (; text[0]; text += text[1] ? 2 : 1) {
        send_byte(hex_digit(text[0]) << 4 | hex_digit(text[1]));
    }
    gpio_pulse_pin(serial_port.strobe, 1);
    return 0;
}

int gpio_serial_enable(int port, int on) {
    if (port != 0) {
        return -1;
    }
    gpio_set_direction(serial_port.enable, true);
    gpio_write_pin(serial_port.enable, on != 0);
    return 0;
}
