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
profile_values rates = {25, 25, 25, 25, 25, 25, 0, 0};             // pictures a second
profile_values sizes = {60000, 60000, 60000, 0, 0, 0, 0, 0};       // of a JPEG picture of 704x576
profile_values bit_rates = {0, 0, 0, 2500, 2500, 2500, 700, 1400}; // kbit a second at 704x576
profile_values key_intervals = {1, 1, 1, 25, 25, 25, 25, 25};      // pictures
profile_values codecs = {0, 0, 0, 3, 3, 3, 4, 4};
profile_values divisors = {1, 2, 4, 1, 2, 4, 1, 1}; // of a camera's width and height

struct profile_variable {
    const char* name;
    profile_values& values;
    int first;
    int count;
    int least;
    int most;
};
const profile_variable variables[] = {
    {"trans_rate", rates, 0, TRANSMISSION, 1, 60},
    {"trans_size", sizes, 0, TRANSMISSION, 5000, 500000},
    {"trans_bit_rate", bit_rates, 0, TRANSMISSION, 64, 50000},
    {"trans_key_interval", key_intervals, 0, TRANSMISSION, 1, 1000},
    {"trans_codec", codecs, 0, TRANSMISSION, 0, 4},
    {"rec_bit_rate", bit_rates, STREAM_RECORD, 2, 64, 50000},
    {"rec_key_interval", key_intervals, STREAM_RECORD, 2, 1, 1000},
    {"rec_codec", codecs, STREAM_RECORD, 2, 0, 4},
};

int allowed_codec(int stream, int codec) {
    if (codec == 0 || codec == 4) {
        return stream >= int(STREAM_HI_MPEG) || codec == 0 ? codec : 0;
    }
    return stream >= int(STREAM_HI_MPEG) ? 3 : 0;
}

// Running streams go on with the new setting.
void change_streams(int stream) {
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        stream_request_record request = profile_request(camera, stream);
        request.state = STREAM_CHANGE;
        img_stream_request(request);
    }
}

void setting_changed(const profile_variable& variable, int index) {
    const int stream = variable.first + index;
    std::atomic<int32_t>& value = variable.values[size_t(stream)];
    value = std::clamp(int(value), variable.least, variable.most);
    if (&variable.values == &codecs) {
        value = allowed_codec(stream, value);
    }
    change_streams(stream);
}

int get_setting(int setting, int camera, int stream) {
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
    for (const profile_variable& variable : variables) {
        create_sysvar_array(variable.name, &variable.values[size_t(variable.first)], variable.count, 0,
                            SV_PROFILE, [&variable](int index) { setting_changed(variable, index); });
    }
}

int get_trans_profile_number(std::string_view name, bool mpeg) {
    for (int profile = 0; profile < 3; ++profile) {
        if (str_icmp(name, names[profile]) == 0) {
            return profile + (mpeg ? 3 : 0);
        }
    }
    return -1;
}

int get_profile_setting(int setting, int camera_index, int profile) {
    const bool is_there =
        profile >= 0 && profile < PROFILES && camera_index >= 0 && camera_index < MAX_CAMERAS;
    return is_there ? get_setting(setting, camera_index + 1, profile) : -1;
}

stream_request_record profile_request(int camera, int stream) {
    const auto get = [=](profile_setting setting) { return uint32_t(get_setting(setting, camera, stream)); };
    stream_request_record request{};
    request.stream = uint32_t(stream);
    request.server_camera = request.source_camera = uint32_t(camera);
    request.interval = get(PROFILE_INTERVAL);
    request.compression = get(PROFILE_CODEC);
    request.resolution = get(PROFILE_RESOLUTION);
    request.quality = uint32_t(std::countr_zero(uint32_t(divisors[stream])));
    request.target = request.compression == 0 ? get(PROFILE_TARGET_SIZE) : get(PROFILE_BIT_RATE) * 1000;
    request.key_interval = get(PROFILE_KEY_INTERVAL);
    return request;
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
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        if (mask64_test(cameras, unsigned(camera - 1))) {
            live->push_back(imgrequest_attach(profile_request(camera, profile), reader));
        }
    }
    return live;
}

void profile_restart_live(const live_attachment& live) {
    std::ranges::for_each(live, imgrequest_restart_attachment);
}

void profile_detach_live(std::unique_ptr<live_attachment> live) {
    std::ranges::for_each(*live, imgrequest_detach);
}
