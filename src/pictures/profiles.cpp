#include "pictures/profiles.h"

#include "board/camera.h"
#include "platform/text.h"
#include "video/resolution.h"

#include <array>
#include <mutex>

namespace {

constexpr int PROFILES = 6;
constexpr const char* names[] = {"HI", "MED", "LO"};
constexpr int SETTINGS = 8;

// In the order of profile_setting. The resolution follows the camera.
constexpr int settings[PROFILES][SETTINGS] = {
    {0, 60000, 0, 1, 25, 0, 0, 0}, {0, 60000, 0, 1, 25, 0, 0, 0}, {0, 60000, 0, 1, 25, 0, 0, 0},
    {0, 0, 2500, 25, 25, 0, 0, 3}, {0, 0, 2500, 25, 25, 0, 0, 3}, {0, 0, 2500, 25, 25, 0, 0, 3},
};

int divisor_of(int profile) {
    return 1 << profile % 3;
}

// Requesters by camera and profile, made when they are first wanted
std::mutex requesters_lock;
std::array<std::array<int, PROFILES>, 64>& requesters = *[] {
    auto* table = new std::array<std::array<int, PROFILES>, 64>;
    for (auto& row : *table) {
        row.fill(-1);
    }
    return table;
}();

int control(collection_request* request, int command, uintptr_t context) {
    const int camera = int(context / PROFILES), profile = int(context % PROFILES);
    if (command == COLLECTION_WANTED) {
        return request->stream == profile ? 0 : -1;
    }
    request->cameras = mask64(uint64_t(1) << camera);
    request->stream = profile;
    request->interval_ms = settings[profile][PROFILE_INTERVAL];
    return 0;
}

int requester_for(int camera, int profile) {
    std::lock_guard guard(requesters_lock);
    int& handle = requesters[camera][profile];
    if (handle < 0) {
        handle = imgrequest_create_requester("profile", control, uintptr_t(camera * PROFILES + profile),
                                             mask64(uint64_t(1) << camera));
    }
    return handle;
}

} // namespace

int get_trans_profile_number(std::string_view name, bool mpeg) {
    for (int profile = 0; profile < 3; ++profile) {
        if (str_icmp(name, names[profile]) == 0) {
            return profile + (mpeg ? 3 : 0);
        }
    }
    return -1;
}

int get_profile_setting(int setting, int camera_index, int profile) {
    if (setting < 0 || setting >= SETTINGS || profile < 0 || profile >= PROFILES || camera_index < 0 ||
        camera_index >= camera_inputs()) {
        return -1;
    }
    if (setting == PROFILE_RESOLUTION) {
        const camera_status now = camera_get_status(camera_index);
        return find_resolution(now.width / divisor_of(profile), now.height / divisor_of(profile));
    }
    return settings[profile][setting];
}

void profile_fill_request(stream_request_record& request) {
    if (request.stream >= PROFILES) {
        return;
    }
    const int profile = int(request.stream), camera = int(request.source_camera) - 1;
    const auto get = [=](profile_setting setting) {
        return uint32_t(get_profile_setting(setting, camera, profile));
    };
    request.compression = get(PROFILE_CODEC);
    request.resolution = get(PROFILE_RESOLUTION);
    request.quality = uint32_t(profile % 3);
    request.target = request.compression == 0 ? get(PROFILE_TARGET_SIZE) : get(PROFILE_BIT_RATE) * 1000;
    request.factor = get(PROFILE_FACTOR);
    request.key_interval = get(PROFILE_KEY_INTERVAL);
}

std::unique_ptr<live_attachment> profile_attach_live(mask64 cameras, int profile, int queue,
                                                     attachment_notify notify, uintptr_t argument) {
    auto live = std::make_unique<live_attachment>();
    for (int camera = 0; camera < 64; ++camera) {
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
