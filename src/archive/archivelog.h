#pragma once

// What an archive writes down: the list of its events, a log with the checksum of each file, and which
// partitions it has copied, so that the next one goes on behind them.

#include "archive/recordings.h"

#include <map>
#include <string>
#include <vector>

inline constexpr const char* ARCHIVE_LOGS = "/logdrive/logs/";

// "request.txt"
std::string request_list(const archive_job& job);

class archive_log { // "archive.txt"
  public:
    explicit archive_log(const std::string& target);

    void add_part(const archive_part& part);
    void add_event(const archive_item& item, const std::vector<const archive_part*>& parts, bool lacks_some);
    void add_failure(const archive_part& part) { text += "Error downloading " + part.source + " \r\n"; }
    const std::string& finish();

    static void append_to_all(const std::string& log); // "download.txt"

  private:
    std::string text;
};

// "partition.txt", one for each kind of target: what archives have copied that aren't complete yet. What
// complete ones have copied is remembered until the unit restarts, since the next alarm often lies in the
// same partition.
class partition_log {
  public:
    partition_log(archive_place place, uint32_t request);

    bool find(archive_part& part) const; // and tells where an earlier attempt has put it
    void add(const archive_part& part);
    void complete(const std::vector<archive_part>& parts);

  private:
    std::string begin_of(const archive_part& part) const; // its entry, as far as the folder
    void save();

    const std::string owner; // a request's discs hold nothing for another one
    std::string path;
    std::vector<std::string> known;

    // Without a log drive everything would be copied again, under other names, after each failure.
    static inline std::map<std::string, std::string> unsaved;
    static inline std::map<std::string, std::vector<std::string>> completed;
};
