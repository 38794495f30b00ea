#include "display/statuspictures.h"

#include "board/media/frame.h"
#include "display/monitor.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/jfif.h"
#include "video/framedecoder.h"

#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace {

struct status {
    os_clock::time_point due;
    int segment;
    std::string file;
    uint64_t pictures; // of the segment when it was asked for
};

std::mutex lock;
std::vector<status>& waiting = *new std::vector<status>;
soon_task& task = *new soon_task;

shown_picture load_picture(const std::string& file) {
    std::vector<uint8_t> jpeg;
    pic_struct header;
    if (jfif_load_file(("/appdrive/webpages/images/" + file).c_str(), jpeg) != 0 ||
        parse_jfif_header(jpeg, header) < 0) {
        log_printf(LOG_DEBUG, "VOUTPUT2: Error displaying JFIF %s\n", file.c_str());
        return nullptr;
    }
    frame_decoder decoder(CODEC_JPEG);
    const auto frame = decoder.decode(jpeg, header.width, header.height);
    return frame ? std::make_shared<monitor_picture>(monitor_picture{frame->view, frame}) : nullptr;
}

soon_task::duration show_due() {
    std::vector<status> due;
    os_clock::time_point next = os_clock::time_point::max();
    const auto now = os_clock::now();
    {
        std::lock_guard guard(lock);
        std::erase_if(waiting, [&](const status& each) {
            if (each.due <= now) {
                due.push_back(each);
                return true;
            }
            next = std::min(next, each.due);
            return false;
        });
    }
    std::ranges::stable_sort(due, {}, &status::due);
    std::map<std::string, shown_picture> pictures; // many segments often tell the same
    for (const status& each : due) {
        if (monitor_pictures(each.segment) == each.pictures) {
            log_printf(LOG_DEBUG, "VOUTPUT2: display_jfif (%d,%d), %s\n", 0, each.segment, each.file.c_str());
            const auto [picture, is_new] = pictures.try_emplace(each.file);
            if (is_new) {
                picture->second = load_picture(each.file);
            }
            monitor_show_instead(each.segment, picture->second, each.pictures);
        }
    }
    return next == os_clock::time_point::max()
               ? soon_task::DONE
               : std::chrono::ceil<soon_task::duration>(next - os_clock::now()) + soon_task::duration(1);
}

} // namespace

void status_pictures_start() {
    task.start("ERR_DISPLAY", show_due);
}

void display_jfif(int segment, const char* file, int delay_ms) {
    const auto delay = soon_task::duration(delay_ms);
    {
        std::lock_guard guard(lock);
        waiting.push_back({os_clock::now() + delay, segment, file, monitor_pictures(segment)});
    }
    task.run_within(delay);
}

void forget_jfif(uint32_t segments) {
    std::lock_guard guard(lock);
    std::erase_if(waiting, [segments](const status& each) { return segments >> each.segment & 1; });
}
