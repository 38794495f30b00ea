// Which pictures a recorder counts as missing between those that it gets

#include "recording/framegaps.h"

#include "base/format.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

class FrameGaps : public testing::Test {
  protected:
    uint32_t take(uint32_t number, int32_t second, uint32_t stream = 6) {
        struct {
            pic_struct header{};
            char text[32] = {};
        } picture;
        const std::string text = strprintf("FrameNum: %08u\r\n", number);
        text.copy(picture.text, text.size());
        picture.header.cam = 1;
        picture.header.start_offset = uint32_t(text.size());
        picture.header.session_time = second;
        IMG_STRUCT img;
        img.pic = &picture.header;
        img.frame_tag = stream << 16;
        return gaps.missing_before(img);
    }

    frame_gaps gaps;
};

TEST_F(FrameGaps, AreCountedWithinOneEncodersNumbers) {
    EXPECT_EQ(0u, take(500, 10)); // the first one
    EXPECT_EQ(0u, take(501, 10));
    EXPECT_EQ(2u, take(504, 10));
    EXPECT_EQ(2995u, take(3500, 130)); // a slow line leaves out minutes
    EXPECT_EQ(0u, take(9, 130));       // the encoder has begun anew,
    EXPECT_EQ(0u, take(9000, 131));    // or another one goes on
    EXPECT_EQ(0u, take(9100, 132, 7));
    EXPECT_EQ(9u, take(9110, 132, 7));
    gaps.forget(camera_number(1));
    EXPECT_EQ(0u, take(9200, -1, 7));
    EXPECT_EQ(99u, take(9300, INT32_MAX, 7));
}

} // namespace
