#include "net/browsersign.h"

#include <algorithm>

// The path may be longer than any line or record: mostly the first word has to do.
bool browser_sign::seen_in(std::string_view received) {
    constexpr std::string_view BEGINNINGS[] = {"GET /", "HEAD /", "POST /", "OPTIONS /"};
    constexpr size_t KEPT = 16; // more than any of them
    for (const char byte : received) {
        if (!in_first_line) {
            return false;
        }
        latest += byte;
        if (latest.ends_with(" HTTP/1.") || std::ranges::find(BEGINNINGS, latest) != std::end(BEGINNINGS)) {
            return true;
        }
        in_first_line = byte != '\r' && byte != '\n';
        latest.erase(0, latest.size() > KEPT ? 1 : 0);
    }
    return false;
}
