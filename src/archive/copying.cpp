#include "archive/copying.h"

#include "archive/archivelog.h"
#include "archive/archivesettings.h"
#include "archive/viewer.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/path.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "os/log.h"
#include "store/protection.h"
#include "store/rotation.h"
#include "store/storestart.h"
#include "store/timelist.h"
#include "store/totals.h"
#include "unit/events.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <ranges>
#include <set>
#include <utility>

namespace {

// After these the other files have their turn; the rest ends the archive.
bool concerns_one_file(int result) {
    return result == ARCHIVE_DONE || result == ARCHIVE_INCOMPLETE;
}

int worse(int first, int second) {
    return concerns_one_file(first) && second != ARCHIVE_DONE ? second : first;
}

class copying {
  public:
    copying(archive_target& target, const archive_job& job, archive_progress& progress)
        : target(target), job(job), progress(progress), log(target.heading()), earlier(job.place, job.id) {
        close_recordings(job);
        recordings = find_recordings(job);
    }
    ~copying() { hold_partitions({}); }

    int run();

  private:
    int send_text(const std::string& name, const std::string& text, std::string& path);
    auto all_items() const { return std::views::iota(size_t(0), job.items.size()); }
    bool has_copies(size_t item) const;
    bool waits_for_disk(size_t item) const;
    bool has_all(size_t item) const;
    auto left_of(size_t item) const { return recordings.left_of(item, job.items[item].asked.left); }
    void remember_left() const;
    bool is_done(size_t item) const;
    bool is_in_vain() const;
    int copy_parts();
    int copy_part(archive_part& part);
    bool is_known(archive_part& part);
    void hold_from(size_t first);
    void count_bytes();
    int passes() const { return target.is_disc() ? 2 : 1; } // a disc's files are read first, and then written
    int send_log();
    int complete(int result);
    void settle(const archive_item& item);
    int settle_all();
    void end_protection(const user_event& asked, const std::vector<size_t>& parts);

    archive_target& target;
    const archive_job& job;
    archive_progress& progress;
    archive_recordings recordings;
    archive_log log;
    partition_log earlier;
    std::vector<archive_part*> copied; // by this archive
    int skipped = 0;
    bool is_cut_short = false; // not all was tried
    const std::string folder = local_time_text(time_current_secs(), "%d%b%Y");
    const std::string minute = local_time_text(time_current_secs(), "%H%M");
    std::string list; // where the target has the list of what was asked for

