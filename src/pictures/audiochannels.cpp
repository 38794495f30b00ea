#include "pictures/audiochannels.h"

#include "board/media/microphone.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "video/cameras.h"

#include <atomic>

notice<> audio_recording_changed("recorded sound");

namespace {

// What an input or output serves, by its physical number
enum channel_use : int32_t { UNUSED = 0, LOCAL = 1, SERVER = 2 };

constexpr int FIRST_ELSEWHERE = AUDIO_CHANNELS - MAX_CAMERAS;
constexpr mask64 ELSEWHERE = mask64::first(AUDIO_CHANNELS) & ~mask64::first(FIRST_ELSEWHERE);

std::atomic<uint32_t> with_network_sound;
std::atomic<bool> monitor_is_recorded = false;
sv_mask recorded;
sv_text<32, AUDIO_CHANNELS> titles;
sv_array<int32_t, AUDIO_CHANNELS> input_uses;
sv_array<int32_t, AUDIO_CHANNELS> output_uses;
sv_array<uint32_t, MAX_CAMERAS> channels_of_cameras;

uint32_t server_inputs() {
    uint32_t count = 0;
    for (int channel = 0; channel < AUDIO_CHANNELS; ++channel) {
        count += config.audio_inputs.has(channel + 1) && input_uses[size_t(channel)] == SERVER;
    }
    return count;
}

int local_inputs() {
    int count = 0;
    while (audio_map_channel(audio_place::local, count, audio_direction::input) >= 0) {
        ++count;
    }
    return count;
}

void set_default_uses(sv_array<int32_t, AUDIO_CHANNELS>& uses) {
    uses[0] = SERVER;
    uses[1] = LOCAL;
}

} // namespace

void audio_channels_init() {
    camera_source_changed.listen(audio_channels_start);
    set_default_uses(input_uses);
    set_default_uses(output_uses);
    for (auto& channel : channels_of_cameras) {
        channel = uint32_t(-1);
    }
    create_sysvars<SV_AUDIO>({
        {"aud_chans", sv_get([] { return uint32_t(config.audio_inputs.count()); })},
        {"aud_features", sv_get([] { return 0U; })}, // no board here has inputs for the network alone
        {"aud_out_chans", sv_get([] { return uint32_t(config.audio_outputs.count()); })},
        {"aud_rec_mask", recorded, mask64(), [] { audio_recording_changed.tell(); }},
        {"aud_title", titles},
        {"aud_rec_rx", with_network_sound, 0, sv_on_off, [] { audio_recording_changed.tell(); }},
        {"aud_server_inputs", sv_get(server_inputs)},
        {"aud_assoc_map", channels_of_cameras, SV_NO_STORE | SV_READ_ONLY},
        {"aud_input_mode", input_uses, sv_within(UNUSED, SERVER),
         [] {
             audio_channels_start();
             audio_recording_changed.tell();
         }},
        {"aud_output_mode", output_uses, sv_within(UNUSED, SERVER)},
    });
}

// Two cameras share an input where there are fewer inputs than cameras. A microphone of the unit goes before
// that of a network camera.
void audio_channels_start() {
    const int inputs = local_inputs();
    const bool has_sound = !config.audio_inputs.empty();
    for (int camera = 0; camera < MAX_CAMERAS; ++camera) {
        const int input = camera < 2 * inputs
                              ? audio_map_channel(audio_place::local, camera % inputs, audio_direction::input)
                              : -1;
        const bool is_remote = get_cam_mode(camera_number::at(camera)) == CAMERA_REMOTE;
        const bool has_own =
            microphone_connected(FIRST_ELSEWHERE + camera) && (input < 0 || !microphone_connected(input));
        channels_of_cameras[size_t(camera)] =
            uint32_t(has_sound && (is_remote || has_own) ? FIRST_ELSEWHERE + camera : input);
    }
}

void audio_connect_camera(camera_number camera, const std::string& address) {
    microphone_of_camera(FIRST_ELSEWHERE + int(camera.index()), camera, address);
    audio_channels_start();
}

int audio_map_channel(audio_place place, int logical, audio_direction direction) {
    const bool input = direction == audio_direction::input;
    const mask64 present = input ? config.audio_inputs : config.audio_outputs;
    const auto& uses = input ? input_uses : output_uses;
    for (int member : present) {
        const int channel = member - 1;
        if (channel < AUDIO_CHANNELS &&
            uses[size_t(channel)] == (place == audio_place::local ? LOCAL : SERVER) && logical-- == 0) {
            return channel;
        }
    }
    return -1;
}

int audio_channel_of(camera_number camera) {
    return camera.is_valid() ? int32_t(channels_of_cameras[camera.index()]) : -1;
}

bool audio_may_come_from(camera_number camera) {
    const int channel = audio_channel_of(camera);
    return channel >= FIRST_ELSEWHERE || (channel >= 0 && microphone_connected(channel));
}

mask64 audio_channels_of(mask64 cameras) {
    mask64 channels;
    for (int camera : cameras) {
        channels.add(audio_channel_of(camera_number(camera)) + 1);
    }
    return channels;
}

mask64 audio_channels_from_mask(mask64 local) {
    mask64 channels;
    for (int input : local) {
        channels.add(audio_map_channel(audio_place::local, input - 1, audio_direction::input) + 1);
    }
    return channels;
}

mask64 audio_heard_channels() {
    return audio_channels_from_mask(mask64::first(AUDIO_CHANNELS)) | ELSEWHERE;
}

mask64 audio_channels_for(mask64 local, mask64 cameras, mask64 allowed_cameras) {
    const mask64 wanted = local.empty() ? audio_channels_of(cameras) : audio_channels_from_mask(local);
    return wanted & audio_channels_of(allowed_cameras);
}

mask64 audio_replayed_for(mask64 local, mask64 cameras, mask64 allowed_cameras) {
    mask64 channels = audio_channels_for(local, cameras, allowed_cameras);
    const bool is_wanted = local.empty() || local.has(local_inputs() + 1);
    if (is_wanted && (EVERY_CAMERA & ~allowed_cameras).empty()) {
        channels.add(audio_map_channel(audio_place::server, 0, audio_direction::input) + 1);
    }
    return channels;
}

mask64 audio_recorded_channels() {
    mask64 channels = audio_channels_from_mask(recorded.get()) | (recorded.get() & ELSEWHERE);
    if (with_network_sound != 0 || monitor_is_recorded) {
        channels.add(audio_map_channel(audio_place::server, 0, audio_direction::input) + 1);
    }
    return channels;
}

void audio_record_network(bool also) {
    if (monitor_is_recorded.exchange(also) != also) {
        audio_recording_changed.tell();
    }
}
