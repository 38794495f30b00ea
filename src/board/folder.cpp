#include "board/folder.h"

#include <cerrno>
#include <chrono>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr const char* PREPARING = "/preparing";     // stands in the folder until all has been made
constexpr auto LOCK_WAIT = std::chrono::seconds(1); // a unit that was just killed still lets go of it

bool lock_within(int file, std::chrono::steady_clock::duration wait) {
    const auto end = std::chrono::steady_clock::now() + wait;
    while (flock(file, LOCK_EX | LOCK_NB) != 0) {
        if (std::chrono::steady_clock::now() > end) {
            return false;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return true;
}

} // namespace

std::string data_folder_take(board_options& options) {
    const std::string& folder = options.data;
    std::error_code problem;
    std::filesystem::create_directories(folder, problem);
    if (problem) {
        return "The data folder " + folder + " can't be made (" + problem.message() +
               "): name another with --data.";
    }
    const std::string marker = folder + PREPARING;
    const std::string lock = folder + "/lock";
    const bool known = std::filesystem::exists(lock, problem);
    const auto entries = std::distance(std::filesystem::directory_iterator(folder, problem), {});
    // A folder whose preparing was cut short is prepared again.
    options.new_folder = entries == known || std::filesystem::exists(marker, problem);
    if (!options.new_folder && !known) {
        return "The folder " + folder + " holds other things than a unit: name an empty one with --data.";
    }
    const int file =
        open(lock.c_str(), O_RDWR | O_CREAT, 0600); // stays open until the last process has ended
    if (file < 0) {
        return "The data folder " + folder + " can't be written (" + strerror(errno) +
               "): name another with --data.";
    }
    if (!lock_within(file, LOCK_WAIT)) {
        return "Another unit uses the data folder " + folder + ": stop it or name another with --data.";
    }
    if (options.new_folder) {
        close(open(marker.c_str(), O_WRONLY | O_CREAT, 0600));
    }
    return {};
}

void data_folder_prepared() {
    std::error_code gone;
    std::filesystem::remove(options.data + PREPARING, gone);
    options.new_folder = false;
}
