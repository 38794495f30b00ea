#include "drivers/i2cdrv.h"

#include "board/chips/i2c.h"
#include "os/log.h"

#include <algorithm>

namespace {

constexpr int MAX_DEVICE = 255;

// A sub-address of more than two bytes sends its first two.
std::span<const uint8_t> pack_sub_address(int length, uint32_t address, uint8_t (&bytes)[4]) {
    for (int i = 0; i < length && i < 4; ++i) {
        bytes[i] = uint8_t(address >> 8 * (std::min(length, 4) - 1 - i));
    }
    return {bytes, size_t(std::clamp(length, 0, 2))};
}

int report(int device, const char* operation, uint32_t sub_address, int result) {
    if (result != I2C_OK) {
        log_printf(LOG_DEBUG, "I2C_DRV_5631: %s of device 0x%X, address 0x%X: status %d\n", operation, device,
                   sub_address, result);
    }
    return result;
}

int put(int device, int sub_length, uint32_t sub_address, int count, const void* data) {
    uint8_t sub[4] = {};
    return report(device, "write", sub_address,
                  i2c_transfer_write(uint8_t(device), pack_sub_address(sub_length, sub_address, sub),
                                     {static_cast<const uint8_t*>(data), size_t(count)}));
}

bool bad_put(int device, int count, const void* data) {
    return device < 0 || device > MAX_DEVICE || count < 0 || (count > 0 && !data);
}

} // namespace

int i2c_get_wait(int device, int sub_length, uint32_t sub_address, int count, void* buffer) {
    if (device < 0 || device > MAX_DEVICE || count < 1 || !buffer) {
        log_printf(LOG_DEBUG, "I2C_DRV_5631: i2c_get_wait, I2C_ERR_BADPARM\n");
        return I2C_BAD_PARAMETER;
    }
    uint8_t sub[4] = {};
    return report(device, "read", sub_address,
                  i2c_transfer_read(uint8_t(device), pack_sub_address(sub_length, sub_address, sub),
                                    {static_cast<uint8_t*>(buffer), size_t(count)}));
}

int i2c_put_wait(int device, int sub_length, uint32_t sub_address, int count, const void* data) {
    if (bad_put(device, count, data)) {
        log_printf(LOG_DEBUG, "I2C_DRV_5631: i2c_put_wait, I2C_ERR_BADPARM\n");
        return I2C_BAD_PARAMETER;
    }
    return put(device, sub_length, sub_address, count, data);
}

int i2c_put_nowait(int device, int sub_length, uint32_t sub_address, int count, const void* data,
                   void (*done)(uintptr_t), uintptr_t argument, int* result) {
    if (bad_put(device, count, data)) {
        log_printf(LOG_DEBUG, "I2C_DRV_5631: i2c_put_nowait, I2C_ERR_BADPARM\n");
        return I2C_BAD_PARAMETER;
    }
    const int status = put(device, sub_length, sub_address, count, data);
    if (result) {
        *result = status;
    }
    if (done) {
        done(argument);
    }
    return I2C_OK;
}
