#include "board/media/moviewriter.h"

#include "base/bytes.h"
#include "board/media/ffmpeg.h"

#include <algorithm>
#include <array>
#include <vector>

extern "C" {
#include <libavformat/avformat.h>
}

namespace {

constexpr int BUFFER_SIZE = 32768;
constexpr size_t PACKET_SIZE = 3200;  // of the muxer
constexpr size_t PACKET_HEAD = 24;    // of it for other things than pictures, about
constexpr uint8_t PACKET_MARK = 0x82; // its first byte

constexpr AVCodecID codec_id(movie_codec codec) {
    return codec == movie_codec::jpeg    ? AV_CODEC_ID_MJPEG
           : codec == movie_codec::mpeg4 ? AV_CODEC_ID_MPEG4
                                         : AV_CODEC_ID_H264;
}

using object_id = std::array<uint8_t, 16>;
constexpr object_id FILE_PROPERTIES = {0xA1, 0xDC, 0xAB, 0x8C, 0x47, 0xA9, 0xCF, 0x11,
                                       0x8E, 0xE4, 0x00, 0xC0, 0x0C, 0x20, 0x53, 0x65};
constexpr object_id DATA_OBJECT = {0x36, 0x26, 0xB2, 0x75, 0x8E, 0x66, 0xCF, 0x11,
                                   0xA6, 0xD9, 0x00, 0xAA, 0x00, 0x62, 0xCE, 0x6C};

// The muxer would come back at the end and fill in the length. Players that don't find it can't skip.
void fill_in_length(std::span<uint8_t> head, const movie_facts& facts) {
    const int64_t packets = facts.size / int64_t(PACKET_SIZE - PACKET_HEAD) + 1;
    const auto properties = std::ranges::search(head, FILE_PROPERTIES);
    if (properties.size() == 16 && head.end() - properties.begin() >= 104) {
        uint8_t* object = &*properties.begin();
        const int64_t preroll = load<int64_t>(object + 80);
        store<int64_t>(object + 56, packets);
        store<int64_t>(object + 64, (facts.duration + preroll) * 10000);
        store<int64_t>(object + 72, facts.duration * 10000);
        store<uint32_t>(object + 88, 2); // players may skip
    }
    const auto data = std::ranges::search(head, DATA_OBJECT);
    if (data.size() == 16 && head.end() - data.begin() >= 50) {
        store<int64_t>(&*data.begin() + 40, packets);
    }
}

} // namespace

struct movie_writer::state {
    movie_facts facts;
    output to;
    AVFormatContext* format = nullptr;
    ffmpeg_pointer<AVPacket> packet{av_packet_alloc()};
    bool begun = false;
    size_t room = SIZE_MAX; // bytes that still go out
    bool broken = false;

    static int write(void* self, uint8_t* data, int size) {
        state& own = *static_cast<state*>(self);
        if (!own.begun) {
            own.begun = true;
            fill_in_length({data, size_t(size)}, own.facts);
        }
        if (own.room <= PACKET_SIZE && data[0] != PACKET_MARK) {
            own.room = 0;
        }
        const std::span<const uint8_t> film(data, std::min(size_t(size), own.room));
        own.room -= film.size();
        own.broken = own.broken || (!film.empty() && !own.to(film));
        return own.broken ? AVERROR_EOF : size;
    }

    bool begin() {
        if (avformat_alloc_output_context2(&format, nullptr, "asf", nullptr) < 0) {
            return false;
        }
        AVStream* stream = avformat_new_stream(format, nullptr);
        stream->time_base = {1, 1000};
        stream->codecpar->codec_type = AVMEDIA_TYPE_VIDEO;
        stream->codecpar->codec_id = codec_id(facts.codec);
        stream->codecpar->width = facts.width;
        stream->codecpar->height = facts.height;
        stream->codecpar->bit_rate = facts.size * 8000 / std::max<int64_t>(facts.duration, 1);
        if (facts.sound_rate > 0) {
            add_sound_stream();
        }
        av_dict_set(&format->metadata, "title", facts.title.c_str(), 0);
        av_dict_set(&format->metadata, "creation_time", facts.date.c_str(), 0);
        for (const movie_marker& marker : facts.markers) {
            add_marker(marker);
        }
        format->pb = avio_alloc_context(static_cast<uint8_t*>(av_malloc(BUFFER_SIZE)), BUFFER_SIZE, 1, this,
                                        nullptr, write, nullptr);
        return format->pb && avformat_write_header(format, nullptr) >= 0;
    }

    void add_sound_stream() {
        AVStream* stream = avformat_new_stream(format, nullptr);
        AVCodecParameters& sound = *stream->codecpar;
        stream->time_base = {1, 1000};
        sound.codec_type = AVMEDIA_TYPE_AUDIO;
        sound.codec_id = AV_CODEC_ID_PCM_S16LE;
        sound.sample_rate = facts.sound_rate;
        sound.bits_per_coded_sample = 16;
        sound.block_align = sizeof(int16_t);
        sound.bit_rate = facts.sound_rate * 16;
        av_channel_layout_default(&sound.ch_layout, 1);
    }

    bool add(int stream, std::span<const uint8_t> data, int64_t time, bool key) {
        if (broken || av_new_packet(packet.get(), int(data.size())) < 0) {
            return false;
        }
        std::ranges::copy(data, packet->data);
        packet->stream_index = stream;
        packet->pts = packet->dts = time;
        packet->flags = key ? AV_PKT_FLAG_KEY : 0;
        broken |= av_interleaved_write_frame(format, packet.get()) < 0;
        return !broken;
    }

    // The format's own list, which it frees with itself
    void add_marker(const movie_marker& marker) {
        auto* const chapter = static_cast<AVChapter*>(av_mallocz(sizeof(AVChapter)));
        chapter->id = int64_t(format->nb_chapters) + 1;
        chapter->time_base = {1, 1000};
        chapter->start = chapter->end = marker.time;
        av_dict_set(&chapter->metadata, "title", marker.text.c_str(), 0);
        int count = int(format->nb_chapters);
        av_dynarray_add(&format->chapters, &count, chapter);
        format->nb_chapters = unsigned(count);
    }

    ~state() {
        if (format) {
            if (format->pb) {
                av_freep(&format->pb->buffer);
                avio_context_free(&format->pb);
            }
            avformat_free_context(format);
        }
    }
};

movie_writer::movie_writer(const movie_facts& facts, output to) : own(new state) {
    own->facts = facts;
    own->to = std::move(to);
    own->broken = !own->begin();
}

movie_writer::~movie_writer() = default;

bool movie_writer::add(std::span<const uint8_t> picture, int64_t time, bool key) {
    return own->add(0, picture, time, key);
}

bool movie_writer::add_sound(std::span<const int16_t> samples, int64_t time) {
    return own->add(1, {reinterpret_cast<const uint8_t*>(samples.data()), samples.size_bytes()}, time, true);
}

// The muxer ends with the packet that isn't full yet, and an index. Players that read from front to back
// would take the index for pictures.
bool movie_writer::finish() {
    if (own->broken || av_interleaved_write_frame(own->format, nullptr) < 0) {
        return false;
    }
    avio_flush(own->format->pb);
    own->room = PACKET_SIZE;
    return av_write_trailer(own->format) >= 0 && !own->broken;
}
