#pragma once

// Puts the datagrams of a stream into order, and says what has to be sent again. Positions in the stream
// count bytes, and only their lower 24 bits travel.

#include "os/clock.h"

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <vector>

inline constexpr size_t UDP_WINDOW = 8 << 20; // at most half of what 24 bits tell apart
inline constexpr uint32_t POSITION_MASK = 0xFFFFFF;

struct resend_request {
    uint32_t position;
    int32_t length; // 0: all before the position has come
    bool operator==(const resend_request&) const = default;
};

class datagram_order {
  public:
    using time = os_clock::time_point;

    struct sink {
        std::function<void(std::span<const uint8_t>)> take; // the next bytes
        std::function<void()> gap;                          // what follows doesn't continue them
    };
    explicit datagram_order(sink to) : to(std::move(to)) {}

    void take(std::span<const uint8_t> datagram, time now);

    // What the sender has to hear now. To be asked after datagrams and every few ms.
    void collect(time now, std::vector<resend_request>& requests);

    bool has_gaps() const { return !gaps.empty(); }
    time last_sign() const { return last_data; }
    uint32_t position() const { return uint32_t(next) & POSITION_MASK; }

  private:
    struct gap {
        uint64_t end;
        time asked; // for the last time
        int denied; // how often that didn't help, though the sender is there
    };
    using gap_map = std::map<uint64_t, gap>;

    void restart_at(uint32_t position);
    bool is_elsewhere(size_t size, time now) const;
    void append(uint64_t position, std::span<const uint8_t> data);
    void fill_gap(uint64_t position, std::span<const uint8_t> data);
    void keep(uint64_t position, std::span<const uint8_t> data);
    void hand_on();

    sink to;
    std::vector<uint8_t> window; // what came behind a gap, by position
    gap_map gaps;                // by their beginnings
    uint64_t next = 0;           // position of the first byte that was not handed on
    uint64_t end = 0;            // of the last byte that came
    time last_data;
    time last_progress;
    time last_confirmation;
    uint64_t confirmed = 0;
};
