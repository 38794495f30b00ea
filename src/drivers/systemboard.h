#pragma once

// The link to the microcontroller of a system board, and what hangs there. Only for units with one
// (config.system_board).

#include "board/chips/systemboard.h"

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

void system_board_start();

// The response, cut to this length. 0 or -1; requests wait for each other.
int e2ip_request(uint8_t subsystem, uint8_t command, std::span<const uint8_t> data,
                 std::vector<uint8_t>& response, size_t maximum);

// The packets of a request
std::vector<system_board_packet> e2ip_packets(uint8_t subsystem, uint8_t command,
                                              std::span<const uint8_t> data);

int e3sp_get_input(int input);
int e3sp_input_changed(int input);            // 1 once after each change
int e3sp_read_stu_input(int input);           // of the dialler; 255: it can't be read
int e3sp_set_stu_output(int output, bool on); // 0; doesn't wait
int e3sp_set_aux_output(int output, bool on);
