#include "recording/storedpicture.h"

#include "os/os.h"
#include "recording/ciphers.h"

#include <cstring>
#include <gtest/gtest.h>
#include <memory>

namespace {

constexpr std::string_view TEXT = "Version: 00.02\r\n";

std::string content(const stored_picture& picture) {
    return {reinterpret_cast<const char*>(picture.content.data()), picture.content.size()};
}

std::string trailing_text(size_t length) {
    const auto number = uint32_t(length);
    std::string block(reinterpret_cast<const char*>(&number), sizeof number);
    return block + std::string(length, 't');
}

class StoredPicture : public testing::Test {
  protected:
    static void SetUpTestSuite() { img_heap_create(); }

    // behind: what stands after the data, 32 bytes aligned
    IMG_STRUCT* picture(uint32_t format, std::string_view data, const std::string& behind = {}) {
        const size_t end = (sizeof(pic_struct) + TEXT.size() + data.size() + 31) / 32 * 32;
        IMG_STRUCT* img = create_image_structure(end + behind.size());
        img->pic->version = PIC_VERSION;
        img->pic->vid_format = format;
        img->pic->cam = 3;
        img->pic->start_offset = uint32_t(TEXT.size());
        img->pic->size = int32_t(data.size());
        img->pic->flags = behind.empty() ? 0 : PIC_TRAILING_TEXT;
        std::memcpy(static_cast<void*>(img->pic + 1), TEXT.data(), TEXT.size());
        std::memcpy(img->data(), data.data(), data.size());
        std::memcpy(reinterpret_cast<char*>(img->pic) + end, behind.data(), behind.size());
        pictures.emplace_back(img, destroy_image_structure);
        return img;
    }

    std::vector<std::unique_ptr<IMG_STRUCT, void (*)(IMG_STRUCT*)>> pictures;
    std::vector<uint8_t> room;
};

TEST_F(StoredPicture, IsWholeOrNotStored) {
    const auto jpeg = make_stored_picture(*picture(PIC_MODE_JPEG_411, "scan\xFF\xD9rest"), {}, room);
    ASSERT_TRUE(jpeg);
    EXPECT_EQ(content(*jpeg), std::string(TEXT) + "scan\xFF\xD9");
    EXPECT_EQ(jpeg->header.size, 6);
    EXPECT_FALSE(make_stored_picture(*picture(PIC_MODE_JPEG_411, "torn scan"), {}, room));
    EXPECT_FALSE(make_stored_picture(*picture(PIC_MODE_RAW_422I, "raw"), {}, room));
    EXPECT_EQ(content(*make_stored_picture(*picture(PIC_MODE_H264_P, "video"), {}, room)),
              std::string(TEXT) + "video");
}

TEST_F(StoredPicture, IsEncipheredOnceAndNeverStoredInTheClear) {
    const recording_cipher cipher = {91, "0123456789ABCDEF01234567"}; // fills up to whole blocks
    const auto secret = make_stored_picture(*picture(PIC_MODE_H264_I, "video"), cipher, room);
    ASSERT_TRUE(secret);
    EXPECT_EQ(secret->header.size, 8);
    EXPECT_EQ(pic_cipher(secret->header), 91);
    std::vector<uint8_t> plain;
    ASSERT_TRUE(record_decipher(secret->header, 91, cipher.key, secret->content.subspan(TEXT.size()), plain));
    EXPECT_EQ(std::string(plain.begin(), plain.end()), "video");

    EXPECT_FALSE(make_stored_picture(*picture(PIC_MODE_H264_I, "video"), {7, cipher.key}, room));
    IMG_STRUCT* done = picture(PIC_MODE_H264_I, "secret");
    done->pic->flags |= 92u << 24;
    EXPECT_EQ(content(*make_stored_picture(*done, cipher, room)), std::string(TEXT) + "secret");
}

TEST_F(StoredPicture, KeepsTheTextBehindIt) {
    const std::string text = trailing_text(1001);
    IMG_STRUCT* img =
        picture(PIC_MODE_JPEG_411, std::string(100, 's') + "\xFF\xD9" + std::string(80, 'r'), text);
    const auto trimmed = make_stored_picture(*img, {}, room);
    ASSERT_TRUE(trimmed);
    const size_t place = (sizeof(pic_struct) + TEXT.size() + 102 + 31) / 32 * 32 - sizeof(pic_struct);
    EXPECT_EQ(content(*trimmed).substr(place), text);

    // A length that lies reaches behind the picture
    const auto wrong = make_stored_picture(*picture(PIC_MODE_H264_P, "video", text.substr(0, 500)), {}, room);
    EXPECT_EQ(content(*wrong), std::string(TEXT) + "video");
    EXPECT_EQ(wrong->header.flags, 0u);
}

} // namespace
