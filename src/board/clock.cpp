/*
 * Plays a clock chip and a memory chip out of one mapped file. The time isn't counted here: only
 * its offset to the host's clock is kept, from which the time registers are filled when a control
 * bit rises, and which is worked out anew from them when LATCH_WRITE falls. Apart from
 * clock_chip_ms, everything needs clock_chip_open to have succeeded, since state is null until
 * then.
 */
#include "board/clock.h"

#include "board/control.h"
#include "board/hostfile.h"
#include "board/i2c.h"
#include "board/number.h"
#include "board/options.h"

#include <atomic>
#include <chrono>
#include <cstring>
#include <ctime>

namespace {

constexpr char MAGIC[8] = {'C', 'L', 'O', 'C', 'K', ' ', '1', '\n'};

enum clock_register : size_t { CONTROL = 0, SECONDS = 2, YEAR = 8, PRESENT = 10, REGISTERS = 12 };
enum control_bit : uint8_t { LATCH_READ = 1, LATCH_WRITE = 2 };

// The file as it lies in the data folder. It is mapped: every store survives the death of the process.
struct clock_state {
    uint8_t memory[512];
    char magic[8];
    std::atomic<int64_t> offset; // seconds that the unit is ahead of the host
    uint8_t registers[REGISTERS];
    uint8_t fresh;
};
// 512 + 8 + 8 + 12 + 1 is 541, padded to 544 for the alignment of offset. damaged() compares a
// file's size with this, so another size here would make existing files count as damaged.
static_assert(sizeof(clock_state) == 544);

host_file file;
clock_state* state;

int64_t host_ms() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
}

uint8_t to_bcd(int value) {
    return uint8_t(value / 10 << 4 | value % 10);
}

int from_bcd(uint8_t value) {
    return (value >> 4) * 10 + (value & 15);
}

// Registers 0 to 11; 2 to 8 hold the time, frozen while one of the control bits is set.
class time_chip : public i2c_chip {
  public:
    bool read(std::span<const uint8_t> sub_address, std::span<uint8_t> data) override {
        size_t index = sub_address.empty() ? 0 : sub_address.back();
        for (uint8_t& byte : data) {
            byte = index < REGISTERS ? state->registers[index] : 0;
            ++index;
        }
        return true;
    }

    // Bytes go to successive registers; those past the last one are dropped, yet the write
    // succeeds.
    bool write(std::span<const uint8_t> sub_address, std::span<const uint8_t> data) override {
        size_t index = sub_address.empty() ? 0 : sub_address.back();
        for (const uint8_t byte : data) {
            if (index < REGISTERS) {
                store(index++, byte);
            }
        }
        return true;
    }

  private:
    void store(size_t index, uint8_t byte) {
        const uint8_t before = state->registers[index];
        // Bit 0 stays set whatever is written.
        state->registers[index] = index == PRESENT ? byte | 1 : byte;
        if (index != CONTROL) {
            return;
        }
        // Only a change of a bit counts. Writing 2 over 0 fills the registers with the present
        // time, so those not written afterwards still hold it; writing 0 then takes them all as
        // the new time.
        const uint8_t risen = byte & ~before;
        if (risen & (LATCH_READ | LATCH_WRITE)) {
            show_time();
        }
        if (before & ~byte & LATCH_WRITE) {
            take_time();
        }
    }

    void show_time() {
        const time_t now = host_ms() / 1000 + state->offset;
        tm parts;
        gmtime_r(&now, &parts);
        // In the order of registers 2 to 8. Sunday is 1, January is 1, and 2024, a tm_year of 124,
        // becomes 24.
        const int values[] = {parts.tm_sec,  parts.tm_min,     parts.tm_hour,      parts.tm_wday + 1,
                              parts.tm_mday, parts.tm_mon + 1, parts.tm_year % 100};
        for (size_t i = 0; i < std::size(values); ++i) {
            state->registers[SECONDS + i] = to_bcd(values[i]);
        }
    }

