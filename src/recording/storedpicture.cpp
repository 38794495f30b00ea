#include "recording/storedpicture.h"

#include "base/bytes.h"
#include "pictures/jfif.h"
#include "pictures/pictext.h"
#include "recording/ciphers.h"

namespace {

bool is_jpeg(const pic_struct& pic) {
    return pic.vid_format == PIC_MODE_JPEG_422 || pic.vid_format == PIC_MODE_JPEG_411;
}

bool is_storable(const pic_struct& pic) {
    return pic.vid_format <= PIC_MODE_H264_P && pic.vid_format != PIC_MODE_RAW_422I;
}

// A text block may stand behind the data: at a multiple of 32 bytes from the header on, with its length in
// front of it.
size_t trailing_text_place(size_t end) {
    return (end + 31) / 32 * 32;
}

std::span<const uint8_t> trailing_text(const IMG_STRUCT& img) {
    const IMG_STRUCT& owner = img.source ? *img.source : img;
    const size_t place = trailing_text_place(owner.total());
    if (!(img.pic->flags & PIC_TRAILING_TEXT) || place + sizeof(uint32_t) > owner.capacity) {
        return {};
    }
    const auto* text = reinterpret_cast<const uint8_t*>(owner.pic) + place;
    const size_t length = load<uint32_t>(text);
    const bool whole = length > 1000 && length < 10000 && place + sizeof(uint32_t) + length <= owner.capacity;
    return {text, whole ? sizeof(uint32_t) + length : 0};
}

} // namespace

std::optional<stored_picture> make_stored_picture(const IMG_STRUCT& img, const recording_cipher& cipher,
                                                  std::vector<uint8_t>& room) {
    stored_picture stored = {*img.pic, {}};
    pic_struct& header = stored.header;
    std::span<const uint8_t> data(img.data(), img.size());
    if (is_jpeg(header)) {
        data = data.first(size_t(std::max(jfif_find_eoi(data), 0)));
    }
    if (!is_storable(header) || data.empty()) {
        return {};
    }
    std::vector<uint8_t> secret;
    if (cipher.code != 0 && pic_cipher(header) == 0) {
        if (!record_encipher(header, cipher.code, cipher.key, data, secret)) {
            return {};
        }
        data = secret;
        header.flags |= uint32_t(cipher.code) << 24;
    }
    header.size = int32_t(data.size());
    const std::span<const uint8_t> behind = trailing_text(img);
    if (behind.empty()) {
        header.flags &= ~PIC_TRAILING_TEXT;
        if (secret.empty() && !img.source) {
            stored.content = {reinterpret_cast<const uint8_t*>(img.pic + 1),
                              header.start_offset + data.size()};
            return stored;
        }
    }
    const std::string_view text = pic_header_text(img.pic);
    room.assign(text.begin(), text.end());
    room.insert(room.end(), data.begin(), data.end());
    if (!behind.empty()) {
        room.resize(trailing_text_place(sizeof header + room.size()) - sizeof header);
        room.insert(room.end(), behind.begin(), behind.end());
    }
    stored.content = room;
    return stored;
}
