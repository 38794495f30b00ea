#pragma once

// The I2C bus with its chips as register models at their real 8-bit addresses.

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

class i2c_chip {
  public:
    virtual ~i2c_chip() = default;
    virtual bool write(std::span<const uint8_t> sub_address, std::span<const uint8_t> data) = 0;
    virtual bool read(std::span<const uint8_t> sub_address, std::span<uint8_t> data) = 0;
};

enum i2c_result : int { I2C_OK = 0, I2C_BAD_PARAMETER = 3, I2C_NO_DEVICE = 6 };

void i2c_attach(uint8_t device, std::unique_ptr<i2c_chip> chip);
int i2c_transfer_read(uint8_t device, std::span<const uint8_t> sub_address, std::span<uint8_t> data);
int i2c_transfer_write(uint8_t device, std::span<const uint8_t> sub_address, std::span<const uint8_t> data);

// The latest transfers, oldest first: what a chip's driver really did.
struct i2c_transfer {
    uint8_t device;
    bool read;
    int result;
    std::vector<uint8_t> sub_address;
    std::vector<uint8_t> data;
};
std::vector<i2c_transfer> i2c_take_trace();
