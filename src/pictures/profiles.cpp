#include "pictures/profiles.h"

#include "base/text.h"
#include "hub/sysvar.h"
#include "video/cameras.h"
#include "video/resolution.h"

#include <algorithm>
#include <array>
#include <bit>

namespace {

constexpr int TRANSMISSION = 6;
constexpr int PROFILES = 8;
constexpr const char* names[] = {"HI", "MED", "LO"};

// By stream number: HI, MED and LO, then their MPEG set, then normal and alarm recording
using profile_values = sv_array<int32_t, PROFILES>;
profile_values rates = {25, 25, 25, 25, 25, 25, 0, 0};                      // pictures a second
profile_values sizes = {60000, 60000, 60000, 60000, 60000, 60000, 0, 0};    // of a JPEG picture of 704x576
profile_values bit_rates = {2500, 2500, 2500, 2500, 2500, 2500, 700, 1400}; // kbit a second at 704x576
profile_values key_intervals = {1, 1, 1, 25, 25, 25, 25, 25};               // pictures
profile_values codecs = {0, 0, 0, 3, 3, 3, 4, 4};
profile_values divisors = {1, 2, 4, 1, 2, 4, 1, 1}; // of a camera's width and height

// The transmission profiles' part of the values, and the record profiles'
sv_storage trans(profile_values& values) {
    return sv_part(values, 0, TRANSMISSION);
}
sv_storage rec(profile_values& values) {
    return sv_part(values, STREAM_RECORD, 2);
}

// Running streams go on with the new setting.
void change_streams(int stream) {
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        stream_request_record request = profile_request(camera, stream);
        request.state = STREAM_CHANGE;
        img_stream_request(request);
    }
}

void change_record_stream(int profile) {
    change_streams(int(STREAM_RECORD) + profile);
}

// The first set is for viewers without a decoder of their own.
void choose_codec(int stream) {
    codecs[stream] = stream < int(STREAM_HI_MPEG) ? 0 : codecs[stream] == 4 ? 4 : 3;
    change_streams(stream);
}

int get_setting(int setting, camera_number camera, int stream) {
    switch (setting) {
    case PROFILE_INTERVAL:
        return rates[stream] > 0 ? 1000 / rates[stream] : 0;
    case PROFILE_TARGET_SIZE:
        return sizes[stream] > 0 ? sizes[stream] : sizes[STREAM_HI];
    case PROFILE_BIT_RATE:
        return bit_rates[stream];
    case PROFILE_KEY_INTERVAL:
        return key_intervals[stream];
    case PROFILE_RATE:
        return rates[stream];
    case PROFILE_RESOLUTION: {
        const camera_picture full = camera_full_picture(camera);
        return find_resolution(full.width / divisors[stream], full.height / divisors[stream]);
    }
    case PROFILE_CODEC:
        return codecs[stream];
    default:
        return -1;
    }
}

} // namespace

void profiles_init() {
    const sv_limits codec = sv_one_of({0, 1, 3, 4}), bit_rate = sv_within(64, 50000),
                    key = sv_within(1, 1000);
    create_sysvars<SV_PROFILE>({
        {"trans_rate", trans(rates), sv_within(1, 60), change_streams},
        {"trans_size", trans(sizes), sv_within(5000, 500000), change_streams},
        {"trans_bit_rate", trans(bit_rates), bit_rate, change_streams},
        {"trans_key_interval", trans(key_intervals), key, change_streams},
        {"trans_codec", trans(codecs), codec, choose_codec},
        {"rec_bit_rate", rec(bit_rates), bit_rate, change_record_stream},
        {"rec_key_interval", rec(key_intervals), key, change_record_stream},
        {"rec_codec", rec(codecs), codec, change_record_stream},
    });
}

int get_trans_profile_number(std::string_view name, bool mpeg) {
    for (int profile = 0; profile < 3; ++profile) {
        if (str_icmp(name, names[profile]) == 0) {
            return profile + (mpeg ? 3 : 0);
        }
    }
    return -1;
}

int get_profile_setting(int setting, camera_number camera, int profile) {
    const bool is_there = profile >= 0 && profile < PROFILES && camera.is_valid();
    return is_there ? get_setting(setting, camera, profile) : -1;
}

stream_request_record profile_request(camera_number camera, int stream) {
    const auto get = [=](profile_setting setting) { return uint32_t(get_setting(setting, camera, stream)); };
    stream_request_record request{};
    request.stream = uint32_t(stream);
    request.server_camera = request.source_camera = uint32_t(camera.number());
    request.interval = get(PROFILE_INTERVAL);
    request.compression = get(PROFILE_CODEC);
    request.resolution = get(PROFILE_RESOLUTION);
    request.quality = uint32_t(std::countr_zero(uint32_t(divisors[stream])));
    request.target = request.compression == 0 ? get(PROFILE_TARGET_SIZE) : get(PROFILE_BIT_RATE) * 1000;
    request.key_interval = get(PROFILE_KEY_INTERVAL);
    return request;
}

int profile_find_alike(const stream_request_record& wanted, int limit) {
    for (int stream = 0; stream < limit; ++stream) {
        const stream_request_record has = profile_request(camera_number(wanted.source_camera), stream);
        if (has.compression == wanted.compression && has.quality == wanted.quality &&
            has.target == wanted.target && has.interval == wanted.interval &&
            (has.compression == 0 || has.key_interval == wanted.key_interval)) {
            return stream;
        }
    }
    return -1;
}

void profile_set_record(int stream, const record_rates& wanted) {
    int width = 0, height = 0;
    if (get_resolution_size(wanted.resolution, &width, &height) != 0) {
        width = 704;
    }
    const int divisor = width > 528 ? 1 : width > 264 ? 2 : 4;
    const bool is_new = rates[stream].exchange(wanted.rate) != wanted.rate;
    const bool is_other = sizes[stream].exchange(wanted.target_size) != wanted.target_size;
    if (divisors[stream].exchange(divisor) != divisor || is_new || is_other) {
        change_streams(stream);
    }
}

std::unique_ptr<live_attachment> profile_attach_live(mask64 cameras, int profile, picture_reader& reader) {
    auto live = std::make_unique<live_attachment>();
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        if (cameras.has(camera)) {
            live->push_back(imgrequest_attach(profile_request(camera, profile), reader));
        }
    }
    return live;
}

void profile_detach_live(std::unique_ptr<live_attachment> live) {
    std::ranges::for_each(*live, imgrequest_detach);
}
