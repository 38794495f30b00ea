// The clock chip's driver

#include "base/errors.h"
#include "board/chips/clock.h"
#include "drivers/i2cdrv.h"
#include "drivers/rtc.h"
#include "os/log.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr uint32_t FIRST_ID = 0x10000;
constexpr size_t sizes[] = {512, 2048, 8192, 32768, 512, 2048, 8192, 32768};

// Second, minute, hour, weekday, day, month, year
constexpr int FIELDS = 7;
using time_registers = uint8_t[FIELDS];
constexpr uint8_t lowest[FIELDS] = {0, 0, 0, 1, 1, 1, 0};
constexpr uint8_t highest[FIELDS] = {0x59, 0x59, 0x23, 7, 0x31, 0x12, 0x99};
constexpr uint8_t default_time[FIELDS] = {0, 0, 0, 5, 1, 1, 0x70};

bool valid(const time_registers& fields) {
    for (int i = 0; i < FIELDS; ++i) {
        if ((fields[i] & 15) > 9 || fields[i] < lowest[i] || fields[i] > highest[i]) {
            return false;
        }
    }
    return true;
}

int two_digit_year(int year) {
    return std::clamp(year, 1970, 2069) % 100;
}

int weekday(int year, int month, int day) { // 1: Sunday
    constexpr int offsets[] = {0, 3, 2, 5, 0, 3, 5, 1, 4, 6, 2, 4};
    year -= month < 3;
    return (year + year / 4 - year / 100 + year / 400 + offsets[month - 1] + day) % 7 + 1;
}

class ramtron_driver : public rtc_drv_ops {
  public:
    void place(uint32_t type, int address, bool flag) {
        chip_id = type;
        clock_device = (address & 0xFF0F) | 0xD0;
        memory_device = (address & 0xFF0F) | 0xA0;
        install_flag = flag;
    }

    uint32_t id() const override { return chip_id; }
    size_t nv_size() const override { return sizes[chip_id - FIRST_ID]; }

    int init() override {
        std::lock_guard guard(lock);
        put(CLOCK_STATUS, 0);
        put(CLOCK_CONTROL, 0);
        put(CLOCK_OSCILLATOR, get_register(CLOCK_OSCILLATOR) & 0x7F);
        put(CLOCK_OPTIONS, uint8_t((get_register(CLOCK_OPTIONS) & 0xE0) | (install_flag ? 4 : 0) | 1));
        put(CLOCK_PRESENT, get_register(CLOCK_PRESENT) & 0x7F);
        time_registers fields;
        if (read_time(fields) != 0) {
            write_time(default_time, (1 << FIELDS) - 1);
            put(CLOCK_OSCILLATOR, get_register(CLOCK_OSCILLATOR) & 0x7F);
        }
        return 0;
    }

    int get(rtc_time& time) override {
        std::lock_guard guard(lock);
        time_registers fields;
        const int result = read_time(fields);
        const int year = from_bcd(fields[6]);
        time = {year < 70 ? 2000 + year : 1900 + year,
                from_bcd(fields[5]),
                from_bcd(fields[4]),
                from_bcd(fields[2]),
                from_bcd(fields[1]),
                from_bcd(fields[0])};
        return result;
    }

    int set(const rtc_time& time) override {
        const int values[FIELDS] = {time.second, time.minute, time.hour, -1, time.day, time.month, time.year};
        time_registers fields = {};
        int mask = 0;
        for (int i = 0; i < FIELDS; ++i) {
            if (values[i] >= 0) {
                const int value = i == 6 ? two_digit_year(values[i])
                                         : std::clamp(values[i], int(lowest[i]), from_bcd(highest[i]));
                fields[i] = to_bcd(value);
                mask |= 1 << i;
            }
        }
        if (time.day > 0 && time.month > 0 && time.year > 0) {
            fields[3] = uint8_t(weekday(time.year, std::min(time.month, 12), time.day));
            mask |= 1 << 3;
        }
        std::lock_guard guard(lock);
        return write_time(fields, mask);
    }

    int nv_read(size_t offset, void* buffer, size_t length) override {
        const int count = int(std::min(length, nv_size() - std::min(offset, nv_size())));
        if (!buffer || count == 0) {
            return sys::einval;
        }
        return i2c_get_wait(memory_device, 2, uint32_t(offset), count, buffer) == 0 ? 0 : int(sys::eacces);
    }

    int nv_write(size_t offset, const void* data, size_t length) override {
        const int count = int(std::min(length, nv_size() - std::min(offset, nv_size())));
        if (!data || count == 0) {
            return sys::einval;
        }
        if (i2c_put_wait(memory_device, 2, uint32_t(offset), count, data) != 0) {
            log_printf(LOG_DEBUG, "RTC_DRV_RAMTRON: ramtron_nv_write() failed %d\n", int(offset));
            return sys::eacces;
        }
        return 0;
    }

  private:
    uint8_t get_register(int number) {
        uint8_t value = 0;
        i2c_get_wait(clock_device, 1, uint32_t(number), 1, &value);
        return value;
    }

    int put(int number, uint8_t value) { return i2c_put_wait(clock_device, 1, uint32_t(number), 1, &value); }

    int read_time(time_registers& fields) {
        const uint8_t control = get_register(CLOCK_CONTROL) & 0xFC;
        const bool done = put(CLOCK_CONTROL, control | CLOCK_LATCH_READ) == 0 &&
                          i2c_get_wait(clock_device, 1, CLOCK_SECONDS, FIELDS, fields) == 0;
        put(CLOCK_CONTROL, control);
        if (done && valid(fields)) {
            return 0;
        }
        log_printf(LOG_DEBUG, done ? "RTC_DRV_RAMTRON: invalid timekeeping values\n"
                                   : "RTC_DRV_RAMTRON: timekeeping regs read failed\n");
        log_printf(LOG_DEBUG, "RTC_DRV_RAMTRON: using default time 00:00:00 Jan 1st 1970\n");
        std::copy(std::begin(default_time), std::end(default_time), fields);
        return -1;
    }

    int write_time(const time_registers& fields, int mask) {
        log_printf(LOG_DEBUG, "RTC_DRV_RAMTRON: set_time_regs\n");
        log_printf(LOG_DEBUG, "RTC_DRV_RAMTRON: SEC=%X MIN=%X HOU=%X DOW=%X DOM=%X MON=%X YR=%X\n", fields[0],
                   fields[1], fields[2], fields[3], fields[4], fields[5], fields[6]);
        const uint8_t control = get_register(CLOCK_CONTROL) & 0xFC;
        int result = put(CLOCK_CONTROL, control | CLOCK_LATCH_WRITE);
        for (int first = 0; first < FIELDS;) {
            int end = first;
            while (end < FIELDS && mask & 1 << end) {
                ++end;
            }
            if (end > first) {
                result |= i2c_put_wait(clock_device, 1, uint32_t(CLOCK_SECONDS + first), end - first,
                                       fields + first);
            }
            first = end + 1;
        }
        result |= put(CLOCK_CONTROL, control);
        return result == 0 ? 0 : -1;
    }

    std::mutex lock; // the latch bits belong to one reader or writer at a time
    uint32_t chip_id = FIRST_ID;
    int clock_device = 0;
    int memory_device = 0;
    bool install_flag = false;
};

ramtron_driver ramtron;

} // namespace

int ramtron_install(unsigned id, int address, int flag) {
    if (id < FIRST_ID || id >= FIRST_ID + std::size(sizes) || address < 0) {
        return sys::einval;
    }
    ramtron.place(id, address, flag != 0);
    return rtc_drv_install(&ramtron);
}
