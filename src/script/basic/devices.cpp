#include "script/basic/devices.h"

namespace {

constexpr int CONSOLE_WIDTH = 80;
constexpr int ZONE = 14;
constexpr char TAB_TO = 2; // the column follows

} // namespace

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
            const int column = uint8_t(text[++i]);
            if (device.column > column) {
                put(device, out, '\n');
            }
            while (device.column < column) {
                put(device, out, ' ');
            }
        } else if (text[i] == '\t') {
            do {
                put(device, out, ' ');
            } while (device.column % ZONE != 0);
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
