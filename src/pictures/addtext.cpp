#include "pictures/addtext.h"

#include "base/files.h"
#include "base/format.h"
#include "base/text.h"
#include "base/utf8.h"
#include "drivers/uart.h"
#include "hub/config.h"
#include "hub/namedpipe.h"
#include "hub/sysvar.h"
#include "os/log.h"
#include "os/task.h"
#include "pictures/pictext.h"
#include "pictures/textalarms.h"
#include "pictures/textframes.h"
#include "pictures/textlines.h"
#include "unit/serial.h"
#include "unit/unitclock.h"
#include "video/cameras.h"

#include <array>
#include <optional>

using namespace std::chrono_literals;

notice<int, std::string_view> text_shown("text shown");
notice<const text_message&> text_received("text received");

namespace {

constexpr size_t LONGEST_TEXT = 1007;

std::atomic<int32_t> text_timeout = 0;
std::atomic<uint32_t> text_line_length = 80;
std::atomic<uint32_t> text_nlines = 10;

struct text_channel {
    text_lines lines;
    std::optional<os_clock::time_point> last; // when text came; none after the lines were cleared
};
std::mutex channels_lock;
std::array<text_channel, TEXT_CHANNELS>& channels = *new std::array<text_channel, TEXT_CHANNELS>;

soon_task& expirer = *new soon_task;

bool is_channel(int channel) {
    return channel >= 0 && channel < TEXT_CHANNELS;
}

void set_shape() {
    std::lock_guard guard(channels_lock);
    for (int channel = 0; channel < TEXT_CHANNELS; ++channel) {
        channels[size_t(channel)].lines.set_shape(text_nlines, text_line_length,
                                                  config.text_frames ? channel : -1);
    }
}

// True while there are lines that may become too old.
bool clear_expired_lines() {
    const auto longest = std::chrono::seconds(text_timeout);
    if (longest <= 0s) {
        return false;
    }
    bool some_left = false;
    mask64 cleared;
    std::lock_guard guard(channels_lock);
    for (int number = 0; number < TEXT_CHANNELS; ++number) {
        text_channel& channel = channels[size_t(number)];
        if (channel.last && os_clock::now() - *channel.last >= longest) {
            channel.lines.clear();
            channel.last.reset();
            cleared.add(number + 1);
        }
        some_left |= channel.last.has_value();
    }
    if (!cleared.empty()) {
        log_printf(LOG_DEBUG, "ADDTEXT: cleared image text for cameras %s\n",
                   mask64_to_list(cleared).c_str());
    }
    return some_left;
}

soon_task::duration expire() {
    const bool lines_left = clear_expired_lines();
    return text_alarms_expire() || lines_left ? 1s : soon_task::DONE;
}

void store_line(int channel, std::string_view line) {
    text_message message = {.channel = channel, .text = std::string(line)};
    time_secs_ms(&message.time, &message.ms);
    text_received.tell(message);
}

// Text from outside: whole lines
void take_lines(int channel, std::string_view text, bool alarm) {
    for (const std::string_view piece : str_split(text, "\r\n")) {
        const std::string_view line = piece.substr(0, piece.find('\0'));
        if (line.empty()) {
            continue;
        }
        const std::string whole = std::string(line) + '\n';
        text_add_line(channel, whole);
        if (alarm) {
            text_keyword_alarm(channel, line);
            expirer.run_within(1s);
        }
        store_line(channel, whole);
    }
}

int open_text_pipe(int channel, uint32_t flags) {
    const std::string path = strprintf("/tool/spipe/text%02d", channel);
    const int pipe = sys::open(path.c_str(), flags);
    int waits = 1; // so that no line is lost
    sys::ioctl(pipe, PIPE_WRITE_WAITS, &waits);
    return pipe;
}

void text_input_task(int channel, int pipe) {
    std::string text;
    char piece[LONGEST_TEXT];
    for (ssize_t length; (length = sys::read(pipe, piece, sizeof piece - text.size())) > 0;) {
        text.append(piece, size_t(length));
        const size_t end = text.find_last_of("\r\n") + 1; // 0 without a whole line
        take_lines(channel, std::string_view(text).substr(0, end), true);
        text.erase(0, end);
        if (text.size() == LONGEST_TEXT) {
            text.clear();
        }
    }
    log_printf(LOG_DEBUG, "ADDTEXT%02d: terminating\n", channel);
}

void text_framed_input_task(int pipe) {
    text_frames frames;
    text_frame frame;
    uint8_t piece[LONGEST_TEXT];
    for (ssize_t length; (length = sys::read(pipe, piece, sizeof piece)) > 0;) {
        for (ssize_t i = 0; i < length; ++i) {
            if (frames.take(piece[i], frame) && is_channel(frame.channel)) {
                take_lines(frame.channel, frame.text, frame.alarm || text_event_wanted(frame.channel));
            }
        }
    }
}

// What a till says on its serial line goes the same way as all other text.
void text_serial_task(int port) {
    const int line = sys::open(strprintf("/tool/com%d", port).c_str(), sys::open_read);
    const int pipe = open_text_pipe(config.text_frames ? 0 : port - 1, sys::open_write);
    ser_set_apply_port(port);
    uint32_t no_blocking = 0;
    sys::ioctl(line, UART_NO_BLOCKING, &no_blocking);
    std::string text;
    for (char byte; sys::read(line, &byte, 1) == 1;) {
        text += byte;
        if (byte == '\n' || byte == '\r' || config.text_frames || text.size() == LONGEST_TEXT) {
            sys::write(pipe, text.data(), text.size());
            text.clear();
        }
    }
    log_printf(LOG_ERROR, "ADDTEXT: can't read COM%d\n", port);
    sys::close(pipe);
    sys::close(line);
}

// Also of cameras that the unit gets later
void start_readers() {
    static std::mutex lock;
    static int channel = 0;
    std::lock_guard guard(lock);
    for (const int readers = config.text_frames ? 1 : camera_count(); channel < readers; ++channel) {
        const int pipe = open_text_pipe(channel, sys::open_read);
        zqthread_create(strprintf("ADDTXT%02d", channel), [channel = channel, pipe] {
            if (config.text_frames) {
                text_framed_input_task(pipe);
            } else {
                text_input_task(channel, pipe);
            }
        });
    }
}

void start_serial_lines() {
    for (int port = 1; port <= SERIAL_PORTS; ++port) {
        serial_data settings;
        int usage = SERIAL_DISABLED;
        if (ser_set_get_port(port, &settings, &usage) == 0 && usage == SERIAL_TEXT_IN_IMAGE &&
            (config.text_frames || port <= camera_count())) {
            zqthread_create(strprintf("TEXT_COM%d", port), [port] { text_serial_task(port); });
        }
    }
}

} // namespace

