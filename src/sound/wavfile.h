#pragma once

// Reads the samples of a WAV file: 16 bits, one channel, at a rate that the unit records at too.

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

class wav_file {
  public:
    wav_file() = default;
    ~wav_file();
    wav_file(const wav_file&) = delete;
    wav_file& operator=(const wav_file&) = delete;

    std::string open(const std::string& path); // empty, or what is wrong
    int sample_rate() const { return rate; }
    size_t read(std::span<int16_t> samples); // 0 at the end

  private:
    std::string read_form(uint32_t size);
    bool read_bytes(std::span<uint8_t> bytes);

    int file = -1;
    int rate = 0;
    uint32_t left = 0; // bytes of samples
};
