#include "pictures/presentation.h"

#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "base/text.h"
#include "hub/namedpipe.h"
#include "os/log.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "pictures/pictext.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace {

constexpr size_t LONGEST_LINE = 4095;
constexpr size_t LONGEST_ID = 32;
constexpr size_t LONGEST_DURATION = 8;
constexpr size_t MOST_TEXT = 16384; // of a camera: then the oldest item goes
constexpr uint64_t WITHOUT_DURATION = 1000;

std::array<presentation_list, MAX_CAMERAS>& lists = *new std::array<presentation_list, MAX_CAMERAS>;

// The value between the quotes behind a name, or nothing.
std::string_view attribute(std::string_view tag, std::string_view name) {
    const std::string start = std::string(name) + "=\"";
    const size_t place = tag.find(start);
    if (place == tag.npos) {
        return {};
    }
    tag.remove_prefix(place + start.size());
    return tag.substr(0, tag.find('"'));
}

// Others on this unit may want the lines too.
void forward(camera_number camera, std::string_view line) {
    const int pipe = sys::open("/tool/pipe/presentation", sys::open_write);
    const uint32_t head[] = {uint32_t(camera.index()), uint32_t(line.size())};
    std::string record(reinterpret_cast<const char*>(head), sizeof head);
    record += line;
    sys::write(pipe, record.data(), record.size());
    sys::close(pipe);
}

void read_items(camera_number camera) {
    const std::string path = strprintf("/tool/spipe/presentation_%02d", int(camera.index()));
    const int pipe = sys::open(path.c_str(), sys::open_read);
    int waits = 1; // so that no item is lost
    sys::ioctl(pipe, PIPE_WRITE_WAITS, &waits);
    log_printf(LOG_DEBUG, "PRESENTATION: created add_presentation_data for %s\n", path.c_str());
    std::string text;
    char piece[LONGEST_LINE];
    for (ssize_t length; (length = sys::read(pipe, piece, sizeof piece)) > 0;) {
        text.append(piece, size_t(length));
        for (size_t end;
             (end = std::min(text.find_first_of(std::string_view("\n\0", 2)), LONGEST_LINE)) < text.size();
             text.erase(0, end + 1)) {
            const std::string_view line = str_trimmed(std::string_view(text).substr(0, end));
            forward(camera, line);
            lists[camera.index()].add(line, timerfn_now64());
        }
    }
}

// Also of cameras that the unit gets later
void start_readers() {
    static std::mutex lock;
    static int started = 0;
    std::lock_guard guard(lock);
    for (; started < camera_count(); ++started) {
        zqthread_create(strprintf("PRESENTATION%02d", started),
                        [camera = camera_number::at(started)] { read_items(camera); });
    }
}

} // namespace

void presentation_list::add(std::string_view line, uint64_t now_ms) {
    const size_t end = line.find('>');
    if (end == line.npos) {
        return;
    }
    const std::string_view tag = line.substr(0, end);
    const std::string id(attribute(tag, "doc_id").substr(0, LONGEST_ID));
    const auto duration = leading_number<uint32_t>(attribute(tag, "duration").substr(0, LONGEST_DURATION));
    item added = {"PRESENTATION: " + std::string(line) + "\r\n", id,
                  now_ms + duration.value_or(WITHOUT_DURATION)};
    std::ranges::replace_if(added.text.begin(), added.text.end() - 2, is_control, ' ');
    std::lock_guard guard(lock);
    std::erase_if(items, [now_ms](const item& old) { return old.until <= now_ms; });
    const auto same = id.empty() ? items.end() : std::ranges::find(items, id, &item::id);
    if (same != items.end()) {
        *same = std::move(added);
    } else {
        items.push_back(std::move(added));
    }
    size_t size = 0;
    for (const item& one : items) {
        size += one.text.size();
    }
    for (; size > MOST_TEXT; items.erase(items.begin())) {
        size -= items[0].text.size();
    }
}

std::string presentation_list::text(uint64_t now_ms) const {
    std::string text;
    std::lock_guard guard(lock);
    for (const item& one : items) {
        text += one.until > now_ms ? one.text : "";
    }
    return text;
}

void presentation_init() {
    start_readers();
    camera_source_changed.listen(start_readers);
    add_pic_text_callback(
        [](camera_number camera) { return picture_addition{lists[camera.index()].text(timerfn_now64())}; });
}
