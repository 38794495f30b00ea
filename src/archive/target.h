#pragma once

// Where an archive goes: an FTP server, a disc or a drive. A file is there whole or not at all, and never
// takes the place of another one.

#include "archive/source.h"

#include <memory>
#include <string>

enum class archive_place : int { ftp = 0, disc = 1, drive = 2 }; // as requests number them
inline constexpr int ARCHIVE_PLACES = 3;

enum archive_result : int {
    ARCHIVE_DONE = 0,
    ARCHIVE_INCOMPLETE = 2, // some recordings could not be read, or are gone
    ARCHIVE_NO_DRIVE = 3,
    ARCHIVE_NOT_BLANK = 5,
    ARCHIVE_NOT_BURNT = 6,
    ARCHIVE_NOT_VERIFIED = 7,
    ARCHIVE_NO_SERVER = 8,
    ARCHIVE_FULL = 9,
    ARCHIVE_NO_FOLDER = 10,
    ARCHIVE_TOO_SLOW = 12,
    ARCHIVE_CUT = 13, // the server has less of a file than it was sent
    ARCHIVE_ABORTED = 14,
    ARCHIVE_UNKNOWN_SERVER = 15,
    ARCHIVE_DISK_AWAY = 16, // what is there has been copied, and it may hold the rest
};

class archive_target {
  public:
    virtual ~archive_target() = default;

    // These return an archive_result. Paths begin below the folder that the settings name.
    virtual int open() = 0;
    virtual int send_extras() { return ARCHIVE_DONE; } // what else the settings want to go along

    // Where the name is taken the file gets another one, with this tag: the path tells it.
    virtual int put(archive_source& source, std::string& path, const std::string& tag) = 0;
    virtual int put_viewer(const std::string&) { return ARCHIVE_DONE; } // a folder, for the top of the medium
    virtual int finish() { return ARCHIVE_DONE; } // only now is what was put there for good

    virtual bool has(const std::string& path) = 0;
    virtual void remove(const std::string& path) = 0;
    virtual std::string heading() const = 0; // its line in the archive's log

    // Whether a file there is the copy of this one here: others may have its name, and partitions have one
    // size.
    bool holds(const std::string& path, const std::string& original);

    // A disc is written by finish(), once. What an earlier disc holds can't be looked up.
    virtual bool is_disc() const { return false; }

  protected:
    struct file_sample {
        int64_t size = -1;
        std::string begin; // a partition's tells its time, and its first picture
    };
    static constexpr size_t SAMPLE = 16384;
    virtual file_sample look_into(const std::string&) { return {}; }

    static file_sample sample_of(const std::string& file); // here
    std::string free_path(const std::string& path, const std::string& tag);
};

struct archive_job;
std::unique_ptr<archive_target> ftp_target(const archive_job& job, archive_progress& progress);
std::unique_ptr<archive_target> disc_target(const archive_job& job, archive_progress& progress);
std::unique_ptr<archive_target> drive_target(archive_progress& progress);

int blank_disc(); // in the writer: which one it is; 0 without any
