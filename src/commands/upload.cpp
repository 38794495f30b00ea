#include "commands/upload.h"

#include "base/files.h"
#include "fs/wholefile.h"
#include "hub/command.h"

#include <utility>

namespace {

constexpr size_t BLOCK_SIZE = 65536;

int whole_seconds(std::chrono::steady_clock::duration time) {
    return int(std::chrono::duration_cast<std::chrono::seconds>(time).count());
}

} // namespace

console_upload::~console_upload() {
    if (file >= 0) {
        close_file(false);
    }
}

bool console_upload::close_file(bool whole) {
    const bool closed = sys::close(std::exchange(file, -1)) == 0;
    return finish_writing(written_path, path, whole && closed);
}

void console_upload::open() {
    start = last_report = clock::now();
    console_printf("Opening file %s\r\n", path.c_str());
    written_path = place_to_write(path);
    file = sys::open(written_path.c_str(), sys::open_write | sys::open_create | sys::open_truncate);
    if (file < 0) {
        console_printf("Error opening file!\r\n");
    }
}

void console_upload::flush() {
    if (file >= 0 && !buffer.empty()) {
        const ssize_t written = sys::write(file, buffer.data(), buffer.size());
        if (written != ssize_t(buffer.size())) {
            console_printf("Error writing to file (%d != %d)\r\n", int(written), int(buffer.size()));
            close_file(false);
        }
    }
    buffer.clear();
}

void console_upload::take(uint8_t byte) {
    if (count == 0) {
        open();
    } else {
        buffer += char(last); // the newest byte is held back: it may be the last one
        sum += last;
    }
    last = byte;
    ++count;
    last_byte = clock::now();
    if (buffer.size() >= BLOCK_SIZE) {
        flush();
    }
    if (last_byte - last_report >= std::chrono::seconds(1)) {
        last_report = last_byte;
        console_printf("%d bytes rxd\r", int(count));
    }
}

void console_upload::finish() {
    const int seconds = whole_seconds(last_byte - start);
    console_printf("%d bytes rxd\r\n", int(count));
    console_printf("app_loader upload complete, got %d chars in %d mins %d secs\r\n", int(count),
                   seconds / 60, seconds % 60);
    flush();
    if (file < 0) {
        return;
    }
    if (close_file(true)) {
        console_printf("saving file %s, checksum %X\r\n", path.c_str(), sum & 0xFFFF);
    } else {
        console_printf("Error closing file\r\n");
    }
}
