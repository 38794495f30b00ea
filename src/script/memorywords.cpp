#include "script/memorywords.h"

#include "drivers/rtc.h"
#include "unit/rtcvar.h"

namespace {

constexpr int FIRST_OF_UNIT = RTC_FTP_STATE; // those before it have always been open to programs

} // namespace

uint32_t memory_word(int number) {
    uint32_t value = 0;
    if (number >= 0 && number < RTC_WORDS) {
        rtc_drv_sysvar_read(unsigned(number), &value);
    }
    return value;
}

int set_memory_word(int number, uint32_t value) {
    const bool is_free = number >= 0 && number < RTC_WORDS && (number < FIRST_OF_UNIT || number >= RTC_SLOTS);
    return is_free && rtc_drv_sysvar_write(unsigned(number), value) == 0 ? 0 : -1;
}
