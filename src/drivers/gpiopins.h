#pragma once

// What drivers do with the board's digital lines.

#include "board/chips/gpio.h"

void gpio_pulse_pin(int pin, int level);
int gpio_pin_to_vector(int pin);
int gpio_pin_is_soc(int pin);

void gpio_control_command_init(); // the console command GPIOCTRL

// The three-wire port of a board register: hex text goes out bit by bit, then a strobe.
int gpio_serial_write_hex(int port, const char* text);
int gpio_serial_enable(int port, int on);
