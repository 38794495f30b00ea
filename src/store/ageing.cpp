#include "store/ageing.h"

#include "os/log.h"
#include "os/timerfn.h"
#include "store/livepartition.h"
#include "store/realmbuild.h"
#include "store/realms.h"
#include "store/rotation.h"
#include "store/totals.h"
#include "unit/steadytime.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <mutex>

namespace {

constexpr int64_t DAY = 86400;

// No recording grows older because the clock is set ahead. So a clock that jumps while the unit runs counts
// only after as long as recordings are kept: by then those from before are gone. After a restart the unit may
// just have been off.
class ageing_clock {
  public:
    int64_t before(int64_t age) {
        const int64_t run = int64_t(timerfn_now64() / 1000);
        const int64_t ahead = timerfn_seconds() - run;
        if (ahead - believed < DAY || run - since >= age) {
            believed = ahead;
            since = run;
        }
        return std::min<int64_t>(steady_time(), believed + run) - age;
    }

  private:
    int64_t believed = INT32_MAX; // what the clock is ahead of the time since the start
    int64_t since = 0;            // then it was believed last
};

struct old_partition {
    realm_pointer of;
    int file;
    partition_record record;
};

bool may_erase(const partition_state& state, int64_t before, bool also_protected) {
    return state.record.start_time != 0 && state.record.end_time < before && !state.record.busy &&
           !state.held && (also_protected || !state.is_protected(steady_time()));
}

std::vector<old_partition> find_old(int64_t before, bool also_protected) {
    std::vector<old_partition> found;
    std::lock_guard guard(store_lock);
    for_each_partition(domain_selector::any, [&](const realm& of, int file) {
        const partition_state& state = of.partitions[size_t(file)];
        if (may_erase(state, before, also_protected)) {
            found.push_back({realms[size_t(of.number)], file, state.record});
        }
    });
    return found;
}

void erase_before(int64_t before, bool also_protected) {
    int erased = 0;
    for (const old_partition& old : find_old(before, also_protected)) {
        if (partition_is_read(partition_path(old.of->path, old.file))) {
            continue;
        }
        bool gone = false;
        change_partition(old.of, old.file, [&](partition_state& state) {
            gone = may_erase(state, before, also_protected);
            state = gone ? partition_state() : state;
        });
        if (gone) {
            report_reuse(old.of, old.file, old.record);
            ++erased;
        }
    }
    if (erased > 0) {
        save_realms();
        count_partitions();
        log_printf(LOG_DEBUG, "FSIMAGEP: %d partitions invalidated\n", erased);
    }
}

} // namespace

void erase_old_recordings() {
    static std::mutex erasing;
    std::lock_guard one_at_a_time(erasing);
    static int64_t last_day = 0;
    static ageing_clock any;
    static ageing_clock unprotected;
    const int64_t day = (steady_time() + safe_get_utc_offset()) / DAY;
    const int64_t any_before = any.before(max_video_age * DAY);
    const int64_t unprotected_before = unprotected.before(unprotected_video_age);
    if (max_video_age > 0 && day != last_day) {
        log_printf(LOG_DEBUG, "FSIMAGEP: invalidating all video data more than %d days old ..\n",
                   max_video_age.load());
        erase_before(any_before, true);
        last_day = day;
    }
    if (unprotected_video_age > 0) {
        log_printf(LOG_DEBUG,
                   "FSIMAGEP: invalidating all unprotected video data more than %d seconds old ..\n",
                   unprotected_video_age.load());
        erase_before(unprotected_before, false);
    }
}