    // Whose log the target has, though something was missing
    static inline std::set<std::pair<archive_place, uint32_t>> told;
};

int64_t size_of(const archive_part& part) {
    sys::file_status status;
    return sys::stat(part.source.c_str(), &status) == 0 ? status.size : 0;
}

void copying::count_bytes() {
    for (const archive_part& part : recordings.parts) {
        progress.total += size_of(part) * passes();
    }
}

// A full or broken log drive keeps no copy from its log.
int copying::send_text(const std::string& name, const std::string& text, std::string& path) {
    std::string file = ARCHIVE_LOGS + name;
    if (!write_whole_file(file.c_str(), text)) {
        file = "/tempdrive/" + name;
        if (!write_whole_file(file.c_str(), text)) {
            return ARCHIVE_INCOMPLETE;
        }
    }
    archive_source source(file, progress);
    path = folder + "/" + (name == "request.txt" ? "req" + minute + ".txt" : name);
    return target.put(source, path, minute);
}

// The recorder goes round: what is copied next is written over last. Half of its room stays free for it.
void copying::hold_from(size_t first) {
    std::vector<partition_place> held;
    const size_t most = size_t(fs_get_totals().partitions / 2);
    for (size_t i = target.is_disc() ? 0 : first; i < recordings.parts.size() && held.size() < most; ++i) {
        held.push_back(recordings.parts[i].place);
    }
    hold_partitions(held);
}

bool copying::is_known(archive_part& part) {
    archive_part known = part;
    if (!earlier.find(known) || !(target.is_disc() || target.holds(known.target, part.source))) {
        return false;
    }
    log_printf(LOG_DEBUG, "DOWNLOAD: skip %d:%d, downloaded in last session\n", part.place.realm,
               part.place.file);
    part = std::move(known);
    progress.total -= size_of(part) * passes();
    if (!target.is_disc()) {
        log.add_part(part);
    }
    return part.is_there = true;
}

int copying::copy_part(archive_part& part) {
    archive_source source(part.source, progress);
    const int result = target.put(source, part.target, part.tag());
    if (result != ARCHIVE_DONE) {
        log.add_failure(part);
        return result;
    }
    if (part.is_gone()) { // the copy may hold a part of each recording
        target.remove(part.target);
        log.add_failure(part);
        return ARCHIVE_INCOMPLETE;
    }
    part.is_there = true;
    part.lacks_some = source.lacks_some();
    if (part.lacks_some) {
        log.add_failure(part);
    }
    part.digest = job.options & ARCHIVE_WITH_WATERMARK ? source.digest() : "";
    copied.push_back(&part);
    log.add_part(part);
    return ARCHIVE_DONE;
}

// Why it ended too early; a single part that is missing is noticed when all is settled.
int copying::copy_parts() {
    for (size_t i = 0; i < recordings.parts.size(); ++i) {
        archive_part& part = recordings.parts[i];
        hold_from(i);
        if (progress.aborted) {
            log_printf(LOG_DEBUG, "DOWNLOAD: Aborting FTP transfer during realm download\n");
            return ARCHIVE_ABORTED;
        }
        if (is_known(part)) {
            ++skipped;
            continue;
        }
        if (const int result = copy_part(part); !concerns_one_file(result)) {
            return result;
        }
        if (part.is_there && !target.is_disc()) {
            earlier.add(part);
            remember_left(); // the recorder may write over it before the next attempt
        }
    }
    return ARCHIVE_DONE;
}

void copying::settle(const archive_item& item) {
    if (item.is_recording()) {
        cont_last_video = std::max(cont_last_video.load(), item.asked.start);
        cont_files_to_do = std::max(cont_files_to_do - 1, 0);
        sysvar_changed("cont_arch_last_vid");
    } else if (item.event != 0) {
        event_entry entry = {};
        entry.archived = time_current_secs();
        log_printf(LOG_DEBUG, "DOWNLOAD: update archive time (%d) for event %lld\n", entry.archived,
                   static_cast<long long>(item.event));
        dbase_write_entry(item.event, entry);
    } else {
        user_event_done(item.asked, target.heading());
    }
}

// Of all that can be found now
bool copying::has_copies(size_t item) const {
    const auto is_there = [&](size_t part) { return recordings.parts[part].is_there; };
    return std::ranges::all_of(recordings.of_items[item], is_there);
}

bool copying::waits_for_disk(size_t item) const {
    const bool may_come_back = !left_of(item).empty() && !fs_has_all_drives();
    return has_copies(item) && (recordings.may_lack[item] || may_come_back);
}

bool copying::has_all(size_t item) const {
    return !recordings.of_items[item].empty() && has_copies(item) && !waits_for_disk(item);
}

void copying::remember_left() const {
    for (const size_t i : all_items()) {
        user_event_goes_on(job.items[i].asked, left_of(i));
    }
}

// One time stands for all recordings that began in it. What can't be read is passed over.
bool copying::is_done(size_t item) const {
    const auto lacks_other = [&](size_t other) {
        return job.items[other].is_recording() &&
               job.items[other].asked.start == job.items[item].asked.start && !has_all(other);
    };
    const bool may_pass = !is_cut_short || !job.items[item].is_recording();
    return has_all(item) && (may_pass || std::ranges::none_of(all_items(), lacks_other));
}

// Only what the target has for good counts.
int copying::settle_all() {
    int result = ARCHIVE_DONE;
    const auto lacks_some = [&] { // which stretches of the same request tell that are copied later
        for (const archive_item& item : job.items) {
            user_event_goes_on(item.asked, {user_event::LOST});
        }
        return int(ARCHIVE_INCOMPLETE);
    };
    for (const size_t i : all_items()) {
        const user_event& asked = job.items[i].asked;
        if (is_done(i)) {
            settle(job.items[i]);
            if (asked.options & ARCHIVE_ENDS_PROTECTION) {
                end_protection(asked, recordings.of_items[i]);
            }
            result = left_of(i).empty() ? result : lacks_some();
            continue;
        }
        const bool waits = waits_for_disk(i);
        result = waits && result != ARCHIVE_INCOMPLETE ? ARCHIVE_DISK_AWAY : ARCHIVE_INCOMPLETE;
        if (recordings.of_items[i].empty() && !asked.name.empty() && !waits) {
            user_event_dropped(asked);
            lacks_some();
        }
    }
    return result;
}

// What can't be read is tried again and again, and would leave a list and a log each time.
bool copying::is_in_vain() const {
    const auto lacks_some = [&](size_t item) { return !has_all(item); };
    return copied.empty() && told.contains({job.place, job.id}) &&
           std::ranges::any_of(all_items(), lacks_some);
}

int copying::send_log() {
    for (size_t i = 0; i < job.items.size(); ++i) {
        std::vector<const archive_part*> parts;
        for (const size_t part : recordings.of_items[i]) {
            parts.push_back(&recordings.parts[part]);
        }
        log.add_event(job.items[i], parts, recordings.may_lack[i] || !left_of(i).empty());
    }
    const std::string& text = log.finish();
    write_whole_file(path_cat(job.local_folder(), "archive.txt").c_str(), text);
    archive_log::append_to_all(text);
    if (is_in_vain()) {
        if (!list.empty()) {
            target.remove(list);
        }
        return ARCHIVE_DONE;
    }
    std::string path;
    const int result = send_text("archive.txt", text, path);
    result == ARCHIVE_DONE ? void(told.insert({job.place, job.id})) : void(told.erase({job.place, job.id}));
    return result;
}

// Whatever ended the copying: what is there stays, and a disc is written with what it holds.
int copying::complete(int result) {
    if (target.is_disc() && (copied.empty() || result == ARCHIVE_ABORTED)) {
        return result;
    }
    const int end = target.finish();
    if (end != ARCHIVE_DONE) {
        for (archive_part* part : copied) {
            part->is_there = false;
        }
        return end;
    }
    for (archive_part* part : copied) {
        if (target.is_disc() && part->is_gone()) { // since its file was looked at
            part->is_there = false;
            result = result ? result : int(ARCHIVE_INCOMPLETE);
        } else if (target.is_disc()) {
            earlier.add(*part);
        }
    }
    return result;
}

// The store protects whole partitions: every one of that time has to be there with all its cameras.
void copying::end_protection(const user_event& asked, const std::vector<size_t>& parts) {
    const auto is_copied = [&](const stored_partition& partition) {
        return std::ranges::any_of(parts, [&](size_t index) {
            const archive_part& part = recordings.parts[index];
            const bool has_all =
                part.cameras.empty() || (partition.record.camera_mask & ~part.cameras).empty();
            return part.place == partition.place && part.start_time == partition.record.start_time &&
                   part.is_there && !part.lacks_some && has_all;
        });
    };
    if (!std::ranges::all_of(fs_partitions_between(domain_selector::any, asked.start, asked.end()),
                             is_copied)) {
        return;
    }
    // Those of the other domain may reach far beyond, over what nobody has copied.
    int32_t from = asked.start;
    int32_t to = asked.end();
    for (const auto& [place, record] : fs_partitions_between(domain_selector::primary, from, to)) {
        from = std::min(from, record.start_time);
        to = std::max(to, record.end_time);
    }
    fs_protect(from, to, 0);
}

int copying::run() {
    count_bytes();
    int result = send_text("request.txt", request_list(job), list);
    if (concerns_one_file(result) && job.options & ARCHIVE_WITH_VIEWER) {
        result = worse(result, target.put_viewer(download_viewer_dir()));
    }
    if (concerns_one_file(result)) {
        result = worse(result, copy_parts());
    }
    is_cut_short = !concerns_one_file(result);
    const int logged = send_log();
    result = complete(worse(result, logged));
    remember_left();
    // Without its log nobody can check a copy: it goes along with the next attempt.
    result = worse(result, concerns_one_file(logged) ? settle_all() : logged);
    log_printf(
        LOG_DEBUG,
        "DOWNLOAD: %zu realms downloaded, %zu realms duplicated in list, %d realms downloaded last session\n",
        copied.size(), recordings.duplicates, skipped);
    if (result == ARCHIVE_DONE) {
        told.erase({job.place, job.id});
        earlier.complete(recordings.parts);
    }
    return result;
}

} // namespace

int copy_recordings(archive_target& target, const archive_job& job, archive_progress& progress) {
    return copying(target, job, progress).run();
}
