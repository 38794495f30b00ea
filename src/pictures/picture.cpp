#include "pictures/picture.h"

#include "base/text.h"
#include "os/heap.h"
#include "os/log.h"
#include "os/regionheap.h"
#include "os/timerfn.h"
#include "unit/unitclock.h"
#include "unit/zoneinputs.h"
#include "video/cameras.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <span>

namespace {

constexpr size_t IMG_HEAP_SIZE = 512 << 20;
constexpr size_t ALIGNMENT = 64;

constexpr int LARGEST_PIC = 524288;
constexpr int SMALLEST_PIC = 30720;

xsub_heap* img_heap = nullptr;
std::atomic<size_t> pictures_size = 0;
std::atomic<int> max_pic_size = 65536;

struct format_row {
    int comp_type;
    bool key;
};
constexpr format_row formats[] = {
    // by vid_format
    {0, true},  {0, true}, {1, false}, {1, true},  {3, false}, {3, true},
    {-1, true}, {4, true}, {4, false}, {-1, true}, {-1, true},
};

void swap_words(pic_struct* header) {
    uint8_t bytes[sizeof(pic_struct)];
    std::memcpy(bytes, header, sizeof bytes);
    const auto reverse = [&bytes](size_t first, size_t count, size_t width) {
        for (size_t word = 0; word < count; ++word) {
            std::reverse(bytes + first + word * width, bytes + first + (word + 1) * width);
        }
    };
    reverse(offsetof(pic_struct, version), 13, 4);
    reverse(offsetof(pic_struct, frame_width), 6, 2);
    reverse(offsetof(pic_struct, utc_offset), 2, 4);
    std::memcpy(header, bytes, sizeof bytes);
}

void destroy(IMG_STRUCT* img) {
    IMG_STRUCT* source = img->source;
    pictures_size -= img->capacity;
    img->magic = 0; // stays readable: a second release is noticed
    img->~IMG_STRUCT();
    xsub_free(img);
    if (source) {
        imgrequest_release_image_structure(source);
    }
}

} // namespace

bool img_heap_create() {
    img_heap = xsub_heap_create(IMG_HEAP_SIZE, "IMG_HEAP");
    return img_heap != nullptr;
}

bool img_heap_has_room(size_t kept) {
    return kept <= (IMG_HEAP_SIZE - std::min(pictures_size.load(), IMG_HEAP_SIZE)) / 2;
}

IMG_STRUCT* create_image_structure(size_t size) {
    constexpr size_t first = (sizeof(IMG_STRUCT) + PIC_HEADROOM + ALIGNMENT - 1) / ALIGNMENT * ALIGNMENT;
    void* block = xsub_heap_space(*img_heap).allocate(first + size); // never of the frames' memory
    if (!block) {
        log_printf(LOG_DEBUG, "IMGREQUEST: failed to allocate image structure\n");
        return nullptr;
    }
    pictures_size += size;
    auto* img = new (block) IMG_STRUCT;
    img->capacity = size;
    img->pic = new (static_cast<uint8_t*>(block) + first) pic_struct{};
    return img;
}

IMG_STRUCT* copy_image_header(IMG_STRUCT* img) {
    const size_t size = sizeof(pic_struct) + img->pic->start_offset;
    IMG_STRUCT* copy = create_image_structure(size);
    if (copy) {
        std::memcpy(static_cast<void*>(copy->pic), img->pic, size);
        copy->frame_tag = img->frame_tag;
        copy->source = img;
        imgrequest_hold_image_structure(img);
    }
    return copy;
}

void imgrequest_hold_image_structure(IMG_STRUCT* img) {
    ++img->usage;
}

int imgrequest_release_image_structure(IMG_STRUCT* img) {
    if (img->magic != IMG_STRUCT_MAGIC) {
        log_printf(LOG_DEBUG,
                   "IMGREQUEST: imgrequest_release_image_structure, bad magic no 0x%08X [0x%08X]\n",
                   img->magic.load(), IMG_STRUCT_MAGIC);
        return 0;
    }
    if (img->usage.fetch_sub(1) > 1) {
        return 0;
    }
    destroy(img);
    return 1;
}

void destroy_image_structure(IMG_STRUCT* img) {
    if (img->magic != IMG_STRUCT_MAGIC) {
        log_printf(LOG_DEBUG, "IMGREQUEST: attempting to destroy a cleared structure\n");
        return;
    }
    if (const int usage = img->usage; usage > 0) { // the last consumer frees it
        log_printf(LOG_DEBUG, "IMGREQUEST: destroying image structure with usage count %d\n", usage);
        return;
    }
    destroy(img);
}

const std::string& pic_make_network_copy(IMG_STRUCT* img) {
    std::lock_guard guard(img->lock);
    if (img->net_copy.empty()) {
        pic_struct header = *img->pic;
        pic_header_hton(&header);
        img->net_copy.assign(reinterpret_cast<const char*>(&header), sizeof header);
        img->net_copy.append(reinterpret_cast<const char*>(img->pic + 1), img->pic->start_offset);
    }
    return img->net_copy;
}

void pic_header_ntoh(pic_struct* header) {
    swap_words(header);
}

void pic_header_hton(pic_struct* header) {
    swap_words(header);
}

void pic_header_set_time(pic_struct* header, int64_t clock) {
    constexpr int64_t ROUND = 4'000'000'000; // the largest one of whole seconds
    header->session_time = int32_t(clock / 1000);
    header->ms = uint32_t(clock % ROUND);
    header->utc_offset = utc_offset_at(clock / 1000) / 60; // the clocks may have changed since
}

void pic_header_fill_now(pic_struct* header, int32_t size) {
    header->size = size;
    pic_header_set_time(header, timerfn_clock());
    header->alarms = zones_in_alarm;
    header->detectors = alm_active.get().low;
    str_ncopy(header->locale, safe_get_locale().c_str(), sizeof header->locale - 1);
    str_ncopy(header->title, safe_get_cam_title(header->camera()).c_str(), sizeof header->title - 1);
}

// Whatever its sender has put into the texts, they end.
void pic_header_adopt(pic_struct* header, camera_number camera) {
    header->cam = camera.number();
    str_ncopy(header->title, safe_get_cam_title(camera).c_str(), sizeof header->title - 1);
    for (const std::span<char> text : {std::span<char>(header->res_name), std::span<char>(header->alarm_text),
                                       std::span<char>(header->locale)}) {
        text.back() = '\0';
    }
}

int vid_format_to_comp_type(uint32_t format) {
    if (format < std::size(formats) && formats[format].comp_type >= 0) {
        return formats[format].comp_type;
    }
    log_printf(LOG_DEBUG, "COMMON_COMPRESS: Bad vid_format %d\n", int(format));
    return -1;
}

bool vid_format_is_key(uint32_t format) {
    return format < std::size(formats) && formats[format].key;
}

int get_max_pic_size() {
    return max_pic_size;
}

void set_max_pic_size(int size) {
    max_pic_size = size < 32768 ? SMALLEST_PIC : std::min(size, LARGEST_PIC);
}
