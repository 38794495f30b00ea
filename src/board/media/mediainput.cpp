#include "board/media/mediainput.h"

#include "board/media/camera_source.h"
#include "board/media/ffmpeg.h"
#include "board/resolver.h"
#include "board/sockets.h"

#include <algorithm>
#include <iterator>
#include <vector>

namespace {

constexpr size_t MOST_HELD = 4;                   // packets, with room to spare
constexpr auto SILENCE = std::chrono::seconds(5); // without data a live source has gone

// A name that can't be found looks like any other failure to FFmpeg.
bool is_unknown_host(const std::string& address) {
    const size_t begin = address.find("://");
    if (begin == address.npos) {
        return false;
    }
    std::string name = address.substr(begin + 3);
    name = name.substr(0, name.find('/'));
    name = name.substr(name.rfind('@') + 1); // 0 without one
    name = name.substr(0, name.find(':'));
    uint32_t found;
    return host_resolve(name.c_str(), found) != resolve_result::found;
}

std::string reason(int error, const std::string& address) {
    static constexpr struct {
        int error;
        const char* text;
    } reasons[] = {
        {AVERROR(ENOENT), "there is no such file"},
        {AVERROR(EACCES), "the file may not be read"},
        {AVERROR(ECONNREFUSED), "nothing answers at this port"},
        {AVERROR(EHOSTUNREACH), "the camera can't be reached"},
        {AVERROR(ENETUNREACH), "the camera can't be reached"},
        {AVERROR(ETIMEDOUT), "the camera doesn't answer"},
        {AVERROR_EXIT, "the camera doesn't answer"},
        {AVERROR_HTTP_UNAUTHORIZED, LOGIN_REFUSED},
        {AVERROR_HTTP_FORBIDDEN, LOGIN_REFUSED},
        {AVERROR_HTTP_NOT_FOUND, "the camera doesn't know the address"},
        {AVERROR_PROTOCOL_NOT_FOUND, "this kind of address is unknown"},
    };
    const auto known = std::ranges::find(reasons, error, [](const auto& row) { return row.error; });
    if (known != std::end(reasons)) {
        return known->text;
    }
    return is_unknown_host(address) ? "there is no host of this name" : "";
}

} // namespace

std::string media_input::open(const std::string& address, const AVInputFormat* kind, AVDictionary* options) {
    av_log_set_level(AV_LOG_QUIET);
    const bool is_video = wanted == AVMEDIA_TYPE_VIDEO;
    const std::string nothing = is_video ? "there is no video in it" : NO_SOUND;
    if (address.starts_with("rtsp://") || address.starts_with("rtsps://")) {
        kind = av_find_input_format("rtsp"); // else it also guesses by how the address ends
        av_dict_set(&options, "rtsp_flags", "prefer_tcp+filter_src", 0);
        av_dict_set(&options, "allowed_media_types", is_video ? "video" : "audio", 0);
    }
    AVFormatContext* context = avformat_alloc_context();
    context->interrupt_callback = {interrupted, this};
    if (!is_video) {
        context->max_analyze_duration = AV_TIME_BASE; // it would look for five seconds, and who listens wait
    }
    last_data = std::chrono::steady_clock::now();
    const int failed = avformat_open_input(&context, address.c_str(), kind, &options);
    av_dict_free(&options);
    if (failed) { // the context is freed
        const std::string why = reason(failed, address);
        return why.empty() ? nothing : why;
    }
    opened.reset(context);
    std::vector<AVDictionary*> limits(context->nb_streams); // it decodes some pictures, too
    for (AVDictionary*& each : limits) {
        av_dict_set_int(&each, "max_pixels", LARGEST_DECODED, 0);
    }
    const int found = avformat_find_stream_info(context, limits.data());
    for (AVDictionary*& each : limits) {
        av_dict_free(&each);
    }
    if (found < 0) {
        return nothing;
    }
    index = av_find_best_stream(context, wanted, -1, -1, &decoder, 0);
    return index < 0 || !decoder ? nothing : "";
}

int media_input::read(AVPacket* packet) {
    last_data = std::chrono::steady_clock::now();
    const int result = av_read_frame(opened.get(), packet);
    if (result == 0 && packet->stream_index == index) {
        find_arrival(*packet);
    }
    return result;
}

// FFmpeg may hold a packet back until the next ones begin. Only an input of bytes has positions.
void media_input::find_arrival(const AVPacket& packet) {
    const bool has_position = opened->pb && packet.pos >= 0;
    received.push_back({has_position ? avio_tell(opened->pb) : 0, std::chrono::steady_clock::now()});
    while (received.size() > 1 &&
           (!has_position || received.front().position <= packet.pos || received.size() > MOST_HELD)) {
        received.pop_front();
    }
}

bool media_input::rewind() {
    received.clear();
    return av_seek_frame(opened.get(), index, 0, AVSEEK_FLAG_BACKWARD) >= 0;
}

std::chrono::steady_clock::duration media_input::silence() const {
    return std::chrono::steady_clock::now() - last_data;
}

std::chrono::steady_clock::duration media_input::age() const {
    return std::chrono::steady_clock::now() - received.front().time;
}

int media_input::interrupted(void* self) {
    const auto* input = static_cast<media_input*>(self);
    return input->stopped() || input->silence() > SILENCE;
}
