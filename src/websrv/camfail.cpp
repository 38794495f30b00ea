#include "websrv/camfail.h"

#include "pictures/jfif.h"
#include "pictures/pictext.h"
#include "video/cameras.h"

#include <mutex>
#include <vector>

namespace {

constexpr const char* FILE_NAME = "/appdrive/webpages/images/camfail.jpg";

const std::vector<uint8_t>& load() {
    static std::mutex lock;
    static std::vector<uint8_t>& picture = *new std::vector<uint8_t>;
    std::lock_guard guard(lock);
    if (picture.empty()) { // the drive may come later
        jfif_load_file(FILE_NAME, picture);
    }
    return picture;
}

} // namespace

std::string camfail_picture(const pic_struct& header, std::string_view header_text) {
    const std::string fault = camera_fault(header.camera());
    const std::string more = fault.empty() ? "" : "Camera-fail: " + fault + "\r\n";
    const std::string picture = rebuild_jpeg_text_header(load(), {.cam = header.cam,
                                                                  .time = header.session_time,
                                                                  .utc_offset = header.utc_offset,
                                                                  .locale = header.locale,
                                                                  .name = header.title,
                                                                  .frame_number = 0,
                                                                  .more = more});
    return picture.empty() ? build_text_only_jpeg(header, header_text) : picture;
}
