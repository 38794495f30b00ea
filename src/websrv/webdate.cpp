#include "websrv/webdate.h"

#include "base/text.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <ctime>

namespace {

constexpr std::array months = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                               "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};

} // namespace

std::string web_date(int64_t seconds) {
    return utc_time_text(seconds, "%a, %d %b %Y %H:%M:%S GMT");
}

bool parse_web_date(std::string_view text, int64_t& seconds) {
    std::string plain(text);
    std::ranges::replace_if(
        plain, [](char c) { return c == ',' || c == '-'; }, ' ');
    char month[4] = "";
    tm when{};
    if (std::sscanf(plain.c_str(), "%*s %2d %3s %4d %2d:%2d:%2d", &when.tm_mday, month, &when.tm_year,
                    &when.tm_hour, &when.tm_min, &when.tm_sec) != 6) {
        return false;
    }
    const auto found =
        std::ranges::find_if(months, [&](const char* name) { return str_icmp(name, month) == 0; });
    if (found == months.end()) {
        return false;
    }
    when.tm_mon = int(found - months.begin());
    when.tm_year += when.tm_year <= 70 ? 100 : when.tm_year < 100 ? 0 : -1900;
    seconds = timegm(&when);
    return true;
}
