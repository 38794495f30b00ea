#include "reports/arc.h"

#include "../patience.h"
#include "board/chips/clock.h"
#include "board/kernel.h"
#include "board/options.h"
#include "fs/fileapi.h"
#include "fs/paths.h"
#include "fs/smallfs.h"
#include "fs/wholefile.h"
#include "hub/hooks.h"
#include "hub/sysvar.h"
#include "memory_disk.h"
#include "net/socket.h"
#include "reports/mailqueue.h"
#include "sysvars/shared.h"
#include "video/cameras.h"

#include <atomic>
#include <gtest/gtest.h>
#include <regex>

namespace {

using namespace std::chrono_literals;

constexpr char REPORTS[] = "/datadrive/unsent/reports.dat";

std::shared_ptr<memory_disk> data_disk;

void mount_data_drive() {
    data_disk = mount_memory_disk(16 << 20, "/mdd0");
    ASSERT_TRUE(data_disk);
    fs_filesys_register(update_file_system());
    ASSERT_EQ(sys::mount("", "/SAFE_UPD", "UPDATE_FS"), 0);
    fs_set_logname("/datadrive", "/mdd0");
    ASSERT_EQ(fs_mktree(REPORTS), 0);
}

// A receiving centre, which tests answer by hand
class ReceivingCentre : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        kernel::make_time_movable();
        listener = host_socket_listen({0x7F000001, 0}, 8);
        ip_endpoint own;
        host_socket_local(listener, own);
        options.port_offset = own.port - 23;
        init_safe_sysvars();
        cameras_init();
        arc_init();
        set("features", "32");
        set("alarm_profile0", "ether");
        restart();
    }

    // The last run has left two reports of a camera, and a third one comes before they are read.
    static void restart() {
        mount_data_drive();
        constexpr char LEFT[] = "2 7 2 1000 The oldest\r\n\0damaged\0"
                                "2 7 2 2000 A later one\r\n\0";
        ASSERT_TRUE(write_whole_file(REPORTS, {LEFT, sizeof LEFT - 1}));
        set("alarm_reporting", "2");
        arc_report_camera(camera_number(7), camera_state::restored);
        arc_start();
    }
    void SetUp() override { set("alarm_reporting", "17"); }
    void TearDown() override { set("alarm_host0", ""); }

    static void set(const std::string& name, const char* value) {
        EXPECT_EQ(set_sysvar(name.c_str(), value), 0) << name;
    }

    static std::string take_report() {
        ip_endpoint peer;
        const int connection = socket_accept(listener, peer, int(1000 * PATIENCE.count()));
        std::string report;
        char buffer[512];
        for (ssize_t size; (size = socket_receive(connection, buffer, sizeof buffer, 10000)) > 0;) {
            report.append(buffer, size_t(size));
        }
        socket_close(connection);
        return report;
    }

    static void hang_up() {
        ip_endpoint peer;
        socket_close(socket_accept(listener, peer, int(1000 * PATIENCE.count())));
    }

    static arc_zone_alarm door() {
        arc_zone_alarm alarm;
        alarm.zone = 1;
        alarm.title = "Door";
        alarm.camera = 1;
        alarm.cameras = mask64(5, 0);
        alarm.source = 65;
        return alarm;
    }

    static inline int listener = -1;
};

} // namespace

TEST_F(ReceivingCentre, reads_all_about_an_alarm) {
    set("alarm_host0", "127.0.0.1");
    arc_set_site_status("System Unset at 07:00:00 on 01-02-2026");
    arc_report_zone(door());
    const std::string time = "\\d\\d:\\d\\d:\\d\\d on \\d\\d-\\d\\d-\\d{4}\r\n";
    const std::regex expected("Site-Id: .*\r\nArc-ID: .*\r\n"
                              "System-Status: System Unset at 07:00:00 on 01-02-2026\r\n"
                              "Local-IP: [\\d.]+\r\n"
                              "Activating-Channel: 1\r\nActivating-Detector: 65\r\nResponse-Images: 1,1,3\r\n"
                              "Response-Area: Door\r\nResponse-Level: YELLOW\r\n"
                              "Rec-Index: " +
                              time + "Alarm-Time: " + time);
    const std::string report = take_report();
    EXPECT_TRUE(std::regex_match(report, expected)) << report;
}

