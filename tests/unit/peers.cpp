#include "base/bytes.h"
#include "peers/blocks.h"
#include "peers/history.h"
#include "peers/ordering.h"
#include "peers/pace.h"

#include <algorithm>
#include <deque>
#include <gtest/gtest.h>
#include <random>
#include <string>

namespace {

using namespace std::chrono_literals;

constexpr size_t PAYLOAD = 1468;
using bytes = std::vector<uint8_t>;

template <class T> bytes as_bytes(const T& text) {
    return {text.begin(), text.end()};
}

std::string block_of(const std::string& data, uint32_t checksum = 0) {
    const data_message message{DATA_MESSAGE_MAGIC, 1, DATA_VIDEO, DATA_DELIVER, 6};
    const std::string whole = std::string(reinterpret_cast<const char*>(&message), sizeof message) + data;
    block_head head = make_block_head(whole.size());
    head[1] = checksum;
    return std::string(reinterpret_cast<const char*>(head.data()), sizeof head) + whole +
           std::string(block_filling(whole.size()));
}

// What the messages of a stream hold behind their heads, when it comes in pieces of a size
std::vector<std::string> read_blocks(const std::string& stream, size_t piece) {
    std::vector<std::string> found;
    block_reader reader([&found](bytes& message) {
        found.emplace_back(message.begin() + sizeof(data_message), message.end());
    });
    const bytes all = as_bytes(stream);
    for (size_t at = 0; at < all.size(); at += piece) {
        reader.add(std::span(all).subspan(at, std::min(piece, all.size() - at)));
    }
    return found;
}

bytes datagram(uint32_t word, std::string_view data) {
    bytes made(4);
    store(made.data(), word);
    made.insert(made.end(), data.begin(), data.end());
    return made;
}

struct receiver {
    std::string came;
    int gaps = 0;
    os_clock::time_point now = os_clock::now();
    datagram_order order{{[this](std::span<const uint8_t> piece) { came.append(piece.begin(), piece.end()); },
                          [this] { ++gaps; }}};

    void take(uint32_t word, std::string_view data) { order.take(datagram(word, data), now); }

    std::vector<resend_request> asks(os_clock::duration later = {}) {
        now += later;
        std::vector<resend_request> requests;
        order.collect(now, requests);
        std::erase_if(requests, [](const resend_request& asked) { return asked.length == 0; });
        return requests;
    }
};

} // namespace

TEST(Blocks, AreFoundInWhateverComes) {
    const std::string one = block_of("one"), two = block_of("second"), three = block_of("");
    const std::string lying = block_of("x").replace(0, 4, "\xFF\xFF\xFF\x7F", 4);
    const std::string differing = block_of("x").replace(8, 4, std::string("\x20\0\0\0", 4));
    std::string endless = block_of("x");
    for (const size_t length : {0, 8, 12}) {
        endless.replace(length, 4, "\xFF\xFF\xFF\x0F", 4);
    }
    const struct {
        const char* what;
        std::string stream;
        std::vector<std::string> found;
    } cases[] = {
        {"whole", one + two + three, {"one", "second", ""}},
        {"the rest of a lost one ahead", one.substr(8) + two, {"second"}},
        {"a length that lies", lying + two, {"second"}},
        {"lengths that differ", differing + two, {"second"}},
        {"a length that no picture has", endless + two, {"second"}},
        {"a wrong checksum", block_of("bad", 12345) + two, {"second"}},
    };
    for (const auto& [what, stream, found] : cases) {
        for (const size_t piece : {size_t(1), size_t(7), stream.size()}) {
            EXPECT_EQ(found, read_blocks(stream, piece)) << what << ", " << piece;
        }
    }
}

TEST(Blocks, HoldThePicturesOfLargeCameras) {
    const std::string large(3 << 20, 'x');
    EXPECT_TRUE(read_blocks(block_of(large), PAYLOAD) == std::vector{large});
    datagram_history history;
    EXPECT_TRUE(history.has_room(LONGEST_MESSAGE + (1 << 20))); // with others that come at the same time
}

TEST(DatagramOrder, AsksForAHoleUntilItIsFilled) {
    receiver to;
    to.take(0xFFFFFE, "ab"); // positions begin anew behind 24 bits
    to.take(6, "ij");
    EXPECT_EQ("ab", to.came);
    const std::vector<resend_request> hole = {{0, 6}}, halves = {{0, 2}, {4, 2}};
    EXPECT_EQ(hole, to.asks());
    EXPECT_TRUE(to.asks(10ms).empty());
    to.take(2, ""); // must not make two of it
    EXPECT_EQ(hole, to.asks(50ms));
    to.take(2, "ef"); // splits it
    EXPECT_EQ(halves, to.asks(60ms));
    to.take(2, "XX"); // a second time
    to.take(0, "cd");
    EXPECT_EQ("abcdef", to.came);
    to.take(4, "gh");
    EXPECT_EQ("abcdefghij", to.came);
    EXPECT_TRUE(to.asks(1s).empty());
}

