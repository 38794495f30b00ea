// Cameras that say anything but what they should.

#include "base/bytes.h"
#include "board/media/camera_source.h"
#include "board/media/lateness.h"
#include "board/sockets.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <thread>

using namespace std::string_literals;

namespace {

struct patient_host : source_host {
    bool wait_until(source_clock::time_point time) override {
        std::this_thread::sleep_until(time);
        return true;
    }
    bool stopped() const override { return leaves; }
    bool wanted() const override { return true; }
    void set_fault(const std::string& why) override { fault = why; }
    std::string fault;
    bool leaves = false;
};

std::string packet(const std::string& payload, uint8_t first = 0x80, uint8_t second = 96 | 0x80) {
    std::string rtp = {char(first), char(second), 0, 1, 0, 0, 0, 1, 0, 0, 0, 1};
    rtp += payload;
    uint8_t size[2];
    store_be(size, uint16_t(rtp.size()));
    return "$\0"s + char(size[0]) + char(size[1]) + rtp;
}

// Sends one answer for each request, and closes the connection after the last one.
void serve(int listener, const std::vector<std::string>& answers) {
    ip_endpoint peer;
    int client = -1;
    while (client < 0) {
        host_socket_wait_for_clients(listener);
        client = host_socket_accept(listener, peer);
    }
    for (const std::string& answer : answers) {
        std::string request;
        char buffer[1000];
        while (!request.ends_with("\r\n\r\n")) {
            host_socket_wait(client, SOCKET_READ | SOCKET_GONE, 1000);
            const ssize_t size = host_socket_receive(client, buffer, sizeof buffer);
            if (size == 0) {
                break;
            }
            request.append(buffer, size_t(std::max<ssize_t>(size, 0)));
        }
        for (std::string_view rest = answer; !rest.empty();) {
            if (host_socket_wait(client, SOCKET_WRITE | SOCKET_GONE, -1) != SOCKET_WRITE) {
                break;
            }
            rest.remove_prefix(size_t(std::max<ssize_t>(host_socket_send(client, std::span(&rest, 1)), 0)));
        }
    }
    host_socket_close(client);
}

// What becomes of a camera with these answers: the fault that was told. Who leaves does so when it plays.
std::string watch(std::vector<std::string> answers, bool leaves = false) {
    const int listener = host_socket_listen({0x7F000001, 0}, 1);
    ip_endpoint place;
    host_socket_local(listener, place);
    std::thread camera([&] { serve(listener, answers); });
    patient_host host;
    bool other = false;
    auto source =
        open_rtsp_source("rtsp://op:secret@127.0.0.1:" + std::to_string(place.port) + "/a", host, other);
    host.leaves = leaves;
    frame_view frame;
    while (source && source->next(host, frame)) {
    }
    source.reset(); // which ends the connection, whatever is still sent
    camera.join();
    host_socket_close(listener);
    return other ? "another kind" : host.fault;
}

const std::string OK = "RTSP/1.0 200 OK\r\nCSeq: 1\r\n\r\n";

std::string challenge(const std::string& nonce, const std::string& algorithm = "MD5") {
    return "RTSP/1.0 401 Unauthorized\r\nWWW-Authenticate: Digest realm=\"gate\", nonce=\"" + nonce +
           "\", algorithm=" + algorithm + "\r\n\r\n";
}

std::string description(const std::string& media) {
    return "RTSP/1.0 200 OK\r\nContent-Length: " + std::to_string(media.size()) + "\r\n\r\n" + media;
}

// A camera whose line breaks for three seconds, 20 seconds after its first picture
struct broken_line {
    const char* name;
    double most_wrong;     // seconds
    double speed = 10;     // of the line: how many times what the pictures need
    int key_size = 10;     // of each 50th picture: how many others
    double interval = .04; // of the pictures, in seconds
    double clock = 1;      // how many seconds the camera counts in one
    double jump = 0;       // of its clock a second after the break, in seconds
    double backlog = 0;    // of pictures when it is asked, in seconds
};

// The largest difference between how late a picture was and what is said of it, once the line was free for a
// moment. Without time stamps that tell it, none is to count as late.
double most_wrong(const broken_line& line) {
    constexpr double BREAK = 20, MENDED = 23;
    const double small = line.interval / line.speed * 50 / (49 + line.key_size);
    lateness said;
    double wrong = 0, arrival = line.backlog, last_stamp = 0;
    bool can_be_known = false;
    for (int i = 0; i * line.interval < 60; ++i) {
        const double taken = i * line.interval;
        const double begun = std::max(taken, arrival);
        can_be_known = line.clock > 0 && (can_be_known || begun == taken);
        arrival = begun + small * (i % 50 == 0 ? line.key_size : 1);
        arrival += arrival > BREAK && begun < MENDED ? MENDED - begun : 0;
        const double stamp = taken * line.clock + (taken > MENDED + 1 ? line.jump : 0);
        const auto in_time = [](double seconds) {
            return std::chrono::duration_cast<lateness::duration>(std::chrono::duration<double>(seconds));
        };
        const std::chrono::duration<double> late =
            said.of_next(source_clock::time_point(in_time(1000 + arrival)), in_time(stamp - last_stamp));
        wrong = std::max(wrong, std::abs(late.count() - (can_be_known ? arrival - taken : 0)));
        last_stamp = stamp;
    }
    return wrong;
}

} // namespace

