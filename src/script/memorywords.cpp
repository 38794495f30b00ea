#include "script/memorywords.h"

#include "drivers/rtc.h"
#include "unit/rtcvar.h"

uint32_t memory_word(int number) {
    uint32_t value = 0;
    if (number >= 0 && number < RTC_WORDS) {
        rtc_drv_sysvar_read(unsigned(number), &value);
    }
    return value;
}

int set_memory_word(int number, uint32_t value) {
    const bool is_free = number >= 0 && number < RTC_WORDS && !rtcvar_is_own(unsigned(number));
    return is_free && rtc_drv_sysvar_write(unsigned(number), value) == 0 ? 0 : -1;
}
