#pragma once

// The video of an RTSP camera, brought over one TCP connection. What is wrong is told to the source's host.

#include "board/media/camera_source.h"

#include <cstdint>
#include <deque>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <vector>

class rtsp_client {
  public:
    explicit rtsp_client(source_host& owner) : host(owner) {}
    ~rtsp_client();
    rtsp_client(const rtsp_client&) = delete;
    rtsp_client& operator=(const rtsp_client&) = delete;

    bool open(const std::string& address); // asks what the camera has
    bool play(bool& by_datagrams);         // true when the camera sends in no other way

    // The next RTP packet, valid until the next call; empty when there will be none any more.
    std::span<const uint8_t> read_packet();

    // It may go on sending what gives no picture. When none has come by then, it is given up.
    void expect_picture(source_clock::duration longest) { picture_end = source_clock::now() + longest; }

    const std::string& codec() const { return video_codec; }         // upper case; empty when it says none
    const std::string& parameters() const { return codec_settings; } // "key=value;key=value"

  private:
    struct answer {
        int status = 0;
        std::map<std::string, std::string> headers; // names in lower case
        std::string body;
    };

    bool connect(const std::string& name, int port);
    bool ask(const char* method, const std::string& target, const std::string& headers, answer& reply);
    bool exchange(const char* method, const std::string& target, const std::string& headers, answer& reply);
    std::string authorization(const char* method, const std::string& target);
    void read_description(const std::string& description);
    bool read_answer(answer& reply);
    std::span<const uint8_t> take_piece();
    bool need(size_t count);
    void wait();
    std::string take_line();
    void take(size_t count) { begin += count; }
    std::string_view waiting() const {
        return {reinterpret_cast<const char*>(buffer.data()) + begin, end - begin};
    }
    void keep_alive();

    source_host& host;
    int socket = -1;
    std::vector<uint8_t> buffer = std::vector<uint8_t>(1 << 17);
    size_t begin = 0;
    size_t end = 0;
    source_clock::time_point patience_end, last_request;
    source_clock::time_point picture_end = source_clock::time_point::max();
    bool broken = false; // nothing more comes

    std::string user, password, challenge;
    uint32_t answers = 0;      // to this challenge
    std::string base;          // address of the whole
    std::string video_address; // of the video alone
    std::string session;
    int video_channel = 0; // its packets are marked so
    source_clock::duration keep_alive_after{};
    std::string video_codec, codec_settings;
    int number = 0;                         // of requests
    std::deque<std::vector<uint8_t>> early; // packets that came before the answer to PLAY
    std::vector<uint8_t> early_packet;
};
