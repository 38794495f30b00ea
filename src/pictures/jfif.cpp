#include "pictures/jfif.h"

#include "base/bytes.h"
#include "base/files.h"
#include "pictures/pictext.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace {

constexpr int64_t LARGEST_FILE = 16 << 20;
constexpr uint8_t SOF0 = 0xC0, SOF2 = 0xC2, SOS = 0xDA, DQT = 0xDB, COM = 0xFE, EOI = 0xD9;

// The factor that gives this first value of a luminance table
int factor_of(uint8_t first_entry) {
    return std::clamp(first_entry * 50 / 16, 1, 255);
}

// Writes numbers of any width, the highest bit first
class bit_writer {
  public:
    void put(uint32_t value, int width) {
        while (width-- > 0) {
            current = uint8_t(current << 1 | (value >> width & 1));
            if (++filled == 8) {
                bytes.push_back(current);
                filled = 0;
            }
        }
    }
    void align() { // a zero, then ones up to the end of the byte
        put(0, 1);
        while (filled != 0) {
            put(1, 1);
        }
    }
    std::vector<uint8_t> bytes;

  private:
    uint8_t current = 0;
    int filled = 0;
};

} // namespace

int parse_jfif_header(std::span<const uint8_t> jpeg, pic_struct& header) {
    header = {};
    if (jpeg.size() < 4 || jpeg[0] != 0xFF || jpeg[1] != 0xD8) {
        return -1;
    }
    header.version = PIC_VERSION;
    for (size_t at = 2; at + 4 <= jpeg.size() && jpeg[at] == 0xFF;) {
        const uint8_t marker = jpeg[at + 1];
        const size_t end = at + 2 + load_be<uint16_t>(&jpeg[at + 2]);
        if (end > jpeg.size()) {
            return -1;
        }
        const auto segment = jpeg.subspan(at + 4, std::max(end, at + 4) - at - 4);
        const std::string_view text(reinterpret_cast<const char*>(segment.data()), segment.size());
        if (marker == COM && text.starts_with("Version:")) { // a camera may add comments of its own
            parse_pic_text_header(text, header, nullptr);
        } else if (marker == DQT && segment.size() > 1 && segment[0] == 0) {
            header.factor = factor_of(segment[1]);
        } else if (marker >= SOF0 && marker <= SOF2 && segment.size() >= 8) {
            header.height = load_be<uint16_t>(&segment[1]);
            header.width = load_be<uint16_t>(&segment[3]);
            header.vid_format = segment[7] == 0x22 ? PIC_MODE_JPEG_411 : PIC_MODE_JPEG_422;
        } else if (marker == SOS) {
            header.size = int32_t(jpeg.size() - end);
            return header.width > 0 ? int(end) : -1;
        }
        at = end;
    }
    return -1;
}

int jfif_find_eoi(std::span<const uint8_t> data) {
    static constexpr uint8_t marker[] = {0xFF, EOI};
    const auto found = std::find_end(data.begin(), data.end(), std::begin(marker), std::end(marker));
    return found == data.end() ? -1 : int(found - data.begin()) + 2;
}

int jfif_load_file(const char* path, std::vector<uint8_t>& jpeg) {
    const int file = sys::open(path, sys::open_read);
    if (file < 0) {
        return -1;
    }
    sys::file_status status;
    bool read = sys::fstat(file, &status) == 0 && status.size > 0 && status.size <= LARGEST_FILE;
    if (read) {
        jpeg.resize(size_t(status.size));
        read = sys::read(file, jpeg.data(), jpeg.size()) == ssize_t(jpeg.size());
    }
    sys::close(file);
    return read ? 0 : -1;
}

bool mp4_has_voss(std::span<const uint8_t> data) {
    static constexpr uint8_t start_code[] = {0, 0, 1, 0xB0};
    return data.size() >= 4 && std::equal(std::begin(start_code), std::end(start_code), data.begin());
}

// As in ISO 14496-2: visual object sequence, visual object, video object and video object layer
std::vector<uint8_t> mp4_build_vos_header(int width, int height) {
    bit_writer out;
    out.put(0x1B0, 32);
    out.put(1, 8); // simple profile, level 1
    out.put(0x1B5, 32);
    out.put(0, 1); // no identifier
    out.put(1, 4); // video
    out.put(0, 1); // no signal type
    out.align();
    out.put(0x100, 32);
    out.put(0x120, 32);
    out.put(0, 1);   // no random access
    out.put(1, 8);   // simple object
    out.put(0, 1);   // no identifier
    out.put(1, 4);   // square pixels
    out.put(0, 1);   // no control parameters
    out.put(0, 2);   // rectangular
    out.put(1, 1);   // marker
    out.put(25, 16); // time increments a second
    out.put(1, 1);
    out.put(0, 1); // no fixed rate
    out.put(1, 1);
    out.put(uint32_t(width), 13);
    out.put(1, 1);
    out.put(uint32_t(height), 13);
    out.put(1, 1);
    out.put(0, 1); // progressive
    out.put(1, 1); // no overlapped motion compensation
    out.put(0, 1); // no sprites
    out.put(0, 1); // eight bits
    out.put(0, 1); // quantisation as in H.263
    out.put(1, 1); // no complexity estimation
    out.put(1, 1); // no resynchronisation markers
    out.put(0, 1); // no data partitioning
    out.put(0, 1); // not scalable
    out.align();
    return std::move(out.bytes);
}
