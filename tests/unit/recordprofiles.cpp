#include "pictures/recordprofiles.h"
#include "../patience.h"
#include "board/memory.h"
#include "hub/sysvar.h"
#include "pictures/buffqueue.h"
#include "pictures/profiles.h"
#include "pictures/seqcam.h"
#include "video/cameras.h"

#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <mutex>
#include <sstream>

static std::mutex users_lock;
static std::array<int, STREAM_COUNT> users; // of camera 1

int img_stream_request(const stream_request_record& request) { // in place of the streams
    std::lock_guard guard(users_lock);
    if (request.server_camera == 1 && !(request.flags & STREAM_RESTART)) {
        users[request.stream] += request.state == STREAM_OPEN ? 1 : request.state == STREAM_CLOSE ? -1 : 0;
    }
    return 0;
}

namespace {

class RecordProfiles : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        memory_map_fixed();
        cameras_init();
        imgrequest_init();
        profiles_init();
        record_profiles_init();
        set_sysvar("unset_rec_cam", "15,0");
    }

    void SetUp() override { recorder = seqcam_init({.cameras = mask64(1, 0), .recording = true}); }
    void TearDown() override {
        record_profiles_set_alarms({});
        seqcam_destroy(recorder);
    }

    // Whether these streams are open, and no other ones.
    static bool opens(std::initializer_list<int> streams) {
        return becomes_true([&] {
            std::array<int, STREAM_COUNT> wanted{};
            for (const int stream : streams) {
                wanted[size_t(stream)] = 1;
            }
            std::lock_guard guard(users_lock);
            return users == wanted;
        });
    }

    static void send(int stream, uint32_t number, uint32_t format = PIC_MODE_H264_P, int size = 4) {
        IMG_STRUCT* img = create_image_structure(sizeof(pic_struct) + size_t(size));
        ASSERT_NE(nullptr, img);
        img->pic->cam = 1;
        img->pic->size = size;
        img->pic->vid_format = format;
        img->pic->ms = number;
        std::memcpy(img->data(), &number, sizeof number);
        imgrequest_distribute_img_struct(camera_number(1), stream, img);
    }

    // "number" or "number/flags" of each picture
    std::string recorded() {
        std::ostringstream text;
        for (IMG_STRUCT* img = nullptr; seqcam_read(recorder, &img) == 0;
             imgrequest_release_image_structure(img)) {
            EXPECT_EQ(0, std::memcmp(img->data(), &img->pic->ms, 4));
            text << " " << img->pic->ms;
            if (img->pic->flags != 0) {
                text << "/" << std::hex << img->pic->flags << std::dec;
            }
        }
        return text.str();
    }

    seqcam* recorder = nullptr;
};

} // namespace

TEST_F(RecordProfiles, AnAlarmBeginsWithThePicturesBeforeItAndLeavesNoGap) {
    set_sysvar("global_rec_rate[0]", "1");
    set_sysvar("global_alm_rec_rate[0]", "25");
    ASSERT_TRUE(opens({STREAM_RECORD, STREAM_RECORD_ALARM}));
    send(STREAM_RECORD, 1, PIC_MODE_H264_I);
    send(STREAM_RECORD_ALARM, 10, PIC_MODE_H264_I);
    send(STREAM_RECORD_ALARM, 11);
    EXPECT_EQ(" 1", recorded());

    record_profiles_set_alarms(mask64(1, 0));
    ASSERT_TRUE(becomes_true([&] {
        send(STREAM_RECORD_ALARM, 12);
        return buffqueue_entries(seqcam_queue(recorder)) > 0;
    }));
    const std::string alarm = recorded();
    EXPECT_TRUE(alarm.starts_with(" 10/140 11/40") || alarm.starts_with(" 10/140 11/240")) << alarm;
    EXPECT_TRUE(alarm.ends_with("/240 12/20")) << alarm;
    ASSERT_TRUE(opens({STREAM_RECORD_ALARM}));

    record_profiles_set_alarms({});
    ASSERT_TRUE(opens({STREAM_RECORD, STREAM_RECORD_ALARM}));
    send(STREAM_RECORD_ALARM, 13);
    send(STREAM_RECORD, 2, PIC_MODE_H264_I);
    send(STREAM_RECORD_ALARM, 14);
    EXPECT_EQ(" 13/20 2", recorded());
}

