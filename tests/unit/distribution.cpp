#include "board/memory.h"
#include "pictures/buffqueue.h"
#include "pictures/imgrequest.h"
#include "pictures/picture.h"

#include <algorithm>
#include <cstring>
#include <gtest/gtest.h>
#include <list>
#include <utility>
#include <vector>

static std::vector<stream_request_record> requests;

int img_stream_request(const stream_request_record& request) { // in place of the streams
    requests.push_back(request);
    return 0;
}

namespace {

class Distribution : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        memory_map_fixed();
        imgrequest_init();
    }

    struct reader : picture_reader {
        reader(int camera, int size)
            : queue(buffqueue_create(size)), handle(imgrequest_attach(request(camera), *this)) {}
        ~reader() override {
            imgrequest_detach(handle);
            imgrequest_return_image_structures(queue);
            buffqueue_delete(queue);
        }
        static stream_request_record request(int camera) {
            stream_request_record wanted{};
            wanted.server_camera = wanted.source_camera = uint32_t(camera);
            return wanted;
        }
        bool take(IMG_STRUCT* img) override { return buffqueue_write(queue, img, int(img->total())) >= 0; }
        bool has_room() override { return buffqueue_has_room(queue); }
        void missed() override { ++lost; }
        int queue;
        int lost = 0;
        attachment* handle;
    };

    static IMG_STRUCT* send(int camera, uint32_t format = PIC_MODE_JPEG_411, size_t size = 100) {
        IMG_STRUCT* img = create_image_structure(sizeof(pic_struct) + size);
        img->pic->cam = camera;
        img->pic->vid_format = format;
        img->pic->size = int32_t(size);
        imgrequest_distribute_img_struct(camera_number(camera), 0, img);
        return img;
    }
};

} // namespace

TEST_F(Distribution, ReadersShareOnePictureAndTheLastOneFreesIt) {
    reader first(2, 5), second(2, 5), other(3, 5);
    IMG_STRUCT* img = send(2);
    EXPECT_EQ(2, img->usage);
    EXPECT_EQ(0, buffqueue_entries(other.queue));
    EXPECT_EQ(1, imgrequest_return_image_structures(first.queue));
    EXPECT_EQ(IMG_STRUCT_MAGIC, img->magic);
    EXPECT_EQ(1, imgrequest_return_image_structures(second.queue));
    EXPECT_EQ(0u, img->magic);
    EXPECT_EQ(0, imgrequest_release_image_structure(img)); // once too often
    EXPECT_EQ(0u, send(4)->magic);                         // nobody wants this one
}

TEST_F(Distribution, AfterALossAReaderGoesOnWithAKeyPictureThatItAsksForOnce) {
    reader slow(1, 2);
    const auto key_requests = [] {
        return std::ranges::count_if(std::exchange(requests, {}),
                                     [](const auto& request) { return request.flags & STREAM_RESTART; });
    };
    for (const uint32_t format : {PIC_MODE_H264_I, PIC_MODE_H264_P, PIC_MODE_H264_P, PIC_MODE_H264_P}) {
        send(1, format);
    }
    EXPECT_EQ(0, key_requests()); // as long as it couldn't take one
    EXPECT_EQ(2, imgrequest_return_image_structures(slow.queue));
    send(1, PIC_MODE_H264_P);
    send(1, PIC_MODE_H264_P);
    EXPECT_EQ(1, key_requests());
    EXPECT_EQ(4, slow.lost);
    send(1, PIC_MODE_H264_I);
    send(1, PIC_MODE_H264_P);
    EXPECT_EQ(2, imgrequest_return_image_structures(slow.queue));

    imgrequest_picture_lost(camera_number(1), 0);
    send(1, PIC_MODE_H264_P);
    EXPECT_EQ(0, buffqueue_entries(slow.queue));
    EXPECT_EQ(1, key_requests());
    EXPECT_EQ(6, slow.lost);

    send(1, PIC_MODE_H264_I);
    imgrequest_picture_missing(camera_number(1), 0);
    send(1, PIC_MODE_H264_P);
    EXPECT_EQ(1, buffqueue_entries(slow.queue));
    EXPECT_EQ(1, key_requests());
    EXPECT_EQ(6, slow.lost); // not by this reader
}

