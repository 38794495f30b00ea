#include "peers/serving.h"
#include "alarms/vmdalarms.h"
#include "board/chips/clock.h"
#include "board/memory.h"
#include "peers/blocks.h"
#include "pictures/imgrequest.h"
#include "streams/datamessage.h"

#include <cstring>
#include <gtest/gtest.h>
#include <map>
#include <numeric>
#include <set>

namespace {

using namespace std::chrono_literals;

constexpr uint32_t CAMERAS = 8;
constexpr auto INTERVAL = 40ms;

// The cameras' streams, and which of them has to begin anew
std::map<std::pair<uint32_t, uint32_t>, bool> streams;

// As much leaves in each moment as it carries.
class simulated_line : public peer_line {
  public:
    explicit simulated_line(size_t speed) : speed(speed) {} // bytes a second

    size_t kept() override { return given - left; }
    line_load load() override { return {given - left, left}; }
    void send(std::shared_ptr<const push_message> block, bool is_watched) override {
        given += std::accumulate(block->pieces.begin(), block->pieces.end(), block->header.size(),
                                 [](size_t sum, std::string_view piece) { return sum + piece.size(); });
        ++(is_watched ? watched : recorded);
        pic_struct picture;
        std::memcpy(&picture, &block->header[sizeof(block_head) + sizeof(data_message)], sizeof picture);
        (is_watched ? watched_alarms : recorded_alarms) +=
            (picture.flags & PIC_RECORD_MODE) == RECORDED_ALARM;
    }
    void pass(std::chrono::milliseconds time) {
        left = std::min(given, left + speed * size_t(time.count()) / 1000);
    }

    int watched = 0, recorded = 0, watched_alarms = 0, recorded_alarms = 0;

  private:
    const size_t speed;
    size_t given = 0, left = 0;
};

void deliver(uint32_t camera, uint32_t stream, bool is_key, size_t size) {
    IMG_STRUCT* img = create_image_structure(sizeof(pic_struct) + size);
    img->pic->cam = int32_t(camera);
    img->pic->vid_format = is_key ? PIC_MODE_H264_I : PIC_MODE_H264_P;
    img->pic->size = int32_t(size);
    imgrequest_distribute_img_struct(camera_number(int(camera)), int(stream), img);
}

// Cameras deliver at the same moments, their large pictures too.
void run_cameras(simulated_line& line, std::chrono::seconds time) {
    for (int moment = 0; moment < time / INTERVAL; ++moment) {
        for (auto& [stream, is_asked] : streams) {
            const bool is_key = std::exchange(is_asked, false) || moment % 25 == 0;
            deliver(stream.first, stream.second, is_key, is_key ? 50'000 : 4'000);
        }
        line.pass(INTERVAL);
        time_pass(INTERVAL);
    }
}

void ask(uint32_t stream) {
    for (uint32_t camera = 1; camera <= CAMERAS; ++camera) {
        stream_request_record request{};
        request.server_camera = request.source_camera = camera;
        request.stream = stream;
        request.state = STREAM_OPEN;
        serving_request(peer_transport::tcp, request);
    }
}

} // namespace

int img_stream_request(const stream_request_record& request) { // in place of the cameras
    const std::pair stream(request.source_camera, request.stream);
    if (request.state == STREAM_CLOSE) {
        streams.erase(stream);
    } else {
        streams[stream] = true;
    }
    return 0;
}

mask64 cameras_in_alarm() {
    return mask64::first(1);
}

TEST(Serving, WhoWatchesGetsWhatRecordingsLeaveFree) {
    kernel::make_time_movable();
    memory_map_fixed();
    imgrequest_init();
    constexpr auto TIME = 20s;
    constexpr int ALL = int(CAMERAS) * int(TIME / INTERVAL);
    const struct {
        size_t speed; // bytes a second; a camera sends 150'000
        bool records;
        int least, most; // pictures for those who watch, of 100
    } rows[] = {{125'000'000, false, 98, 100}, {12'500'000, true, 98, 100}, {1'500'000, true, 5, 50}};
    for (const auto& row : rows) {
        simulated_line line(row.speed);
        serving_begin(peer_transport::tcp, line);
        ask(STREAM_HI);
        if (row.records) {
            ask(STREAM_RECORD);
        }
        run_cameras(line, TIME);
        EXPECT_EQ(row.records ? ALL : 0, line.recorded) << row.speed;
        EXPECT_GE(line.watched * 100, row.least * ALL) << row.speed;
        EXPECT_LE(line.watched * 100, row.most * ALL) << row.speed;
        EXPECT_GT(line.watched_alarms, 0);  // by which monitors know it,
        EXPECT_EQ(line.recorded_alarms, 0); // while each unit says itself why it records
        serving_end(peer_transport::tcp);
    }
}
