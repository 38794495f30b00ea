#pragma once

// The line of a unit that has one (config.baxnet_port) to the keyboards of its site: all of them hear which
// alarm inputs are active, at the start and after every change.

#include <cstdint>
#include <span>
#include <string>

void baxnet_start();

// As it goes over the line; empty, and a line in the log, for more than 24 bytes.
std::string baxnet_frame(uint8_t source, uint8_t destination, uint8_t command, std::span<const uint8_t> data);