void addtext_register_sysvars() {
    create_sysvars<SV_TEXT>({
        {"text_timeout", text_timeout, [] { expirer.run_soon(); }},
        {"text_line_length", text_line_length, sv_within(1, 200).cut(), set_shape},
        {"text_nlines", text_nlines, sv_within(1, 25).cut(), set_shape},
    });
    text_alarms_init();
}

void addtext_init() {
    set_shape();
    expirer.start("ADDTEXT", expire);
    add_pic_text_callback([](camera_number camera) {
        picture_addition addition;
        addition.text = text_for_picture(int(camera.index()), addition.flags, true);
        return addition;
    });
    start_readers();
    camera_source_changed.listen(start_readers);
    start_serial_lines();
}

bool text_add_line(int channel, std::string_view text) {
    if (!is_channel(channel)) {
        log_printf(LOG_DEBUG, "ADDTEXT: attempting to add text for non-existant channel %d\n", channel);
        return false;
    }
    {
        std::lock_guard guard(channels_lock);
        channels[size_t(channel)].lines.add(text);
        channels[size_t(channel)].last = os_clock::now();
    }
    expirer.run_within(1s);
    text_shown.tell(channel, text);
    return true;
}

bool aux_text(int channel, std::string_view text) {
    text = utf8_cut(text.substr(0, text.find('\0')), LONGEST_TEXT);
    if (!text_add_line(channel, text)) {
        return false;
    }
    store_line(channel, text);
    return true;
}

std::string text_for_picture(int channel, uint32_t& flags, bool with_hint) {
    flags = 0;
    if (!is_channel(channel)) {
        return "";
    }
    bool is_new = false;
    std::lock_guard guard(channels_lock);
    std::string text = channels[size_t(channel)].lines.text(with_hint, is_new);
    if (is_new) {
        flags = PIC_NEW_TEXT;
    }
    return text;
}
