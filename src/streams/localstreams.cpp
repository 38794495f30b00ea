#include "streams/localstreams.h"

#include "base/text.h"
#include "hub/config.h"
#include "net/netcommands.h"
#include "os/log.h"
#include "pictures/pictext.h"
#include "pictures/picture.h"
#include "streams/datamessage.h"
#include "streams/stream.h"
#include "sysvars/shared.h"
#include "video/cameras.h"
#include "video/encoder.h"
#include "video/resolution.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <mutex>

namespace {

constexpr size_t STREAM_SIZE = 16 << 20; // all cameras may deliver in step
constexpr uint16_t LEAST_FRAME_WIDTH = 640;
constexpr uint16_t FIRST_LINE = 8;

stream_record* output = nullptr;

using camera_encoders = std::array<std::shared_ptr<encoder_session>, STREAM_COUNT>;
std::mutex encoders_lock;
std::array<camera_encoders, MAX_CAMERAS>& encoders = *new std::array<camera_encoders, MAX_CAMERAS>;

encoder_settings settings_of(const stream_request_record& request) {
    encoder_settings settings;
    settings.camera = camera_number(request.source_camera);
    settings.compression = request.compression == 0   ? CODEC_JPEG
                           : request.compression == 4 ? CODEC_H264
                                                      : CODEC_MPEG4;
    settings.divisor = 1 << std::min(request.quality, 2u);
    settings.interval_ms = request.interval;
    if (request.target > 0) { // else the usual ones
        settings.target_size = std::clamp(request.target, 5000u, 500000u);
        settings.bit_rate = std::clamp(request.target, 64000u, 50000000u);
    }
    settings.factor = request.factor;
    settings.key_interval = std::clamp(request.key_interval, 1u, 1000u);
    settings.max_size = uint32_t(get_max_pic_size());
    return settings;
}

uint32_t format_of(const stream_request_record& request, bool key) {
    switch (request.compression) {
    case 0:
        return PIC_MODE_JPEG_411;
    case 1:
        return key ? PIC_MODE_MP4_I : PIC_MODE_MP4_P;
    case 4:
        return key ? PIC_MODE_H264_I : PIC_MODE_H264_P;
    default:
        return key ? PIC_MODE_GOV_I : PIC_MODE_GOV_P;
    }
}

int32_t size_of(const encoded_picture& encoded) {
    switch (encoded.status) {
    case CODEC_OK:
        return int32_t(encoded.size);
    case CODEC_OVERSIZE:
        return PIC_OVERSIZE;
    case CODEC_NO_PICTURE:
        return PIC_CAMERA_FAILED;
    default:
        return PIC_COMPRESSION_FAILED;
    }
}

pic_struct make_header(const stream_request_record& request, const encoded_picture& encoded) {
    pic_struct header{};
    header.version = PIC_VERSION;
    header.cam = int32_t(request.server_camera);
    header.max_size = uint32_t(get_max_pic_size());
    header.interval_ms = int32_t(request.interval);
    pic_header_fill_now(&header, size_of(encoded));
    if (encoded.status == CODEC_NO_PICTURE) {
        header.flags = 2; // no signal
        return header;
    }
    header.mode = request.compression == 0 ? 1 : 0;
    header.vid_format = format_of(request, encoded.key);
    header.factor = int32_t(encoded.factor);
    pic_header_set_time(&header, encoded.clock);
    str_ncopy(header.res_name, get_resolution_name(find_resolution(encoded.width, encoded.height)), 3);
    header.frame_width = std::max(uint16_t(encoded.frame_width), LEAST_FRAME_WIDTH);
    header.frame_height = uint16_t(encoded.frame_height);
    header.width = uint16_t(encoded.width);
    header.height = uint16_t(encoded.height);
    header.first_line = FIRST_LINE;
    return header;
}

std::span<const uint8_t> bytes(const void* data, size_t size) {
    return {static_cast<const uint8_t*>(data), size};
}

bool put_picture(const stream_request_record& request, const encoded_picture& encoded) {
    pic_struct header = make_header(request, encoded);
    const std::string text = stream_header_text(header, encoded.count);
    header.start_offset = uint32_t(text.size());
    if (ip_debug(IP_DEBUG_LOCAL_STREAMS)) {
        log_printf(LOG_DEBUG, "LOCAL_STREAMS: camera %d, stream %d, picture %u, %d bytes\n", header.cam,
                   int(request.stream), encoded.count, header.size);
    }
    const data_message message{DATA_MESSAGE_MAGIC, 1, DATA_VIDEO, DATA_DELIVER, request.stream};
    return stream_write(output, {bytes(&message, sizeof message), bytes(&header, sizeof header),
                                 bytes(text.data(), text.size()),
                                 bytes(encoded.data, header.size > 0 ? size_t(header.size) : 0)}) > 0;
}

int stream_request(const stream_request_record& request) {
    const camera_number camera(request.source_camera);
    const uint32_t state = request.state & ~STREAM_RESEND;
    const bool is_there = state == STREAM_CLOSE ? camera.is_valid() // it may have been switched off meanwhile
                                                : is_local_camera(camera);
    if (!is_there) {
        log_printf(LOG_DEBUG, "LOCAL_STREAMS: stream_request() Requested camera %d invalid\n",
                   int(request.source_camera));
        return 0;
    }
    if (!get_stream_class(int(request.stream))) {
        log_printf(LOG_DEBUG, "LOCAL_STREAMS: stream_request() Requested stream %d invalid\n",
                   int(request.stream));
        return 0;
    }
    std::lock_guard guard(encoders_lock);
    std::shared_ptr<encoder_session>& encoder = encoders[camera.index()][request.stream];
    if (encoder && state != STREAM_CLOSE && state != STREAM_CHANGE) {
        if (request.flags & STREAM_RESTART) {
            encoder_restart(*encoder);
        }
        return 0;
    }
    if (encoder) {
        encoder_stop(encoder);
        encoder.reset();
    }
    if (state == STREAM_CLOSE) {
        log_printf(LOG_DEBUG, "LOCAL_STREAMS: cancelling stream (%d) for camera %d \n", int(request.stream),
                   int(request.source_camera));
        return 0;
    }
    log_printf(LOG_DEBUG,
               "LOCAL_STREAMS: requesting stream (%d) for camera %d (comp_type %d, res %d, mS %d, Q %d, "
               "target %d), state = %d\n",
               int(request.stream), int(request.source_camera), int(request.compression),
               int(request.resolution), int(request.interval), int(request.factor), int(request.target),
               int(state));
    encoder = encoder_start(settings_of(request), [request](const encoded_picture& encoded) {
        return put_picture(request, encoded);
    });
    return 0;
}

} // namespace

std::string stream_header_text(pic_struct& header, uint32_t frame_number) {
    char number[32];
    std::snprintf(number, sizeof number, "FrameNum: %08u\r\n", frame_number);
    const std::string site = safe_get_site_id();
    std::string text = site.empty() ? "" : "Site-Id: " + site + "\r\n";
    const picture_addition added = additional_picture_text(header.camera());
    header.flags |= added.flags;
    text += added.text + number;
    text.append((4 - text.size() % 4) % 4, '\0');
    return text;
}

void local_streams_init() {
    int error = 0;
    output = stream_open("/local/image", STREAM_WRITE, STREAM_SIZE, &error);
    stream_set_request(output, stream_request);
}
