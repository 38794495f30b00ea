// RTSP cameras with H.264 or H.265. The last packet of a picture says so: the picture is decoded at once, and
// not when the next one begins.

#include "base/bytes.h"
#include "board/media/camera_source.h"
#include "board/media/lateness.h"
#include "board/media/rtspclient.h"
#include "board/media/source_decoder.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

extern "C" {
#include <libavutil/base64.h>
}

namespace {

constexpr int CLOCK = 90000; // of the time stamps
constexpr int MEASURED = 10; // pictures after which their rate is known
constexpr size_t LARGEST_PICTURE = 16 << 20;
constexpr auto FIRST_PICTURE = std::chrono::minutes(1); // some send one to begin with as seldom as that
constexpr auto NEXT_PICTURE = std::chrono::seconds(20); // else its codec may have changed

// How a codec's units are packed: types of their packets, and the bytes that each unit begins with
struct packing {
    const char* name;
    AVCodecID codec;
    size_t header;
    int type_shift;
    int type_mask;
    int several; // small units in one packet
    int part;    // of a large one
    std::initializer_list<const char*> settings;
};
const packing packings[] = {
    {"H264", AV_CODEC_ID_H264, 1, 0, 0x1F, 24, 28, {"sprop-parameter-sets="}},
    {"H265", AV_CODEC_ID_HEVC, 2, 1, 0x3F, 48, 49, {"sprop-vps=", "sprop-sps=", "sprop-pps="}},
};

class unit_collector {
  public:
    explicit unit_collector(const packing& kind) : how(kind) {}

    void add_packet(std::span<const uint8_t> payload) {
        if (payload.size() <= how.header) {
            return;
        }
        const int type = payload[0] >> how.type_shift & how.type_mask;
        if (type == how.several) {
            add_several(payload.subspan(how.header));
        } else if (type == how.part) {
            add_part(payload);
        } else {
            add(payload);
        }
    }

    void add(std::span<const uint8_t> unit) {
        static constexpr uint8_t start[] = {0, 0, 0, 1};
        picture.insert(picture.end(), std::begin(start), std::end(start));
        picture.insert(picture.end(), unit.begin(), unit.end());
    }

    std::vector<uint8_t> picture; // what has come of it

  private:
    void add_several(std::span<const uint8_t> rest) {
        while (rest.size() > 2) {
            const size_t size = std::min<size_t>(load_be<uint16_t>(rest.data()), rest.size() - 2);
            add(rest.subspan(2, size));
            rest = rest.subspan(2 + size);
        }
    }

    // The byte behind the header tells the unit's own type, and whether this is its first part.
    void add_part(std::span<const uint8_t> payload) {
        const uint8_t mark = payload[how.header];
        if (mark & 0x80) {
            const int others = ~(how.type_mask << how.type_shift);
            uint8_t header[2] = {uint8_t((payload[0] & others) | (mark & how.type_mask) << how.type_shift),
                                 payload[1]};
            add({header, how.header});
        }
        payload = payload.subspan(how.header + 1);
        picture.insert(picture.end(), payload.begin(), payload.end());
    }

    const packing& how;
};

struct rtp_packet {
    std::span<const uint8_t> payload;
    uint32_t time = 0;
    bool last = false; // of a picture
};

rtp_packet parse(std::span<const uint8_t> packet) {
    if (packet.size() < 12) {
        return {};
    }
    rtp_packet parsed{{}, load_be<uint32_t>(&packet[4]), (packet[1] & 0x80) != 0};
    size_t begin = 12 + 4 * size_t(packet[0] & 0xF);
    if (packet[0] & 0x10 && begin + 4 <= packet.size()) {
        begin += 4 + 4 * size_t(load_be<uint16_t>(&packet[begin + 2]));
    }
    const size_t padding = packet[0] & 0x20 ? packet.back() : 0;
    if (begin + padding <= packet.size()) {
        parsed.payload = packet.subspan(begin, packet.size() - begin - padding);
    }
    return parsed;
}

class rtsp_source : public camera_source {
  public:
    rtsp_source(source_host& host, const packing& kind, std::unique_ptr<rtsp_client> connected)
        : owner(host), how(kind), camera(std::move(connected)), units(kind) {}

