#include "pictures/profiles.h"

#include "base/text.h"
#include "hub/sysvar.h"
#include "video/cameras.h"
#include "video/resolution.h"

#include <algorithm>
#include <array>
#include <mutex>

namespace {

constexpr int PROFILES = 6;
constexpr const char* names[] = {"HI", "MED", "LO"};

// By profile: HI, MED and LO, then their MPEG set
using profile_values = sv_array<int32_t, PROFILES>;
profile_values rates = {25, 25, 25, 25, 25, 25};        // pictures a second
profile_values sizes = {60000, 60000, 60000, 0, 0, 0};  // of a JPEG picture of 704x576
profile_values bit_rates = {0, 0, 0, 2500, 2500, 2500}; // kbit a second at 704x576
profile_values key_intervals = {1, 1, 1, 25, 25, 25};   // pictures
profile_values codecs = {0, 0, 0, 3, 3, 3};

struct profile_variable {
    const char* name;
    profile_values& values;
    int least;
    int most;
};
const profile_variable variables[] = {
    {"trans_rate", rates, 1, 60},
    {"trans_size", sizes, 5000, 500000},
    {"trans_bit_rate", bit_rates, 64, 50000},
    {"trans_key_interval", key_intervals, 1, 1000},
    {"trans_codec", codecs, 0, 4},
};

int divisor_of(int profile) {
    return 1 << profile % 3;
}

// Requesters by camera and profile, made when they are first wanted
std::mutex requesters_lock;
std::array<std::array<int, PROFILES>, MAX_CAMERAS>& requesters = *[] {
    auto* table = new std::array<std::array<int, PROFILES>, MAX_CAMERAS>;
    for (auto& row : *table) {
        row.fill(-1);
    }
    return table;
}();

stream_request_record describe(int camera, int profile) {
    const auto get = [=](profile_setting setting) {
        return uint32_t(get_profile_setting(setting, camera - 1, profile));
    };
    stream_request_record request{};
    request.stream = uint32_t(profile);
    request.server_camera = request.source_camera = uint32_t(camera);
    request.interval = get(PROFILE_INTERVAL);
    request.compression = get(PROFILE_CODEC);
    request.resolution = get(PROFILE_RESOLUTION);
    request.quality = uint32_t(profile % 3);
    request.target = request.compression == 0 ? get(PROFILE_TARGET_SIZE) : get(PROFILE_BIT_RATE) * 1000;
    request.key_interval = get(PROFILE_KEY_INTERVAL);
    return request;
}

// Running streams go on with the new setting.
void setting_changed(const profile_variable& variable, int profile) {
    std::atomic<int32_t>& value = variable.values[size_t(profile)];
    value = std::clamp(int(value), variable.least, variable.most);
    if (&variable.values == &codecs) {
        value = profile < 3 ? 0 : value == 4 ? 4 : 3;
    }
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        stream_request_record request = describe(camera, profile);
        request.state = STREAM_CHANGE;
        img_stream_request(request);
    }
}

int requester_for(int camera, int profile) {
    std::lock_guard guard(requesters_lock);
    int& handle = requesters[camera][profile];
    if (handle < 0) {
        handle = imgrequest_create_requester("profile", mask64(uint64_t(1) << camera), profile, describe);
    }
    return handle;
}

} // namespace

void profiles_init() {
    for (const profile_variable& variable : variables) {
        create_sysvar(variable.name, variable.values, 0, SV_PROFILE,
                      [&variable](int profile) { setting_changed(variable, profile); });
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
    if (profile < 0 || profile >= PROFILES || camera_index < 0 || camera_index >= MAX_CAMERAS) {
        return -1;
    }
    switch (setting) {
    case PROFILE_INTERVAL: // a camera's full rate is every picture, however fast it is
        return rates[profile] >= 25 ? 0 : 1000 / rates[profile];
    case PROFILE_TARGET_SIZE:
        return sizes[profile];
    case PROFILE_BIT_RATE:
        return bit_rates[profile];
    case PROFILE_KEY_INTERVAL:
        return key_intervals[profile];
    case PROFILE_RATE:
        return rates[profile];
    case PROFILE_RESOLUTION: {
        const camera_picture full = camera_full_picture(camera_index + 1);
        return find_resolution(full.width / divisor_of(profile), full.height / divisor_of(profile));
    }
    case PROFILE_CODEC:
        return codecs[profile];
    default:
        return -1;
    }
}

std::unique_ptr<live_attachment> profile_attach_live(mask64 cameras, int profile, int queue,
                                                     attachment_notify notify, uintptr_t argument) {
    auto live = std::make_unique<live_attachment>();
    for (int camera = 0; camera < MAX_CAMERAS; ++camera) {
        if (!(cameras.bits() >> camera & 1)) {
            continue;
        }
        const int requester = requester_for(camera, profile);
        if (attachment* reader =
                imgrequest_attach_to_requester(requester, queue, notify, argument, ATTACH_RESTART)) {
            live->readers.push_back({requester, reader});
        }
    }
    return live;
}

void profile_restart_live(live_attachment& live) {
    for (const live_attachment::reader& reader : live.readers) {
        imgrequest_restart_attachment(reader.requester, reader.handle);
    }
}

void profile_detach_live(std::unique_ptr<live_attachment> live) {
    for (const live_attachment::reader& reader : live->readers) {
        imgrequest_detach_from_requester(reader.requester, reader.handle);
    }
}
