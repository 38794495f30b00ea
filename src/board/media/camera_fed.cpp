// Pictures that come from the network through the firmware. They are decoded only while somebody wants them.

#include "board/media/camera_source.h"
#include "board/media/source_decoder.h"

#include <cstring>

namespace {

constexpr auto LOOK = std::chrono::milliseconds(10);
constexpr const char* UNREADABLE = "its pictures can't be read";

} // namespace

void fed_pictures::put(std::span<const uint8_t> jpeg, int rate) {
    std::lock_guard guard(lock);
    latest.assign(jpeg.begin(), jpeg.end());
    frame_rate = rate;
    fault.clear();
    ++number;
}

void fed_pictures::fail(const std::string& why) {
    std::lock_guard guard(lock);
    fault = why;
}

class fed_source : public camera_source {
  public:
    explicit fed_source(fed_pictures& from) : pictures(from), taken(from.number) {}

    bool open() { return decoder.open(avcodec_find_decoder(AV_CODEC_ID_MJPEG), nullptr); }

    bool next(source_host& host, frame_view& frame) override {
        frame = {};
        while (host.wait_until(source_clock::now() + LOOK)) {
            std::lock_guard guard(pictures.lock);
            if (!pictures.fault.empty()) {
                host.set_fault(pictures.fault);
            }
            if (pictures.number == taken) {
                continue;
            }
            taken = pictures.number;
            if (!host.wanted()) {
                return true;
            }
            frame = decode();
            if (frame.data) {
                return true;
            }
            host.set_fault(UNREADABLE);
        }
        return false;
    }

    int frame_rate() const override { return pictures.frame_rate; }

  private:
    frame_view decode() {
        if (av_new_packet(packet.get(), int(pictures.latest.size())) != 0) {
            return {};
        }
        std::memcpy(packet->data, pictures.latest.data(), pictures.latest.size());
        decoder.send(packet.get());
        av_packet_unref(packet.get());
        return decoder.receive() == 0 ? decoder.convert() : frame_view{};
    }

    fed_pictures& pictures;
    uint64_t taken;
    source_decoder decoder;
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
};

std::unique_ptr<camera_source> open_fed_source(fed_pictures& pictures) {
    auto source = std::make_unique<fed_source>(pictures);
    return source->open() ? std::move(source) : nullptr;
}
