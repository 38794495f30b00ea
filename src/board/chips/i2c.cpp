#include "board/chips/i2c.h"

#include <array>
#include <deque>
#include <mutex>
#include <utility>

namespace {

constexpr size_t TRACE_SIZE = 256;

std::mutex bus;
std::array<std::unique_ptr<i2c_chip>, 128> chips; // by 7-bit address
std::deque<i2c_transfer> trace;

void remember(i2c_transfer transfer) {
    if (trace.size() == TRACE_SIZE) {
        trace.pop_front();
    }
    trace.push_back(std::move(transfer));
}

} // namespace

void i2c_attach(uint8_t device, std::unique_ptr<i2c_chip> chip) {
    std::lock_guard guard(bus);
    chips[device >> 1] = std::move(chip);
}

int i2c_transfer_read(uint8_t device, std::span<const uint8_t> sub_address, std::span<uint8_t> data) {
    std::lock_guard guard(bus);
    const auto& chip = chips[device >> 1];
    const int result = chip && chip->read(sub_address, data) ? I2C_OK : I2C_NO_DEVICE;
    remember({device, true, result, {sub_address.begin(), sub_address.end()}, {data.begin(), data.end()}});
    return result;
}

int i2c_transfer_write(uint8_t device, std::span<const uint8_t> sub_address, std::span<const uint8_t> data) {
    std::lock_guard guard(bus);
    const auto& chip = chips[device >> 1];
    const int result = chip && chip->write(sub_address, data) ? I2C_OK : I2C_NO_DEVICE;
    remember({device, false, result, {sub_address.begin(), sub_address.end()}, {data.begin(), data.end()}});
    return result;
}

std::vector<i2c_transfer> i2c_take_trace() {
    std::lock_guard guard(bus);
    std::vector<i2c_transfer> transfers(std::make_move_iterator(trace.begin()),
                                        std::make_move_iterator(trace.end()));
    trace.clear();
    return transfers;
}
