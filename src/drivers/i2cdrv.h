#pragma once

// Transfers on the I2C bus. Results: 0 done, 3 bad parameter, 6 the device does not answer.

#include <cstddef>
#include <cstdint>

// The sub-address is sent in one or two bytes, the high one first.
int i2c_get_wait(int device, int sub_length, uint32_t sub_address, int count, void* buffer);
int i2c_put_wait(int device, int sub_length, uint32_t sub_address, int count, const void* data);
int i2c_put_nowait(int device, int sub_length, uint32_t sub_address, int count, const void* data,
                   void (*done)(uintptr_t argument), uintptr_t argument, int* result);
