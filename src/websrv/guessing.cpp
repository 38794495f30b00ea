#include "websrv/guessing.h"

#include "os/clock.h"

#include <array>
#include <map>
#include <mutex>
#include <set>

namespace {

using namespace std::chrono_literals;

constexpr int FREE_GUESSES = 4;
constexpr size_t GUESSES_A_SECOND = 10;
constexpr auto MEMORY = 15min;
constexpr size_t MOST_PEERS = 10000;

struct guesser {
    int wrong = 0;
    std::array<os_clock::time_point, GUESSES_A_SECOND> latest{}; // wrong ones, in a ring
    os_clock::time_point last;                                   // wrong one
    std::set<std::string> known;                                 // who has logged in from there
};

std::mutex lock;
using guesser_table = std::map<uint32_t, guesser>;
guesser_table& by_connection = *new guesser_table;
guesser_table& by_datagram = *new guesser_table;

// When too many are remembered, the new ones count together.
guesser& guesser_at(uint32_t peer, guess_way way, os_clock::time_point now) {
    guesser_table& guessers = way == guess_way::datagram ? by_datagram : by_connection;
    if (!guessers.contains(peer) && guessers.size() >= MOST_PEERS) {
        std::erase_if(guessers, [now](const auto& entry) { return now - entry.second.last > MEMORY; });
        peer = guessers.size() >= MOST_PEERS ? 0 : peer;
    }
    guesser& found = guessers[peer];
    if (now - found.last > MEMORY) {
        found.wrong = 0;
    }
    return found;
}

bool is_hasty(const guesser& from, os_clock::time_point now) {
    return from.wrong > FREE_GUESSES && now - from.latest[size_t(from.wrong) % GUESSES_A_SECOND] < 1s;
}

} // namespace

bool guess_was_wrong(uint32_t peer, guess_way way) {
    std::lock_guard guard(lock);
    const auto now = os_clock::now();
    guesser& from = guesser_at(peer, way, now);
    from.latest[size_t(from.wrong++) % GUESSES_A_SECOND] = from.last = now;
    return from.wrong > FREE_GUESSES;
}

bool guess_was_right(uint32_t peer, const std::string& user, guess_way way) {
    std::lock_guard guard(lock);
    const auto now = os_clock::now();
    guesser& from = guesser_at(peer, way, now);
    if (is_hasty(from, now) && !from.known.contains(user)) {
        return false;
    }
    from.known.insert(user);
    return true;
}
