#pragma once

// The two files in which a domain's text waits for a partition. Both keep their size; the header of the index
// tells what counts.

#include "fs/descriptor.h"
#include "store/textblock.h"

#include <string>

class text_files {
  public:
    explicit text_files(const std::string& path) : path(path) {} // without the suffix

    bool open(); // creates what is missing; again after a failure
    bool is_open() const { return index && texts; }
    bool restore(text_block& block) const; // false when they hold no sound block

    // The lines from this one on; the first ones are there already. After a failure all must be saved again.
    bool save(const text_block& block, size_t first);
    bool sync() const { return index.sync() && texts.sync(); }
    void close();

  private:
    const std::string path;
    descriptor index;
    descriptor texts;
};