TEST_F(ReceivingCentre, that_hangs_up_is_told_again) {
    set("alarm_host0", "127.0.0.1");
    arc_report_motion(camera_number(3));
    hang_up();
    while (!socket_readable(listener, 20)) {
        EXPECT_TRUE(time_pass(5s));
    }
    const std::string report = take_report();
    EXPECT_NE(report.find("Activating-Channel: 3\r\n"), std::string::npos) << report;
    EXPECT_NE(report.find("Response-Area: VMD Camera 3\r\n"), std::string::npos) << report;
}

TEST_F(ReceivingCentre, that_cannot_be_reached_is_a_fault_until_the_second_one_knows) {
    static std::atomic<bool> is_fault = false;
    arc_failing.listen([](bool now) { is_fault = now; });
    set("dial_retry_count", "1");
    set("alarm_host0", "127.0.0.2"); // where nobody listens
    set("alarm_host1", "127.0.0.1");
    arc_report_motion(camera_number(4));
    EXPECT_TRUE(becomes_true([] { return is_fault.load(); }));
    EXPECT_TRUE(becomes_true([] { return time_pass(30min) && socket_readable(listener, 20); }));
    EXPECT_NE(take_report().find("Activating-Channel: 4\r\n"), std::string::npos);
    EXPECT_TRUE(becomes_true([] { return !is_fault; }));
    set("dial_retry_count", "10");
    set("alarm_host1", "");
}

TEST_F(ReceivingCentre, hears_of_the_first_and_the_last_alarm_of_a_zone) {
    for (const uint32_t source : {1, 2, 3}) {
        arc_zone_alarm alarm = door();
        alarm.source = source;
        arc_report_zone(alarm);
    }
    arc_report_detector(2, detector_fault::open_circuit); // of which nobody wants to hear
    set("alarm_host0", "127.0.0.1");
    EXPECT_NE(take_report().find("Activating-Detector: 1\r\n"), std::string::npos);
    EXPECT_NE(take_report().find("Activating-Detector: 3\r\n"), std::string::npos);
}

TEST_F(ReceivingCentre, hears_what_the_last_run_has_left_before_the_latest) {
    std::string left;
    EXPECT_TRUE(
        becomes_true([&] { return read_whole_file(REPORTS, left) && left.find("restored") != left.npos; }));
    set("alarm_reporting", "18");
    set("alarm_host0", "127.0.0.1");
    const std::string first = take_report();
    EXPECT_NE(first.find("The oldest\r\nAlarm-Time: "), std::string::npos) << first;
    const std::string last = take_report();
    EXPECT_NE(last.find("Camera 7 restored"), std::string::npos) << last;
    EXPECT_TRUE(
        becomes_true([&] { return read_whole_file(REPORTS, left) && left.find("Camera") == left.npos; }));
}

TEST_F(ReceivingCentre, hears_of_what_a_drive_refused_once_but_not_of_an_earlier_owner) {
    const auto is_kept = [] {
        std::string left;
        return read_whole_file(REPORTS, left) && left.find("VMD Camera 5") != left.npos;
    };
    data_disk->writes_left = 0;
    arc_report_motion(camera_number(5));
    EXPECT_TRUE(becomes_true([] { return data_disk->writes_left < 0; }));
    EXPECT_TRUE(becomes_true([&] { return time_pass(1s) && is_kept(); }));
    // Without that drive they go elsewhere, and later ones too though it is back: only one file counts.
    constexpr const char* SPARE = "/nvd0/unsent/reports.dat";
    ASSERT_EQ(sys::mkdir("/mdd0/flash"), 0);
    fs_set_logname("/nvd0", "/mdd0/flash");
    fs_set_logname("/datadrive", "/away");
    for (const int camera : {6, 8}) {
        arc_report_motion(camera_number(camera));
        EXPECT_TRUE(becomes_true([&] {
            std::string left;
            return read_whole_file(SPARE, left) &&
                   left.find("VMD Camera " + std::to_string(camera)) != left.npos;
        }));
        fs_set_logname("/datadrive", "/mdd0");
    }
    factory_reset.tell();
    EXPECT_FALSE(is_kept());
    EXPECT_NE(sys::access(SPARE, 0), 0);
}

