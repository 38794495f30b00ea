#include "board/chips/phy.h"

#include "board/interfaces.h"

#include <array>
#include <map>
#include <mutex>

namespace {

constexpr int ADDRESS = 1;
constexpr int CONTROL = 0;
constexpr int STATUS = 1;
constexpr int FIRST_IDENTIFIER = 2;
constexpr int SECOND_IDENTIFIER = 3;

constexpr uint16_t RESET = 0x8000;
constexpr uint16_t ANY_SPEED_AND_DUPLEX = 0x2140; // of the control register
constexpr uint16_t ABILITIES = 0x7949;            // of the status register
constexpr uint16_t LINK_AND_NEGOTIATED = 0x0024;

std::mutex& lock = *new std::mutex;
std::map<std::string, std::array<uint16_t, 32>>& written =
    *new std::map<std::string, std::array<uint16_t, 32>>;

uint16_t speed_and_duplex(const if_media& media) {
    const int speed = media.speed >= 1000 ? 0x0040 : media.speed >= 100 ? 0x2000 : 0;
    return uint16_t(speed | (media.full_duplex ? 0x0100 : 0));
}

} // namespace

uint16_t phy_chip_read(const std::string& port, int address, int reg) {
    if_media media = {};
    if (address != ADDRESS || !if_media_get(port, media)) {
        return 0xFFFF;
    }
    std::lock_guard guard(lock);
    switch (reg) {
    case CONTROL:
        return uint16_t((written[port][CONTROL] & ~(RESET | ANY_SPEED_AND_DUPLEX)) | speed_and_duplex(media));
    case STATUS:
        return uint16_t(ABILITIES | (media.active ? LINK_AND_NEGOTIATED : 0));
    case FIRST_IDENTIFIER:
    case SECOND_IDENTIFIER:
        return 0; // any driver will do
    default:
        return written[port][size_t(reg & 31)];
    }
}

void phy_chip_write(const std::string& port, int address, int reg, uint16_t value) {
    if (address == ADDRESS) {
        std::lock_guard guard(lock);
        written[port][size_t(reg & 31)] = value;
    }
}
