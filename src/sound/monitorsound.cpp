#include "sound/monitorsound.h"

#include "base/bytes.h"
#include "base/format.h"
#include "base/ip4.h"
#include "board/media/loudspeaker.h"
#include "display/monitorrecorder.h"
#include "display/sources.h"
#include "display/voutput.h"
#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/audiochannels.h"
#include "pictures/sound.h"
#include "sound/audiooutput.h"
#include "sound/networksound.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <optional>

namespace {

using namespace std::chrono_literals;

constexpr size_t MOST_QUEUED = BOARD_SOUND_RATE * 3 / 10; // behind, live sound catches up with the picture
constexpr size_t ROOM = 3 * BOARD_SOUND_RATE; // for recorded sound, which comes a second at a time

// Nothing for a packet that is none
std::optional<audio_block> block_of(const received_item& item) {
    audio_block block;
    const bool is_short = item.type == PACKET_SOUND;
    const size_t head = is_short ? sizeof(audio_short_header) : sizeof(audio_block_header);
    if (item.data.size() <= head) {
        return {};
    }
    if (is_short) {
        auto header = load<audio_short_header>(item.data.data());
        audio_short_header_hton(&header);
        block.header.version = AUDIO_VERSION;
        block.header.type = header.type;
        block.header.time = int32_t(header.time);
        block.header.ms = header.ms;
    } else {
        block.header = load<audio_block_header>(item.data.data());
        audio_header_ntoh(&block.header);
    }
    block.data.assign(item.data.begin() + ptrdiff_t(head), item.data.end());
    return block.header.version == AUDIO_VERSION ? std::optional(block) : std::nullopt;
}

// Recorded sound goes by its pictures: silence stands before what is early, and the beginning of what is late
// is left out. What is queued is heard first.
std::vector<int16_t> in_step(const audio_block& block, const shown_moment& moment, size_t queued) {
    constexpr std::chrono::milliseconds APART = 40ms, PAUSE = 1s; // behind a pause the next picture tells
    std::vector<int16_t> samples = audio_block_samples(block);
    const auto due = moment.time + std::chrono::milliseconds(audio_block_clock(block.header) - moment.clock);
    const auto heard =
        os_clock::now() + LOUDSPEAKER_AHEAD + std::chrono::milliseconds(queued * 1000 / BOARD_SOUND_RATE);
    const auto early = std::chrono::duration_cast<std::chrono::milliseconds>(due - heard);
    const auto count = size_t(std::abs(early.count()) * audio_type_sample_rate(block.header.type) / 1000);
    if (early > APART && early < PAUSE) {
        samples.insert(samples.begin(), count, 0);
    } else if (early < -APART) {
        samples.erase(samples.begin(), samples.begin() + ptrdiff_t(std::min(count, samples.size())));
    }
    return samples;
}

// One writer for each connection, so that several are heard together
class monitor_player {
  public:
    void start() {
        task.start("monitor sound", [this] { return forget_silent(); });
    }

    void play(const void* connection, const audio_block& block, const shown_moment* moment = nullptr) {
        const int output = audio_map_channel(audio_place::local, 0, audio_direction::output);
        if (output < 0) {
            return;
        }
        const int rate = audio_type_sample_rate(block.header.type);
        std::lock_guard guard(lock);
        voice& own = voices[connection];
        if (!own.output) {
            own.output = std::make_unique<audio_output>(output, rate);
            if (moment) {
                own.output->set_room(ROOM);
            } else {
                own.output->set_most_queued(MOST_QUEUED);
            }
            task.run_within(SILENCE);
        }
        own.last = os_clock::now();
        own.output->set_rate(rate);
        own.output->write(moment ? in_step(block, *moment, own.output->queued())
                                 : audio_block_samples(block));
    }

  private:
    static constexpr auto SILENCE = 2s; // then the output is free

    struct voice {
        std::unique_ptr<audio_output> output;
        os_clock::time_point last;
    };

    soon_task::duration forget_silent() {
        std::map<const void*, voice> silent; // an output's end waits for what plays
        std::lock_guard guard(lock);
        for (auto each = voices.begin(); each != voices.end();) {
            const auto next = std::next(each);
            if (os_clock::now() - each->second.last > SILENCE) {
                silent.insert(voices.extract(each));
            }
            each = next;
        }
        return voices.empty() ? soon_task::DONE : soon_task::duration(SILENCE);
    }

