// The codec processor's services through its link: what is compressed looks the same afterwards.

#include "board/media/camera_source.h"
#include "board/media/fieldjoiner.h"
#include "board/media/source_decoder.h"
#include "board/memory.h"
#include "os/timerfn.h"
#include "pictures/pictext.h"
#include "video/capture.h"
#include "video/dsp.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <random>
#include <unistd.h>

namespace {

constexpr int WIDTH = 640, HEIGHT = 480;

class eager_host : public source_host {
  public:
    bool wait_until(source_clock::time_point) override { return true; }
    bool stopped() const override { return false; }
    bool wanted() const override { return true; }
};

class Codec : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        memory_map_fixed();
        timerfn_init();
        ASSERT_EQ(0, cw5631_dsp_start());
        cgrab_init();
    }

    struct records {
        codec_encoder_settings encoder;
        codec_decoder_settings decoder;
        codec_picture picture;
        codec_image source, result;
    };

    Codec() : source(open_test_source(1, WIDTH, HEIGHT)) {
        shared = reinterpret_cast<records*>(record_memory.get());
        const size_t size = frame_view{nullptr, WIDTH, HEIGHT}.size();
        frame = codec_buffer(size);
        decoded = codec_buffer(size);
        data = codec_buffer(CAPACITY);
        shared->source = {WIDTH, HEIGHT, memory_address(frame.get())};
        shared->result = {0, 0, memory_address(decoded.get())};
    }

    void next_frame() {
        frame_view next;
        source->next(host, next);
        std::memcpy(frame.get(), next.data, next.size());
    }

    int encode(uint32_t session, bool key = false) {
        next_frame();
        shared->picture = {memory_address(data.get()), CAPACITY, 0, 20, key ? 1u : 0u};
        return visualEncoderEncode(session, &shared->source, &shared->picture, {});
    }

    double difference() const { // root of the mean square, of the luminance
        double sum = 0;
        for (int at = 0; at < WIDTH * HEIGHT; ++at) {
            const double error = double(frame.get()[at]) - decoded.get()[at];
            sum += error * error;
        }
        return std::sqrt(sum / (WIDTH * HEIGHT));
    }

    static constexpr uint32_t CAPACITY = 400000;
    eager_host host;
    std::unique_ptr<camera_source> source;
    std::shared_ptr<uint8_t> record_memory = codec_buffer(sizeof(records)), frame, decoded, data;
    records* shared;
};

// A bright wall moves to the right; each field sees it a little later than the one before.
TEST(FieldJoiner, makes_whole_pictures_of_fields) {
    constexpr int STEP = 8, LINES = 64, COLUMNS = 256;
    const auto picture_at = [](int time, bool has_fields, int columns) {
        ffmpeg_pointer<AVFrame> made(av_frame_alloc());
        made->width = columns;
        made->height = LINES;
        made->format = AV_PIX_FMT_GRAY8;
        made->interlaced_frame = made->top_field_first = has_fields;
        av_frame_get_buffer(made.get(), 0);
        for (int y = 0; y < LINES; ++y) {
            const int edge = STEP * (2 * time + (has_fields ? y % 2 : 0));
            for (int x = 0; x < columns; ++x) {
                made->data[0][y * made->linesize[0] + x] = x < edge ? 200 : 20;
            }
        }
        return made;
    };
    const auto edge_of = [](const AVFrame& picture, int y) {
        return int(std::count_if(picture.data[0] + y * picture.linesize[0],
                                 picture.data[0] + y * picture.linesize[0] + COLUMNS,
                                 [](uint8_t pixel) { return pixel > 110; }));
    };
    field_joiner joiner;
    EXPECT_TRUE(joiner.join(*picture_at(1, false, COLUMNS))); // as it was, and at once
    for (int time = 2; time < 12; ++time) {
        const auto picture = picture_at(time, true, COLUMNS);
        ASSERT_EQ(joiner.join(*picture), time > 2);
        for (int y = 8; time > 2 && y < LINES - 8; ++y) { // one picture late, and no more than that
            EXPECT_NEAR(edge_of(*picture, y), 2 * STEP * (time - 1), STEP / 4) << time << " " << y;
        }
    }
    // The camera is set to another size.
    EXPECT_FALSE(joiner.join(*picture_at(12, true, 2 * COLUMNS)));
    const auto larger = picture_at(13, true, 2 * COLUMNS);
    EXPECT_TRUE(joiner.join(*larger));
    EXPECT_EQ(larger->width, 2 * COLUMNS);
}

} // namespace

