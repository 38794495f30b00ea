#pragma once

// A file on its way into an archive, with what it adds to: the progress, which somebody may end, and a
// checksum by which the copy can be checked years later.

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <sys/types.h>

struct archive_progress {
    std::atomic<bool> aborted = false;
    std::atomic<int64_t> done = 0; // bytes
    std::atomic<int64_t> total = 0;
    std::atomic<int> trouble = 0; // an archive_result: why it doesn't get on, while it tries again

    int percent() const;
    bool rest(int seconds) const; // waits; false when it was aborted meanwhile
};

class archive_source {
  public:
    archive_source(std::string path, archive_progress& progress);
    ~archive_source();
    archive_source(const archive_source&) = delete;
    archive_source& operator=(const archive_source&) = delete;

    const std::string path;

    bool open(); // at its beginning, also again
    int64_t size() const { return length; }
    ssize_t read(char* buffer, size_t wanted); // 0 at the end; -1 when it failed or the archive was aborted
    bool read_to_end();                        // for the checksum alone
    bool is_whole() const { return position == length; }
    bool lacks_some() const; // of a recording, whose disk couldn't read it
    bool is_aborted() const { return progress.aborted; }
    std::string digest(); // SHA-256 of what was read, in upper case

  private:
    void close();

    struct hash;
    std::unique_ptr<hash> sum;
    archive_progress& progress;
    int file = -1;
    int64_t length = 0;
    int64_t position = 0;
};
