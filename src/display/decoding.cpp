#include "display/decoding.h"

#include "pictures/jfif.h"
#include "pictures/pictext.h"

#include <algorithm>
#include <string>

namespace {

constexpr int LONGEST_SIDE = 8192;
constexpr int64_t MOST_PIXELS = 16 << 20;

codec_compression compression_of(const pic_struct& header) {
    const int type = vid_format_to_comp_type(header.vid_format);
    return type == 0 ? CODEC_JPEG : type == 4 ? CODEC_H264 : CODEC_MPEG4;
}

bool has_sane_size(const pic_struct& header) {
    return header.width <= LONGEST_SIDE && header.height <= LONGEST_SIDE &&
           int64_t(header.width) * header.height <= MOST_PIXELS;
}

} // namespace

std::shared_ptr<monitor_picture> camera_decoding::decode(const pic_struct& header, std::string_view text,
                                                         std::span<const uint8_t> data) {
    if (vid_format_to_comp_type(header.vid_format) < 0 || !has_sane_size(header)) {
        return nullptr;
    }
    const codec_compression wanted = compression_of(header);
    if (!decoder || compression != int(wanted)) {
        decoder = std::make_unique<frame_decoder>(wanted);
        compression = int(wanted);
        complete = false;
    }
    const bool is_key = vid_format_is_key(header.vid_format);
    if (!complete && !is_key) {
        return nullptr;
    }
    if (!complete) {
        decoder->restart();
    }
    std::string file;
    if (wanted == CODEC_JPEG) {
        file = build_jfif_image(header, text, data);
        data = {reinterpret_cast<const uint8_t*>(file.data()), file.size()};
    }
    // Some senders of video don't tell its size.
    const int width = header.width > 0 ? header.width : FRAME_MAX_WIDTH;
    const int height = header.height > 0 ? header.height : FRAME_MAX_HEIGHT;
    const auto frame = decoder->decode(data, width, height);
    complete = frame != nullptr;
    if (!frame) {
        return nullptr;
    }
    auto picture = std::make_shared<monitor_picture>(monitor_picture{frame->view, frame, header});
    picture->in_alarm = (header.flags & PIC_RECORD_MODE) == RECORDED_ALARM;
    return picture;
}

bool describe_jpeg(received_item& item) {
    if (parse_jfif_header(item.data, item.header) < 0) {
        return false;
    }
    if (item.header.cam == 0 && !item.text.empty()) {
        parse_pic_text_header(item.text, item.header, nullptr);
    }
    item.type = PACKET_PICTURE;
    item.header.mode = 0; // with its headers
    item.header.size = int32_t(item.data.size());
    item.text.clear();
    return true;
}
