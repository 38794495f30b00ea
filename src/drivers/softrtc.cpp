// The clock of a board without a clock chip: a count of seconds in memory.

#include "drivers/rtc.h"
#include "os/timerfn.h"

#include <algorithm>
#include <atomic>

namespace {

constexpr uint32_t SOFT_ID = 0x30000;
constexpr int32_t FIRST_SECOND = 1230768000; // 1 January 2009

class soft_driver : public rtc_drv_ops {
  public:
    uint32_t id() const override { return SOFT_ID; }

    int init() override {
        began = timerfn_now64();
        base = FIRST_SECOND;
        return 0;
    }

    int get(rtc_time& time) override {
        time = rtc_time_of(seconds());
        return 0;
    }

    int set(const rtc_time& time) override {
        const rtc_time now = rtc_time_of(seconds());
        const auto pick = [](int wanted, int kept) { return wanted < 0 ? kept : wanted; };
        const int64_t wanted =
            rtc_time_seconds({std::clamp(pick(time.year, now.year), 1970, 2037), pick(time.month, now.month),
                              pick(time.day, now.day), pick(time.hour, now.hour),
                              pick(time.minute, now.minute), pick(time.second, now.second)});
        base += wanted - seconds();
        return 0;
    }

  private:
    int64_t seconds() const { return base + int64_t(timerfn_now64() - began) / 1000; }

    std::atomic<int64_t> base = FIRST_SECOND;
    std::atomic<uint64_t> began = 0;
};

soft_driver soft_clock;

} // namespace

int soft_rtc_install() {
    return rtc_drv_install(&soft_clock);
}
