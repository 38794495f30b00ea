#include "reports/unsent.h"

#include "base/files.h"
#include "base/text.h"
#include "fs/fileapi.h"
#include "fs/wholefile.h"
#include "hub/hooks.h"

namespace {

using namespace std::chrono_literals;

constexpr auto UNTIL_DRIVE_IS_THERE = 10s;
constexpr std::string_view END("\0", 1);

} // namespace

void unsent_texts::start(const std::string& name, std::function<texts()> now_waiting,
                         std::function<void(const texts&)> last_left) {
    path = "/SAFE_UPD/datadrive/unsent/" + name + ".dat"; // mails have numbers there
    waiting = std::move(now_waiting);
    left = std::move(last_left);
    factory_reset.listen([this] {
        forgotten = true;
        sys::unlink(path.c_str());
    });
    task.start("UNSENT_" + name, [this] { return keep(); });
    task.run_soon();
}

bool unsent_texts::load() {
    if (sys::file_status status; sys::stat("/datadrive", &status) != 0) {
        return false;
    }
    fs_mktree(path.c_str());
    read_whole_file(path.c_str(), kept);
    texts found;
    for (const std::string_view text : str_split(kept, END)) {
        if (!text.empty()) {
            found.emplace_back(text);
        }
    }
    left(found);
    return true;
}

soon_task::duration unsent_texts::keep() {
    loaded = loaded || load();
    std::string text;
    for (const std::string& one : waiting()) {
        text += one;
        text += END;
    }
    if (forgotten || (loaded && text == kept)) {
        return soon_task::DONE;
    }
    if (!loaded || !write_whole_file(path.c_str(), text)) {
        return UNTIL_DRIVE_IS_THERE;
    }
    kept = text;
    return soon_task::DONE;
}