class WaitingMails : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        kernel::make_time_movable();
        queue.start([] {});
    }
    void TearDown() override { factory_reset.tell(); }

    static void add(const std::string& id, const std::string& cause = "") {
        queue.add({.message = {.subject = "Door", .text = "", .message_id = id, .cause = cause}});
    }
    static waiting_mail take() {
        const auto taken = queue.take(mail_step::sending);
        EXPECT_TRUE(taken);
        return taken.value_or(waiting_mail());
    }

    static inline mail_queue& queue = *new mail_queue;
};

TEST_F(WaitingMails, come_again_ever_later_once_the_network_has_had_its_time) {
    const auto minutes_left = [] {
        return std::chrono::round<std::chrono::minutes>(queue.pause(mail_step::sending)).count();
    };
    add("1", "door");
    for (const int minutes : {1, 1, 1, 5, 15, 30, 30}) {
        queue.put_off(take());
        EXPECT_EQ(minutes_left(), minutes);
        EXPECT_TRUE(time_pass(queue.pause(mail_step::sending)));
    }
    queue.put_off(take());
    add("2", "door"); // a new alarm, of which nobody knows
    EXPECT_EQ(minutes_left(), 1);
}

TEST_F(WaitingMails, of_one_cause_are_one_that_counts_the_others) {
    add("1", "door");
    const waiting_mail on_its_way = take();
    add("2", "door");
    add("3", "door");
    add("4", "safe");
    const waiting_mail next = take();
    EXPECT_EQ(next.message.message_id, "2");
    EXPECT_EQ(next.message.more, 1);
    EXPECT_EQ(take().message.message_id, "4");
    queue.end(next);
    add("5", "door");
    queue.give_back(on_its_way);
    const waiting_mail first = take();
    EXPECT_EQ(first.message.message_id, "1");
    EXPECT_EQ(first.message.more, 1);
    EXPECT_FALSE(queue.take(mail_step::sending));
}

TEST_F(WaitingMails, are_forgotten_with_the_owner) {
    add("1");
    add("2");
    const waiting_mail on_its_way = take();
    factory_reset.tell();
    queue.put_off(on_its_way);
    EXPECT_FALSE(queue.take(mail_step::sending));
}

TEST(Mail, recipients_have_their_own_name_or_that_of_the_one_before) {
    const std::vector<mail_person> expected = {{"a@x.org", "Al"}, {"b@x.org", "Al"}, {"c@x.org", "Cy"}};
    EXPECT_EQ(mail_recipients("a@x.org; b@x.org;c@x.org;", "Al;;Cy"), expected);
    EXPECT_TRUE(mail_recipients(" ;", "Al").empty());
    std::string many;
    for (int i = 0; i < 30; ++i) {
        many += "a@x.org;";
    }
    EXPECT_EQ(mail_recipients(many, "").size(), 20u);
}

TEST(Mail, tells_how_its_text_is_sent) {
    const std::string as_it_is = "Content-Transfer-Encoding: 8bit\r\n";
    mail_content mail;
    mail.html = "Gate";
    EXPECT_EQ(mail_compose(mail).text.find(as_it_is), std::string::npos);
    mail.html = "H\xC3\xB6henhof";
    EXPECT_NE(mail_compose(mail).text.find(as_it_is), std::string::npos);
    mail.attachment = "/datadrive/picture.jpg";
    const std::string text = mail_compose(mail).text;
    EXPECT_NE(text.find(as_it_is), text.rfind(as_it_is)); // of the whole, and of its part
}

TEST(Mail, headers_hold_no_further_lines) {
    mail_content mail;
    mail.to = {"a@x.org\r\nBcc: b@x.org", ""};
    mail.subject = "Door\nX-Other: 1";
    const std::string text = mail_compose(mail).text;
    EXPECT_NE(text.find("Subject: DoorX-Other: 1\r\n"), std::string::npos);
    EXPECT_EQ(text.find("\nBcc"), std::string::npos);
}
