#include "sound/networksound.h"

#include "base/bytes.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/ip4.h"
#include "base/number.h"
#include "base/random.h"
#include "board/media/loudspeaker.h"
#include "hub/config.h"
#include "hub/login.h"
#include "hub/tool.h"
#include "net/socket.h"
#include "os/allowance.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/task.h"
#include "os/thread.h"
#include "peers/owner.h"
#include "pictures/audiochannels.h"
#include "pictures/sound.h"
#include "sound/audiooutput.h"
#include "sound/soundsettings.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <array>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>
#include <vector>

using namespace std::chrono_literals;

notice<uint32_t> audio_peer_left("end of a talk");

namespace {

constexpr uint16_t DATA_PORT = 2074, REPORT_PORT = 2075;
constexpr uint32_t THIS_UNIT = 0x7F000001;
constexpr size_t RTP_HEADER = 12;
constexpr size_t HELLO_SIZE = 52;
constexpr size_t MOST_SESSIONS = 36;

using bytes = std::vector<uint8_t>;

void add(bytes& packet, std::initializer_list<uint8_t> more) {
    packet.insert(packet.end(), more);
}

void add_word(bytes& packet, uint32_t word) {
    add(packet, {uint8_t(word >> 24), uint8_t(word >> 16), uint8_t(word >> 8), uint8_t(word)});
}

void add_text(bytes& packet, std::string_view text) {
    add(packet, {uint8_t(text.size())});
    packet.insert(packet.end(), text.begin(), text.end());
}

// A receiver's report without reports, and who it is from
bytes hello(uint32_t source) {
    bytes packet = {0x80, 0xC9, 0x00, 0x01};
    add_word(packet, source);
    add(packet, {0xA1, 0xCA, 0x00, 0x0A});
    add_word(packet, source);
    add(packet, {0x10, 0x00, 0x03, 0x00, 0x06});
    add_text(packet, "Speak Freely for Windows");
    add(packet, {0, 0, 0, 0, 0, 4});
    return packet;
}

bytes goodbye(uint32_t source) {
    bytes packet = {0x80, 0xC9, 0x00, 0x01};
    add_word(packet, source);
    add(packet, {0xA1, 0xCB, 0x00, 0x08});
    add_word(packet, source);
    add_text(packet, "User closed connection");
    add(packet, {0, 0, 0, 0, 4});
    return packet;
}

// Speaking

class speaker : public sound_speaker {
  public:
    explicit speaker(uint32_t to)
        : peer(to), source(lfsr_rand32()), socket(socket_udp(0)), sequence(lfsr_rand16()),
          time(lfsr_rand32()) {
        greet();
    }

    ~speaker() override {
        report(goodbye(source));
        socket_close(socket);
    }

    void speak(const audio_block& block) override {
        if (os_clock::now() - greeted > BETWEEN_GREETINGS) {
            greet();
        }
        const audio_block coded = audio_block_as_adpcm(block, state);
        bytes packet = {0x80, uint8_t(audio_type_as_adpcm(coded.header.type)), uint8_t(sequence >> 8),
                        uint8_t(sequence)};
        add_word(packet, time);
        add_word(packet, source);
        packet.insert(packet.end(), coded.data.begin(), coded.data.end());
        socket_send_to(socket, packet.data(), packet.size(), {peer, DATA_PORT});
        ++sequence;
        time += uint32_t(2 * (coded.data.size() - ADPCM_BLOCK_HEADER));
    }

    const uint32_t peer;

  private:
    static constexpr auto BETWEEN_GREETINGS = 5s; // a peer that has started anew knows nobody

    void greet() {
        greeted = os_clock::now();
        report(hello(source));
    }

    void report(const bytes& packet) {
        socket_send_to(socket, packet.data(), packet.size(), {peer, REPORT_PORT});
    }

    const uint32_t source;
    const int socket;
    uint16_t sequence;
    uint32_t time;
    os_clock::time_point greeted;
    adpcm_state state;
};

struct session {
    session(uint32_t to, int input)
        : voice(to),
          sound(mask64::only(input + 1), [this](const sound_block& block) { voice.speak(*block); }) {}

    speaker voice;
    sound_subscription sound;
};

// A unit that speaks to itself needs no network.
class own_session {
  public:
    own_session(int input, int output)
        : heard(output, 8000), sound(mask64::only(input + 1), [this](const sound_block& block) {
              heard.set_rate(audio_type_sample_rate(block->header.type));
              heard.write(audio_block_samples(*block));
          }) {}

