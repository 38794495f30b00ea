#include "peers/sender.h"

#include <algorithm>
#include <numeric>

namespace {

using namespace std::chrono_literals;

constexpr auto REPEAT_AFTER = 200ms; // the receiver asks more often than an answer can be there
constexpr uint64_t SIGN = 4;         // bytes that are repeated to show where the stream stands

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

std::span<const datagram_pieces> datagram_sender::next(time now) {
    take_block();
    offered.clear();
    const size_t repeated = again.size();
    double room = pace.room(now, waiting());
    for (uint64_t at = history.sent; room > 0 && offered.size() < BATCH;
         room -= double(offered.back().size())) {
        if (repeated > 0 ? offered.size() == repeated : at == history.written) {
            break;
        }
        const part bytes =
            repeated > 0 ? again[offered.size()] : part{at, std::min(at + payload, history.written)};
        const size_t index = offered.size();
        words[index] = uint32_t(bytes.begin) & POSITION_MASK;
        datagrams[index] = history.cut(bytes.begin, bytes.size());
        datagrams[index][0] = {reinterpret_cast<const char*>(&words[index]), sizeof words[index]};
        offered.push_back(bytes);
        at = bytes.end;
    }
    return std::span(datagrams).first(offered.size());
}

void datagram_sender::have_left(size_t count, time now) {
    for (const part& bytes : std::span(offered).first(count)) {
        pace.sent(bytes.size());
        if (bytes.begin == history.sent) {
            sent.push_back({bytes, pace.measurement(now)});
            history.sent = bytes.end;
            continue;
        }
        again.pop_front();
        const auto behind = std::ranges::upper_bound(sent, bytes.begin, {}, &sent_part::begin);
        if (behind != sent.begin()) { // else it was confirmed before
            sent_part& known = *std::prev(behind);
            known = {known, pace.measurement(now), now};
        }
    }
}

void datagram_sender::take_report(uint32_t lower, int32_t missing, time now) {
    const uint64_t position = history.sent_position(lower);
    if (!history.is_kept(position)) {
        return;
    }
    const part bytes = {position, std::min(position + uint64_t(std::max(missing, 0)), history.sent)};
    learn_of_new(bytes, now);
    if (missing > 0) {
        repeat(bytes, now);
    } else if (position != history.confirmed) {
        confirm(position, now);
    } else {
        show_place(now);
    }
}

// All that it hasn't told of before has come, up to what is missing.
void datagram_sender::learn_of_new(const part& missing, time now) {
    for (auto one = std::ranges::lower_bound(sent, told, {}, &sent_part::begin);
         one != sent.end() && one->begin < missing.begin; ++one) {
        pace.learn(one->measurement, one->size(), true, now);
    }
    told = std::max(told, missing.end);
}

void datagram_sender::repeat(const part& missing, time now) {
    for (auto one = std::ranges::upper_bound(sent, missing.begin, {}, &sent_part::end);
         one != sent.end() && one->begin < missing.end; ++one) {
        if (one->waits || now - one->repeated < REPEAT_AFTER) {
            continue;
        }
        pace.learn(one->measurement, one->size(), false, now);
        one->waits = true;
        again.push_back({std::max(one->begin, missing.begin), std::min(one->end, missing.end)});
    }
}

void datagram_sender::confirm(uint64_t position, time now) {
    for (; !sent.empty() && sent.front().end <= position; sent.pop_front()) {
        if (const sent_part& one = sent.front(); one.repeated != time() && !one.waits) {
            pace.learn(one.measurement, one.size(), true, now);
        }
    }
    std::erase_if(again, [position](const part& bytes) { return bytes.end <= position; });
    history.confirmed = position;
}

// A receiver that says the same again may miss the last bytes, and not know it.
void datagram_sender::show_place(time now) {
    if (history.sent >= start + SIGN && now - place_shown >= REPEAT_AFTER) {
        again.push_back({history.sent - SIGN, history.sent});
        place_shown = now;
    }
}
