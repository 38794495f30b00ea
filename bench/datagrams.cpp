// Pictures over a line that loses one datagram in a hundred, in both directions, and needs 10 ms for each:
// how many arrive whole, and how many of them had to be asked for more than once.

#include "peers/history.h"
#include "peers/ordering.h"

#include <algorithm>
#include <cstdio>
#include <map>
#include <random>
#include <string>

namespace {

using namespace std::chrono_literals;

constexpr int PICTURES = 10000;
constexpr size_t PICTURE_SIZE = 60000; // a JPEG picture of 704x576
constexpr size_t PAYLOAD = 1468;
constexpr auto DELAY = 10ms, STEP = 1ms, INTERVAL = 40ms;

struct line { // and what is under way on it
    template <class T> using sent = std::multimap<os_clock::time_point, T>;

    bool loses() { return random() % 100 == 0; }

    std::mt19937 random{1};
    sent<std::vector<uint8_t>> datagrams;
    sent<resend_request> requests;
};

template <class T, class TAKE> void arrive(line::sent<T>& sent, os_clock::time_point now, TAKE take) {
    while (!sent.empty() && sent.begin()->first <= now) {
        const T first = std::move(sent.begin()->second);
        sent.erase(sent.begin());
        take(first);
    }
}

} // namespace

int main() {
    line between;
    datagram_history history;
    size_t came = 0;
    int gaps = -1; // the start is one
    datagram_order order(
        {[&came](std::span<const uint8_t> data) { came += data.size(); }, [&gaps] { ++gaps; }});
    std::map<uint32_t, int> asked; // how often for each hole
    size_t more_than_once = 0;
    auto now = os_clock::now();

    const auto send = [&](uint64_t from, uint64_t until) {
        for (; from < until; from += PAYLOAD) {
            const uint32_t position = uint32_t(from) & POSITION_MASK;
            std::vector<uint8_t> datagram(reinterpret_cast<const uint8_t*>(&position),
                                          reinterpret_cast<const uint8_t*>(&position + 1));
            for (const std::string_view piece : history.cut(from, std::min<size_t>(PAYLOAD, until - from))) {
                datagram.insert(datagram.end(), piece.begin(), piece.end());
            }
            if (!between.loses()) {
                between.datagrams.emplace(now + DELAY, std::move(datagram));
            }
        }
    };
    const auto answer = [&](const resend_request& request) {
        const uint64_t position = history.sent_position(request.position);
        if (request.length == 0) {
            history.confirmed = std::max(history.confirmed, position);
        } else if (history.is_kept(position)) {
            send(position, position + uint64_t(request.length));
        }
    };

    const std::string picture(PICTURE_SIZE, 'x');
    for (auto next = now; came + PICTURE_SIZE < PICTURES * PICTURE_SIZE; now += STEP) {
        if (now >= next) {
            next += INTERVAL;
            history.add(picture);
            send(history.sent, history.written);
            history.sent = history.written;
        }
        arrive(between.datagrams, now, [&](const auto& datagram) { order.take(datagram, now); });
        std::vector<resend_request> requests;
        order.collect(now, requests);
        for (const resend_request& request : requests) {
            more_than_once += request.length > 0 && ++asked[request.position] == 2 ? 1 : 0;
            if (!between.loses()) {
                between.requests.emplace(now + DELAY, request);
            }
        }
        arrive(between.requests, now, answer);
    }
    std::printf("%d pictures, %d of them damaged; %.2f in 100 had to be asked for more than once\n", PICTURES,
                gaps, 100.0 * double(more_than_once) / PICTURES);
}
