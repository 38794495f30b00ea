#include "archive/archivelog.h"

#include "base/files.h"
#include "base/format.h"
#include "base/path.h"
#include "base/text.h"
#include "fs/wholefile.h"
#include "net/netmgr.h"
#include "os/log.h"
#include "store/storestart.h"
#include "store/timelist.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <cstdio>

namespace {

constexpr int64_t MOST_LOG = 500 * 1024;

std::string time_line(const char* what) {
    return std::string(what) + local_time_text(time_current_secs(), "%c") + " " + utc_offset_text() +
           "\r\n\n";
}

std::string cameras_of(const archive_item& item) {
    const mask64 chosen = item.camera ? mask64::only(item.camera) : item.asked.chosen_cameras();
    const mask64 cameras = chosen.empty() ? ~mask64() : chosen;
    return cameras.count() == 1 ? strprintf("Cam %d, ", *cameras.begin())
                                : strprintf("Cams %08X%08X, ", cameras.high, cameras.low);
}

// Of an entry of the partition log: a start with other disks gives realms other numbers.
std::string_view behind_realm(std::string_view entry) {
    return entry.substr(std::min(entry.find(','), entry.size()));
}

bool is_recorded_anywhere(int file, int32_t start) {
    return std::ranges::any_of(fs_get_realms(), [&](const realm_facts& realm) {
        return is_recorded({realm.number, file}, start);
    });
}

// Entries of the partition log whose recordings have been written over. Those of a disk that is away may come
// back.
void forget_gone(std::vector<std::string>& entries) {
    std::erase_if(entries, [away = fs_away_until()](const std::string& entry) {
        int file;
        int start;
        return std::sscanf(entry.c_str(), "%*d,%d,%d", &file, &start) != 2 ||
               (start > away && !is_recorded_anywhere(file, start));
    });
}

} // namespace

std::string request_list(const archive_job& job) {
    std::string text;
    for (const archive_item& item : job.items) {
        text += item.asked.name.empty() ? strprintf("Event, %lld, ", static_cast<long long>(item.event))
                                        : "User event, " + item.asked.name + " ";
        text += cameras_of(item) + utc_time_text(item.asked.start, "%d%b%Y %X UTC") + "\r\n";
    }
    return text;
}

archive_log::archive_log(const std::string& target)
    : text("Logfile for automatic FTP downloading of events\r\n" + target + "\r\nSystem name, " +
           net_system_name_get() + "\r\nServer name, " + net_host_name_get() + "\r\n" +
           time_line("Download started, ") + "PAR name, realm:filenumber, watermark\r\n") {}

void archive_log::add_part(const archive_part& part) {
    text += strprintf("%s, %d:%d, %s\r\n", part.target.c_str(), part.place.realm, part.place.file,
                      part.digest.c_str());
}

void archive_log::add_event(const archive_item& item, const std::vector<const archive_part*>& parts,
                            bool lacks_some) {
    text += item.asked.name.empty() ? strprintf("Event, %lld\r\n", static_cast<long long>(item.event))
                                    : "User event, " + item.asked.name + "\r\n";
    if (parts.empty()) {
        text += "No Files\r\n";
    }
    for (const archive_part* part : parts) {
        if (part->is_there) {
            text += "File  " + part->target + "\r\n" +
                    (part->digest.empty() ? "" : "Wmark " + part->digest + "\r\n");
        }
    }
    if (lacks_some) {
        text +=
            strprintf("*** Error uploading realms for event %lld\r\n", static_cast<long long>(item.event));
    }
}

const std::string& archive_log::finish() {
    return text += time_line("Download ended, ");
}

void archive_log::append_to_all(const std::string& log) {
    const std::string all = std::string(ARCHIVE_LOGS) + "download.txt";
    const std::string older = std::string(ARCHIVE_LOGS) + "download_bak.txt";
    append_to_log(all.c_str(), older.c_str(), MOST_LOG, log);
}

partition_log::partition_log(archive_place place, uint32_t request)
    : owner(place == archive_place::disc ? std::to_string(request) + "," : ""),
      path(std::string(ARCHIVE_LOGS) + (place == archive_place::ftp    ? "partition.txt"
                                        : place == archive_place::disc ? "partition_cd.txt"
                                                                       : "partition_drive.txt")) {
    std::string text;
    if (const auto found = unsaved.find(path); found != unsaved.end()) {
        text = found->second;
    } else {
        read_whole_file(path.c_str(), text);
    }
    for (const std::string_view entry : str_split(text, "\n")) {
        known.emplace_back(entry);
    }
}

// Partitions are used again, so the time tells which recording it was. Who asks for a stretch finds all of it
// in his own folder; events share theirs.
std::string partition_log::begin_of(const archive_part& part) const {
    return strprintf("%d,%d,%d,%llu,", part.place.realm, part.place.file, part.start_time,
                     static_cast<unsigned long long>(part.cameras.bits())) +
           owner + path_dir_part(part.target);
}

bool partition_log::find(archive_part& part) const {
    const std::string begin = begin_of(part);
    const std::string_view rest = behind_realm(begin);
    std::string_view found;
    const std::vector<std::string>* const lists[] = {&completed[path], &known};
    for (const std::vector<std::string>* const entries : lists) {
        for (const std::string_view entry : *entries) {
            const bool is_it = entry.starts_with(begin);
            const bool may_be_it = found.empty() && owner.empty() && behind_realm(entry).starts_with(rest);
            found = is_it || may_be_it ? behind_realm(entry) : found;
        }
    }
    if (found.empty()) {
        return false;
    }
    found.remove_prefix(rest.size() - path_dir_part(part.target).size());
    const size_t end = std::min(found.find('\t'), found.size());
    part.target = found.substr(0, end);
    part.digest = found.substr(std::min(end + 1, found.size()));
    return true;
}

void partition_log::add(const archive_part& part) {
    known.push_back(begin_of(part) + path_file_part(part.target) +
                    (part.digest.empty() ? "" : "\t" + part.digest));
    save();
}

void partition_log::complete(const std::vector<archive_part>& parts) {
    std::vector<std::string>& remembered = completed[path];
    for (const archive_part& part : parts) {
        const auto is_it = [begin = begin_of(part)](const std::string& entry) {
            return entry.starts_with(begin);
        };
        if (const auto found = std::ranges::find_if(known, is_it); found != known.end()) {
            std::erase_if(remembered, is_it);
            if (owner.empty()) { // a disc can't be looked into
                remembered.push_back(*found);
            }
            std::erase_if(known, is_it);
        }
    }
    forget_gone(remembered);
    save();
}

void partition_log::save() {
    forget_gone(known);
    std::string text;
    for (const std::string& entry : known) {
        text += entry + "\n";
    }
    unsaved.erase(path);
    if (known.empty()) {
        sys::unlink(path.c_str());
    } else if (!write_whole_file(path.c_str(), text)) {
        unsaved[path] = text;
    }
}
