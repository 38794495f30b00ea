#include "sound/audiodevice.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/number.h"
#include "base/text.h"
#include "board/media/loudspeaker.h"
#include "drivers/wm8750.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "hub/tool.h"
#include "os/log.h"
#include "sound/audioinput.h"
#include "sound/audiooutput.h"
#include "sound/soundsource.h"
#include "unit/eventlog.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace {

int usual_rate() {
    return audio_type_sample_rate(sound_source_form().type);
}

bool is_rate(int32_t rate) {
    return rate >= 4000 && rate <= 48000;
}

// What the codec does for a channel, whoever has it open
int codec_ioctl(int channel, uint32_t command, int32_t* value) {
    constexpr struct {
        uint32_t command;
        codec_setting setting;
    } rows[] = {
        {AUDIO_SET_BOOST, codec_setting::microphone_boost},
        {AUDIO_SET_GAIN_CONTROL, codec_setting::gain_control},
        {AUDIO_SET_BIAS, codec_setting::microphone_bias},
        {AUDIO_SELECT_INPUT, codec_setting::input_select},
        {AUDIO_SET_INPUT_MODE, codec_setting::input_mode},
        {AUDIO_SET_FILTER, codec_setting::high_pass_filter},
        {AUDIO_SET_TEST_RATE, codec_setting::sample_rate},
    };
    const auto* row = std::ranges::find(rows, command, [](const auto& each) { return each.command; });
    return row == std::end(rows) || wm8750_set(row->setting, channel, *value) < 0 ? sys::fail(sys::einval)
                                                                                  : 0;
}

int get_hardware_rate(int32_t* value) {
    *value = BOARD_SOUND_RATE;
    return 0;
}

class input_device : public tool_device {
  public:
    explicit input_device(int channel) : input(channel, usual_rate()) {}
    bool is_open() const { return input.is_open(); }

    ssize_t read(void* buffer, size_t size) override {
        std::vector<int16_t> samples(std::min(size / sizeof(int16_t), input.waiting()));
        const size_t bytes = input.read(samples) * sizeof(int16_t);
        std::memcpy(buffer, samples.data(), bytes);
        return ssize_t(bytes);
    }

    ssize_t write(const void*, size_t) override { return sys::fail(sys::ebadf); }

    int ioctl(uint32_t command, void* argument) override {
        auto* value = static_cast<int32_t*>(argument);
        switch (command) {
        case AUDIO_PURGE:
            input.purge();
            return 0;
        case AUDIO_GET_WAITING:
            *value = int32_t(input.waiting());
            return 0;
        case AUDIO_SET_RATE:
            return is_rate(*value) ? (input.set_rate(*value), 0) : sys::fail(sys::einval);
        case AUDIO_SET_VOLUME:
            return audio_set_input_gain(input.channel, *value);
        case AUDIO_GET_HARDWARE_RATE:
            return get_hardware_rate(value);
        default:
            return codec_ioctl(input.channel, command, value);
        }
    }

  private:
    audio_input input;
};

class output_device : public tool_device {
  public:
    explicit output_device(int channel) : output(channel, usual_rate()) {}
    ~output_device() override { output.drain(); }

    ssize_t read(void*, size_t) override { return sys::fail(sys::ebadf); }

    ssize_t write(const void* data, size_t size) override {
        if (size % 2 != 0) {
            log_printf(LOG_DEBUG, "ACI_DRV: Badly aligned write\n");
        }
        const auto* bytes = static_cast<const uint8_t*>(data);
        size &= ~size_t(1);
        size_t done = 0;
        while (done < size) {
            const size_t taken =
                outstanding > 0 ? play(bytes + done, size - done) : listen(bytes + done, size - done);
            if (taken == 0) {
                break;
            }
            done += taken;
        }
        return ssize_t(done);
    }

    int ioctl(uint32_t command, void* argument) override {
        auto* value = static_cast<int32_t*>(argument);
        switch (command) {
        case AUDIO_PURGE:
            output.purge();
            return 0;
        case AUDIO_GET_WAITING:
            *value = int32_t(output.queued());
            return 0;
        case AUDIO_SET_MOST_QUEUED:
            output.set_most_queued(size_t(std::max(*value, 0)));
            return 0;
        case AUDIO_SET_DAMPING:
            output.set_damping(*value);
            return 0;
        case AUDIO_SET_RATE:
            return is_rate(*value) ? (output.set_rate(*value), 0) : sys::fail(sys::einval);
        case AUDIO_SET_VOLUME:
            return audio_set_output_volume(output.channel, *value);
        case AUDIO_GET_HARDWARE_RATE:
            return get_hardware_rate(value);
        default:
            return sys::fail(sys::einval);
        }
    }

