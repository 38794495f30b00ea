#pragma once

// Text that other programs attach to a camera's pictures: each line written into
// "/tool/spipe/presentation_00" (the first camera) is an item such as
//
//     <price doc_id="till 3" duration="5000">17.40</price>
//
// A later item with the same "doc_id" replaces it. It stays for its "duration" in milliseconds; without one,
// for the pictures of the next second.

#include <cstdint>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

void presentation_init();

class presentation_list { // of one camera
  public:
    void add(std::string_view line, uint64_t now_ms);
    std::string text(uint64_t now_ms) const; // of the items in force

  private:
    struct item {
        std::string text;
        std::string id;
        uint64_t until;
    };
    mutable std::mutex lock;
    std::vector<item> items;
};
