#include "recording/textsearch.h"

#include "os/log.h"
#include "recording/textstore.h"
#include "store/reading.h"

#include <algorithm>
#include <memory>

namespace {

constexpr size_t LARGEST_BLOCK = 2 << 20;
constexpr int32_t CLOSING_TIME = 60; // seconds after its last picture, in which a partition still takes text

class text_visit_state {
  public:
    text_visit_state(const text_search& wanted, mask64 channels,
                     const std::function<bool(const found_text&, text_place)>& visitor)
        : wanted(wanted), channels(channels), visitor(visitor) {}

    bool visit_stored(read_control* control);
    bool visit_block(std::string_view block, partition_place place);

    text_search_report report;

  private:
    const text_search& wanted;
    const mask64 channels;
    const std::function<bool(const found_text&, text_place)>& visitor;
    const std::unique_ptr<char[]> buffer = std::make_unique_for_overwrite<char[]>(LARGEST_BLOCK);
};

// Both return false when nothing behind is wanted: after a block all of which is later than that. One later
// line is not enough, as the clock may have been set back behind it.
bool text_visit_state::visit_block(std::string_view block, partition_place place) {
    ++report.blocks;
    report.bytes += block.size();
    int later = 0;
    int record = 0;
    found_text found;
    for (;; ++record) {
        const text_search_result result = text_searchblock(block, wanted, record, found);
        if (result == TEXT_PAST_RANGE) {
            ++later;
        } else if (result != TEXT_FOUND) {
            return result == TEXT_NOT_FOUND || later == 0 || later < record;
        } else if (channels.has(camera_number::at(size_t(found.channel))) &&
                   !visitor(found, {place, record})) {
            return false;
        }
    }
}

bool text_visit_state::visit_stored(read_control* control) {
    const int32_t from = std::max(wanted.from - CLOSING_TIME, 0);
    for (int size;
         (size = fs_read_textblock(control, buffer.get(), channels, LARGEST_BLOCK, from, 0)) >= 0;) {
        partition_place place;
        int entry;
        fs_get_read_position(control, place.realm, place.file, entry);
        if (!visit_block({buffer.get(), size_t(size)}, place)) {
            return false;
        }
    }
    return true;
}

} // namespace

text_search_report text_visit(const text_search& wanted, mask64 channels,
                              const std::function<bool(const found_text& found, text_place place)>& visitor) {
    text_visit_state state(wanted, channels, visitor);
    const std::unique_ptr<read_control, void (*)(read_control*)> control(fs_open_read(), fs_close_read);
    domain_selector domain = domain_selector::primary;
    if (channels.empty() ||
        fs_find_pic(control.get(), std::max(wanted.from - CLOSING_TIME, 0), -1, 0, &domain) <= 0) {
        log_printf(LOG_DEBUG, "ADDTEXT: failed to find picture at %d\n", wanted.from);
        return {};
    }
    current_text waiting = text_read_current_block(domain_number::primary);
    uint32_t taken;
    do { // a partition may take what waited
        taken = waiting.taken;
        if (!state.visit_stored(control.get())) {
            return state.report;
        }
        waiting = text_read_current_block(domain_number::primary);
    } while (waiting.taken != taken);
    if (!waiting.block.empty()) {
        state.visit_block(waiting.block, {});
    }
    return state.report;
}
