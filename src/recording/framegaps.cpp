#include "recording/framegaps.h"

#include "store/index.h"

#include <algorithm>
#include <utility>

uint32_t frame_gaps::missing_before(const IMG_STRUCT& img) {
    constexpr uint32_t MOST = 60; // a second; more is another encoder's count
    const std::string_view text(reinterpret_cast<const char*>(img.pic + 1), img.pic->start_offset);
    const numbered_frame now = {img.frame_tag >> 16, read_frame_number(text), img.pic->session_time};
    const numbered_frame before = std::exchange(last[img.pic->camera().index()], now);
    const uint32_t between = now.number - before.number - 1;
    const auto seconds = uint64_t(std::max<int64_t>(now.second - before.second, 0)) + 1;
    const bool continues = before.number != 0 && now.stream == before.stream;
    return continues && between <= MOST * seconds ? between : 0;
}
