#include "alarms/recordindicator.h"

#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/timerfn.h"
#include "recording/recorder.h"

namespace {

constexpr auto HOLD = std::chrono::seconds(3);

std::atomic<int32_t> record_indicator;
std::atomic<os_clock::time_point> last_written;

void show(bool recording) {
    if (record_indicator.exchange(recording) != recording) {
        sysvar_changed("record_indicator");
    }
}

void written() {
    last_written = os_clock::now();
    show(true);
}

void every_second(int32_t, uintptr_t) {
    if (os_clock::now() - last_written.load() >= HOLD) {
        show(false);
    }
}

} // namespace

void record_indicator_init() {
    create_sysvar(SV_SYSTEM, {"record_indicator", record_indicator, SV_READ_ONLY | SV_NO_STORE});
    picture_recorded.listen(written);
    timerfn_add_second_hook(every_second, 0);
}

bool record_indicated() {
    return record_indicator != 0;
}
