#pragma once

// What an archive writes down: the list of its events, a log with the checksum of each file, and which
// partitions it has copied, so that the next one goes on behind them.

#include "archive/recordings.h"

#include <string>
#include <vector>

inline constexpr const char* ARCHIVE_LOGS = "/logdrive/logs/";

// "request.txt"
std::string request_list(const archive_job& job);

class archive_log { // "archive.txt"
  public:
    explicit archive_log(const std::string& target);

    void add_part(const archive_part& part, const std::string& watermark);
    void add_event(const archive_item& item, const std::vector<const archive_part*>& parts);
    void add_failure(const archive_part& part) { text += "Error downloading " + part.source + " \r\n"; }
    const std::string& finish();

    static void append_to_all(const std::string& log); // "download.txt"

  private:
    std::string text;
    std::vector<std::pair<const archive_part*, std::string>> watermarks;
};

// "partition.txt", one for each kind of target, while not everything is copied
class partition_log {
  public:
    partition_log(archive_place place, uint32_t request);

    std::string find(const archive_part& part) const; // where the last archive has put it; empty: nowhere
    void add(const archive_part& part);
    void clear();

  private:
    std::string line(const archive_part& part) const;

    const std::string owner; // a request's discs hold nothing for another one
    std::string path;
    std::vector<std::string> known;
};
