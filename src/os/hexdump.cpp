#include "os/hexdump.h"

#include "base/format.h"
#include "base/text.h"
#include "os/log.h"

#include <algorithm>
#include <bit>
#include <span>
#include <string>

namespace {

constexpr size_t LINE_BYTES = 16;
static_assert(std::endian::native == std::endian::little, "host order is the reversed one");

struct column {
    size_t bytes;
    bool reversed;
};

constexpr column columns[] = {
    {1, false}, {2, true}, {4, true}, {2, true}, {4, true}, {2, false}, {4, false},
};

std::string hex_line(std::span<const uint8_t> bytes, uint32_t address, column form) {
    std::string line = hex_word(address) + "  ";
    for (size_t start = 0; start < bytes.size(); start += form.bytes) {
        const auto unit = bytes.subspan(start, std::min(form.bytes, bytes.size() - start));
        for (size_t i = 0; i < unit.size(); i++) {
            line += hex_byte(unit[form.reversed ? unit.size() - 1 - i : i]);
        }
        line += ' ';
    }
    line += ' ';
    for (const uint8_t byte : bytes) {
        line += byte >= 32 && byte <= 126 ? char(byte) : '.';
    }
    return line + "\r\n";
}

template <class WRITE>
void each_line(const void* data, size_t length, uint32_t address, int kind, WRITE write) {
    const std::span bytes(static_cast<const uint8_t*>(data), length);
    const column form = columns[kind >= 0 && kind < int(std::size(columns)) ? kind : 0];
    for (size_t start = 0; start < length; start += LINE_BYTES) {
        write(hex_line(bytes.subspan(start, std::min(LINE_BYTES, length - start)), address + uint32_t(start),
                       form));
    }
}

} // namespace

void hex_dump(int log_level, const void* data, size_t length, uint32_t address, int kind) {
    each_line(data, length, address, kind,
              [log_level](const std::string& line) { log_printf(log_level, "%s", line.c_str()); });
}

void hex_dump_stream(FILE* stream, const void* data, size_t length, uint32_t address, int kind) {
    each_line(data, length, address, kind,
              [stream](const std::string& line) { std::fputs(line.c_str(), stream); });
}
