#include "sound/soundsettings.h"

#include "base/ip4.h"
#include "base/text.h"
#include "board/media/microphone.h"
#include "drivers/wm8750.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "pictures/audiochannels.h"
#include "sound/audiodevice.h"
#include "sound/soundsource.h"

#include <algorithm>
#include <atomic>

namespace {

sv_text<256> speakers;

constexpr const char* BETWEEN = " ,;";

const sv_test ONLY_ADDRESSES = {[](const std::string& text) {
    return std::ranges::all_of(str_split(text, BETWEEN),
                               [](std::string_view piece) { return piece.empty() || ip4_address(piece); });
}};

std::atomic<int32_t> play_volume;
std::atomic<int32_t> gain_control;
std::atomic<int32_t> record_rate;
std::atomic<int32_t> record_gain;
std::atomic<int32_t> record_plain; // not as ADPCM
std::atomic<uint32_t> microphone_bias;
std::atomic<uint32_t> microphone_boost;

std::string trouble_of_microphone() {
    const int channel = audio_map_channel(audio_place::local, 0, audio_direction::input);
    return channel < 0 ? "" : microphone_fault(channel);
}

void select_record_mode() {
    constexpr struct {
        int below;
        audio_type type;
    } modes[] = {{11000, AUDIO_PCM_8000},  {16000, AUDIO_PCM_11025}, {22050, AUDIO_PCM_16000},
                 {32000, AUDIO_PCM_22050}, {44100, AUDIO_PCM_32000}, {48000, AUDIO_PCM_44100}};
    const auto* mode = std::ranges::find_if(modes, [](const auto& row) { return record_rate < row.below; });
    const uint32_t type = mode == std::end(modes) ? AUDIO_PCM_48000 : mode->type;
    const bool as_adpcm = record_plain == 0;
    const uint32_t recorded = as_adpcm ? audio_type_as_adpcm(type) : type;
    sound_source_set_form({type, as_adpcm});
    log_printf(LOG_DEBUG, "AUDIO: selected record mode %u\n", recorded);
}

void set_codec() {
    for (const int member : config.audio_inputs) {
        const int channel = member - 1;
        wm8750_set(codec_setting::sample_rate, channel, audio_type_sample_rate(sound_source_form().type));
        audio_set_input_gain(channel, record_gain);
        wm8750_set(codec_setting::gain_control, channel, gain_control);
        wm8750_set(codec_setting::microphone_bias, channel, int(microphone_bias));
        wm8750_set(codec_setting::microphone_boost, channel, int(microphone_boost));
    }
    for (const int member : config.audio_outputs) {
        audio_set_output_volume(member - 1, play_volume);
    }
}

void set_record_mode() {
    select_record_mode();
    set_codec();
}

} // namespace

bool is_network_speaker(uint32_t address) {
    const std::string named = speakers.get();
    return std::ranges::any_of(str_split(named, BETWEEN),
                               [address](std::string_view piece) { return ip4_address(piece) == address; });
}

void sound_settings_init() {
    create_sysvars<SV_AUDIO>({
        {"aud_play_volume", play_volume, 64, sv_within(0, 255), set_codec},
        {"aud_record_agc", gain_control, 1, sv_on_off, set_codec},
        {"aud_record_fs", record_rate, 8000, set_record_mode},
        {"aud_record_gain", record_gain, 15, sv_within(0, 15), set_codec},
        {"aud_record_L16", record_plain, 0, sv_on_off, set_record_mode},
        {"audio_in_ip", speakers, ONLY_ADDRESSES},
        {"microphone_trouble", sv_get_text(trouble_of_microphone), SV_READ_ONLY | SV_NO_STORE},
    });
    create_sysvars<SV_SYSTEM>({
        {"aud_mic_bias_enabled", microphone_bias, 0, sv_on_off, set_codec},
        {"aud_mic_boost", microphone_boost, 0, sv_within(0, 3), set_codec},
    });
}

void sound_settings_start() {
    set_record_mode();
}
