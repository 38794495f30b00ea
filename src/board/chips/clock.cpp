/*
 * Plays a clock chip and its memory as two devices on the I2C bus, with their state in one mapped
 * file, so nothing has to be saved separately. The running time itself isn't stored: only its
 * distance to the host's clock is, and the time registers are filled from that when a latch bit
 * rises. When the write latch falls, the registers are turned back into a distance. The console
 * commands and time_pass change the same distance. Apart from time_pass and clock_chip_ms, the
 * code relies on clock_chip_open having succeeded, as it uses the state without a test.
 */
#include "board/chips/clock.h"

#include "base/number.h"
#include "board/chips/i2c.h"
#include "board/control.h"
#include "board/hostfile.h"
#include "board/kernel.h"
#include "board/options.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <ctime>

namespace {

constexpr char MAGIC[8] = {'C', 'L', 'O', 'C', 'K', ' ', '1', '\n'};
constexpr size_t FIRST_MEMORY = 512; // all that older units had
constexpr int64_t OLD_SIZE = 544;    // of their files

// The file as it lies in the data folder. It is mapped: every store survives the death of the process. Files
// of units from before the larger memory end with "fresh" and are made longer.
struct clock_state {
    uint8_t memory[FIRST_MEMORY];
    char magic[8];
    std::atomic<int64_t> offset; // seconds that the unit is ahead of the host
    uint8_t registers[CLOCK_REGISTERS];
    uint8_t fresh;
    uint8_t unused[3];
    uint8_t more_memory[CLOCK_MEMORY_SIZE - FIRST_MEMORY];
};
// 512 + 8 + 8 + 12 + 1 + 3 = 544. The larger memory must begin just where old files end, so that
// these can grow without any of their fields moving.
static_assert(offsetof(clock_state, more_memory) == OLD_SIZE);

host_file file;
clock_state* state;

int64_t host_ms() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

class time_chip : public i2c_chip {
  public:
    // The last byte of the sub-address is the first register. Registers behind the last one read
    // as 0, and writes to them are dropped; neither makes the transfer fail.
    bool read(std::span<const uint8_t> sub_address, std::span<uint8_t> data) override {
        size_t index = sub_address.empty() ? 0 : sub_address.back();
        for (uint8_t& byte : data) {
            byte = index < CLOCK_REGISTERS ? state->registers[index] : 0;
            ++index;
        }
        return true;
    }

    bool write(std::span<const uint8_t> sub_address, std::span<const uint8_t> data) override {
        size_t index = sub_address.empty() ? 0 : sub_address.back();
        for (const uint8_t byte : data) {
            if (index < CLOCK_REGISTERS) {
                store(index++, byte);
            }
        }
        return true;
    }

  private:
    void store(size_t index, uint8_t byte) {
        const uint8_t before = state->registers[index];
        // Bit 0 of this register stays set whatever is written.
        state->registers[index] = index == CLOCK_PRESENT ? byte | 1 : byte;
        if (index != CLOCK_CONTROL) {
            return;
        }
        // Only changes of the latch bits count. Going from 0 to 2 fills the registers with the
        // present time, so fields that aren't written before the latch falls keep sensible values.
        // Going from 2 to 0 takes the time over, and writing 2 again does nothing.
        const uint8_t risen = byte & ~before;
        if (risen & (CLOCK_LATCH_READ | CLOCK_LATCH_WRITE)) {
            show_time();
        }
        if (before & ~byte & CLOCK_LATCH_WRITE) {
            take_time();
        }
    }

    void show_time() {
        const time_t now = host_ms() / 1000 + state->offset;
        tm parts;
        gmtime_r(&now, &parts);
        // The order is that of the registers. Weekday and month count from 0 in tm and from 1 in
        // the chip.
        const int values[] = {parts.tm_sec,  parts.tm_min,     parts.tm_hour,      parts.tm_wday + 1,
                              parts.tm_mday, parts.tm_mon + 1, parts.tm_year % 100};
        for (size_t i = 0; i < std::size(values); ++i) {
            state->registers[CLOCK_SECONDS + i] = to_bcd(values[i]);
        }
    }

    // The weekday in fields[3] isn't used, since the date decides it. The time is read as UTC,
    // just as show_time writes it.
    void take_time() {
        const uint8_t* fields = state->registers + CLOCK_SECONDS;
        tm parts = {};
        parts.tm_sec = from_bcd(fields[0]);
        parts.tm_min = from_bcd(fields[1]);
        parts.tm_hour = from_bcd(fields[2]);
        parts.tm_mday = from_bcd(fields[4]);
        parts.tm_mon = from_bcd(fields[5]) - 1;
        parts.tm_year = from_bcd(fields[6]);
        // tm counts years from 1900, so 69 becomes 169, which is 2069, while 70 stays 1970.
        parts.tm_year += parts.tm_year < 70 ? 100 : 0;
        state->offset = timegm(&parts) - host_ms() / 1000;
    }
};

class memory_chip : public i2c_chip {
  public:
    bool read(std::span<const uint8_t> sub_address, std::span<uint8_t> data) override {
        size_t offset = address(sub_address);
        // A transfer that would go beyond the end is refused whole, before any byte is moved. One
        // that ends exactly at 2048 is allowed.
        if (offset + data.size() > CLOCK_MEMORY_SIZE) {
            return false;
        }
        for (uint8_t& byte : data) {
            byte = at(offset++);
        }
        return true;
    }

