#include "sound/wavfile.h"

#include "base/bytes.h"
#include "base/files.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>

namespace {

constexpr int rates[] = {8000, 11025, 16000, 22050, 32000, 44100, 48000};

}

wav_file::~wav_file() {
    if (file >= 0) {
        sys::close(file);
    }
}

std::string wav_file::open(const std::string& path) {
    file = sys::open(path.c_str(), sys::open_read);
    if (file < 0) {
        return sys::error_text(sys::error());
    }
    std::array<uint8_t, 12> head;
    if (!read_bytes(head) || std::memcmp(&head[0], "RIFF", 4) != 0 || std::memcmp(&head[8], "WAVE", 4) != 0) {
        return "it is no WAV file";
    }
    for (std::array<uint8_t, 8> chunk; read_bytes(chunk);) {
        const auto size = load<uint32_t>(&chunk[4]);
        if (std::memcmp(&chunk[0], "data", 4) == 0) {
            left = size == 0 ? UINT32_MAX : size; // whoever wrote it as it came didn't know
            return rate == 0 ? "it doesn't tell its form" : "";
        }
        if (std::memcmp(&chunk[0], "fmt ", 4) == 0) {
            if (const std::string fault = read_form(size); !fault.empty()) {
                return fault;
            }
        } else if (sys::lseek(file, int64_t(size) + size % 2, SEEK_CUR) < 0) {
            break;
        }
    }
    return "there is no sound in it";
}

std::string wav_file::read_form(uint32_t size) {
    std::array<uint8_t, 16> form;
    if (size < form.size() || !read_bytes(form) ||
        sys::lseek(file, int64_t(size) + size % 2 - int64_t(form.size()), SEEK_CUR) < 0) {
        return "its form is damaged";
    }
    rate = int(load<uint32_t>(&form[4]));
    return load<uint16_t>(&form[0]) != 1                       ? "it is compressed"
           : load<uint16_t>(&form[2]) != 1                     ? "it has more than one channel"
           : load<uint16_t>(&form[14]) != 16                   ? "its samples don't have 16 bits"
           : std::ranges::find(rates, rate) == std::end(rates) ? "its sample rate is unknown"
                                                               : "";
}

size_t wav_file::read(std::span<int16_t> samples) {
    const size_t wanted = std::min<size_t>(samples.size_bytes(), left & ~uint32_t(1));
    const ssize_t got = sys::read(file, samples.data(), wanted);
    if (got <= 0) {
        return 0;
    }
    left -= uint32_t(got);
    return size_t(got) / sizeof(int16_t);
}

bool wav_file::read_bytes(std::span<uint8_t> bytes) {
    return sys::read(file, bytes.data(), bytes.size()) == ssize_t(bytes.size());
}