TEST_F(RecordProfiles, AnAlarmRecordsACameraThatIsNotRecordedAtRest) {
    set_sysvar("global_rec_rate[0]", "25");
    set_sysvar("global_alm_rec_rate[0]", "0"); // as at rest
    set_sysvar("unset_rec_cam", "14,0");
    EXPECT_EQ(mask64(14, 0), record_profiles_mask());
    ASSERT_TRUE(opens({}));
    record_profiles_set_alarms(mask64(1, 0));
    EXPECT_EQ(mask64(15, 0), record_profiles_mask());
    EXPECT_TRUE(opens({STREAM_RECORD_ALARM}));
    record_profiles_set_alarms({});
    EXPECT_EQ(mask64(14, 0), record_profiles_mask());
    EXPECT_TRUE(opens({}));
    set_sysvar("unset_rec_cam", "15,0");
}

TEST_F(RecordProfiles, PicturesHeldBeforeAnAlarmLeaveMemoryForOthers) {
    set_sysvar("global_rec_rate[0]", "1");
    set_sysvar("global_alm_rec_rate[0]", "25");
    record_profiles_set_pretrigger(60);
    ASSERT_TRUE(opens({STREAM_RECORD, STREAM_RECORD_ALARM}));
    constexpr int LARGE = 4 << 20, MANY = 200; // more than there is memory for
    for (uint32_t number = 1; number <= MANY; ++number) {
        ASSERT_NO_FATAL_FAILURE(send(STREAM_RECORD_ALARM, number, PIC_MODE_H264_I, LARGE));
    }
    record_profiles_set_alarms(mask64(1, 0));
    ASSERT_TRUE(becomes_true([&] {
        send(STREAM_RECORD_ALARM, MANY + 1);
        return buffqueue_entries(seqcam_queue(recorder)) > 0;
    }));
    const std::string alarm = recorded();
    EXPECT_NE(alarm.find(" 180/40 181/40 "), alarm.npos) << alarm;
    record_profiles_set_pretrigger(2);
}

TEST_F(RecordProfiles, TheSettingsOfAViewersProfileShareItsEncoding) {
    set_sysvar("global_rec_rate[0]", "25");
    set_sysvar("global_alm_rec_rate[0]", "0");
    ASSERT_TRUE(opens({STREAM_RECORD}));
    set_sysvar("rec_codec[0]", "0");
    ASSERT_TRUE(opens({STREAM_HI}));
    set_sysvar("cam_mode[0]", "4"); // another unit must know what is recorded
    ASSERT_TRUE(opens({STREAM_RECORD}));
    set_sysvar("cam_mode[0]", "1");
    ASSERT_TRUE(opens({STREAM_HI}));
    set_sysvar("trans_size[0]", "50000");
    EXPECT_TRUE(opens({STREAM_HI})); // its size is the recorder's too, as long as he has none of his own
    set_sysvar("global_rec_size[0]", "30000");
    EXPECT_TRUE(opens({STREAM_RECORD}));
    set_sysvar("rec_codec[0]", "4");
}

TEST_F(RecordProfiles, TheStateOfTheSiteChoosesCamerasAndRate) {
    set_sysvar("global_rec_rate", "25,5,0");
    set_sysvar("set_rec_cam", "2,0");
    EXPECT_EQ(mask64(15, 0), record_profiles_mask());
    update_record_profiles(1);
    EXPECT_EQ(mask64(2, 0), record_profiles_mask());
    EXPECT_EQ(5, get_record_profile_setting(PROFILE_RATE, camera_number(2), RECORD_NORMAL));
    EXPECT_TRUE(opens({}));
    update_record_profiles(2);
    EXPECT_EQ(mask64(), record_profiles_mask());
    update_record_profiles(0);
    set_sysvar("cam_mode[7]", "3"); // cameras on the network have masks of their own, too
    set_sysvar("unset_rec_cam", "143,0");
    EXPECT_EQ(mask64(143, 0), record_profiles_mask());
    set_sysvar("ipc_unset_rec_mask", "0,0");
    EXPECT_EQ(mask64(15, 0), record_profiles_mask());
    EXPECT_TRUE(opens({STREAM_RECORD}));
}
