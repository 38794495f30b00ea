#include "alarms/alarmmail.h"

#include "base/format.h"
#include "os/log.h"
#include "os/task.h"
#include "os/timerfn.h"
#include "pictures/profiles.h"
#include "recording/stills.h"
#include "unit/unitclock.h"

#include <mutex>
#include <vector>

namespace {

constexpr size_t MOST_WAITING = 100; // pictures may take long when cameras fail

struct mail_to_come {
    os_clock::time_point due;
    alarm_mail mail;
};
std::mutex lock;
std::vector<mail_to_come> waiting;
soon_task& task = *new soon_task;

void send(alarm_mail& mail) {
    if (mail.camera > 0) {
        const bool is_profile = get_trans_profile_number(mail.resolution, false) >= 0;
        const std::string path = strprintf("/datadrive/vmd_cam%d_%d.jpg", mail.camera, int(timerfn_now()));
        if (record_alarm_pic(mail.camera, path, is_profile ? mail.resolution : "LO") == 0) {
            mail.message.attachment = path;
        } else {
            log_printf(LOG_DEBUG, "ALARMS: no picture of camera %d for the mail\n", mail.camera);
        }
    }
    send_mail(std::move(mail.message));
}

soon_task::duration send_due() {
    std::vector<mail_to_come> due;
    auto next = soon_task::DONE;
    {
        std::lock_guard guard(lock);
        const auto now = os_clock::now();
        const auto late =
            std::ranges::stable_partition(waiting, [=](const mail_to_come& one) { return one.due > now; });
        std::ranges::move(late, std::back_inserter(due));
        waiting.erase(late.begin(), late.end());
        for (const mail_to_come& one : waiting) {
            next = std::min(next, std::chrono::ceil<soon_task::duration>(one.due - now));
        }
    }
    for (mail_to_come& one : due) {
        send(one.mail);
    }
    return next;
}

} // namespace

void alarm_mail_start() {
    task.start("ALARM_MAIL", send_due);
}

void alarm_mail_send(alarm_mail mail) {
    mail.message.time = time_current_secs();
    {
        std::lock_guard guard(lock);
        const auto same = std::ranges::find_if(waiting, [&](const mail_to_come& other) {
            return !other.mail.message.cause.empty() && other.mail.message.cause == mail.message.cause;
        });
        if (same != waiting.end()) {
            same->mail.message.count(mail.message);
            return;
        }
        if (waiting.size() >= MOST_WAITING) {
            mail.camera = 0; // better without a picture than never
        }
        waiting.push_back({os_clock::now() + mail.delay, std::move(mail)});
    }
    task.run_soon();
}