    std::mutex lock;
    std::map<const void*, voice> voices;
    soon_task task;
};
monitor_player& player = *new monitor_player;

// What a recorded monitor lets hear is recorded as the network's sound.
void record(audio_block block) {
    const bool is_recorded = vout_record_mask & 1;
    audio_record_network(is_recorded);
    if (!is_recorded) {
        return;
    }
    int32_t seconds, milliseconds;
    time_secs_ms(&seconds, &milliseconds);
    block.header.channel = uint32_t(audio_map_channel(audio_place::server, 0, audio_direction::input) + 1);
    block.header.data_offset = 0;
    block.header.size = uint32_t(block.data.size());
    block.header.time = seconds;
    block.header.ms = uint32_t(milliseconds);
    sound_distribute(std::make_shared<const audio_block>(std::move(block)));
}

void take_sound(const void* connection, const received_item& item, const shown_moment* moment) {
    if (std::optional<audio_block> block = block_of(item)) {
        player.play(connection, *block, moment);
        if (!moment) { // what was recorded once has its own time
            record(std::move(*block));
        }
    }
}

void hear_camera(camera_number camera) {
    static std::mutex lock;
    static std::unique_ptr<sound_subscription>& heard = *new std::unique_ptr<sound_subscription>;
    const int channel = camera.is_valid() && is_local_camera(camera) ? audio_channel_of(camera) : -1;
    std::lock_guard guard(lock);
    heard = channel < 0 ? nullptr
                        : std::make_unique<sound_subscription>(
                              mask64::only(channel + 1),
                              [](const sound_block& block) { player.play(&heard, *block); });
}

// Whom the unit speaks to, each with an input of its own

constexpr int LISTENERS = 2; // for the one monitor
constexpr const char* NOBODY = "0.0.0.0";

sv_text<64, LISTENERS> audio_out_ip;

struct remote_listener {
    std::string name = NOBODY;
    uint32_t address = 0;
    int session = -1;

    void leave() {
        if (session >= 0) {
            log_printf(LOG_DEBUG,
                       "VOUTPUT2: audio_ip_changed, terminating active audio session on handle %d\n",
                       session);
            audio_stop_session(session);
        }
        *this = {};
    }
};

// Whoever sets something else learns from the value that nobody hears the unit.
std::string address_of(int, const std::string& text) {
    return ip4_address(text) ? text : NOBODY;
}

void audio_ip_changed(int index) {
    static remote_listener listeners[LISTENERS]; // changes come one after the other
    remote_listener& own = listeners[index];
    const std::string name = audio_out_ip.get(index);
    if (name == own.name && audio_session_lasts(own.session)) {
        return;
    }
    own.leave();
    own.name = name;
    own.address = ip4_address(name).value_or(0);
    if (own.address == 0) {
        return;
    }
    for (int other = 0; other < LISTENERS; ++other) { // one input for each listener
        if (other != index && listeners[other].address == own.address) {
            listeners[other].leave();
            audio_out_ip.set(NOBODY, other);
            sysvar_changed("audio_out_ip");
        }
    }
    log_printf(LOG_DEBUG, "VOUTPUT2: audio_ip_changed, starting audio session to %s\n", name.c_str());
    own.session = audio_start_remote_session(own.address, index + 1);
    log_printf(LOG_DEBUG, "VOUTPUT2: audio_ip_changed, new handle = %d\n", own.session);
}

void forget_listener(uint32_t peer) {
    for (int index = 0; index < LISTENERS; ++index) {
        if (ip4_address(audio_out_ip.get(index)) == peer) {
            set_sysvar(strprintf("audio_out_ip[%d]", index).c_str(), NOBODY);
        }
    }
}

} // namespace

void monitor_sound_init() {
    create_sysvars<SV_VIDOUT>({{"audio_out_ip", audio_out_ip, NOBODY, sv_keeps{address_of},
                                SV_NO_STORE | SV_MAY_WAIT, audio_ip_changed}});
    audio_peer_left.listen(forget_listener);
    player.start();
    monitor_sound.listen(take_sound);
    monitor_live_camera.listen(hear_camera);
}
