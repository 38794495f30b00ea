#pragma once

// Every alarm input and output of the unit has an address, a module number and a bit from 0:
//
//     1           the unit's own contacts and relays
//     2           the beeper
//     3 to 11     the alarm I/O board (bus/ioboard.h)
//     14          inputs: cameras whose picture lacks contrast; outputs: 16 bits that programs may read
//     15          a word that the unit's owner drives, with timed pulses; the alarm zones look at it
//     96 to 111   inputs of devices on the peripheral bus (bus/busdevices.h), by their addresses
//     160, 161    and outputs
//     1001, 1013  tampering with the unit's own contacts
//     1004 to 1006, 1011  and with those of the board
//     223 to 254  virtual modules of 32 bits, the variables vcam_module_sense and vcam_module_changed
//
// What isn't there reads 0 and is not driven.

#include "os/notice.h"

#include <cstdint>

void alarm_io_init();

extern notice<int, int, bool> input_changed; // module and bit, and whether its contact is on

// A unit with a system board plays the I/O board's tones and messages itself: which one, and how loud.
extern notice<int, int> own_tone_wanted;
extern notice<int, int> own_message_wanted;

int cbus_read_input(int module, int bit);   // not 0 when it is active; below 0: not known yet
int cbus_read_changed(int module, int bit); // not 0 when it has changed since it was last asked for
int cbus_read_inputs(int module);           // 16 bits, or -1

void cbus_drive_output(int module, int bit, int state); // on or off; tones and messages take a volume
void cbus_write_outputs(int module, uint16_t word);

// Drives an output of module 15, and back after so many milliseconds; 0: never. A later pulse replaces it.
// 1 when it will go back, -1 without such an output.
int cbus_pulse_output(int module, int bit, bool on, int ms);
