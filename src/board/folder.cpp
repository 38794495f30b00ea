#include "board/folder.h"

#include "board/hostfile.h"

#include <algorithm>

namespace {

constexpr const char* PREPARING = "/preparing"; // stands in the folder until all has been made
constexpr int LOCK_WAIT_MS = 1000;              // a unit that was just killed still lets go of it

} // namespace

std::string data_folder_take(board_options& options) {
    static host_file lock; // held until the last process has ended
    const std::string& folder = options.data;
    if (!host_make_folder(folder)) {
        return "The data folder can't be made (" + host_problem() + "): name another with --data.";
    }
    const std::vector<std::string> names = host_list(folder);
    if (!names.empty() && !std::ranges::count(names, "lock")) {
        return "The folder " + folder + " holds other things than a unit: name an empty one with --data.";
    }
    if (!lock.open(folder + "/lock", host_open::create)) {
        return "The data folder can't be written (" + host_problem() + "): name another with --data.";
    }
    if (!lock.lock(LOCK_WAIT_MS)) {
        return "Another unit uses the data folder " + folder + ": stop it or name another with --data.";
    }
    // A folder whose preparing was cut short is prepared again.
    const std::string marker = folder + PREPARING;
    options.new_folder = host_list(folder).size() == 1 || host_exists(marker);
    if (options.new_folder && !host_file().open(marker, host_open::create)) {
        return "The data folder can't be written (" + host_problem() + "): name another with --data.";
    }
    return {};
}

void data_folder_prepared() {
    host_remove(options.data + PREPARING);
    options.new_folder = false;
}
