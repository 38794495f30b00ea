#include "store/readcontrol.h"

#include "base/errors.h"
#include "os/log.h"
#include "store/timelist.h"
#include "store/writing.h"

namespace {

// The entry of a block that was seen in this partition before; -1 when it has been written over
int find_again(partition_reader& partition, const index_info& seen) {
    int entry = partition.find_time(seen.time, seen.ms);
    for (index_info info;
         partition.get_index_info(entry, info) && info.time == seen.time && info.ms == seen.ms; ++entry) {
        if (info.offset == seen.offset) {
            return entry;
        }
    }
    return -1;
}

} // namespace

domain_selector domain_of(partition_place place) {
    for (const realm_facts& facts : fs_get_realms()) {
        if (facts.number == place.realm) {
            return domain_select(int(facts.domain));
        }
    }
    return domain_selector::any;
}

int read_position::open(partition_place wanted) {
    const std::string path = fs_partition_path(wanted);
    auto opened = std::make_unique<partition_reader>();
    // The partition that is written next holds old recordings until its first blocks are committed.
    if (path.empty() || opened->open(path) != 0 || (fs_is_write_partition(wanted) && !opened->is_written())) {
        const int error = opened->is_open() ? 0 : sys::error();
        log_printf(LOG_DEBUG, "FSIMAGEP: Error opening next read partition num %d(%s)\n", wanted.file,
                   path.c_str());
        if (error == sys::eio || error == sys::ebadformat) {
            fs_report_damage(wanted);
        }
        return -1;
    }
    place = wanted;
    partition = std::move(opened);
    return 0;
}

int read_position::open_after(const index_info& seen) {
    std::vector<partition_place> places;
    fs_find_by_sorted_time_and_camera(0, domain_of(place), seen.time, places);
    if (places.empty() || open(places[0]) != 0) {
        return -1;
    }
    partition->set_entry(partition->find_time(seen.time, seen.ms + 1) - 1);
    return 0;
}

bool read_position::holds(partition_place wanted) const {
    return partition && place == wanted && !partition->is_recycled();
}

int read_control::open() {
    if (at.partition) {
        return 0;
    }
    if (search && search->at.holds(at.place)) {
        at.partition = std::move(search->at.partition);
    }
    search.reset();
    if (!at.partition && at.open(at.place) != 0) {
        return -1;
    }
    const int found = current.length > 0 ? find_again(*at.partition, current) : entry;
    if (found < 0 && current.length > 0) {
        return at.open_after(current);
    }
    at.partition->set_entry(found);
    return 0;
}

int read_control::move_to(partition_place wanted) {
    if (at.holds(wanted)) {
        return 0;
    }
    if (at.open(wanted) != 0) {
        return -1;
    }
    entry = -1;
    current = {};
    search.reset();
    return 0;
}

void read_control::stand_on(int new_entry, const index_info& info) {
    at.partition->set_entry(new_entry);
    entry = new_entry;
    current = info;
    search.reset();
}
