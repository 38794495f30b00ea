#include "recording/textstore.h"

#include "base/format.h"
#include "drives/vidcfg.h"
#include "hub/config.h"
#include "hub/hooks.h"
#include "os/allowance.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/addtext.h"
#include "recording/recorder.h"
#include "recording/textfiles.h"
#include "store/pendingtext.h"
#include "unit/eventlog.h"
#include "unit/unitclock.h"

#include <array>

using namespace std::chrono_literals;

namespace {

constexpr size_t MOST_TEXT = 0xFFFFF;             // bytes of a block
constexpr size_t ENOUGH_TEXT = MOST_TEXT / 4 * 3; // for a partition to take it, while more may come
constexpr auto PATIENCE = 5s;                     // of who writes a text that has no room
constexpr auto CALM = 5min;                       // without a loss, before all is well again
constexpr soon_task::duration GATHERING = 50ms;
constexpr soon_task::duration BETWEEN_SYNCS = 900ms;
constexpr soon_task::duration BETWEEN_REQUESTS = 1s;

// Each request ends a partition, however little it holds. Tills fill a block in hours. Who fills one each
// second would soon have written over all recordings.
constexpr auto FOR_EACH_REQUEST = 1min;
constexpr auto SAVED_UP = 2min;

class text_keeper {
  public:
    explicit text_keeper(domain_number number)
        : domain(number), files("/datadrive/TEXT/text" + std::to_string(int(number))) {}

    void start() {
        saver.start(strprintf("TEXT_TASK%02d", int(index_of(domain))), [this] { return save(); });
        saver.run_soon();
    }
    void stop();
    void add(const text_message& message);
    current_text current();

    // For the partitions, one at a time: until it is clear whether one has the text, others get none.
    size_t pending();
    std::string take();
    void taken(bool stored);

  private:
    using guard = std::unique_lock<std::mutex>;

    soon_task::duration save();
    bool restore();
    bool save_lines();
    void ask_for_partition();

    const domain_number domain;
    soon_task saver;

    std::mutex lock; // guards what follows
    std::condition_variable changed;
    text_block block;
    size_t saved = 0;          // lines that the files have
    size_t with_partition = 0; // lines that a partition is taking
    uint32_t blocks_taken = 0;
    struct loss {
        uint32_t lines = 0;
        os_clock::time_point last;
    };
    std::array<loss, TEXT_CHANNELS> losses; // since there was no room

