#include "peers/ordering.h"

#include "base/bytes.h"
#include "os/log.h"

#include <algorithm>
#include <cstring>

namespace {

using namespace std::chrono_literals;

constexpr auto SILENCE = 14s; // after it the stream goes on anywhere: soon the sender forgets it, too
constexpr auto STANDSTILL = 1s;
constexpr auto ASK_AGAIN = 50ms;
constexpr int GIVE_UP = 40; // requests; then the sender has it no more
constexpr auto CONFIRM = 120ms, CONFIRM_IN_SILENCE = 250ms;
constexpr size_t HEAD = 4;

// What lies between a position and the one that the lower 24 bits mean
int32_t distance(uint64_t from, uint32_t position) {
    return int32_t((position - uint32_t(from)) << 8) >> 8;
}

} // namespace

void datagram_order::take(std::span<const uint8_t> datagram, time now) {
    if (datagram.size() < HEAD) {
        return;
    }
    const uint32_t word = load<uint32_t>(datagram.data());
    const size_t filling = word >> 27 & 7;
    if (datagram.size() < HEAD + filling) {
        return;
    }
    const auto data = datagram.subspan(HEAD, datagram.size() - HEAD - filling);
    if (now - last_data > SILENCE) {
        restart_at(word & POSITION_MASK);
    }
    last_data = now;
    int32_t ahead = distance(end, word & POSITION_MASK);
    if (ahead < 0 && uint64_t(-ahead) <= end - next) {
        fill_gap(end - uint64_t(-ahead), data);
        return;
    }
    if (ahead < 0 && is_elsewhere(data.size(), now)) {
        restart_at(word & POSITION_MASK);
        ahead = 0;
    }
    if (ahead >= 0) {
        append(end + uint64_t(ahead), data);
        last_progress = now;
    }
}

// A sender that was started again counts from the beginning, and all it sends looks old. What it repeats to
// show where it stands is shorter.
bool datagram_order::is_elsewhere(size_t size, time now) const {
    return size > HEAD && now - last_progress > STANDSTILL;
}

void datagram_order::restart_at(uint32_t position) {
    log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_intercepter() goes on at %d, not at %d\n", int(position),
               int(end & POSITION_MASK));
    gaps.clear();
    next = end = confirmed = position;
    to.gap();
}

void datagram_order::append(uint64_t position, std::span<const uint8_t> data) {
    if (position + data.size() - next > UDP_WINDOW) { // too much is missing
        restart_at(uint32_t(position) & POSITION_MASK);
        position = end;
    }
    if (position > end) {
        gaps[end] = {position, {}, 0};
    }
    end = position + data.size();
    if (gaps.empty()) {
        to.take(data);
        next = end;
    } else {
        keep(position, data);
    }
}

void datagram_order::fill_gap(uint64_t position, std::span<const uint8_t> data) {
    auto found = gaps.upper_bound(position);
    if (found == gaps.begin()) {
        return;
    }
    --found;
    const uint64_t data_end = position + data.size();
    const auto [start, hole] = *found;
    if (data.empty() || data_end > hole.end) {
        return; // it has come before
    }
    keep(position, data);
    gaps.erase(found);
    if (start < position) {
        gaps[start] = {position, hole.asked, hole.denied};
    }
    if (data_end < hole.end) {
        gaps[data_end] = hole;
    }
    hand_on();
}

void datagram_order::keep(uint64_t position, std::span<const uint8_t> data) {
    window.resize(UDP_WINDOW);
    const size_t at = size_t(position % UDP_WINDOW);
    const size_t first = std::min(data.size(), UDP_WINDOW - at);
    std::memcpy(window.data() + at, data.data(), first);
    std::memcpy(window.data(), data.data() + first, data.size() - first);
}

void datagram_order::hand_on() {
    const uint64_t until = gaps.empty() ? end : gaps.begin()->first;
    while (next < until) {
        const size_t at = size_t(next % UDP_WINDOW);
        const size_t size = size_t(std::min<uint64_t>(until - next, UDP_WINDOW - at));
        to.take(std::span(window).subspan(at, size));
        next += size;
    }
}

void datagram_order::collect(time now, std::vector<resend_request>& requests) {
    while (!gaps.empty() && gaps.begin()->second.denied >= GIVE_UP) {
        log_printf(LOG_DEBUG, "IP_STREAMS: ip_stream_intercepter() %d bytes at %d never came\n",
                   int(gaps.begin()->second.end - next), int(next & POSITION_MASK));
        next = gaps.begin()->second.end;
        gaps.erase(gaps.begin());
        to.gap();
        hand_on();
    }
    for (auto& [start, hole] : gaps) {
        if (now - hole.asked >= ASK_AGAIN) {
            hole.denied += hole.asked != time() && last_data > hole.asked ? 1 : 0;
            hole.asked = now;
            requests.push_back({uint32_t(start) & POSITION_MASK, int32_t(hole.end - start)});
        }
    }
    const auto since = now - last_confirmation;
    const bool news = next != confirmed;
    if (since > (news ? CONFIRM : CONFIRM_IN_SILENCE) || next - confirmed > UDP_WINDOW / 4) {
        last_confirmation = now;
        confirmed = next;
        requests.push_back({uint32_t(next) & POSITION_MASK, 0});
    }
}
