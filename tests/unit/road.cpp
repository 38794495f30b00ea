// The whole road of a picture: cameras, codec processor, stream, distribution and a consumer's queue.

#include "../patience.h"
#include "board/media/camera.h"
#include "board/memory.h"
#include "board/options.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "os/os.h"
#include "os/timerfn.h"
#include "pictures/imgrequest.h"
#include "pictures/profiles.h"
#include "pictures/seqcam.h"
#include "streams/datamessage.h"
#include "streams/imgstreams.h"
#include "streams/localstreams.h"
#include "streams/stream.h"
#include "video/cameras.h"
#include "video/dsp.h"
#include "video/video.h"

#include <array>
#include <gtest/gtest.h>
#include <thread>
#include <utility>

namespace {

class Road : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        memory_map_fixed();
        timerfn_init();
        timerfn_set_clock(1798718400000); // the seconds count from here
        // The first is small: a watched test on a busy machine shall lose none of its pictures.
        options.cameras = {{1, "test:160x120"}, {3, "test:320x240"}, {4, "none"}, {5, "test:64x64"}};
        cameras_start();
        config.cameras = camera_inputs();
        ASSERT_EQ(0, cw5631_dsp_start());
        video_init();
        imgrequest_init();
        profiles_init();
        img_streams_init();
        local_streams_init();
    }

    struct tally {
        bool first_is_key = false;
        int pictures = 0;
        int keys = 0;
        bool first_is_within_second = false;
        int keys_within_seconds = 0; // but for the first picture
        int failed = 0;
        int gaps = 0;
        uint32_t last = 0;
    };

    static std::array<tally, 5> collect(seqcam* stream, int count) {
        std::array<tally, 5> all;
        while (count > 0) {
            uint32_t found = 0;
            if (seqcam_wait_event(stream, SEQCAM_PICTURE, &found, PATIENCE_TICKS) != OS_SUCCESS) {
                ADD_FAILURE() << "no pictures";
                break;
            }
            IMG_STRUCT* img = nullptr;
            for (; count > 0 && seqcam_read(stream, &img) == 0; --count) {
                tally& camera = all[size_t(img->pic->cam)];
                uint32_t number = 0;
                std::sscanf(reinterpret_cast<const char*>(img->pic + 1), "FrameNum: %u", &number);
                const bool is_key = vid_format_is_key(img->pic->vid_format);
                camera.first_is_key |= camera.pictures == 0 && is_key;
                const uint32_t within = (img->pic->ms + 500) % 1000; // 500: at a whole second
                const bool is_within_second = within < 470 || within > 530;
                camera.first_is_within_second |= camera.pictures == 0 && is_within_second;
                camera.keys_within_seconds += is_key && camera.pictures > 0 && is_within_second;
                ++camera.pictures;
                camera.keys += is_key;
                camera.failed += img->pic->size == PIC_CAMERA_FAILED;
                camera.gaps += camera.last != 0 && number != camera.last + 1;
                camera.last = number;
                imgrequest_release_image_structure(img);
            }
        }
        return all;
    }
};

} // namespace

TEST_F(Road, EveryPictureOfSeveralCamerasArrives) {
    seqcam* stream = seqcam_init({.cameras = mask64(0xF, 0), .profile = 0, .buffqueue_size = 100});
    std::array<tally, 5> cameras;
    becomes_true([&] { // a busy machine may lose some for a while
        cameras = collect(stream, 150);
        return std::all_of(&cameras[1], &cameras[4], [](const tally& camera) {
            return camera.pictures > 20 && camera.gaps + camera.failed == 0;
        });
    });
    for (const int camera : {1, 2, 3}) {
        EXPECT_GT(cameras[camera].pictures, 20);
        EXPECT_EQ(0, cameras[camera].gaps);
        EXPECT_EQ(0, cameras[camera].failed);
    }
    EXPECT_GT(cameras[4].failed, 0);
    EXPECT_EQ(cameras[4].failed, cameras[4].pictures);
    seqcam_set_cameras(stream, mask64(1, 0));
    seqcam_flush_camera(stream, 2);
    seqcam_flush_camera(stream, 3);
    seqcam_flush_camera(stream, 4);
    EXPECT_EQ(20, collect(stream, 20)[1].pictures);
    seqcam_destroy(stream);
}

TEST_F(Road, ANewcomerBeginsWithAKeyPicture) {
    seqcam* first = seqcam_init({.cameras = mask64(1, 0), .profile = 3, .buffqueue_size = 100});
    EXPECT_TRUE(becomes_true([&] { // after a loss there are more
        const tally camera = collect(first, 30)[1];
        return camera.gaps == 0 && camera.keys < 5;
    }));
    tally begin;
    EXPECT_TRUE(becomes_true([&] { // a busy machine may have none at first, and some come at a whole second
        seqcam* second = seqcam_init({.cameras = mask64(1, 0), .profile = 3, .buffqueue_size = 100});
        begin = collect(second, 1)[1];
        seqcam_destroy(second);
        return begin.failed == 0 && begin.first_is_within_second; // it waits for no other
    }));
    EXPECT_TRUE(begin.first_is_key);
    seqcam_destroy(first);
}