    void take_time() {
        // Register 5, the day of the week, is left out because timegm ignores it.
        const uint8_t* registers = state->registers;
        tm parts = {};
        parts.tm_sec = from_bcd(registers[2]);
        parts.tm_min = from_bcd(registers[3]);
        parts.tm_hour = from_bcd(registers[4]);
        parts.tm_mday = from_bcd(registers[6]);
        parts.tm_mon = from_bcd(registers[7]) - 1;
        parts.tm_year = from_bcd(registers[YEAR]);
        // 24 means 2024, while 70 to 99 mean 1970 to 1999.
        parts.tm_year += parts.tm_year < 70 ? 100 : 0;
        state->offset = timegm(&parts) - host_ms() / 1000;
    }
};

class memory_chip : public i2c_chip {
  public:
    bool read(std::span<const uint8_t> sub_address, std::span<uint8_t> data) override {
        const size_t offset = address(sub_address);
        // All or nothing: 4 bytes at 510 would end at 514, so none is copied.
        if (offset + data.size() > sizeof state->memory) {
            return false;
        }
        memcpy(data.data(), state->memory + offset, data.size());
        return true;
    }

    bool write(std::span<const uint8_t> sub_address, std::span<const uint8_t> data) override {
        const size_t offset = address(sub_address);
        if (offset + data.size() > sizeof state->memory) {
            return false;
        }
        memcpy(state->memory + offset, data.data(), data.size());
        return true;
    }

  private:
    // Highest byte first: 01 20 is 288, and no bytes at all are 0.
    static size_t address(std::span<const uint8_t> sub_address) {
        size_t offset = 0;
        for (const uint8_t byte : sub_address) {
            offset = offset << 8 | byte;
        }
        return offset;
    }
};

bool damaged(host_file& opened) {
    uint8_t magic[sizeof MAGIC];
    return opened.size() != int64_t(sizeof(clock_state)) ||
           !opened.read(offsetof(clock_state, magic), magic) || memcmp(magic, MAGIC, sizeof magic) != 0;
}

bool make_file(const std::string& path, bool fresh) {
    clock_state blank = {};
    memcpy(blank.magic, MAGIC, sizeof MAGIC);
    blank.registers[PRESENT] = 1;
    blank.fresh = fresh;
    return host_replace(path, {reinterpret_cast<const char*>(&blank), sizeof blank});
}

std::string shift_clock(const std::vector<std::string>& words) {
    const auto seconds = words.size() == 2 ? whole_number(words[1]) : std::nullopt;
    if (!seconds) {
        return "";
    }
    // Shifts add up: 100 s ahead and -40 make 60. Time registers filled before keep the old time
    // until a control bit rises again.
    state->offset += *seconds;
    return "the clock is " + std::to_string(state->offset) + " s ahead of the host";
}

} // namespace

bool clock_chip_open(std::string& problem) {
    const std::string path = options.data + "/clock";
    bool fresh = options.new_folder;
    // Setting the damaged file aside frees its path, so that the next step makes a blank one.
    // Where the file is merely missing, fresh follows options.new_folder.
    if (host_exists(path) && file.open(path) && damaged(file)) {
        host_say("The clock's memory was damaged and starts anew; the old one is kept as " +
                 host_set_aside(path) + ".");
        fresh = true;
    }
    if (!host_exists(path) && !make_file(path, fresh)) {
        problem = "The clock can't be made: " + host_problem() + ".";
        return false;
    }
    uint8_t* memory = file.open(path) ? file.map(sizeof(clock_state)) : nullptr;
    if (!memory) {
        problem = "The clock can't be read: " + host_problem() + ".";
        return false;
    }
    // Set before the chips are attached, as their reads and writes go through it.
    state = reinterpret_cast<clock_state*>(memory);
    i2c_attach(CLOCK_CHIP, std::make_unique<time_chip>());
    i2c_attach(CLOCK_MEMORY, std::make_unique<memory_chip>());
    control_add("clock +SECONDS|-SECONDS", shift_clock);
    return true;
}

bool clock_chip_fresh() {
    return state->fresh;
}

void clock_chip_prepared() {
    state->fresh = false;
}

// The offset is in whole seconds, so the unit's second begins together with the host's.
int clock_chip_ms() {
    return int(host_ms() % 1000);
}
