#pragma once

// The board's digital lines: 0-95 of the processor, 1024-1279, 2048-2175 and 3072-3135 of expanders. Any
// other number is no line: it reads 0 and ignores writes.

#include <functional>

void gpio_start(); // the command "gpio N [0|1]" on board.sock

int gpio_read_pin(int pin);
void gpio_write_pin(int pin, int level); // by the firmware or by the world outside
void gpio_set_direction(int pin, bool output);
bool gpio_is_output(int pin);

// Called after a level has changed, by whoever changed it.
void gpio_watch(int pin, std::function<void(int level)> changed);
