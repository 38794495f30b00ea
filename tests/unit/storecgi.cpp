// What the web functions of the store tell, and to whom.

#include "store/storecgi.h"
#include "hub/cgi.h"
#include "storetest.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

namespace {

// The answer without its head
std::string ask(const char* name, const std::vector<std::string_view>& pieces,
                mask64 cameras = mask64(~uint64_t(0))) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    web_client client;
    client.replay_cameras = cameras;
    client.sees_all = cameras == ~mask64();
    {
        const cgi_row& row = *web_cgi_find(name);
        web_answer to(ends[0], client, true);
        const int status = row.function(to, web_values(row.asked, pieces));
        close(ends[0]);
        if (status != 200) {
            close(ends[1]);
            return std::to_string(status);
        }
    }
    std::string text(65536, 0);
    text.resize(size_t(std::max<ssize_t>(recv(ends[1], text.data(), text.size(), MSG_WAITALL), 0)));
    close(ends[1]);
    return text;
}

class store_cgi : public store_test {
  public:
    static void SetUpTestSuite() {
        store_test::SetUpTestSuite();
        storecgi_init();
    }
};

TEST_F(store_cgi, shows_each_user_what_is_recorded_of_his_cameras) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    write_picture(control, 1, START);
    fs_move_to_next_write_partition(control);
    write_picture(control, 2, START + 1250);
    write_picture(control, 33, START + 2000);
    close();
    const mask64 second = mask64(2, 0);
    const std::string first_line =
        "DIR00000/VID00000.PAR, 1700000000, 1700000000, 0, 1, 0x0000000000000001, \n";
    const std::string start = "DIR00000/VID00001.PAR, 1700000001, 1700000002, 0, 2, ";

    EXPECT_EQ(ask("vparts.cgi", {"format=csv"}), first_line + start + "0x0000000100000002, \n");
    EXPECT_EQ(ask("vparts.cgi", {"format=csv", "listlength=1"}), first_line);
    EXPECT_EQ(ask("vparts.cgi", {"format=csv", "time=1700000002"}), start + "0x0000000100000002, \n");
    EXPECT_EQ(ask("vparts.cgi", {"format=csv", "domain=secondary"}), "");
    EXPECT_EQ(ask("vparts.cgi", {"format=csv"}, second), start + "0x0000000000000002, \n");
    const std::string script = ask("vparts.cgi", {"pathstyle=long"}, second);
    EXPECT_NE(
        script.find(
            "\tthis[1] = new partition_data_entry(\"/hdd0/video\", \"DIR00000/VID00001.PAR\", 1700000001, "
            "1700000002, 0, 2, 0x0000000000000002, \"\" );\r\n\tthis.length = 1;\r\n"),
        script.npos)
        << script;

    EXPECT_EQ(ask("vindex.cgi", {"fileno=1"}),
              "0, 2, 0x00, 1700000001, 250, 512\n1, 33, 0x00, 1700000002, 0, 5120\n");
    EXPECT_EQ(ask("vindex.cgi", {"fileno=1"}, second), "0, 2, 0x00, 1700000001, 250, 512\n");
    EXPECT_EQ(ask("vindex.cgi", {"fileno=99"}), "");
    EXPECT_EQ(ask("vindex.cgi", {"realm=32"}), "404");
    EXPECT_EQ(ask("vrealms.cgi", {}).substr(0, 24), "0, DT0, /hdd0/video, 14\n");

    EXPECT_EQ(ask("vparts.cgi", {"mode=protect", "expiry=-1"}, second), "403"); // there are others in them
    EXPECT_EQ(ask("vparts.cgi", {"mode=reinitialise"}, second), "403");
    EXPECT_EQ(ask("vparts.cgi", {"mode=protect", "expiry=-1"}), "503"); // none may be protected
    max_prot_part_percent = 20;
    EXPECT_EQ(ask("vparts.cgi", {"mode=protect", "expiry=-1", "range=1700000000"}),
              "Image protection in progress<br><br>");
    EXPECT_EQ(ask("partition_info.cgi", {}), "14, 14, 2, 1, 0, 1700000000\n\n");
    max_prot_part_percent = 0;
}

TEST_F(store_cgi, protects_also_the_key_picture_in_front) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    max_prot_part_percent = 20;
    open();
    int64_t clock = START;
    for (const uint32_t format : {PIC_MODE_H264_I, PIC_MODE_H264_P}) {
        const pic_struct header = picture_header(1, clock += 1000, 4000, format);
        ASSERT_EQ(fs_write_pic(control, header, picture_data(header)), WRITE_STORED);
        fs_move_to_next_write_partition(control);
    }
    close();
    ask("vparts.cgi", {"mode=protect", "expiry=-1", "time=1700000002", "range=0"});
    const std::string list = ask("vparts.cgi", {"format=csv"});
    EXPECT_NE(list.find("1700000001, 1700000001, 2147483647"), list.npos) << list;
    EXPECT_NE(list.find("1700000002, 1700000002, 2147483647"), list.npos) << list;
    max_prot_part_percent = 0;
}

TEST_F(store_cgi, marks_recordings_so_that_a_change_shows) {
    record_on(std::make_shared<memory_disk>(8 * MIB));
    open();
    write_picture(control, 1, START);
    write_picture(control, 1, START + 1000);
    close();
    const auto mark = [](const char* step) {
        return ask("vparts.cgi", {"format=csv", "watermark=true", step});
    };
    const std::string whole = mark("wmarkstep=1"), first = mark("wmarkstep=2");
    EXPECT_GT(whole.size(), 64u);
    EXPECT_NE(whole, first);
    const std::string path = "/hdd0/video/DIR00000/VID00000.PAR";
    const int file = sys::open(path.c_str(), sys::open_write);
    sys::lseek(file, 512 + 5120 + 2000, SEEK_SET); // in the second picture
    sys::write(file, "changed", 7);
    sys::close(file);
    EXPECT_NE(mark("wmarkstep=1"), whole);
    EXPECT_EQ(mark("wmarkstep=2"), first);
}

} // namespace
