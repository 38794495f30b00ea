#pragma once

// The allocation table of a volume, kept in pages of which at most 8 MiB are in memory. Changes reach the
// disk by flush(), or earlier when a page makes room. Its caller holds the volume's lock.
//
// The calls return 0 or an error number.

#include "fs/fat/layout.h"
#include "fs/fat/medium.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace fat {

class table {
  public:
    void attach(const medium& under, const geometry& volume);

    int get(uint32_t cluster, uint32_t& value); // FREE, BAD, LAST or the next cluster of the chain
    int set(uint32_t cluster, uint32_t value);

    // How many clusters from this one on lie side by side in their chain, at most limit, and what follows.
    int get_run(uint32_t cluster, uint32_t limit, uint32_t& count, uint32_t& next);
    int set_run(cluster_run run, uint32_t next); // chains them
    int set_free(cluster_run run);

    int flush();        // the first copy, which is the one that is read as long as it makes sense
    int flush_copies(); // the others

    // Tells each run of clusters that are not free, in order, past the cache, and whether chains meet.
    int scan(const std::function<void(cluster_run)>& taken, bool& chains_meet);

    int set_media(uint8_t media); // in its first entry

    // Some systems note in the second entry that the volume is in use.
    int get_in_use(bool& in_use);
    int set_not_in_use();

    // Makes all copies equal.
    int repair_copies();

  private:
    struct page {
        std::unique_ptr<uint8_t[]> bytes;
        uint64_t changed = 0; // sectors that the first copy lacks
        uint64_t stale = 0;   // sectors that the others lack
        uint64_t used = 0;
    };

    int credit(uint32_t sector, const uint8_t* bytes) const;
    int read(uint32_t sector, std::span<uint8_t> bytes, bool& differs) const; // differs: from the first copy
    int load_page(uint32_t number, page*& result);
    int find_entry(uint32_t cluster, page*& holder, uint32_t& offset); // offset: in the page
    int drop_oldest();
    int write(uint32_t number, uint64_t sectors, uint32_t copy);
    int write_page(uint32_t number);
    int write_copies(uint32_t number);
    uint32_t page_sectors(uint32_t number) const;
    int64_t place(uint32_t sector, uint32_t copy) const;
    template <typename word>
    int run_in_words(uint32_t cluster, uint32_t limit, uint32_t& count, uint32_t& next);
    template <typename word> int set_words(cluster_run run, bool chain, uint32_t next);

    const medium* disk = nullptr;
    geometry volume;
    std::vector<page> pages;
    std::vector<uint32_t> loaded;
    uint64_t clock = 0;
};

} // namespace fat