TEST(RtspCamera, SenselessAnswersAreFaults) {
    const std::string senseless = "the camera's answer makes no sense";
    const std::string ended = "the camera has ended the connection";
    const std::string header_line = "a: " + std::string(40'000, 'x') + "\r\n";
    const std::string video =
        "m=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=fmtp:96 sprop-parameter-sets=%%%,,=;";
    std::string early; // pictures before the answer, which may never come
    for (int i = 0; i < 80; ++i) {
        early += packet(std::string(65'000, 'x'));
    }
    for (const auto& [answers, fault] : std::vector<std::pair<std::vector<std::string>, std::string>>{
             {{""}, ended},
             {{"\r\n\r\n"}, senseless},
             {{"RTSP/1.0 200 OK\r\nContent-Length: 999999\r\n\r\n"}, senseless},
             {{"RTSP/1.0 200 OK\r\n" + header_line + header_line + "\r\n"}, senseless}, // it may never end
             {{"RTSP/1.0 404 Not Found\r\n\r\n"}, "the camera doesn't know the address"},
             {{"RTSP/1.0 401 Unauthorized\r\n\r\n"}, "the log-in is refused"}, // nor says how to log in
             {{challenge("1", "SHA-256")}, "the log-in is refused"},
             {{challenge("1"), challenge("2")}, "the log-in is refused"},
             {{challenge("1"), description(video), challenge("2"), "RTSP/1.0 454 Session Not Found\r\n\r\n"},
              "the camera refuses with error 454"}, // each holds for one request
             {{challenge("1"), description(video), OK, OK + challenge("2"), challenge("3")}, ended},
             {{description("m=audio 0 RTP/AVP 0\r\na=rtpmap")}, "another kind"},
             {{description("m=video\na=rtpmap:\na=fmtp:\na=control:")}, "another kind"},
             {{description(video), "RTSP/1.0 461 Unsupported Transport\r\n\r\n"}, "another kind"},
             {{description(video), OK, "RTSP/1.0 454 Session Not Found\r\n\r\n"},
              "the camera refuses with error 454"},
             {{description(video), OK, early + OK}, senseless},
             {{description(video), OK, OK + "$\0\0\0$\0\0\1x$\1\xFF\xFF"s}, ended},
             {{description(video), OK,
               OK + packet("") + packet("\x18") + packet("\x18\xFF\xFF\1") + packet("\x7C") +
                   packet("\x7C\x85") + packet("\x7C\x45rest") + packet("\x65\0\0\0\0"s) +
                   packet("x", '\x9F') + packet("x", '\xB0') + packet("\xFF", '\xA0') + "noise"},
              ended},
         }) {
        EXPECT_EQ(fault, watch(answers)) << answers.back().substr(0, 1000);
    }
}

TEST(RtspCamera, GivesNoMorePicturesThanCamerasHave) {
    std::string pictures;
    for (int i = 0; i < 125; ++i) {
        pictures += packet("x");
    }
    const auto begun = source_clock::now();
    watch({description("m=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n"), OK, OK + pictures});
    EXPECT_GT(source_clock::now() - begun, std::chrono::milliseconds(900));
}

TEST(RtspCamera, IsLeftAtOnceThoughItNeverPauses) {
    const std::string video = description("m=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\n");
    const std::string pictures = packet("x") + packet("x") + OK;
    EXPECT_EQ(watch({video, OK, OK + pictures}, true), ""); // it would hear how all that ends
}

// Only so are they recorded with their own time.
TEST(RtspCamera, TellsHowOldPicturesAreThatABreakHeldBack) {
    struct : patient_host {
        bool wait_until(source_clock::time_point time) override {
            return patient_host::wait_until(++pictures == 6 ? time + std::chrono::milliseconds(1500) : time);
        }
        int pictures = 0;
    } host;
    const std::string gray = "\x65\x88\x84\x04\xBC\x98\xA0\0 /\x80"s; // 16 pixels wide and high
    std::string pictures;
    for (uint32_t i = 0; i < 20; ++i) {
        std::string one = packet(gray);
        store_be(reinterpret_cast<uint8_t*>(&one[8]), i * 27'000); // 300 ms
        pictures += one;
    }
    const int listener = host_socket_listen({0x7F000001, 0}, 1);
    ip_endpoint place;
    host_socket_local(listener, place);
    std::thread camera([&] {
        serve(listener, {description("m=video 0 RTP/AVP 96\r\na=rtpmap:96 H264/90000\r\na=fmtp:96 "
                                     "sprop-parameter-sets=Z0LACtkewEQAAAMABAAAAwDKPEiZIA==,aMuDyyA=\r\n"),
                         OK, OK + pictures});
    });
    bool other = false;
    auto source = open_rtsp_source("rtsp://127.0.0.1:" + std::to_string(place.port) + "/", host, other);
    std::vector<int64_t> ages;
    for (frame_view frame; source && source->next(host, frame);) {
        ages.push_back(std::chrono::duration_cast<std::chrono::milliseconds>(source->age()).count());
    }
    source.reset();
    camera.join();
    host_socket_close(listener);
    const auto first = std::ranges::find_if(ages, [](int64_t age) { return age > 0; });
    ASSERT_GT(ages.end() - first, 8);
    EXPECT_GE(first[0], 1200);
    EXPECT_GE(first[1], 900);
    EXPECT_LT(first[1], first[0]);
    EXPECT_EQ(ages.back(), 0);
}

TEST(RtspCamera, PicturesAreAsLateAsTheLineMadeThem) {
    for (const broken_line& line : std::initializer_list<broken_line>{
             {.name = "a fast line", .most_wrong = .1},
             {.name = "a line that is hardly fast enough", .most_wrong = .4, .speed = 1.2},
             {.name = "key pictures that need longer than until the next", .most_wrong = .3, .speed = 1.6},
             {.name = "pictures of one size", .most_wrong = .1, .speed = 1.6, .key_size = 1},
             {.name = "a picture a second", .most_wrong = .2, .key_size = 1, .interval = 1},
             {.name = "a slow clock", .most_wrong = .4, .speed = 1.6, .clock = .97},
             {.name = "a fast clock", .most_wrong = .4, .speed = 1.6, .clock = 1.03},
             {.name = "a clock that stands still", .most_wrong = 0, .clock = 0},
             {.name = "a clock that is put back", .most_wrong = .1, .jump = -1000},
             {.name = "a clock that is put ahead", .most_wrong = .1, .jump = 1000},
             {.name = "a beginning in the middle of a backlog", .most_wrong = .3, .speed = 1.6, .backlog = 3},
         }) {
        EXPECT_LE(most_wrong(line), line.most_wrong) << line.name;
    }
}
