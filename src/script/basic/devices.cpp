#include "script/basic/devices.h"

#include "base/files.h"
#include "os/clock.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace {

constexpr int CONSOLE_WIDTH = 80;
constexpr int ZONE = 14;
constexpr char TAB_TO = 2; // the column follows

} // namespace

basic_lines::basic_lines(FILE* opened, bool has_pauses) : stream(opened, fclose), pauses(has_pauses) {
    if (!thread.start("ZUVIDO lines", [this] { gather(); })) {
        ended = true;
    }
}

basic_lines::~basic_lines() {
    {
        std::lock_guard guard(lock);
        closing = true;
        taken.notify_all();
    }
    sys::end_waits(sys::descriptor_of(stream.get()));
    thread.join();
}

int basic_lines::next_character() {
    constexpr auto A_MOMENT = std::chrono::milliseconds(50);
    int character;
    while ((character = fgetc(stream.get())) == EOF && pauses) {
        std::unique_lock guard(lock);
        if (os_wait_for(taken, guard, A_MOMENT, [this] { return closing; })) {
            break;
        }
        clearerr(stream.get());
    }
    return character;
}

void basic_lines::gather() {
    std::string line;
    for (int character = 0; character != EOF;) {
        character = next_character();
        if (character != '\n' && character != EOF) {
            line += char(character);
        }
        const bool is_whole = character == '\n' || line.size() == LONGEST_LINE;
        if (!is_whole && (character != EOF || line.empty())) {
            continue;
        }
        line.erase(std::min(line.find_last_not_of('\r') + 1, line.size()));
        std::unique_lock guard(lock);
        taken.wait(guard, [this] { return lines.size() < MOST_LINES || closing; });
        if (closing) {
            return;
        }
        lines.push_back(std::exchange(line, ""));
    }
    std::lock_guard guard(lock);
    ended = true;
}

std::optional<std::string> basic_lines::take() {
    std::lock_guard guard(lock);
    if (lines.empty()) {
        return {};
    }
    std::optional<std::string> line = std::move(lines.front());
    lines.pop_front();
    taken.notify_all();
    return line;
}

bool basic_lines::has_line() {
    std::lock_guard guard(lock);
    return !lines.empty();
}

bool basic_lines::has_ended() {
    std::lock_guard guard(lock);
    return ended && lines.empty();
}

basic_devices::basic_devices(std::function<void(std::string_view)> console) : output(std::move(console)) {
    screen.width = CONSOLE_WIDTH;
}

basic_device& basic_devices::at(int number) {
    if (!is_device(number)) {
        basic_fail(BASIC_BAD_DEVICE);
    }
    return devices[size_t(number)];
}

void basic_devices::close_all() {
    for (basic_device& device : devices) {
        device = basic_device();
    }
}

void basic_devices::put(basic_device& device, std::string& out, char character) {
    if (character != '\n' && device.column > device.width) {
        out += '\n';
        device.column = 1;
    }
    out += character;
    device.column = character == '\n' ? 1 : device.column + 1;
}

void basic_devices::write(int number, std::string_view text) {
    basic_device& device = number == CONSOLE ? screen : at(number);
    std::string out;
    for (size_t i = 0; i < text.size(); i++) {
        if (text[i] == TAB_TO && i + 1 < text.size()) {
            const int column = std::min<int>(uint8_t(text[++i]), device.width);
            if (device.column > column) {
                put(device, out, '\n');
            }
            while (device.column < column) {
                put(device, out, ' ');
            }
        } else if (text[i] == '\t') {
            do {
                put(device, out, ' ');
            } while (device.column % ZONE != 0 && device.column <= device.width);
        } else {
            put(device, out, text[i] == '\'' ? '"' : text[i]);
        }
    }
    if (number == CONSOLE) {
        output(out);
    } else if (device.stream && fwrite(out.data(), 1, out.size(), device.stream.get()) != out.size()) {
        basic_fail(BASIC_DEVICE_ERROR);
    }
}

void basic_devices::flush(int number) {
    if (number != CONSOLE && at(number).stream && fflush(at(number).stream.get()) != 0) {
        basic_fail(BASIC_DEVICE_ERROR);
    }
}
