#pragma once

// The real-time clock and its battery-backed words. The calls return 0, or an error number.

#include <cstddef>
#include <cstdint>

struct rtc_time {   // UTC; a field that is -1 is kept when setting
    int year = -1;  // 1970 to 2069
    int month = -1; // from 1
    int day = -1;
    int hour = -1;
    int minute = -1;
    int second = -1;
};

rtc_time rtc_time_of(int64_t seconds); // since 1970 UTC
int64_t rtc_time_seconds(const rtc_time& time);

class rtc_drv_ops {
  public:
    virtual ~rtc_drv_ops() = default;
    virtual uint32_t id() const = 0;
    virtual size_t nv_size() const { return 0; }
    virtual int init() = 0;
    virtual int set(const rtc_time& time) = 0;
    virtual int get(rtc_time& time) = 0; // -1: the clock had lost its time and gave 1 January 1970
    virtual int nv_write(size_t offset, const void* data, size_t length);
    virtual int nv_read(size_t offset, void* buffer, size_t length);
};

int rtc_drv_install(rtc_drv_ops* driver);
int rtc_drv_nv_init(size_t variables); // sets this many words aside and starts the clock
int rtc_drv_set_date_time(const rtc_time& time);
int rtc_drv_get_date_time(rtc_time& time);
int32_t rtc_seconds(); // the clock's time in seconds since 1970 UTC; negative when beyond the year 2038
int rtc_set_seconds(int32_t seconds);
int rtc_drv_sysvar_read(unsigned slot, uint32_t* value);
int rtc_drv_sysvar_write(unsigned slot, uint32_t value);

int ramtron_install(unsigned id, int address, int flag); // the clock chip
int soft_rtc_install();                                  // a count of seconds, where no chip answers

inline constexpr int RTC_ABSENT = 19;
int board_rtc_probe(); // installs one of the two: 0 for the chip, else RTC_ABSENT
int board_rtc_state(); // the result of the probe
