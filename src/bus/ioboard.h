#pragma once

// The alarm I/O board. It has several devices, each with up to 16 inputs and outputs:
//
//     3        relays
//     4 to 6   banks of eight contacts, and from input 8 on tampering with them
//     7, 8     tones and spoken messages
//     9, 10    outputs of its dialler, and auxiliary ones: 0 to 6
//     11       its own state: what is wrong, and whether the site is set there
//
// What isn't there reads 0 and is not driven. Nothing here waits. The relays are also the unit's relay
// contacts behind its own ones.

#include "bus/busdevices.h"

#include <cstdint>

inline constexpr int IO_BOARD_FIRST = 3, IO_BOARD_LAST = 11;

void io_board_init();  // settings and commands
void io_board_start(); // once the settings are read

int comms_sense(int device, int input);   // 1: active; -1: there is no such input
int comms_changed(int device, int input); // 1: since it was last asked for
int comms_tamper(int device, int input);  // 1: somebody tampers with it
int comms_tamper_changed(int device, int input);
void comms_drive(int device, int output, int value); // on or off; tones and messages take a volume
void comms_write_outputs(int device, uint16_t word); // only relays
int comms_output_state(int device, int output);      // what the board has confirmed

// Told on the link's thread
extern notice<bus_inputs> io_board_inputs_changed;
