#pragma once

// Cameras that give no picture any more, and those that do again, are told: in the event database, the user
// log and on the front panel. One that fails again and again within an hour is left out for
// an hour.

#include "base/mask64.h"
#include "os/notice.h"

#include <cstdint>
#include <deque>
#include <functional>

void camera_reports_init();
void camera_reports_start(); // once the unit is up

// Who tells others of them as well, such as by mail or text message. Called every second in which there is
// something to tell.
struct camera_report {
    mask64 failed;
    mask64 restored;
    mask64 omitted; // from now on
};
extern notice<const camera_report&> camera_reports;

// Whether a camera's failures are worth telling. Times are seconds; a limit of 0 leaves none out.
class failure_history {
  public:
    enum class verdict { told, omitted_now, omitted };
    verdict failed(int32_t now, int limit);
    bool restored_is_told() const { return told; }

    // The failures of the last hour when an omission ends now, else -1
    int end_omission(int32_t now, int limit);

  private:
    std::deque<int32_t> failures;
    int32_t omitted_until = 0; // 0: it isn't
    bool told = true;
};