TEST_F(Codec, VideoComesBackAsItWas) {
    for (const codec_compression compression : {CODEC_MPEG4, CODEC_H264}) {
        shared->encoder = {compression, WIDTH, HEIGHT, 25, 4000000, 10, CAPACITY, 0};
        shared->decoder = {compression, 0};
        ASSERT_EQ(CODEC_OK, visualEncoderOpen(1, &shared->encoder, {}));
        ASSERT_EQ(CODEC_OK, visualDecoderOpen(1, &shared->decoder, {}));
        const uint32_t encoder = shared->encoder.session, decoder = shared->decoder.session;
        int keys = 0;
        for (int number = 0; number < 25; ++number) {
            ASSERT_EQ(CODEC_OK, encode(encoder, number == 15));
            keys += int(shared->picture.key);
            EXPECT_TRUE(shared->picture.key || number % 10 != 0 || number > 15);
            ASSERT_EQ(CODEC_OK,
                      visualDecoderDecode(decoder, data.get(), shared->picture.size, &shared->result,
                                          frame_view{nullptr, WIDTH, HEIGHT}.size(), {}));
            EXPECT_EQ(WIDTH, int(shared->result.width));
            EXPECT_LT(difference(), 6) << compression << " " << number;
        }
        EXPECT_GE(keys, 3);
        EXPECT_EQ(CODEC_OK, visualEncoderClose(encoder, 1));
        EXPECT_EQ(CODEC_BAD_HANDLE, encode(encoder));
        EXPECT_EQ(CODEC_OK, visualDecoderClose(decoder, 1));
    }
}

// However much there is to see, mere noise at last, and however high the data rate
TEST_F(Codec, NoPictureIsLargerThanItMayBe) {
    constexpr uint32_t LARGEST = 100000;
    std::minstd_rand noise;
    for (const codec_compression compression : {CODEC_MPEG4, CODEC_H264}) {
        shared->encoder = {compression, WIDTH, HEIGHT, 5, 250000000, 10, LARGEST, 0};
        ASSERT_EQ(CODEC_OK, visualEncoderOpen(1, &shared->encoder, {}));
        for (int number = 0; number < 40; ++number) {
            next_frame();
            const uint32_t strength = number < 20 ? 32 : 256;
            std::for_each_n(frame.get(), WIDTH * HEIGHT,
                            [&](uint8_t& pixel) { pixel ^= noise() % strength; });
            shared->picture = {memory_address(data.get()), LARGEST, 0, 20, 0};
            EXPECT_EQ(CODEC_OK,
                      visualEncoderEncode(shared->encoder.session, &shared->source, &shared->picture, {}))
                << compression << " " << number;
        }
        visualEncoderClose(shared->encoder.session, 1);
    }
}

TEST_F(Codec, BlackAndWhiteStayWhatTheyAre) {
    const frame_view view{frame.get(), WIDTH, HEIGHT};
    std::memset(frame.get(), 128, view.size());
    std::memset(frame.get(), 0, view.size() / 3);
    std::memset(frame.get() + view.size() / 3, 255, view.size() / 3);
    for (const codec_compression compression : {CODEC_MPEG4, CODEC_H264}) {
        shared->encoder = {compression, WIDTH, HEIGHT, 25, 4000000, 10, CAPACITY, 0};
        shared->decoder = {compression, 0};
        ASSERT_EQ(CODEC_OK, visualEncoderOpen(1, &shared->encoder, {}));
        ASSERT_EQ(CODEC_OK, visualDecoderOpen(1, &shared->decoder, {}));
        shared->picture = {memory_address(data.get()), CAPACITY, 0, 20, 1};
        ASSERT_EQ(CODEC_OK,
                  visualEncoderEncode(shared->encoder.session, &shared->source, &shared->picture, {}));
        ASSERT_EQ(CODEC_OK, visualDecoderDecode(shared->decoder.session, data.get(), shared->picture.size,
                                                &shared->result, uint32_t(view.size()), {}));
        EXPECT_LT(difference(), 2) << compression;
        visualEncoderClose(shared->encoder.session, 1);
        visualDecoderClose(shared->decoder.session, 1);
    }
}

TEST_F(Codec, H264UnitsAreFewAndHaveLongStartCodes) {
    shared->encoder = {CODEC_H264, WIDTH, HEIGHT, 25, 2000000, 5, CAPACITY, 0};
    ASSERT_EQ(CODEC_OK, visualEncoderOpen(1, &shared->encoder, {}));
    for (int number = 0; number < 12; ++number) {
        ASSERT_EQ(CODEC_OK, encode(shared->encoder.session));
        const std::string_view bytes(reinterpret_cast<const char*>(data.get()), shared->picture.size);
        std::string types;
        for (size_t at = bytes.find({"\0\0\1", 3}); at != bytes.npos;
             at = bytes.find({"\0\0\1", 3}, at + 1)) {
            ASSERT_GT(at, 0u);
            EXPECT_EQ(0, bytes[at - 1]);
            types += std::to_string(bytes[at + 3] & 0x1F) + " ";
        }
        EXPECT_EQ(shared->picture.key ? "7 8 5 " : "1 ", types);
    }
    visualEncoderClose(shared->encoder.session, 1);
}

