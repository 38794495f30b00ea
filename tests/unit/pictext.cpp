#include "pictures/pictext.h"
#include "board/media/codec_encoder.h"
#include "board/media/jpegtables.h"
#include "pictures/jfif.h"

#include <cstdio>
#include <cstring>
#include <gtest/gtest.h>
#include <jpeglib.h>
#include <latch>
#include <thread>

namespace {

constexpr int32_t TIME = 1296554400; // 2011-02-01 10:00:00 UTC

pic_struct gate_picture() {
    pic_struct pic{};
    pic.version = PIC_VERSION;
    pic.mode = 1;
    pic.cam = 3;
    pic.vid_format = PIC_MODE_JPEG_411;
    pic.factor = 50;
    pic.session_time = TIME;
    pic.ms = 7250;
    pic.width = 352;
    pic.height = 288;
    std::strcpy(pic.title, "Gate");
    std::strcpy(pic.locale, "GMT");
    return pic;
}

std::vector<uint8_t> compress(const pic_struct& pic) {
    std::vector<uint8_t> pixels(frame_view{nullptr, pic.width, pic.height}.size());
    for (size_t at = 0; at < pixels.size(); ++at) {
        pixels[at] = uint8_t(at / 97 * 3);
    }
    std::vector<uint8_t> data(100000);
    codec_picture result{0, uint32_t(data.size()), 0, uint32_t(pic.factor), 0};
    EXPECT_EQ(CODEC_OK,
              make_jpeg_encoder({})->encode({pixels.data(), pic.width, pic.height}, data.data(), result));
    data.resize(result.size);
    return data;
}

int decode(const std::string& jpeg) { // lines that a decoder read without a warning
    jpeg_decompress_struct codec{};
    jpeg_error_mgr errors;
    codec.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&codec);
    jpeg_mem_src(&codec, reinterpret_cast<const uint8_t*>(jpeg.data()), jpeg.size());
    jpeg_read_header(&codec, TRUE);
    jpeg_start_decompress(&codec);
    std::vector<uint8_t> row(size_t(codec.output_width) * 3);
    JSAMPROW rows[] = {row.data()};
    while (codec.output_scanline < codec.output_height) {
        jpeg_read_scanlines(&codec, rows, 1);
    }
    const int lines = errors.num_warnings == 0 ? int(codec.output_scanline) : -1;
    jpeg_destroy_decompress(&codec);
    return lines;
}

} // namespace

TEST(PictureText, HeadersMakeScanDataAFileWithItsText) {
    const pic_struct pic = gate_picture();
    const std::string jpeg = build_jfif_image(pic, "FrameNum: 00000007\r\n", compress(pic));
    EXPECT_EQ(288, decode(jpeg));

    const std::string lines = "Version: 00.02\r\nNumber: 3\r\nName: Gate\r\nDate: 01/02/2011\r\n"
                              "Time: 10:00:00\r\nMSec: 250\r\nLocale: GMT\r\nUTCoffset: 0\r\n"
                              "FrameNum: 00000007\r\n";
    EXPECT_EQ(24u, jpeg.find(lines));
    const size_t table = jpeg.find(std::string("\xFF\xDB\x00\x43\x00", 5));
    EXPECT_EQ(1u, table % 4);
    EXPECT_EQ("\x10\x0b\x0c\x0e\x0c\x0a\x10\x0e", jpeg.substr(table + 5, 8));
    EXPECT_EQ(432u, jpeg_huffman_segments().size());
}

TEST(PictureText, IsReadBackFromAFile) {
    pic_struct pic = gate_picture();
    pic.alarms = 0x1F;
    pic.utc_offset = -90;
    std::memset(pic.alarm_text, 'a', sizeof pic.alarm_text - 1);
    std::string jpeg = build_jfif_image(pic, "", compress(pic));
    jpeg.insert(jpeg.find("\xFF\xDB"), std::string("\xFF\xFE\0\6made", 8)); // a comment of a camera's own
    pic_struct parsed;
    const std::span bytes(reinterpret_cast<const uint8_t*>(jpeg.data()), jpeg.size());
    const int start = parse_jfif_header(bytes, parsed);
    ASSERT_GT(start, 0);
    EXPECT_EQ(parsed.size, jfif_find_eoi(bytes.subspan(start)));
    EXPECT_EQ(3, parsed.cam);
    EXPECT_STREQ("Gate", parsed.title);
    EXPECT_STREQ(pic.alarm_text, parsed.alarm_text);
    EXPECT_EQ(TIME, parsed.session_time);
    EXPECT_EQ(250u, parsed.ms);
    EXPECT_EQ(0x1Fu, parsed.alarms);
    EXPECT_EQ(-90, parsed.utc_offset);
    EXPECT_EQ(50, parsed.factor);
    EXPECT_EQ(352, parsed.width);
    EXPECT_EQ(288, parsed.height);
    EXPECT_EQ(PIC_MODE_JPEG_411, parsed.vid_format);

    EXPECT_EQ(-1, parse_jfif_header(bytes.first(60), parsed));
}