    bool write(std::span<const uint8_t> sub_address, std::span<const uint8_t> data) override {
        size_t offset = address(sub_address);
        if (offset + data.size() > CLOCK_MEMORY_SIZE) {
            return false;
        }
        for (const uint8_t byte : data) {
            at(offset++) = byte;
        }
        return true;
    }

  private:
    // Joins the two parts into one range: offset 511 is the last byte of the first part, 512 the
    // first of the second.
    static uint8_t& at(size_t offset) {
        return offset < FIRST_MEMORY ? state->memory[offset] : state->more_memory[offset - FIRST_MEMORY];
    }

    static size_t address(std::span<const uint8_t> sub_address) {
        size_t offset = 0;
        for (const uint8_t byte : sub_address) {
            // The high byte comes first: 01 02 gives 258. An empty sub-address gives 0.
            offset = offset << 8 | byte;
        }
        return offset;
    }
};

bool damaged(host_file& opened) {
    uint8_t magic[sizeof MAGIC];
    // A file of the old size passes only if it can be made longer; this comes before the look at
    // the magic.
    const bool has_size = opened.size() == int64_t(sizeof(clock_state)) ||
                          (opened.size() == OLD_SIZE && opened.resize(sizeof(clock_state)));
    return !has_size || !opened.read(offsetof(clock_state, magic), magic) ||
           memcmp(magic, MAGIC, sizeof magic) != 0;
}

bool make_file(const std::string& path, bool fresh) {
    clock_state blank = {};
    memcpy(blank.magic, MAGIC, sizeof MAGIC);
    blank.registers[CLOCK_PRESENT] = 1;
    blank.fresh = fresh;
    return host_replace(path, {reinterpret_cast<const char*>(&blank), sizeof blank});
}

// A file that is whole is used as it is, with its own mark for being fresh. A damaged one is set
// aside and replaced by one marked fresh. If there was none, the new one is fresh only in a new
// data folder.
bool open_file(const std::string& path) {
    bool fresh = options.new_folder;
    if (host_exists(path)) {
        if (!file.open(path)) {
            return false;
        }
        if (!damaged(file)) {
            return true;
        }
        if (!host_set_aside(path, "The clock's memory")) {
            return false;
        }
        fresh = true;
    }
    return make_file(path, fresh) && file.open(path);
}

std::string shift_clock(const std::vector<std::string>& words) {
    const auto seconds = words.size() == 2 ? whole_number(words[1]) : std::nullopt;
    if (!seconds) {
        return "";
    }
    // The seconds are added to the present distance: +5 given twice makes 10.
    state->offset += *seconds;
    return "the clock is " + std::to_string(state->offset) + " s ahead of the host";
}

std::string pass_time(const std::vector<std::string>& words) {
    const auto seconds = words.size() == 2 ? whole_number(words[1]) : std::nullopt;
    if (!seconds) {
        return "";
    }
    return time_pass(std::chrono::seconds(*seconds)) ? "it is " + words[1] + " s later"
                                                     : "error: start the unit with --movable-time";
}

} // namespace

bool clock_chip_open(std::string& problem) {
    uint8_t* memory = open_file(options.data + "/clock") ? file.map(sizeof(clock_state)) : nullptr;
    if (!memory) {
        problem = "The clock's memory can't be used: " + host_problem() + ".";
        return false;
    }
    // Must come before the chips are attached, because they use the state without a test.
    state = reinterpret_cast<clock_state*>(memory);
    i2c_attach(CLOCK_CHIP, std::make_unique<time_chip>());
    i2c_attach(CLOCK_MEMORY, std::make_unique<memory_chip>());
    control_add("clock +SECONDS|-SECONDS", shift_clock);
    control_add("time +SECONDS", pass_time);
    return true;
}

bool clock_chip_fresh() {
    return state->fresh;
}

void clock_chip_prepared() {
    state->fresh = false;
}

int clock_chip_ms() {
    // The distance to the host is in whole seconds, so the chip's seconds begin together with the
    // host's.
    return int(host_ms() % 1000);
}

bool time_pass(std::chrono::milliseconds time) {
    if (!kernel::move_time(time)) {
        return false;
    }
    static std::atomic<int64_t> passed_ms = 0;
    const int64_t before = passed_ms.fetch_add(time.count());
    if (state) {
        // Only whole seconds go into the distance, but the rest is carried on: two steps of 600 ms
        // add 0 and then 1, as the sum goes from 600 to 1200.
        state->offset += passed_ms / 1000 - before / 1000;
    }
    return true;
}
