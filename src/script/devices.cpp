#include "script/devices.h"

#include "base/files.h"
#include "base/text.h"
#include "drivers/uart.h"
#include "fs/paths.h"
#include "unit/serial.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace {

constexpr std::string_view SERIAL_PORT = "/tool/com"; // and its number

bool is_below_any(const std::string& path, std::initializer_list<std::string_view> places) {
    std::string name;
    return fs_canonical_path(path.c_str(), name) == 0 &&
           std::ranges::any_of(
               places, [&](std::string_view place) { return str_nicmp(name, place, place.size()) == 0; });
}

template <class Open> auto with_settings(const std::string& path, Open open) {
    const int port = is_below_any(path, {SERIAL_PORT}) ? path.back() - '0' : 0;
    const bool is_free = port > 0 && !cw_uart_is_open(port - 1);
    const auto opened = open();
    if (is_free && cw_uart_is_open(port - 1)) {
        ser_set_apply_port(port);
    }
    return opened;
}

} // namespace

FILE* program_fopen(const std::string& path, const char* mode) {
    return with_settings(path, [&] { return sys::fopen(path.c_str(), mode); });
}

int program_open(const std::string& path, uint32_t flags) {
    return with_settings(path, [&] { return sys::open(path.c_str(), flags); });
}

program_reading reading_of(const std::string& path) {
    return {.waits = is_below_any(path, {"/tool/", "/device/"}),
            .pauses = is_below_any(path, {"/tool/pipe/", SERIAL_PORT, "/tool/tty", "/tool/dbg"})};
}
