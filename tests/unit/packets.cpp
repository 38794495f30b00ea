#include "pictures/packets.h"

#include "base/bytes.h"
#include "pictures/jfif.h"

#include <cstring>
#include <gtest/gtest.h>

namespace {

exact_read from(std::string bytes) {
    return [bytes = std::move(bytes), at = size_t(0)](void* buffer, size_t size) mutable {
        if (bytes.size() - at < size) {
            return false;
        }
        std::memcpy(buffer, bytes.data() + at, size);
        at += size;
        return true;
    };
}

std::string text_of(const received_item& item) {
    return {item.data.begin(), item.data.end()};
}

pic_struct header_of(vid_format format) {
    return {.version = PIC_VERSION, .cam = 3, .vid_format = format, .factor = 50, .width = 64, .height = 48};
}

TEST(packets, bring_pictures_as_they_were_sent) {
    const std::string sent = "picture data";
    std::string_view data = sent;
    std::string bytes = picture_packet_lead(header_of(PIC_MODE_H264_P), "Speed: 7\r\n", data);
    bytes.append(data) += packet(PACKET_XML, "<a/>");
    const exact_read read = from(bytes);
    received_item item;
    ASSERT_TRUE(read_packet(read, item));
    EXPECT_EQ(item.type, PACKET_PICTURE);
    EXPECT_EQ(item.header.cam, 3);
    EXPECT_EQ(item.header.vid_format, PIC_MODE_H264_P);
    EXPECT_EQ(item.text, "Speed: 7\r\n");
    EXPECT_EQ(text_of(item), sent);
    ASSERT_TRUE(read_packet(read, item));
    EXPECT_EQ(item.type, PACKET_XML);
    EXPECT_EQ(text_of(item), "<a/>");
    EXPECT_FALSE(read_packet(read, item));
}

TEST(packets, tell_by_bare_video_what_it_is) {
    const struct {
        std::string_view data;
        vid_format sent, read;
    } cases[] = {
        {{"\0\0\1\xB0\1\0\0\1\xB6\x10", 10}, PIC_MODE_GOV_I, PIC_MODE_MP4_I},
        {{"\0\0\1\xB6\x50", 5}, PIC_MODE_MP4_P, PIC_MODE_MP4_P},
        {{"\0\0\0\1\x67\x42\0\0\0\1\x68\x42\0\0\0\1\x65\x88", 18}, PIC_MODE_H264_I, PIC_MODE_H264_I},
        {{"\0\0\0\1\x41\x9A", 6}, PIC_MODE_H264_P, PIC_MODE_H264_P},
    };
    for (const auto& each : cases) {
        std::string_view data = each.data;
        const std::string lead = picture_packet_lead(header_of(each.sent), "", data, true);
        received_item item;
        ASSERT_TRUE(read_packet(from(lead + std::string(data)), item));
        EXPECT_EQ(item.header.vid_format, each.read);
        EXPECT_EQ(text_of(item), each.data);
    }
}

TEST(packets, bring_bare_jpeg_as_a_file) {
    const std::string scan = "scan\xFF\xD9";
    std::string_view data = scan;
    const std::string lead = picture_packet_lead(header_of(PIC_MODE_JPEG_422), "", data, true);
    received_item item;
    ASSERT_TRUE(read_packet(from(lead + std::string(data)), item));
    EXPECT_EQ(item.type, PACKET_JPEG);
    pic_struct header;
    EXPECT_GT(parse_jfif_header(item.data, header), 0);
    EXPECT_EQ(header.cam, 3);
    EXPECT_EQ(header.width, 64);
}

TEST(packets, believe_no_length_that_cannot_be) {
    received_item item;
    EXPECT_FALSE(read_packet(from(std::string("\x08\0\x7F\xFF\xFF\xFF", 6)), item)); // 2 GB
    EXPECT_FALSE(read_packet(from(std::string("\0\0\0\0\0\x10", 6)), item));         // ends before
    for (const size_t damaged : {size_t(0), offsetof(pic_struct, start_offset), offsetof(pic_struct, size)}) {
        std::string_view data = "data";
        std::string bytes = picture_packet_lead(header_of(PIC_MODE_MP4_I), "", data);
        bytes[6 + damaged] ^= 0x40;
        ASSERT_TRUE(read_packet(from(bytes.append(data)), item));
        EXPECT_TRUE(item.data.empty() && item.header.version == 0) << damaged;
    }
    ASSERT_TRUE(read_packet(from(std::string(6, '\0')), item)); // an empty one
    EXPECT_TRUE(item.data.empty());
}

} // namespace