  private:
    audio_output heard;
    sound_subscription sound;
};

struct speaking {
    std::unique_ptr<session> remote;
    std::unique_ptr<own_session> own;
};
std::mutex lock;
std::map<int, speaking>& aud_list = *new std::map<int, speaking>;

// Those whose peer has left: they end on this task, since an end waits for the distribution.
std::vector<uint32_t>& left = *new std::vector<uint32_t>;
soon_task& ending = *new soon_task;

soon_task::duration end_sessions() {
    std::vector<std::unique_ptr<session>> ended;
    std::unique_lock guard(lock);
    for (auto& [number, each] : aud_list) {
        if (each.remote && std::ranges::count(left, each.remote->voice.peer)) {
            ended.push_back(std::move(each.remote));
        }
    }
    left.clear();
    guard.unlock();
    for (const auto& each : ended) {
        audio_peer_left.tell(each->voice.peer);
    }
    return soon_task::DONE;
}

bool speaks_to(uint32_t peer) {
    std::lock_guard guard(lock);
    return std::ranges::any_of(aud_list, [peer](const auto& each) {
        return each.second.remote && each.second.remote->voice.peer == peer;
    });
}

// Once the pages have accounts, only who is expected speaks through the loudspeakers and into the recordings.
bool may_speak(uint32_t peer) {
    return login_required(login_kind::web) == login_state::open || speaks_to(peer) ||
           peer_owner_is_at(peer) || is_network_speaker(peer);
}

// Hearing: one at a time, who has said hello and not goodbye. Whoever falls silent without one gives way.

class listener {
  public:
    void greeted(uint32_t peer) {
        if (!may_speak(peer)) {
            return;
        }
        std::lock_guard guard(talker_lock);
        const bool gives_way = talker != peer && os_clock::now() - last_heard > SILENCE;
        if (talker == 0 || gives_way) {
            talker = peer;
            last_heard = os_clock::now();
        }
    }

    void left(uint32_t peer) {
        std::lock_guard guard(talker_lock);
        talker = talker == peer ? 0 : talker;
    }

    void take(uint32_t peer, std::span<const uint8_t> packet) {
        if (!may_speak(peer) || !is_talker(peer)) {
            return;
        }
        constexpr uint8_t SECOND_VERSION = 0x80, VERSION_BITS = 0xC0;
        if (packet.size() <= RTP_HEADER + ADPCM_BLOCK_HEADER ||
            (packet[0] & VERSION_BITS) != SECOND_VERSION) {
            log_printf(LOG_DEBUG, "AUDIO: Failed to decode RTP packet\n");
            return;
        }
        const auto number = load_be<uint16_t>(&packet[2]);
        if (number != uint16_t(last_number + 1)) {
            log_printf(LOG_DEBUG, "AUDIO: this seq= %d, last seq= %d\n", number, last_number);
        }
        last_number = number;
        audio_block block;
        block.header.version = AUDIO_VERSION;
        block.header.type = packet[1] & 0x7F;
        block.data.assign(packet.begin() + RTP_HEADER, packet.end());
        block.header.size = uint32_t(block.data.size());
        if (audio_type_is_adpcm(block.header.type) && !comes_too_fast(block)) { // what else it is, who knows
            hear(std::move(block));
        }
    }

    void rest() { // nothing comes: the output is free for others
        heard.reset();
    }

  private:
    static constexpr auto SILENCE = 10s;

    bool is_talker(uint32_t peer) {
        std::lock_guard guard(talker_lock);
        last_heard = talker == peer ? os_clock::now() : last_heard;
        return talker == peer && peer != 0;
    }

    // Nobody speaks for longer than time goes by: recorded, that would take the place of pictures.
    bool comes_too_fast(const audio_block& block) {
        constexpr auto HELD_UP = 1s; // by the network, and comes at once
        const std::chrono::milliseconds length(audio_block_length(block.header));
        // The clock there may be a little fast.
        return !allowance.take(os_clock::duration(length) * 9 / 10, HELD_UP);
    }

    void hear(audio_block block) {
        constexpr size_t MOST_QUEUED = BOARD_SOUND_RATE / 4;
        const int rate = audio_type_sample_rate(block.header.type);
        const int output = audio_map_channel(audio_place::server, 0, audio_direction::output);
        if (output >= 0 && (!heard || heard->channel != output)) {
            heard.emplace(output, rate);
            heard->set_most_queued(MOST_QUEUED);
        }
        if (heard) {
            heard->set_rate(rate);
            heard->write(audio_block_samples(block));
        }
        const int input = audio_map_channel(audio_place::server, 0, audio_direction::input);
        int32_t seconds, milliseconds;
        time_secs_ms(&seconds, &milliseconds);
        block.header.channel = uint32_t(input + 1);
        block.header.time = seconds;
        block.header.ms = uint32_t(milliseconds);
        sound_distribute(std::make_shared<const audio_block>(std::move(block)));
    }

    std::mutex talker_lock;
    uint32_t talker = 0;
    os_clock::time_point last_heard;

