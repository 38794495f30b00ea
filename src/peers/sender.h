#pragma once

// What goes out to another unit as datagrams. Blocks wait until all before them has left, so that some can go
// ahead. What has left is kept until it is confirmed, and leaves again, before all that is new, where the
// receiver misses it.

#include "net/push.h"
#include "peers/history.h"
#include "peers/pace.h"
#include "peers/turns.h"

#include <array>
#include <deque>
#include <memory>
#include <span>
#include <vector>

class datagram_sender {
  public:
    using time = os_clock::time_point;

    datagram_sender(size_t payload, uint64_t position); // of the first byte

    void add(std::shared_ptr<const push_message> block, bool ahead);
    size_t kept() const { return blocks_size; } // bytes
    line_load load() const { return {blocks_size + size_t(history.written - history.sent), history.sent}; }
    bool has_work() const { return load().waiting > 0 || !again.empty(); }
    uint64_t position() const { return history.written; }

    // Datagrams that may leave now, if the line has room for any; then, how many of them have left.
    std::span<const datagram_pieces> next(time now);
    void have_left(size_t count, time now);

    // The receiver says, by the last 24 bits of a position, that it misses so many bytes from there on, or
    // none before it.
    void take_report(uint32_t position, int32_t missing, time now);

  private:
    struct part {
        uint64_t begin, end; // positions
        size_t size() const { return size_t(end - begin); }
    };
    struct sent_part : part {
        uint32_t measurement; // of the pace
        time left;            // for the last time
        bool is_repeated = false;
        bool waits = false; // to be sent again
    };

    void take_block();
    double offer(const part& bytes);
    void learn_of_new(const part& missing, time now);
    void learn_of_repeated(time now);
    sent_part* find(uint64_t position);
    time::duration repeat_pause() const;
    void repeat(const part& missing, time now);
    void confirm(uint64_t position);
    bool show_place(time now);

    const size_t payload;
    const uint64_t start;
    datagram_pace pace;
    datagram_history history;
    std::deque<std::shared_ptr<const push_message>> usual, ahead;
    size_t blocks_size = 0;

    std::deque<sent_part> sent;     // and not confirmed
    uint64_t told = 0;              // what comes before it, the receiver has or misses
    std::deque<part> again;         // to be sent
    std::deque<sent_part> repeated; // as they left, until it is known whether they came
    time heard = {};                // of the receiver
    time mended = {};               // the last break of the line
    time place_shown = {};
    time::duration round_trip = {};

    static constexpr size_t BATCH = 32;
    std::vector<part> offered;
    std::array<uint32_t, BATCH> words; // that go ahead of their bytes
    std::array<datagram_pieces, BATCH> datagrams;
};
