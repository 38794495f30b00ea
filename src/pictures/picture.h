#pragma once

// A compressed picture on its way through the unit: one usage-counted structure that all consumers share.
// Each releases it once for every queue entry that it read; the last release frees it.

#include "base/cameranumber.h"

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

inline constexpr uint32_t PIC_VERSION = 0xDECADE11;
inline constexpr uint32_t PIC_VERSION_BARE = 0xDECADE10; // older: JPEG data always without its headers

enum vid_format : uint32_t {
    PIC_MODE_JPEG_422 = 0,
    PIC_MODE_JPEG_411 = 1, // luminance sampled 2x2
    PIC_MODE_MP4_P = 2,
    PIC_MODE_MP4_I = 3,
    PIC_MODE_GOV_P = 4,
    PIC_MODE_GOV_I = 5,
    PIC_MODE_RAW_422I = 6,
    PIC_MODE_H264_I = 7,
    PIC_MODE_H264_P = 8,
    PIC_MODE_XML = 9,
    PIC_MODE_CAMERA_INFO = 10, // of all cameras
};

enum pic_flag : uint32_t {
    PIC_FAIL_REASON = 0x7, // of a picture without data
    PIC_NEW_TEXT = 0x8,    // its header text has lines that the picture before hadn't
    PIC_TRAILING_TEXT = 0x10,
    PIC_RECORD_MODE = 0xE0, // a record_mode
    PIC_PRETRIGGER_BEGINS = 0x100,
    PIC_PRETRIGGER_ENDS = 0x200,
    PIC_EVENT = 0x800, // its header text tells of an event
    PIC_NO_DEWARP = 0x2000,
    PIC_CIPHER = 0xFF000000,
};

enum record_mode : uint32_t {
    RECORDED_NORMAL = 0,
    RECORDED_ALARM = 0x20,
    RECORDED_PRETRIGGER = 0x40,
    RECORDED_ASYNC = 0x60,
};

// A size below 3 is the status of a picture without data.
enum pic_size_status : int32_t { PIC_CAMERA_FAILED = -1, PIC_OVERSIZE = -2, PIC_COMPRESSION_FAILED = -3 };

// In front of every stored picture (little-endian) and of every sent one (big-endian).
struct pic_struct {
    uint32_t version;
    uint32_t mode; // bit 0: JPEG scan data without headers
    int32_t cam;   // from 1
    uint32_t vid_format;
    uint32_t start_offset; // bytes of header text between this header and the data
    int32_t size;          // bytes of data, or a pic_size_status
    uint32_t max_size;
    int32_t interval_ms;
    int32_t factor; // scale of the JPEG quantisation tables, 1 to 255
    uint32_t detectors;
    uint32_t flags;
    int32_t session_time; // seconds since 1970 UTC
    uint32_t ms;          // counts evenly; its last three digits are those of the time
    char res_name[4];
    char title[31];
    char alarm_text[31];
    uint16_t frame_width; // of the whole video frame
    uint16_t frame_height;
    uint16_t width; // of this picture
    uint16_t height;
    uint16_t first_line;
    uint16_t top_offset;
    char locale[30];
    int32_t utc_offset; // minutes
    uint32_t alarms;

    camera_number camera() const { return camera_number(cam); }
};
static_assert(sizeof(pic_struct) == 168 && offsetof(pic_struct, frame_width) == 118 &&
              offsetof(pic_struct, utc_offset) == 160);

inline constexpr uint32_t IMG_STRUCT_MAGIC = 0x25102007;

struct IMG_STRUCT {
    std::atomic<uint32_t> magic = IMG_STRUCT_MAGIC;
    std::atomic<int> usage = 0;   // queue entries not yet released
    uint32_t frame_tag = 0;       // frame counter below, stream number above
    size_t capacity = 0;          // for header, text and data together
    pic_struct* pic = nullptr;    // header, text and data, one behind the other
    IMG_STRUCT* source = nullptr; // whose data it shows under a header of its own

    // What the first consumer works out for all of them
    std::mutex lock;
    std::string net_copy;               // header and text in network order
    std::shared_ptr<const void> pushed; // the part that live viewers get

    uint8_t* data() const {
        return source ? source->data() : reinterpret_cast<uint8_t*>(pic + 1) + pic->start_offset;
    }
    size_t size() const { return pic->size > 0 ? size_t(pic->size) : 0; }
    size_t total() const { return sizeof(pic_struct) + pic->start_offset + size(); }
};

// In front of a picture's header there is room for the message that brought it.
inline constexpr size_t PIC_HEADROOM = 32;

bool img_heap_create(); // IMG_HEAP, in which all pictures live

// One who doesn't read must not stop the others: each may keep half of what is left for all.
bool img_heap_has_room(size_t kept);

// Room for header, text and data of this size together; the header is zero. Null when the heap is full.
IMG_STRUCT* create_image_structure(size_t size);

// The same picture with a header and text of its own, for a consumer that changes them. Null when the heap is
// full.
IMG_STRUCT* copy_image_header(IMG_STRUCT* img);
void imgrequest_hold_image_structure(IMG_STRUCT* img);
int imgrequest_release_image_structure(IMG_STRUCT* img); // 1 when this call freed it
void destroy_image_structure(IMG_STRUCT* img);           // one that nobody was given

const std::string& pic_make_network_copy(IMG_STRUCT* img);
void pic_header_ntoh(pic_struct* header);
void pic_header_hton(pic_struct* header);
void pic_header_set_time(pic_struct* header, int64_t clock); // ms since 1970 UTC
void pic_header_fill_now(pic_struct* header, int32_t size);  // time, zone and the camera's title
void pic_header_adopt(pic_struct* header,
                      camera_number camera); // of a picture from elsewhere: shown as this camera

int vid_format_to_comp_type(uint32_t format); // 0 JPEG, 1 MPEG-4, 3 MPEG-4 with headers, 4 H.264, or -1
bool vid_format_is_key(uint32_t format);      // a decoder can begin with it

int get_max_pic_size();
void set_max_pic_size(int size);