TEST(DatagramOrder, GoesOnBehindWhatNeverComes) {
    receiver to;
    to.take(100, "ab");
    to.gaps = 0;
    to.take(200, "cd");
    to.asks(1s);
    EXPECT_EQ("ab", to.came);
    for (int again = 0; again < 100; ++again) {
        to.asks(50ms);
        to.now += 10ms;
        to.take(200, "cd"); // the sender lives, but has forgotten it
    }
    EXPECT_EQ("abcd", to.came);
    EXPECT_EQ(1, to.gaps);

    to.now += 6s; // silence: anything may follow
    to.take(5000000, "ef");
    EXPECT_EQ("abcdef", to.came);

    to.now += 2s; // the sender was started again
    to.take(0, "beginning");
    EXPECT_EQ("abcdefbeginning", to.came);
}

TEST(DatagramOrder, GivesUpWhatLiesTooFarBehind) {
    receiver to;
    to.take(0, "ab");
    to.gaps = 0;
    to.take(5 << 20, "far");
    EXPECT_EQ("ab", to.came);
    to.take(9 << 20, "cd");
    EXPECT_EQ("abcd", to.came);
    EXPECT_EQ(1, to.gaps);
}

// The sender makes room by it, and hears in a silence that somebody is there.
TEST(DatagramOrder, ConfirmsWhatHasCome) {
    receiver to;
    const auto confirmed = [&to](os_clock::duration later) {
        to.now += later;
        std::vector<resend_request> requests;
        to.order.collect(to.now, requests);
        return requests;
    };
    to.take(0, "abcd");
    const std::vector<resend_request> all = {{4, 0}};
    EXPECT_EQ(all, confirmed(130ms));
    EXPECT_TRUE(confirmed(130ms).empty());
    EXPECT_EQ(all, confirmed(130ms));
}

TEST(DatagramOrder, TakesNoHarmFromNonsense) {
    receiver to;
    to.take(0, "ab");
    to.order.take(bytes{1, 2}, to.now);
    to.take(7u << 27 | 2, "short"); // more filling than data
    to.take(2u << 27 | 2, "cd..");
    EXPECT_EQ("abcd", to.came);
}

TEST(Datagrams, KeepTheirRoomUntilTheyAreConfirmed) {
    datagram_history history;
    history.add(std::string(UDP_WINDOW - 100, 'x'));
    history.sent = history.written;
    EXPECT_FALSE(history.has_room(101));
    history.confirmed = 50;
    EXPECT_TRUE(history.has_room(150));
}

// A line that loses a fiftieth anyway, and all that it has no room for
TEST(DatagramPace, FollowsTheLine) {
    for (const size_t line : {2'000, 20'000, 200'000}) { // bytes in 10 ms
        datagram_pace pace;
        auto now = os_clock::now();
        size_t sent = 0, arrived = 0;
        for (int step = 0; step < 12'000; ++step, now += 10ms) {
            const size_t size = pace.room(now, 1 << 20), through = std::min(size, line) * 49 / 50;
            pace.sent(size);
            pace.learn(through, size - through);
            sent += step < 6'000 ? 0 : size;
            arrived += step < 6'000 ? 0 : through;
        }
        EXPECT_LT(sent, line * 6'000 * 11 / 10);
        EXPECT_GT(arrived, line * 6'000 * 8 / 10);
    }
}

// A sender and a receiver with a bad line between them, in both directions
TEST(Datagrams, ArriveWholeOverABadLine) {
    std::mt19937 random(1);
    const auto is_lost = [&random] { return random() % 20 == 0; };
    datagram_history history;
    receiver to;
    std::string all;
    const auto send = [&](uint64_t from, uint64_t until) {
        for (; from < until; from += PAYLOAD) {
            std::string data;
            for (const std::string_view piece : history.cut(from, std::min<size_t>(PAYLOAD, until - from))) {
                data += piece;
            }
            if (!is_lost()) {
                to.take(uint32_t(from) & POSITION_MASK, data);
            }
        }
    };
    for (int picture = 0; picture < 1200 || to.came.size() < all.size(); ++picture) {
        ASSERT_LT(picture, 1300);
        std::string data(20000 + random() % 20000 * 4, char('a' + picture % 26));
        data.resize(picture < 1200 ? data.size() : 4); // so that the last loss is noticed
        ASSERT_TRUE(history.has_room(data.size()));
        history.add(data);
        all += data;
        send(history.sent, history.written);
        history.sent = history.written;
        to.now += 40ms;
        std::vector<resend_request> requests;
        to.order.collect(to.now, requests);
        for (const resend_request& asked : requests) {
            const uint64_t position = history.sent_position(asked.position);
            if (is_lost() || !history.is_kept(position)) {
                continue;
            }
            if (asked.length == 0) {
                history.confirmed = position;
            } else {
                send(position, position + uint64_t(asked.length));
            }
        }
    }
    EXPECT_TRUE(to.came == all);
    EXPECT_EQ(1, to.gaps); // the start
}
