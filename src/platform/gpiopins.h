#pragma once

// The board's digital lines by number; board/gpio.h tells the ranges.

int gpio_read_pin(int pin);
void gpio_write_pin(int pin, int level);
void gpio_set_direction(int pin, int output);
void gpio_pulse_pin(int pin, int level);
int gpio_pin_to_vector(int pin);
int gpio_pin_is_soc(int pin);

void gpio_control_command_init(); // the console command GPIOCTRL

// The three-wire port of a board register: hex text goes out bit by bit, then a strobe.
int gpio_serial_write_hex(int port, const char* text);
int gpio_serial_enable(int port, int on);