TEST_F(Codec, AJpegFileIsDecodedAndDamageIsTold) {
    shared->encoder = {CODEC_JPEG, WIDTH, HEIGHT, 25, 0, 1, CAPACITY, 0};
    shared->decoder = {CODEC_JPEG, 0};
    ASSERT_EQ(CODEC_OK, visualEncoderOpen(1, &shared->encoder, {}));
    ASSERT_EQ(CODEC_OK, visualDecoderOpen(1, &shared->decoder, {}));
    ASSERT_EQ(CODEC_OK, encode(shared->encoder.session));
    pic_struct header{};
    header.vid_format = PIC_MODE_JPEG_411;
    header.width = WIDTH;
    header.height = HEIGHT;
    header.factor = 20;
    const std::string file = build_jfif_image(header, "", {data.get(), shared->picture.size});
    std::memcpy(data.get(), file.data(), file.size());
    const uint32_t capacity = uint32_t(frame_view{nullptr, WIDTH, HEIGHT}.size());
    const uint32_t decoder = shared->decoder.session;
    EXPECT_EQ(CODEC_OK,
              visualDecoderDecode(decoder, data.get(), uint32_t(file.size()), &shared->result, capacity, {}));
    EXPECT_LT(difference(), 4);
    EXPECT_EQ(CODEC_OVERSIZE,
              visualDecoderDecode(decoder, data.get(), uint32_t(file.size()), &shared->result, 1000, {}));
    EXPECT_EQ(CODEC_NO_PICTURE, visualDecoderDecode(decoder, data.get(), 50, &shared->result, capacity, {}));

    const size_t frame_header = file.find("\xFF\xC0"); // whatever size it promises takes no memory
    const uint8_t huge[] = {0x1F, 0x40, 0x1F, 0x40};
    std::ranges::copy(huge, data.get() + frame_header + 5);
    EXPECT_EQ(CODEC_NO_PICTURE,
              visualDecoderDecode(decoder, data.get(), uint32_t(file.size()), &shared->result, capacity, {}));
}

// Whatever size somebody sends, and however often its only picture comes again
// How many of ten pictures come out of a camera whose data have the decoder keep so many of them
int shown_of_ten(int width, int height, int kept) {
    const AVCodec* const kind = avcodec_find_encoder_by_name("libx264");
    const ffmpeg_pointer<AVCodecContext> encoder(avcodec_alloc_context3(kind));
    encoder->width = width;
    encoder->height = height;
    encoder->time_base = {1, 25};
    encoder->pix_fmt = AV_PIX_FMT_YUV420P;
    encoder->refs = kept;
    AVDictionary* quick = nullptr;
    av_dict_set(&quick, "preset", "ultrafast", 0);
    av_dict_set(&quick, "tune", "zerolatency", 0);
    EXPECT_EQ(avcodec_open2(encoder.get(), kind, &quick), 0);
    av_dict_free(&quick);

    const ffmpeg_pointer<AVFrame> picture(av_frame_alloc());
    picture->width = width;
    picture->height = height;
    picture->format = AV_PIX_FMT_YUV420P;
    av_frame_get_buffer(picture.get(), 0);
    for (int plane = 0; plane < 3; ++plane) {
        memset(picture->data[plane], 128, size_t(picture->linesize[plane]) * height / (plane ? 2 : 1));
    }
    const ffmpeg_pointer<AVPacket> packet(av_packet_alloc());
    source_decoder decoder;
    EXPECT_TRUE(decoder.open(avcodec_find_decoder(AV_CODEC_ID_H264), nullptr));
    int shown = 0;
    for (picture->pts = 0; picture->pts < 10; ++picture->pts) {
        avcodec_send_frame(encoder.get(), picture.get());
        avcodec_receive_packet(encoder.get(), packet.get());
        decoder.send(packet.get());
        shown += decoder.receive() == 0;
    }
    decoder.send(nullptr);
    while (decoder.receive() == 0) {
        ++shown;
    }
    return shown;
}

TEST(CameraDecoder, KeepsAsManyPicturesAsFitIntoItsRoom) {
    EXPECT_EQ(shown_of_ten(3840, 2160, 8), 10);
    EXPECT_LT(shown_of_ten(5632, 4224, 16), 10);
}

TEST(CameraFile, WithAHugePictureEndsWithoutOne) {
    const std::string path = testing::TempDir() + "huge" + std::to_string(getpid()) + ".jpg";
    const std::string make = "ffmpeg -v error -f lavfi -i color=black:s=8192x4096 -frames:v 1 ";
    ASSERT_EQ(std::system((make + path).c_str()), 0);
    eager_host host;
    frame_view next;
    const auto camera = open_media_source(path, host);
    EXPECT_TRUE(!camera || !camera->next(host, next));
    std::filesystem::remove(path);
}
