#pragma once

// Packets on a line of bytes (RFC 1662): each begins with its protocol, stands between flags and ends with a
// check sum; what the line might take for itself is escaped.

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

enum ppp_protocol : uint16_t {
    PPP_IP = 0x0021,
    PPP_IPCP = 0x8021,
    PPP_LCP = 0xC021,
    PPP_PAP = 0xC023,
    PPP_CHAP = 0xC223,
};

inline constexpr uint32_t ALL_CONTROLS = 0xFFFFFFFF; // a bit for each character below the blank
inline constexpr size_t PPP_PACKET = 1500;

std::vector<uint8_t> ppp_frame(uint16_t protocol, std::span<const uint8_t> packet, uint32_t escaped);

class ppp_frame_reader {
  public:
    using taker = std::function<void(uint16_t protocol, std::span<const uint8_t> packet)>;

    void take(std::span<const uint8_t> bytes, const taker& packet); // damaged frames are dropped
    void ignore(uint32_t controls) { ignored = controls; }          // which the line itself puts in

  private:
    void finish(const taker& packet);

    std::vector<uint8_t> frame;
    uint32_t ignored = ALL_CONTROLS;
    bool escaping = false;
    bool too_long = false;
};