TEST_F(Distribution, WhoDoesNotReadLeavesMemoryForTheOthers) {
    constexpr size_t SIZE = 8 << 20;
    std::list<reader> stuck;
    for (int count = 0; count < 5; ++count) {
        stuck.emplace_back(5, 1000);
    }
    reader lively(6, 2);
    for (int count = 0; count < 100; ++count) {
        send(5, PIC_MODE_JPEG_411, SIZE);
        send(6, PIC_MODE_JPEG_411, SIZE);
        ASSERT_EQ(1, imgrequest_return_image_structures(lively.queue)) << count;
    }
    EXPECT_GT(buffqueue_entries(stuck.front().queue), 10);
}

TEST(BufferQueue, RefusesEverythingFromALossToTheNextRead) {
    const int queue = buffqueue_create(2);
    int items[4];
    EXPECT_EQ(7, buffqueue_write(queue, &items[0], 7));
    EXPECT_EQ(0, buffqueue_write(queue, &items[1], 0));
    EXPECT_EQ(BUFFQUEUE_FULL, buffqueue_write(queue, &items[2], 7));
    void* entry = nullptr;
    int flags = 0;
    EXPECT_EQ(7, buffqueue_read(queue, &entry, &flags));
    EXPECT_EQ(BUFFQUEUE_OVERFLOWED, flags);
    EXPECT_EQ(7, buffqueue_write(queue, &items[3], 7));
    EXPECT_EQ(0, buffqueue_read(queue, &entry, &flags));
    EXPECT_EQ(BUFFQUEUE_MARKER, flags);
    buffqueue_delete(queue);
    EXPECT_EQ(BUFFQUEUE_BAD_HANDLE, buffqueue_write(queue, &items[0], 7));
}

TEST(BufferQueue, CountsReservedSpaceAndHandsOutEachHandleOnce) {
    const int queue = buffqueue_create(10);
    int item;
    buffqueue_reserve_space(queue, 3);
    buffqueue_write(queue, &item, 1);
    buffqueue_write(queue, &item, 1);
    EXPECT_EQ(5, buffqueue_space_available(queue));
    buffqueue_write_reserved(queue, &item, 1);
    EXPECT_EQ(5, buffqueue_space_available(queue));
    buffqueue_entry entries[5];
    EXPECT_EQ(3, buffqueue_get_entries(queue, entries, 5));
    EXPECT_EQ(3, buffqueue_entries(queue));
    EXPECT_EQ(BUFFQUEUE_NO_MORE, buffqueue_get_entries(queue, entries, 0));

    std::vector<int> others;
    for (int count = 1; count < MAX_BUFFQUEUES; ++count) {
        others.push_back(buffqueue_create(1));
        ASSERT_GE(others.back(), 0);
    }
    EXPECT_EQ(BUFFQUEUE_NONE_FREE, buffqueue_create(1));
    others.push_back(queue);
    for (const int handle : others) {
        buffqueue_delete(handle);
    }
}

TEST(PictureHeader, IsSentBigEndianWithItsTextsAsTheyAre) {
    pic_struct header{};
    header.version = PIC_VERSION;
    header.frame_width = 0x1234;
    header.utc_offset = 60;
    std::copy_n("Gate", 5, header.title);
    const pic_struct before = header;
    pic_header_hton(&header);
    EXPECT_EQ(0x11DECADE, int32_t(header.version));
    EXPECT_EQ(0x3412, header.frame_width);
    EXPECT_EQ(60 << 24, header.utc_offset);
    EXPECT_STREQ("Gate", header.title);
    pic_header_ntoh(&header);
    EXPECT_EQ(0, std::memcmp(&before, &header, sizeof header));
}

TEST(PictureSize, IsKeptInItsLimits) {
    for (const auto& [wanted, kept] :
         {std::pair{31000, 30720}, {32768, 32768}, {100000, 100000}, {600000, 524288}}) {
        set_max_pic_size(wanted);
        EXPECT_EQ(kept, get_max_pic_size());
    }
}
