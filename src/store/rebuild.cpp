#include "store/rebuild.h"

#include "base/errors.h"
#include "base/files.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "store/realmbuild.h"
#include "store/realms.h"

#include <cstdlib>

namespace {

constexpr int64_t RETRY_MS = 60'000;
constexpr int32_t SAME_START = 300; // seconds: pictures from before an alarm come later than others

struct unclosed {
    realm_pointer of;
    int file = -1;
    std::string path;
};

// The newest partition that was left unclosed and that nobody uses
unclosed take_unclosed() {
    std::lock_guard guard(store_lock);
    const int64_t now = int64_t(timerfn_now64());
    unclosed newest;
    uint32_t order = 0;
    for_each_partition(domain_selector::any, [&](realm& of, int file) {
        const partition_state& state = of.partitions[size_t(file)];
        if (!state.complete && !state.record.busy && state.avoid_until <= now && state.order > order) {
            order = state.order;
            newest = {realms[size_t(of.number)], file, partition_path(of.path, file)};
        }
    });
    if (newest.of) {
        newest.of->partitions[size_t(newest.file)].record.busy = 1;
    }
    return newest;
}

} // namespace

bool restore_control(const std::string& realm, control_data& control) {
    std::vector<uint32_t> order;
    if (!read_order(realm, order)) {
        return false;
    }
    if (control.records.empty()) { // the header is lost too
        sys::file_status first;
        control.header.nfiles = int(order.size());
        control.header.filesize =
            sys::stat(partition_path(realm, 0).c_str(), &first) == 0 ? int(first.size) : 0;
        control.records.resize(order.size());
        for (int file = 0; file < control.header.nfiles; ++file) {
            control.lost.push_back(file);
        }
    }
    for (const int file : control.lost) {
        partition_record& record = control.records[size_t(file)];
        record = {};
        partition_span span;
        if (size_t(file) < order.size() && order[size_t(file)] != 0 &&
            partition_read_span(partition_path(realm, file), span) == 0) {
            record = {span.first_time, span.last_time, PROTECT_NEVER, span.entries, span.cameras, 0};
        }
    }
    control.lost.clear();
    return control.header.filesize > 0;
}

int recover_partition(const std::string& path, partition_span& span) {
    partition_writer writer;
    if (writer.recover(path) == 0) {
        span = writer.span();
        return writer.close();
    }
    span = writer.span();
    return sys::error() == sys::enoent || sys::error() == sys::eexist ? 0 : -1;
}

bool rebuild_next_partition() {
    const unclosed found = take_unclosed();
    if (!found.of) {
        return false;
    }
    partition_span span;
    const bool known = recover_partition(found.path, span) == 0;
    change_partition(found.of, found.file, [&](partition_state& state) {
        state.record.busy = 0;
        state.complete = known;
        if (!known) {
            state.avoid_until = int64_t(timerfn_now64()) + RETRY_MS;
        } else if (span.entries > 0 && std::abs(span.first_time - state.record.start_time) < SAME_START) {
            state.take(span);
        } else { // the unit stopped between taking the partition and writing into it
            state = {};
        }
    });
    save_realm(found.of);
    return true;
}