    bool open(bool& by_datagrams) {
        const AVCodec* codec = avcodec_find_decoder(how.codec);
        const std::unique_ptr<AVCodecParameters, void (*)(AVCodecParameters*)> none(
            avcodec_parameters_alloc(), [](AVCodecParameters* all) { avcodec_parameters_free(&all); });
        none->codec_type = AVMEDIA_TYPE_VIDEO;
        none->codec_id = how.codec;
        for (const char* name : how.settings) {
            add_settings(name);
        }
        camera->expect_picture(FIRST_PICTURE);
        return codec && decoder.open(codec, none.get()) && camera->play(by_datagrams);
    }

    bool next(source_host&, frame_view& frame) override {
        frame = {};
        while (decoder.receive() != 0) {
            if (!pace.wait(owner) || !read_picture()) {
                return false;
            }
            decode();
        }
        camera->expect_picture(NEXT_PICTURE);
        measure_rate();
        find_age();
        if (owner.wanted()) {
            frame = decoder.convert();
        }
        return true;
    }

    int frame_rate() const override { return rate; }
    source_clock::duration age() const override { return late; }

  private:
    // Some cameras say how to decode their pictures in the description alone: "name=BASE64,BASE64;"
    void add_settings(const char* name) {
        const std::string& all = camera->parameters();
        const size_t at = all.find(name);
        std::string_view rest = at == all.npos ? "" : std::string_view(all).substr(at + std::strlen(name));
        rest = rest.substr(0, rest.find(';'));
        while (!rest.empty()) {
            const std::string text(rest.substr(0, rest.find(',')));
            std::vector<uint8_t> unit(AV_BASE64_DECODE_SIZE(text.size()) + 1);
            const int size = av_base64_decode(unit.data(), text.c_str(), int(unit.size()));
            if (size > 0) {
                units.add({unit.data(), size_t(size)});
            }
            rest.remove_prefix(std::min(text.size() + 1, rest.size()));
        }
    }

    // Up to the packet with the mark, or up to another time for cameras without marks
    bool read_picture() {
        for (;;) {
            if (!pending) {
                const std::span<const uint8_t> packet = camera->read_packet();
                if (packet.empty()) {
                    return false;
                }
                pending = parse(packet);
            }
            if (!units.picture.empty() && begun && pending->time != time) {
                begun = false;
                return true;
            }
            if (units.picture.size() > LARGEST_PICTURE) { // it never ends
                units.picture.clear();
            }
            units.add_packet(pending->payload);
            time = pending->time;
            begun = !pending->last;
            pending.reset();
            if (!begun) {
                return true;
            }
        }
    }

    void decode() {
        std::vector<uint8_t>& data = units.picture;
        const size_t size = data.size();
        data.resize(size + AV_INPUT_BUFFER_PADDING_SIZE);
        packet->data = data.data();
        packet->size = int(size);
        decoder.send(packet.get());
        data.clear();
    }

    void measure_rate() {
        if (pictures == 0) {
            first_time = time;
        }
        if (++pictures == MEASURED + 1 && time != first_time) {
            rate = std::clamp(int(std::lround(double(CLOCK) * MEASURED / (time - first_time))), 1, 60);
        }
    }

    void find_age() {
        const std::chrono::duration<int64_t, std::ratio<1, CLOCK>> step(int32_t(time - last_time));
        late = held_back.of_next(source_clock::now(), std::chrono::duration_cast<lateness::duration>(step));
        last_time = time;
    }

    source_host& owner;
    const packing& how;
    std::unique_ptr<rtsp_client> camera;
    unit_collector units;
    source_decoder decoder;
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
    picture_pace pace;
    std::optional<rtp_packet> pending; // read, but not yet part of a picture
    uint32_t time = 0;
    bool begun = false;
    uint32_t first_time = 0;
    uint32_t last_time = 0;
    lateness held_back;
    source_clock::duration late{}; // the latest picture
    int pictures = 0;
    int rate = 25;
};

} // namespace

std::unique_ptr<camera_source> open_rtsp_source(const std::string& address, source_host& host, bool& other) {
    av_log_set_level(AV_LOG_QUIET);
    auto camera = std::make_unique<rtsp_client>(host);
    if (!camera->open(address)) {
        return nullptr;
    }
    for (const packing& kind : packings) {
        if (camera->codec() == kind.name) {
            auto source = std::make_unique<rtsp_source>(host, kind, std::move(camera));
            return source->open(other) ? std::move(source) : nullptr;
        }
    }
    other = true;
    return nullptr;
}
