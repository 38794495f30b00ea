#include "script/reading.h"

#include "base/text.h"
#include "fs/paths.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

program_reading reading_of(const std::string& path) {
    std::string name;
    const bool is_path = fs_canonical_path(path.c_str(), name) == 0;
    const auto is_below_any = [&](std::initializer_list<std::string_view> places) {
        return is_path && std::ranges::any_of(places, [&](std::string_view place) {
                   return str_nicmp(name, place, place.size()) == 0;
               });
    };
    return {.waits = is_below_any({"/tool/", "/device/"}),
            .pauses = is_below_any({"/tool/pipe/", "/tool/com", "/tool/tty", "/tool/dbg"})};
}