    // Of the receiving thread alone
    uint16_t last_number = 0;
    time_allowance allowance;
    std::optional<audio_output> heard;
};
listener& hearing = *new listener;

void take_report(uint32_t peer, std::span<const uint8_t> report) {
    constexpr const char* kinds[] = {"sender report", nullptr, "source description", "bye",
                                     "application specific"};
    if (report.size() < 2) {
        return;
    }
    const int type = report[1];
    if (type != 201) {
        if (type >= 200 && type <= 204) {
            log_printf(LOG_DEBUG, "AUDIO: %s\n", kinds[type - 200]);
        } else {
            log_printf(LOG_DEBUG, "AUDIO: unknown type %d\n", type);
        }
        return;
    }
    if (report.size() == HELLO_SIZE) {
        return hearing.greeted(peer);
    }
    hearing.left(peer);
    if (speaks_to(peer)) {
        log_printf(LOG_DEBUG, "AUDIO: signalling %s terminate (%08X)\n", ip4_text(peer).c_str(), peer);
        std::lock_guard guard(lock);
        left.push_back(peer);
        ending.run_soon();
    }
}

using packet_taker = void (*)(uint32_t peer,
                              std::span<const uint8_t> packet); // an empty one: none came for a while

void serve(const char* name, uint16_t port, packet_taker take) {
    zqthread_create(name, [port, take] {
        growing_pause pause(1s, 60s);
        int socket;
        while ((socket = socket_udp(port)) < 0) {
            std::this_thread::sleep_for(pause.after_failure());
        }
        std::array<uint8_t, 2048> packet;
        for (ip_endpoint from;;) {
            constexpr int A_WHILE = 2000; // ms
            const ssize_t size = socket_receive_from(socket, packet.data(), packet.size(), from, A_WHILE);
            take(from.address, std::span(packet).first(size_t(std::max<ssize_t>(size, 0))));
        }
    });
}

// "/tool/rem_aud/in0": the samples that came since the last reading
class received_sound : public tool_device {
  public:
    explicit received_sound(int channel)
        : sound(mask64::only(channel + 1), [this](const sound_block& block) { take(*block); }) {}

    ssize_t read(void* buffer, size_t size) override {
        std::lock_guard guard(samples_lock);
        const size_t count = std::min(size / sizeof(int16_t), samples.size());
        std::copy_n(reinterpret_cast<const uint8_t*>(samples.data()), count * sizeof(int16_t),
                    static_cast<uint8_t*>(buffer));
        samples.erase(samples.begin(), samples.begin() + ptrdiff_t(count));
        return ssize_t(count * sizeof(int16_t));
    }
    ssize_t write(const void*, size_t) override {
        sys::set_error(sys::eacces);
        return -1;
    }

  private:
    void take(const audio_block& block) {
        constexpr size_t MOST = 96000;
        const std::vector<int16_t> more = audio_block_samples(block);
        std::lock_guard guard(samples_lock);
        samples.insert(samples.end(), more.begin(), more.end());
        samples.erase(samples.begin(), samples.end() - ptrdiff_t(std::min(samples.size(), MOST)));
    }

    std::mutex samples_lock;
    std::vector<int16_t> samples;
    sound_subscription sound;
};

std::unique_ptr<tool_device> open_received(const char* name, uint32_t) {
    const std::string_view text(name);
    const auto number = whole_number(text.substr(std::min(text.rfind("in") + 2, text.size())));
    const int channel = number ? audio_map_channel(audio_place::server, *number, audio_direction::input) : -1;
    if (channel < 0) {
        sys::set_error(sys::enodev);
        return nullptr;
    }
    return std::make_unique<received_sound>(channel);
}

} // namespace

void network_sound_start() {
    if (config.audio_inputs.empty() && config.audio_outputs.empty()) {
        log_printf(LOG_DEBUG, "AUD_REM: No audio required don't bother initialising remote audio driver\n");
        return;
    }
    tool_register("rem_aud/", open_received);
    ending.start("aud_rem", end_sessions);
    serve("audctl", REPORT_PORT, take_report);
    serve("aud_rem_rx", DATA_PORT, [](uint32_t peer, std::span<const uint8_t> packet) {
        if (packet.empty()) {
            hearing.rest();
        } else {
            hearing.take(peer, packet);
        }
    });
}

int audio_start_remote_session(uint32_t peer, int channel) {
    const int output = audio_map_channel(audio_place::local, 0, audio_direction::output);
    std::lock_guard guard(lock);
    if (aud_list.size() >= MOST_SESSIONS) {
        log_printf(LOG_DEBUG, "AUDIO: couldn't add to aud_list\n");
        return -1;
    }
    speaking begun;
    if (peer != THIS_UNIT) {
        begun.remote = std::make_unique<session>(peer, channel);
    } else if (output >= 0) {
        begun.own = std::make_unique<own_session>(channel, output);
    } else {
        return -1;
    }
    static int number = 0;
    aud_list[++number] = std::move(begun);
    return number;
}

void audio_stop_session(int number) {
    std::unique_lock guard(lock);
    const auto ended = aud_list.extract(number); // its end, behind the lock, tells the peer
    guard.unlock();
}

bool audio_session_lasts(int number) {
    std::lock_guard guard(lock);
    const auto found = aud_list.find(number);
    return found != aud_list.end() && (found->second.remote || found->second.own);
}

std::unique_ptr<sound_speaker> sound_speaker_to(uint32_t peer) {
    return peer == THIS_UNIT ? nullptr : std::make_unique<speaker>(peer);
}
