#include "peers/sender.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr os_clock::duration SHORTEST_PAUSE = 200ms; // before something is repeated again
constexpr auto ASKED_AGAIN = 100ms;                  // so often the receiver asks at least
constexpr auto SILENCE = 1s;                         // it tells four times a second what it has
constexpr uint64_t SIGN = 4; // bytes that are repeated to show where the stream stands

size_t size_of(const push_message& block) {
    return std::accumulate(block.pieces.begin(), block.pieces.end(), block.header.size(),
                           [](size_t sum, std::string_view piece) { return sum + piece.size(); });
}

} // namespace

datagram_sender::datagram_sender(size_t payload, uint64_t position)
    : payload(payload), start(position), told(position) {
    history.written = history.sent = history.confirmed = position;
}

void datagram_sender::add(std::shared_ptr<const push_message> block, bool goes_ahead) {
    blocks_size += size_of(*block);
    (goes_ahead ? ahead : usual).push_back(std::move(block));
}

void datagram_sender::take_block() {
    auto& from = ahead.empty() ? usual : ahead;
    if (history.sent < history.written || from.empty() || !history.has_room(size_of(*from.front()))) {
        return;
    }
    history.add(from.front()->header);
    std::ranges::for_each(from.front()->pieces, [this](std::string_view piece) { history.add(piece); });
    blocks_size -= size_of(*from.front());
    from.pop_front();
}

// A receiver that says nothing is behind a break, and would lose what leaves now.
std::span<const datagram_pieces> datagram_sender::next(time now) {
    heard = heard == time() ? now : heard;
    const bool is_broken = now - heard > SILENCE;
    if (is_broken && !show_place(now)) {
        return {};
    }
    take_block();
    offered.clear();
    double room = pace.room(now);
    const size_t most = is_broken ? 1 : BATCH;
    for (size_t index = 0; room > 0 && index < again.size() && index < most; ++index) {
        room -= offer(again[index]);
    }
    for (uint64_t at = history.sent; room > 0 && at < history.written && offered.size() < most;
         at = offered.back().end) {
        room -= offer({at, std::min(at + payload, history.written)});
    }
    return std::span(datagrams).first(offered.size());
}

double datagram_sender::offer(const part& bytes) {
    const size_t index = offered.size();
    words[index] = uint32_t(bytes.begin) & POSITION_MASK;
    datagrams[index] = history.cut(bytes.begin, bytes.size());
    datagrams[index][0] = {reinterpret_cast<const char*>(&words[index]), sizeof words[index]};
    offered.push_back(bytes);
    return double(bytes.size());
}

void datagram_sender::have_left(size_t count, time now) {
    for (const part& bytes : std::span(offered).first(count)) {
        pace.sent(bytes.size());
        if (bytes.begin == history.sent) {
            sent.push_back({bytes, pace.measurement(now), now});
            history.sent = bytes.end;
            continue;
        }
        again.pop_front();
        sent_part* known = find(bytes.begin);
        if (known && known->waits) {
            *known = {*known, pace.measurement(now), now, true};
            repeated.push_back(*known);
        }
    }
}

void datagram_sender::take_report(uint32_t lower, int32_t missing, time now) {
    mended = now - heard > SILENCE ? now : mended;
    heard = now;
    const uint64_t position = history.sent_position(lower);
    if (!history.is_kept(position)) {
        return;
    }
    const part bytes = {position, std::min(position + uint64_t(std::max(missing, 0)), history.sent)};
    learn_of_new(bytes, now);
    learn_of_repeated(now);
    if (missing > 0) {
        repeat(bytes, now);
    } else if (position != history.confirmed) {
        confirm(position);
    } else {
        show_place(now);
    }
}

// All that it hasn't told of before has come, up to what is missing.
void datagram_sender::learn_of_new(const part& missing, time now) {
    auto one = std::ranges::lower_bound(sent, told, {}, &sent_part::begin);
    const auto first = one;
    for (; one != sent.end() && one->begin < missing.begin; ++one) {
        pace.learn(one->measurement, one->size(), true, now);
    }
    if (one != first && std::prev(one)->left >= mended) {
        const auto delay = now - std::prev(one)->left;
        round_trip = std::max(delay, round_trip * 7 / 8);
        pace.learn_delay(delay, now);
    }
    told = std::max(told, missing.end);
}

// What was repeated has come when nobody has asked for it again.
void datagram_sender::learn_of_repeated(time now) {
    for (; !repeated.empty() && now - repeated.front().left > repeat_pause() + ASKED_AGAIN;
         repeated.pop_front()) {
        const sent_part& one = repeated.front();
        const sent_part* known = one.begin < history.confirmed ? nullptr : find(one.begin);
        const bool has_come = !known || (known->left == one.left && !known->waits);
        pace.learn(one.measurement, one.size(), has_come, now);
    }
}

datagram_sender::sent_part* datagram_sender::find(uint64_t position) {
    const auto behind = std::ranges::upper_bound(sent, position, {}, &sent_part::begin);
    return behind == sent.begin() ? nullptr : &*std::prev(behind);
}

// The receiver asks more often than an answer can be there.
os_clock::duration datagram_sender::repeat_pause() const {
    return std::max(round_trip * 5 / 4, SHORTEST_PAUSE);
}

void datagram_sender::repeat(const part& missing, time now) {
    for (auto one = std::ranges::upper_bound(sent, missing.begin, {}, &sent_part::end);
         one != sent.end() && one->begin < missing.end; ++one) {
        if (one->waits || (one->is_repeated && now - one->left < repeat_pause())) {
            continue;
        }
        if (!one->is_repeated) {
            pace.learn(one->measurement, one->size(), false, now);
        }
        one->waits = true;
        again.push_back({std::max(one->begin, missing.begin), std::min(one->end, missing.end)});
    }
}

void datagram_sender::confirm(uint64_t position) {
    while (!sent.empty() && sent.front().end <= position) {
        sent.pop_front();
    }
    std::erase_if(again, [position](const part& bytes) { return bytes.end <= position; });
    history.confirmed = position;
}

// A receiver that says the same again, or nothing, may miss the last bytes and not know it.
bool datagram_sender::show_place(time now) {
    if (history.sent < start + SIGN || now - place_shown < SHORTEST_PAUSE) {
        return false;
    }
    again.push_front({history.sent - SIGN, history.sent});
    place_shown = now;
    return true;
}