  private:
    // A command may come in pieces.
    size_t listen(const uint8_t* bytes, size_t size) {
        const size_t count = std::min(size, sizeof(audio_command_header) - command.size());
        command.insert(command.end(), bytes, bytes + count);
        if (command.size() < sizeof(audio_command_header)) {
            return count;
        }
        audio_command_header header;
        std::memcpy(&header, command.data(), sizeof header);
        command.clear();
        if (header.command == AUDIO_DATA) {
            outstanding = header.size & ~uint32_t(1);
        } else if (header.command != AUDIO_FLUSH) {
            log_printf(LOG_DEBUG, "ACI_DRV_5631: Bad ASH command %d\n", int(header.command));
            return size; // nobody knows what the rest is
        }
        return count;
    }

    size_t play(const uint8_t* bytes, size_t size) {
        std::vector<int16_t> samples(std::min<size_t>(size, outstanding) / sizeof(int16_t));
        std::memcpy(samples.data(), bytes, samples.size() * sizeof(int16_t));
        const size_t taken = output.write(samples) * sizeof(int16_t);
        outstanding -= uint32_t(taken);
        return taken;
    }

    audio_output output;
    std::vector<uint8_t> command;
    uint32_t outstanding = 0; // bytes of the last command's samples
};

std::optional<int> channel_behind(const std::string& name, const char* kind) {
    const size_t length = std::strlen(kind);
    return str_nicmp(name, kind, length) == 0 ? whole_number<int>(name.substr(length)) : std::nullopt;
}

std::unique_ptr<tool_device> fail_to_open(int error) {
    sys::set_error(error);
    return nullptr;
}

std::unique_ptr<tool_device> open_device(const char* path, uint32_t flags) {
    std::string name = path;
    name.erase(0, name.find_last_of("/\\") + 1);
    const std::optional<int> in = channel_behind(name, "in"), out = channel_behind(name, "out");
    if (!in && !out) {
        log_printf(LOG_DEBUG, "AUD_DRV_ACI: Bad audio channel name (%s)\n", name.c_str());
        return fail_to_open(sys::enoent);
    }
    if (in && flags & sys::open_write) {
        log_printf(LOG_DEBUG, "AUD_DRV_ACI: Warning, %s opened for writing\n", name.c_str());
    }
    if (out && flags & sys::open_read) {
        log_printf(LOG_DEBUG, "AUD_DRV_ACI: Warning, %s opened for reading\n", name.c_str());
    }
    const int channel = in ? *in : *out;
    if (!(in ? config.audio_inputs : config.audio_outputs).has(channel + 1) ||
        channel >= MOST_SOUND_CHANNELS) {
        log_printf(LOG_DEBUG,
                   "ACI_DRV_5631: aci_open_stream, invalid handle (chan %d mode %d, in %d out %d)\n", channel,
                   out ? 1 : 0, config.audio_inputs.count(), config.audio_outputs.count());
        return fail_to_open(sys::enodev);
    }
    log_printf(LOG_DEBUG, "ACI_DRV_5631: open channel %d, mode %d\n", channel, out ? 1 : 0);
    if (out) {
        return std::make_unique<output_device>(channel);
    }
    auto device = std::make_unique<input_device>(channel);
    return device->is_open() ? std::move(device) : fail_to_open(sys::emfile);
}

} // namespace

int audio_set_input_gain(int channel, int gain) {
    return wm8750_set(codec_setting::input_volume, channel, std::clamp(gain, 0, 16) << 12);
}

int audio_set_output_volume(int channel, int volume) {
    constexpr int LOUDEST = 64;
    return wm8750_set(codec_setting::output_volume, channel, volume < LOUDEST ? volume << 10 : 0xFFFF);
}

void audio_device_init() {
    wm8750_start();
    const auto tell = [](const std::string& sentence) { errlog_printf("%s", sentence.c_str()); };
    microphones_start([tell](const std::string& sentence) {
        tell(sentence);
        sysvar_changed("microphone_trouble");
    });
    loudspeakers_start(tell);
    tool_register("aud/", open_device);
}
