#include "sound/messages.h"

#include "alarms/alarmio.h"
#include "alarms/alarmoutputs.h"
#include "base/files.h"
#include "base/format.h"
#include "base/number.h"
#include "board/media/loudspeaker.h"
#include "bus/ioboardlink.h"
#include "hub/cgi.h"
#include "hub/command.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/audiochannels.h"
#include "sound/audiooutput.h"
#include "sound/wavfile.h"
#include "sysvars/statusline.h"
#include "unit/eventlog.h"

#include <algorithm>
#include <array>
#include <deque>
#include <mutex>
#include <optional>

namespace {

constexpr size_t MOST_WAITING = 36;
constexpr int MOST_LISTED = 100;
constexpr int LOUDEST = 64;

struct playing {
    std::string path;
    int volume;
    int output;
    bool operator==(const playing&) const = default;
};

std::mutex lock;
std::deque<playing> waiting;          // the first one is heard
std::atomic<uint32_t> message_volume; // of a system board's messages; 0: as loud as others
soon_task& task = *new soon_task;

int show(const std::string& text) {
    constexpr int SECONDS = 5;
    return add_message(text.c_str(), SECONDS);
}

void play(const playing& message) {
    const int channel = audio_map_channel(audio_place::local, message.output, audio_direction::output);
    wav_file file;
    const std::string fault = channel < 0                       ? "there is no such output"
                              : !loudspeaker_connected(channel) ? "no loudspeaker is connected"
                                                                : file.open("/appdrive/" + message.path);
    if (!fault.empty()) {
        errlog_printf("The message %s isn't heard: %s", message.path.c_str(), fault.c_str());
        return;
    }
    log_printf(LOG_DEBUG, "AUDIO: play message %s, chan:%d, vol:%d\n", message.path.c_str(), channel,
               message.volume);
    audio_output output(channel, file.sample_rate());
    const bool is_heard = loudspeaker_works(channel); // if not it may be back meanwhile
    const int shown = is_heard ? show("Message " + message.path + " started") : 0;
    std::array<int16_t, 1024> samples;
    while (const size_t count = file.read(samples)) {
        for (int16_t& sample : samples) {
            sample = int16_t(sample * message.volume / LOUDEST);
        }
        output.write_all(std::span(samples).first(count));
    }
    output.drain();
    if (is_heard) {
        remove_message(shown);
        show("Message " + message.path + " ended");
    }
    log_printf(LOG_DEBUG, "AUDIO: finished playing audio file\n");
}

soon_task::duration play_waiting() {
    std::unique_lock guard(lock);
    while (!waiting.empty()) {
        const playing message = waiting.front();
        guard.unlock();
        play(message);
        guard.lock();
        waiting.pop_front();
    }
    return soon_task::DONE;
}

std::string message_path(int number) {
    return strprintf("messages/message%02d.wav", number);
}

// Boards have messages and tones of their own.
bool has_board() {
    return io_board_fitted() || config.system_board;
}

void play_of_board(const std::string& path) {
    const int volume = int(message_volume);
    audio_play_file(path, volume == 0 ? LOUDEST : volume, 0);
}

void play_board_message(int number) {
    play_of_board(strprintf("ecomm/ecomm%02d.wav", number));
}

// People and alarms count from 1.
void play_by_number(uint32_t number) {
    if (number != 0 && config.system_board) {
        play_board_message(int(number) - 1);
    } else if (number != 0) {
        audio_play_message(int(number) - 1);
    }
}

bool is_there(int number) {
    sys::file_status status;
    return number >= 1 && sys::stat(("/appdrive/" + message_path(number - 1)).c_str(), &status) == 0;
}

// The numbers of those that can be played, one a line
int list_messages(web_answer& to, const web_query<>&) {
    std::string text;
    for (int number = 1; number <= MOST_LISTED; ++number) {
        text += is_there(number) ? std::to_string(number) + "\n" : "";
    }
    return to.text(text);
}

void message_command(tn_session& session) {
    const std::optional<int> number = whole_number(tn_cmd_arguments(session));
    if (!number) {
        console_printf("Usage: alm_audio <message number>\r\n");
        return;
    }
    if (!has_board() && !is_there(*number)) {
        console_printf("There is no message %d\r\n", *number);
        return;
    }
    alarm_play_message(*number);
    console_printf("OK\r\n");
}

} // namespace

void messages_init() {
    create_sysvars<SV_AUDIO>({
        {"message_radio", sv_get([] { return 0U; }, play_by_number), SV_NO_STORE},
        {"message_vol", message_volume, 0},
    });
    tn_cmd_add("ZONE_MESSAGE", message_command, "<number> Play a spoken message");
    web_cgi_register("messages.cgi", list_messages, cgi_effect::reads);
    alarm_message_wanted.listen([](int message) {
        if (!has_board()) {
            audio_play_message(message - 1);
        }
    });
    own_tone_wanted.listen([](int tone, int wanted) {
        if (wanted != 0) {
            log_printf(LOG_DEBUG, "AUDIO: play ecomm tone:%d vol:%d\n", tone, wanted);
            play_of_board(strprintf("ecomm/tone%02d.wav", tone));
        }
    });
    own_message_wanted.listen([](int message, int) { play_board_message(message); });
    task.start("aud_file", play_waiting);
}

int audio_play_message(int number) {
    return audio_play_file(message_path(number), LOUDEST, 0);
}

// An alarm that comes again while its message still waits has it played once.
int audio_play_file(const std::string& path, int volume, int output) {
    if (audio_map_channel(audio_place::local, output, audio_direction::output) < 0) {
        log_printf(LOG_DEBUG, "AUDIO: error no audio configured\n");
        return -1;
    }
    const playing message{path, std::clamp(volume, 0, LOUDEST), output};
    std::lock_guard guard(lock);
    const bool waits =
        waiting.size() > 1 && std::find(waiting.begin() + 1, waiting.end(), message) != waiting.end();
    if (waits) {
        return 0;
    }
    if (waiting.size() == MOST_WAITING) {
        return -1;
    }
    waiting.push_back(message);
    task.run_soon();
    return 0;
}
