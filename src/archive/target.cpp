#include "archive/target.h"

#include "base/random.h"
#include "fs/descriptor.h"

#include <algorithm>

std::string archive_target::free_path(const std::string& path, const std::string& tag) {
    constexpr uint32_t MOST = 100; // some servers claim to have every file
    const size_t dot = std::min(path.rfind('.'), path.size());
    std::string free = path;
    for (uint32_t i = 1; i <= MOST && has(free); ++i) {
        const uint32_t number = i < MOST ? i : lfsr_rand32();
        free = path.substr(0, dot) + "_" + tag + (number > 1 ? "_" + std::to_string(number) : "") +
               path.substr(dot);
    }
    return free;
}

archive_target::file_sample archive_target::sample_of(const std::string& file) {
    const descriptor opened(file, sys::open_read);
    file_sample sample = {opened ? opened.size() : -1, std::string(SAMPLE, '\0')};
    sample.begin.resize(size_t(std::max<int64_t>(opened.read(0, sample.begin.data(), SAMPLE), 0)));
    return sample;
}

bool archive_target::holds(const std::string& path, const std::string& original) {
    const file_sample wanted = sample_of(original);
    const file_sample found = look_into(path);
    const bool has_size = found.size < 0 || found.size == wanted.size; // old servers don't tell it
    return wanted.size > 0 && has_size && found.begin == wanted.begin;
}
