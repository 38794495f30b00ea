#include "reports/unsent.h"

#include "base/files.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/hooks.h"

#include <algorithm>
#include <utility>

namespace {

using namespace std::chrono_literals;

constexpr auto UNTIL_DRIVE_IS_THERE = 10s; // or takes writes again
constexpr std::string_view END("\0", 1);
constexpr size_t ROOM = 32768; // taken at the start, since a card that is full later mustn't lose alarms

} // namespace

void unsent_texts::start(const std::string& name, owner whose) {
    path = "/SAFE_UPD/datadrive/unsent/" + name + ".dat";
    spare = "/SAFE_UPD/nvd0/unsent/" + name + ".dat";
    of = std::move(whose);
    factory_reset.listen([this] { forget(); });
    task.start("UNSENT_" + name, [this] { return keep(); });
    task.run_soon();
}

bool unsent_texts::load() {
    sys::file_status status;
    uses_spare = sys::stat(spare.c_str(), &status) == 0;
    if (!uses_spare && sys::stat("/datadrive", &status) != 0) {
        return false;
    }
    fs_mktree(path.c_str());
    read_whole_file(uses_spare ? spare.c_str() : path.c_str(), kept);
    clear_lost_sectors(kept);
    texts left;
    for (const std::string_view text : str_split(kept, END)) {
        if (!text.empty()) {
            left.emplace_back(text);
        }
    }
    of.add_left(left);
    return true;
}

soon_task::duration unsent_texts::keep() {
    std::lock_guard guard(file);
    loaded = loaded || load();
    if (!loaded) {
        return UNTIL_DRIVE_IS_THERE;
    }
    std::string now;
    for (const std::string& text : of.waiting()) {
        now.append(text).append(END);
    }
    now.resize(std::max(kept.size(), (now.size() / ROOM + 1) * ROOM));
    if (now != kept && !save(now)) {
        return UNTIL_DRIVE_IS_THERE;
    }
    kept = std::move(now);
    return soon_task::DONE;
}

// Only once nothing waits it goes back to the data drive: so what counts is never the older of two files.
bool unsent_texts::save(const std::string& now) {
    if (!uses_spare && write_whole_file(path.c_str(), now)) {
        return true;
    }
    fs_mktree(spare.c_str());
    if (!write_whole_file(spare.c_str(), now)) {
        return false;
    }
    const bool is_empty = now.starts_with(END);
    uses_spare = !is_empty || !write_whole_file(path.c_str(), now) || sys::unlink(spare.c_str()) != 0;
    return true;
}

void unsent_texts::forget() {
    std::lock_guard guard(file);
    of.forget();
    sys::unlink(path.c_str());
    sys::unlink(spare.c_str());
    uses_spare = false;
    kept.clear();
}