// So whoever asks a recording for a second need not decode others first.
TEST_F(Road, KeyPicturesStandAtWholeSeconds) {
    seqcam* stream = seqcam_init({.cameras = mask64(1, 0), .profile = 3, .buffqueue_size = 100});
    EXPECT_TRUE(becomes_true([&] {
        const tally camera = collect(stream, 60)[1];
        return camera.gaps == 0 && camera.keys >= 2 && camera.keys_within_seconds == 0;
    }));
    seqcam_destroy(stream);
}

TEST_F(Road, ACameraFromElsewhereComesThroughItsOwnStream) {
    int error = 0;
    stream_record* source = stream_open("/local/elsewhere", STREAM_WRITE, 1 << 20, &error);
    std::atomic<uint32_t> state = STREAM_DUMMY;
    stream_set_request(source, [&](const stream_request_record& request) {
        EXPECT_EQ(9u, request.server_camera);
        state = request.state;
        pic_struct header{};
        for (header.cam = 9; header.cam >= 1 && state == STREAM_OPEN; header.cam -= 8) {
            const data_message message{DATA_MESSAGE_MAGIC, 1, DATA_VIDEO, DATA_DELIVER, request.stream};
            stream_write(source, {{reinterpret_cast<const uint8_t*>(&message), sizeof message},
                                  {reinterpret_cast<const uint8_t*>(&header), sizeof header}});
        }
        return 0;
    });
    seqcam* stream = seqcam_init({.cameras = mask64(0x101, 0), .profile = 2, .buffqueue_size = 10});
    EXPECT_TRUE(becomes_true([&] { return collect(stream, 3)[1].failed == 0; }));
    EXPECT_EQ(5, camera_count());
    set_sysvar("cam_mode[8]", "4"); // before its stream is known
    EXPECT_EQ(9, camera_count());
    img_stream_set_path(camera_number(9), "/local/elsewhere");
    IMG_STRUCT* img = nullptr;
    int from_elsewhere = 0;
    becomes_true([&] {
        for (; seqcam_read(stream, &img) == 0; imgrequest_release_image_structure(img)) {
            from_elsewhere += img->pic->size == 0;
            EXPECT_TRUE(img->pic->size == PIC_CAMERA_FAILED || // it can't pass for another camera
                        img->pic->cam == (img->pic->size == 0 ? 9 : 1));
        }
        return from_elsewhere > 0;
    });
    EXPECT_EQ(1, from_elsewhere);
    set_sysvar("cam_mode[8]", "0");
    EXPECT_TRUE(becomes_true([&] { return state == STREAM_CLOSE; }));
    seqcam_destroy(stream);
}

// Pictures are counted from the begin of their compression.
TEST_F(Road, ACameraThatIsSwitchedOffIsCompressedNoMore) {
    seqcam* stream = seqcam_init({.cameras = mask64(1, 0), .profile = 2, .buffqueue_size = 10});
    EXPECT_TRUE(becomes_true([&] {
        const uint32_t before = collect(stream, 30)[1].last;
        set_sysvar("cam_mode[0]", "0");
        timerfn_sleep(1500); // on a busy machine that may be too short
        set_sysvar("cam_mode[0]", "1");
        const tally after = collect(stream, 15)[1];
        return after.failed == 0 && after.last < before;
    }));
    seqcam_destroy(stream);
}

TEST_F(Road, ARequestWithoutValuesGetsTheUsualPictures) {
    struct : picture_reader {
        bool take(IMG_STRUCT* img) override {
            pictures += img->size() > 0;
            imgrequest_release_image_structure(img);
            return true;
        }
        bool has_room() override { return true; }
        std::atomic<int> pictures = 0;
    } reader;
    for (const auto& [camera, quality] : {std::pair{1u, 0u}, {5u, 2u}, {5u, ~0u}}) {
        stream_request_record bare{};
        bare.stream = STREAM_DISPLAY;
        bare.server_camera = bare.source_camera = camera;
        bare.quality = quality;
        reader.pictures = 0;
        attachment* handle = imgrequest_attach(bare, reader);
        EXPECT_TRUE(becomes_true([&] { return reader.pictures >= 5; }));
        imgrequest_detach(handle);
    }
}

TEST_F(Road, ConsumersComeAndGoAtTheSameTime) {
    std::vector<std::thread> consumers;
    for (int number = 0; number < 6; ++number) {
        consumers.emplace_back([number] {
            for (int round = 0; round < 8; ++round) {
                seqcam* stream =
                    seqcam_init({.cameras = mask64(7, 0), .profile = number % 3, .buffqueue_size = 4});
                OS_THREAD_SLEEP(number + round);
                seqcam_destroy(stream);
            }
        });
    }
    for (std::thread& consumer : consumers) {
        consumer.join();
    }
    seqcam* stream = seqcam_init({.cameras = mask64(1, 0), .profile = 0, .buffqueue_size = 10});
    EXPECT_EQ(5, collect(stream, 5)[1].pictures);
    seqcam_destroy(stream);
}
