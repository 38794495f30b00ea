#include "base/bytes.h"
#include "peers/blocks.h"
#include "peers/history.h"
#include "peers/ordering.h"
#include "peers/sender.h"
#include "peers/turns.h"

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
    to.now += 10s;           // the line was broken, but the sender keeps what it had for it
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

    to.now += 15s; // silence: anything may follow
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

// For so many bytes a millisecond. Its router keeps 200 ms of them, at least 30 datagrams, and it loses one
// in so many by itself.
struct narrow_line {
    void put(std::string datagram, os_clock::time_point now) {
        free = std::max(free, now);
        offered += datagram.size();
        const auto most = std::chrono::milliseconds(std::max<size_t>(200, 30 * PAYLOAD / speed));
        if (free - now < most && random() % loses_one_in != 0) {
            free += std::chrono::microseconds(datagram.size() * 1000 / speed);
            way.push_back({free + delay, std::move(datagram)});
        }
    }

    size_t speed;
    os_clock::duration delay;
    unsigned loses_one_in;
    std::mt19937 random = std::mt19937(1);
    size_t offered = 0;
    os_clock::time_point free = {};
    std::deque<std::pair<os_clock::time_point, std::string>> way = {};
};

// Two units with such a line between them
struct datagram_road {
    void pass(os_clock::duration time) {
        for (const auto end = to.now + time; to.now < end; to.now += 1ms) {
            const auto datagrams = from.next(to.now);
            for (const datagram_pieces& pieces : datagrams) {
                line.put(std::string(pieces[0]).append(pieces[1]).append(pieces[2]), to.now);
            }
            from.have_left(datagrams.size(), to.now);
            for (; !line.way.empty() && line.way.front().first <= to.now; line.way.pop_front()) {
                to.order.take(as_bytes(line.way.front().second), to.now);
            }
            std::vector<resend_request> requests;
            to.order.collect(to.now, requests);
            for (const resend_request& asked : requests) {
                if (line.random() % line.loses_one_in != 0) {
                    reports.push_back({to.now + line.delay, asked});
                }
            }
            for (; !reports.empty() && reports.front().first <= to.now; reports.pop_front()) {
                const resend_request& asked = reports.front().second;
                from.take_report(asked.position, asked.length, to.now);
            }
        }
    }

    void add(size_t size) {
        auto block = std::make_shared<push_message>();
        block->header = std::string(size, char('a' + blocks++ % 26));
        all += block->header;
        from.add(std::move(block), false);
    }

    narrow_line line;
    datagram_sender from{PAYLOAD, (1 << 24) - 10'000};
    receiver to = {};
    std::deque<std::pair<os_clock::time_point, resend_request>> reports = {};
    std::string all = {};
    int blocks = 0;
};

TEST(DatagramSender, FillsANarrowLineAndLosesNothing) {
    for (const auto& [speed, delay] :
         {std::pair<size_t, os_clock::duration>(60, 100ms), {600, 20ms}, {6000, 2ms}}) {
        for (const unsigned loses_one_in : {25, 100, 1'000'000}) {
            datagram_road road{{speed, delay, loses_one_in}};
            const auto keep_full = [&road, speed = speed](int seconds) {
                for (int step = 0; step < seconds * 25; ++step) {
                    road.add(road.from.load().waiting < speed * 1000 ? speed * 80 : 0);
                    road.pass(40ms);
                }
            };
            keep_full(20);
            const size_t offered = road.line.offered, came = road.to.came.size();
            keep_full(20);
            EXPECT_LT(road.line.offered - offered, speed * 20'000 * 112 / 100)
                << speed << ", " << loses_one_in;
            EXPECT_GT(road.to.came.size() - came, speed * 20'000 * 85 / 100) << speed << ", " << loses_one_in;
            road.pass(10s);
            EXPECT_TRUE(road.to.came == road.all) << speed << ", " << loses_one_in;
            EXPECT_EQ(1, road.to.gaps) << speed << ", " << loses_one_in; // the start
        }
    }
}

TEST(DatagramSender, LetsWhatIsInAHurryGoAhead) {
    datagram_road road{{600, 20ms, 1'000'000}};
    for (int block = 0; block < 10; ++block) {
        road.add(50'000);
    }
    road.pass(100ms);
    auto hurried = std::make_shared<push_message>();
    hurried->header = "now!";
    road.from.add(std::move(hurried), true);
    road.pass(10s);
    EXPECT_EQ(500'004u, road.to.came.size());
    EXPECT_EQ(50'000u, road.to.came.find("now!")); // behind the block that was under way
}

TEST(DatagramSender, FollowsALineThatChanges) {
    datagram_road road{{2000, 20ms, 1000}};
    const struct {
        size_t speed; // 0: the line is broken
        bool is_watched;
        int seconds;
    } times[] = {{2000, false, 10}, {300, false, 10}, {2000, true, 10}, {0, false, 3},   {2000, false, 10},
                 {600, false, 10},  {600, true, 10},  {300, true, 10},  {2000, true, 10}};
    for (const auto& [speed, is_watched, seconds] : times) {
        road.line.loses_one_in = speed == 0 ? 1 : 1000;
        road.line.speed = std::max<size_t>(speed, 1);
        for (int step = 0; step < seconds * 25; ++step) {
            road.add(8000); // 200 bytes in a millisecond
            if (is_watched && road.from.load().waiting <= 8000) {
                road.add(40'000);
            }
            road.pass(40ms);
        }
    }
    road.pass(5s);
    EXPECT_TRUE(road.to.came == road.all);
    EXPECT_EQ(1, road.to.gaps);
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

TEST(WatchedTurns, ComeOneAfterTheOtherWhereTheLineIsFull) {
    watched_turns turns;
    const watched_turns::stream one = {1, 0}, two = {2, 0}, three = {3, 0};
    const line_load is_free, is_full = {100'000}, is_recorded = {8 << 20};
    const auto start = os_clock::now();
    EXPECT_TRUE(turns.take(one, true, is_free, start));
    EXPECT_FALSE(turns.take(two, true, is_full, start));
    EXPECT_FALSE(turns.take(three, true, is_full, start));
    EXPECT_FALSE(turns.take(one, true, is_free, start)); // the second one was turned away first
    EXPECT_TRUE(turns.take(two, true, is_free, start));
    EXPECT_FALSE(turns.take(three, true, is_full, start));
    EXPECT_FALSE(turns.take(one, true, is_free, start));
    EXPECT_TRUE(turns.take(one, true, is_free, start)); // the third may have gone
    EXPECT_FALSE(turns.take(one, false, is_full, start));
    EXPECT_FALSE(turns.take(one, true, is_recorded, start + 1s));
    EXPECT_TRUE(turns.take(one, true, is_recorded, start + 2s));
    EXPECT_FALSE(turns.take(one, true, is_recorded, start + 3s));
}
