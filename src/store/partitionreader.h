#pragma once

// Reads a partition file, also while this process writes it: it then grows as its writer commits. For one
// thread. Calls return 0, or -1 with the reason in sys::error(), unless stated otherwise.

#include "store/index.h"
#include "store/records.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class partition_reader {
  public:
    partition_reader();
    ~partition_reader();

    int open(const std::string& path);
    void close();
    bool is_open() const;
    bool is_written() const;  // its writer has not closed it yet
    bool is_recycled() const; // a writer has begun to write over what was found in it

    // Entries are numbered from 0 in the order of time.
    int entries();
    bool get_index_info(int entry, index_info& info);
    int find_time(int32_t time, int ms); // the first entry that is not earlier

    // The current entry, -1 after open(). Steps forward give everything once, also what is committed late and
    // lies before the current entry. A step over an end does nothing and is false; one of 0 gives the same
    // again.
    int entry() const;
    void set_entry(int entry);
    bool step(int direction, index_info& info);

    int read_block(const index_info& info, std::vector<uint8_t>& block);
    int read_content(section_type section, std::string& content); // empty when the file has none

  private:
    struct state;
    std::unique_ptr<state> own;
};
