#include "archive/target.h"

#include <algorithm>

std::string archive_target::free_path(const std::string& path, const std::string& tag) {
    const size_t dot = std::min(path.rfind('.'), path.size());
    std::string free = path;
    for (int number = 1; has(free); ++number) {
        free = path.substr(0, dot) + "_" + tag + (number > 1 ? "_" + std::to_string(number) : "") +
               path.substr(dot);
    }
    return free;
}