TEST(PictureText, LongValuesStayInTheirFields) {
    pic_struct pic = gate_picture();
    pic.frame_width = 704;
    parse_pic_text_header("Alarm-text: " + std::string(60, 'x') + "\r\nLocale: " + std::string(60, 'y') +
                              "\r\nUTCoffset: 60\r\nDate: 01/01/1902\r\n",
                          pic, nullptr);
    EXPECT_EQ(std::string(30, 'x'), pic.alarm_text);
    EXPECT_EQ(std::string(29, 'y'), pic.locale);
    EXPECT_EQ(704, pic.frame_width);
    EXPECT_EQ(60, pic.utc_offset);
    EXPECT_EQ(-1, pic.session_time);
}

TEST(PictureText, ASlowTextHoldsUpItsOwnCameraAlone) {
    static std::latch called(1), go_on(1);
    add_pic_text_callback([](camera_number camera) {
        if (camera == camera_number(1)) {
            called.count_down();
            go_on.wait();
        }
        return camera <= camera_number(2)
                   ? picture_addition{"Gate: " + std::to_string(camera.number()) + "\r\n"}
                   : picture_addition();
    });
    std::thread slow([] { EXPECT_EQ("Gate: 1\r\n", additional_picture_text(camera_number(1)).text); });
    called.wait();
    EXPECT_EQ("Gate: 2\r\n", additional_picture_text(camera_number(2)).text);
    go_on.count_down();
    slow.join();
}

TEST(PictureText, TakesNoMoreThanAPictureCanCarry) {
    add_pic_text_callback([](camera_number) {
        return picture_addition{std::string(20000, 'a'), PIC_NEW_TEXT};
    });
    add_pic_text_callback([](camera_number) { return picture_addition{std::string(20000, 'b'), PIC_EVENT}; });
    add_pic_text_callback([](camera_number) { return picture_addition{"c"}; });
    const picture_addition added = additional_picture_text(camera_number(3));
    EXPECT_EQ(std::string(20000, 'a') + "c", added.text);
    EXPECT_EQ(PIC_NEW_TEXT, added.flags);
}

TEST(PictureText, AFileGetsNewLinesAsItsOnlyComment) {
    const pic_struct pic = gate_picture();
    const std::string jpeg = build_jfif_image(pic, "", compress(pic));
    const std::span bytes(reinterpret_cast<const uint8_t*>(jpeg.data()), jpeg.size());
    const std::string rebuilt = rebuild_jpeg_text_header(
        bytes,
        {.cam = 9, .time = TIME, .utc_offset = 60, .locale = "CET", .name = "Yard", .frame_number = 5});
    EXPECT_EQ(288, decode(rebuilt));
    EXPECT_NE(rebuilt.npos, rebuilt.find("Name: Yard\r\n"));
    EXPECT_EQ(rebuilt.npos, rebuilt.find("Gate"));
    EXPECT_EQ("", rebuild_jpeg_text_header(bytes.first(400), {}));
}

TEST(JpegEncoder, APictureThatIsTooLargeIsToldAndStaysInItsBuffer) {
    std::vector<uint8_t> pixels(frame_view{nullptr, 704, 576}.size());
    uint32_t noise = 1;
    for (uint8_t& pixel : pixels) {
        noise = noise * 1664525 + 1013904223;
        pixel = uint8_t(noise >> 24);
    }
    std::vector<uint8_t> data(5000 + 64, 0xAA);
    codec_picture result{0, 5000, 0, 10, 0};
    EXPECT_EQ(CODEC_OVERSIZE, make_jpeg_encoder({})->encode({pixels.data(), 704, 576}, data.data(), result));
    EXPECT_EQ(std::vector<uint8_t>(64, 0xAA), std::vector<uint8_t>(data.end() - 64, data.end()));
}
