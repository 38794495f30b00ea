#pragma once

// The video or sound that FFmpeg reads for a camera or microphone: from a file, a device of this machine or
// an address in the network. A live one that is silent for too long has gone.

#include <chrono>
#include <deque>
#include <functional>
#include <memory>
#include <string>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

inline constexpr const char* NO_SOUND = "there is no sound in it";

class media_input {
  public:
    media_input(AVMediaType wanted, std::function<bool()> stopped)
        : wanted(wanted), stopped(std::move(stopped)) {}

    // Empty, or why it can't be had. The options are used up.
    std::string open(const std::string& address, const AVInputFormat* kind, AVDictionary* options);

    int read(AVPacket* packet); // 0, or FFmpeg's error; also packets of other streams
    bool rewind();

    AVFormatContext* context() const { return opened.get(); }
    AVStream* stream() const { return opened->streams[index]; }
    const AVCodec* codec() const { return decoder; }
    std::chrono::steady_clock::duration silence() const;
    std::chrono::steady_clock::duration age() const; // of the latest packet, since its first byte was there

  private:
    struct deleter {
        void operator()(AVFormatContext* input) const { avformat_close_input(&input); }
    };
    static int interrupted(void* self);
    void find_arrival(const AVPacket& packet);

    const AVMediaType wanted;
    const std::function<bool()> stopped;
    std::unique_ptr<AVFormatContext, deleter> opened;
    const AVCodec* decoder = nullptr;
    int index = -1;
    std::chrono::steady_clock::time_point last_data;

    struct progress {
        int64_t position;
        std::chrono::steady_clock::time_point time;
    };
    std::deque<progress> received; // after each read, from the latest packet's first byte on
};