    // Of the saver alone
    text_files files;
    bool restored = false;
    bool durable = true;
    growing_pause pause{1s, 60s};
    os_clock::time_point synced;
    os_clock::time_point asked;
    time_allowance requests;
};

std::array<text_keeper, RECORD_DOMAINS>& keepers = *new std::array<text_keeper, RECORD_DOMAINS>{
    text_keeper(domain_number::primary), text_keeper(domain_number::secondary)};

text_keeper& keeper_of(domain_number domain) {
    return keepers[size_t(index_of(domain))];
}

// Each channel leaves room for the others, a quarter of what it has itself. While its text can't be taken,
// only the first line that finds no room waits.
void text_keeper::add(const text_message& message) {
    const auto has_room = [&] {
        const size_t left_to_others = block.size_of(message.channel) / 4;
        return block.size() + message.text.size() + sizeof(text_entry) + left_to_others <= MOST_TEXT;
    };
    if (message.text.empty()) {
        return;
    }
    guard held(lock);
    loss& lost = losses[size_t(message.channel)];
    const bool fits = os_wait_for(changed, held, lost.lines ? 0s : PATIENCE, has_room);
    const auto now = os_clock::now();
    if (!fits) {
        lost.last = now;
        const bool is_first = lost.lines++ == 0;
        held.unlock();
        if (is_first) {
            errlog_printf("Texts: no partition takes those of channel %d in domain %d", message.channel + 1,
                          int(domain));
        }
        return;
    }
    const uint32_t lost_before = now - lost.last < CALM ? 0 : std::exchange(lost.lines, 0);
    if (block.lines() == 0) {
        block.utc_offset = safe_get_utc_offset();
    }
    block.add({.time = message.time, .ms = uint16_t(message.ms), .channel = uint16_t(message.channel)},
              message.text);
    held.unlock();
    saver.run_within(GATHERING);
    if (lost_before > 0) {
        errlog_printf("Texts: domain %d stores those of channel %d again, %u lines were lost", int(domain),
                      message.channel + 1, lost_before);
    }
}

current_text text_keeper::current() {
    guard held(lock);
    return {block.bytes(), blocks_taken};
}

size_t text_keeper::pending() {
    guard held(lock);
    return with_partition ? 0 : block.size();
}

std::string text_keeper::take() {
    guard held(lock);
    with_partition = block.lines();
    return block.bytes();
}

void text_keeper::taken(bool stored) {
    guard held(lock);
    const size_t lines = std::exchange(with_partition, 0);
    if (!stored) {
        return;
    }
    block.remove_first(lines);
    saved = 0;
    ++blocks_taken;
    changed.notify_all();
    held.unlock();
    saver.run_soon();
}

// What the files hold comes before all that came since the start.
bool text_keeper::restore() {
    text_block old;
    if (!files.open()) {
        return false;
    }
    files.restore(old);
    guard held(lock);
    if (with_partition) {
        return false;
    }
    saved = old.lines();
    old.add(block);
    block = std::move(old);
    log_printf(LOG_DEBUG, "ADDTEXT: Text cache : utc offset = %d, current record %zu\n", block.utc_offset,
               saved);
    return true;
}

bool text_keeper::save_lines() {
    guard held(lock);
    const text_block copy = block;
    const size_t first = saved;
    const uint32_t version = blocks_taken;
    held.unlock();
    if (first == copy.lines() && first > 0) {
        return true;
    }
    const bool written = files.save(copy, first);
    durable = false;
    held.lock();
    if (version == blocks_taken) {
        saved = written ? copy.lines() : 0;
    }
    return written;
}

void text_keeper::ask_for_partition() {
    if (os_clock::now() >= asked + BETWEEN_REQUESTS && requests.take(FOR_EACH_REQUEST, SAVED_UP)) {
        asked = os_clock::now();
        log_printf(LOG_DEBUG, "ADDTEXT: requesting text flush\n");
        record_signal_event(1u << int(index_of(domain)), RECORD_TEXT);
    }
}

soon_task::duration text_keeper::save() {
    const bool full = pending() > ENOUGH_TEXT;
    if (full) {
        ask_for_partition();
    }
    restored = restored || restore();
    if (!restored || !save_lines()) {
        files.close();
        return full ? BETWEEN_REQUESTS : pause.after_failure();
    }
    pause.reset();
    if (!durable && os_clock::now() >= synced + BETWEEN_SYNCS) {
        synced = os_clock::now();
        durable = files.sync();
    }
    return full || !durable ? BETWEEN_REQUESTS : soon_task::DONE;
}

void text_keeper::stop() {
    saver.stop();
    if (restored) {
        save_lines();
        files.sync();
    }
    files.close();
}

void store_text(const text_message& message) {
    keeper_of(domain_number::primary).add(message);
    uint32_t domains = 0;
    get_record_domains(domains);
    if (domains >> int(domain_number::secondary) & 1) {
        keeper_of(domain_number::secondary).add(message);
    }
}

void stop() {
    for (text_keeper& keeper : keepers) {
        keeper.stop();
    }
}

} // namespace

void text_store_init() {
    if (!config.text_search) {
        return;
    }
    store_text_hook_set({.pending = [](domain_number domain) { return keeper_of(domain).pending(); },
                         .block = [](domain_number domain) { return keeper_of(domain).take(); },
                         .done = [](domain_number domain, bool stored) { keeper_of(domain).taken(stored); }});
    for (text_keeper& keeper : keepers) {
        keeper.start();
    }
    stop_hook_add("text store", stop);
    text_received.listen(store_text);
}

current_text text_read_current_block(domain_number domain) {
    return keeper_of(domain).current();
}
