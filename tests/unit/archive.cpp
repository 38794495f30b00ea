// Recordings on their way out: what is copied, when it counts as archived, and what the recorder keeps for
// it.

#include "../patience.h"
#include "archive/archiver.h"
#include "archive/archivesettings.h"
#include "archive/automatic.h"
#include "archive/copying.h"
#include "archive/filetree.h"
#include "archive/partitioncopy.h"
#include "archive/recordings.h"
#include "base/format.h"
#include "board/chips/clock.h"
#include "commands/filecommands.h"
#include "fs/descriptor.h"
#include "os/clock.h"
#include "recorded.h"
#include "store/protection.h"
#include "store/rotation.h"
#include "storetest.h"

#include <gtest/gtest.h>

#include <climits>
#include <functional>
#include <map>

namespace {

using namespace std::chrono_literals;

class archiving : public store_test {
  protected:
    static void take_away(const used_disk& disk) {
        fs_device_remove(disk.device.c_str());
        sys::umount(disk.mount.c_str());
    }
    static void bring_back(const used_disk& disk) {
        insert(disk.device.c_str(), disk.mount.c_str(), disk.disk, false);
        EXPECT_TRUE(becomes_true(fs_has_all_drives));
    }
    // Of cameras 1 to 3 in turn, five a second
    void record(int pictures) {
        for (int i = 0; i < pictures; ++i, clock += 200) {
            timerfn_set_clock(clock);
            ASSERT_EQ(write_picture(control, i % 3 + 1, clock, 40'000), WRITE_STORED) << i;
        }
    }
    int64_t clock = START;
};

std::vector<stored_partition> recordings() {
    return fs_partitions_between(domain_selector::any, 0, INT32_MAX);
}

// All blocks of a partition, and what else it holds
std::vector<std::string> contents_of(const std::string& path) {
    std::vector<std::string> found;
    partition_reader partition;
    EXPECT_EQ(partition.open(path), 0) << path;
    for (int i = 0; i < partition.entries(); ++i) {
        index_info info;
        std::vector<uint8_t> block;
        EXPECT_TRUE(partition.get_index_info(i, info));
        EXPECT_EQ(partition.read_block(info, block), 0);
        found.emplace_back(block.begin(), block.end());
    }
    for (const section_type type : {SECTION_TEXT, SECTION_DATABASE, SECTION_XML}) {
        EXPECT_EQ(partition.read_content(type, found.emplace_back()), 0);
    }
    return found;
}

TEST_F(archiving, copies_end_where_the_recording_ends) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    fs_set_camera_xml(domain_selector::any, "<camera/>");
    open();
    record(600); // goes round: the next one lies over an older one
    close();
    clock += 4'000'000; // and begins a partition
    open();
    record(5);
    partition_copies_init();
    ASSERT_EQ(fs_flush_write(control), 0);
    const partition_place place = recordings().back().place;
    const std::string copy = partition_copy_path(place);
    EXPECT_FALSE(fs_is_complete(place));
    close();
    EXPECT_TRUE(fs_is_complete(place));
    ASSERT_TRUE(file_copy_silent(copy, "/hdd0/copy.par"));
    EXPECT_LT(contents(copy).size(), size_t(MIB / 4));
    const std::vector<std::string> found = contents_of("/hdd0/copy.par");
    EXPECT_EQ(found, contents_of(fs_partition_path(place)));
    EXPECT_EQ(found.size(), 5U + 3);
    EXPECT_FALSE(found.back().empty()); // the store's own task may have described the cameras meanwhile
}

TEST_F(archiving, other_cameras_are_left_out) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(15);
    const audio_block_header elsewhere = {AUDIO_VERSION, AUDIO_PCM_8000, 2, 0, 800, int32_t(clock / 1000), 0};
    ASSERT_EQ(fs_write_audio(control, elsewhere, std::vector<uint8_t>(800)), WRITE_STORED); // not of camera 2
    close();
    partition_copies_init();
    const partition_place place = recordings().at(0).place;
    const std::string chosen = partition_copy_path(place, mask64::only(2));
    EXPECT_EQ(sys::open(chosen.c_str(), sys::open_write), -1);
    ASSERT_TRUE(file_copy_silent(chosen, "/hdd0/copy.par"));
    partition_reader copy;
    ASSERT_EQ(copy.open("/hdd0/copy.par"), 0);
    ASSERT_EQ(copy.entries(), 5);
    for (int i = 0; i < 5; ++i) {
        index_info info;
        std::vector<uint8_t> block;
        ASSERT_TRUE(copy.get_index_info(i, info));
        EXPECT_EQ(info.camera, 2);
        EXPECT_EQ(copy.read_block(info, block), 0);
        EXPECT_TRUE(is_whole_picture(block));
    }
}

TEST_F(archiving, what_is_copied_next_is_written_over_last) {
    record_on(std::make_shared<memory_disk>(12 * MIB));
    open();
    record(120);
    close();
    const std::vector<stored_partition> before = recordings();
    ASSERT_GE(before.size(), 4U);
    hold_partitions({before[0].place, before[1].place});
    open();
    record(250);
    partition_record record_now;
    for (const stored_partition& held : {before[0], before[1]}) {
        ASSERT_TRUE(fs_get_partition(held.place, record_now));
        EXPECT_EQ(record_now.start_time, held.record.start_time);
    }
    hold_partitions({});
    record(250);
    ASSERT_TRUE(fs_get_partition(before[0].place, record_now));
    EXPECT_NE(record_now.start_time, before[0].record.start_time);
}

TEST_F(archiving, drives_get_whole_files_under_free_names) {
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    record(60);
    close();
    const auto stick = std::make_shared<memory_disk>(3 * MIB);
    insert("DT8", "/udd0", stick, true);
    archive_progress progress;
    const auto target = drive_target(progress);
    ASSERT_EQ(target->open(), ARCHIVE_DONE);
    const std::vector<int> results = {ARCHIVE_DONE, ARCHIVE_DONE, ARCHIVE_FULL};
    std::vector<std::string> paths;
    for (const int result : results) {
        archive_source source(fs_partition_path(recordings().at(paths.size()).place), progress);
        std::string path = "video/VID00001.PAR";
        EXPECT_EQ(target->put(source, path, "1"), result);
        EXPECT_EQ(target->has(path) && target->holds(path, source.path), result == ARCHIVE_DONE) << path;
        paths.push_back(path);
    }
    EXPECT_NE(paths[0], paths[1]);
    int files = 0;
    file_op_walk_tree("/udd0", 0, [&](const std::string&, const FS_DSTAT&) { ++files; });
    EXPECT_EQ(files, 2);
    EXPECT_EQ(target->finish(), ARCHIVE_DONE);
    stick->broken = sys::eio;
    EXPECT_NE(target->finish(), ARCHIVE_DONE); // what can't be kept for good isn't archived
    stick->broken = 0;

    fs_mktree("/hdd0/new/viewer.html");
    write_whole_file("/udd0/viewer.html", "of last year");
    write_whole_file("/hdd0/new/viewer.html", std::string(3 * MIB, ' '));
    EXPECT_EQ(target->put_viewer("/hdd0/new"), ARCHIVE_FULL);
    EXPECT_EQ(contents("/udd0/viewer.html"), "of last year"); // nothing else shows what is there
    sys::umount("/udd0");
}

// A target in memory. What happens to the next file, and at the end, is up to the test.
class some_target : public archive_target {
  public:
    int open() override { return ARCHIVE_DONE; }
    int put(archive_source& source, std::string& path, const std::string& tag) override {
        path = free_path(path, tag);
        if ((path.ends_with(".PAR") && copied++ >= most) || (refuses_log && is_log(path))) {
            return failure;
        }
        std::string& file = files[path];
        char piece[10'000];
        EXPECT_TRUE(source.open());
        for (ssize_t got; (got = source.read(piece, sizeof piece)) > 0;) {
            file.append(piece, size_t(got));
        }
        path.ends_with(".PAR") ? meanwhile() : void();
        log = is_log(path) ? file : log;
        return ARCHIVE_DONE;
    }
    int finish() override { return at_end(); }
    bool has(const std::string& path) override { return claims_all || files.contains(path); }
    void remove(const std::string& path) override { files.erase(path); }
    std::string heading() const override { return "Test"; }
    bool is_disc() const override { return disc; }

    std::map<std::string, std::string> recordings() const {
        std::map<std::string, std::string> found = files;
        std::erase_if(found, [](const auto& file) { return !file.first.ends_with(".PAR"); });
        return found;
    }

    std::map<std::string, std::string> files;
    std::string log; // the latest
    int copied = 0;
    int most = INT_MAX;
    int failure = ARCHIVE_NO_SERVER;
    bool disc = false;
    bool tells_sizes = true;
    bool claims_all = false;
    bool refuses_log = false;
    std::function<void()> meanwhile = [] {}; // for each recording
    std::function<int()> at_end = [] { return ARCHIVE_DONE; };

  private:
    static bool is_log(const std::string& path) { return path.find("/archive") != path.npos; }
    file_sample look_into(const std::string& path) override {
        const std::string file = has(path) ? files[path] : "";
        return {tells_sizes ? int64_t(file.size()) : -1, file.substr(0, SAMPLE)};
    }
};

// A stretch of four partitions that somebody wants archived, for ever protected
class requests : public archiving {
  protected:
    void SetUp() override {
        archiving::SetUp();
        fs_set_logname("/datadrive", "/mdd0");
        fs_set_logname("/logdrive", "/mdd0");
        fs_mktree("/mdd0/logs/x");
        partition_copies_init();
        record_on(std::make_shared<memory_disk>(24 * MIB));
        max_prot_part_percent = 100;
        open();
        record(90);
        close();
        before = recordings();
        ASSERT_GE(before.size(), 4U);
        EXPECT_EQ(fs_protect(before[0].record.start_time, before.back().record.end_time, -1), 0);
    }
    void TearDown() override {
        user_events_drop(job.id);
        archiving::TearDown();
    }

    void ask(int32_t start, int32_t end, archive_place place = archive_place::ftp, mask64 cameras = {}) {
        user_event event;
        event.name = "USER_1";
        event.cameras = cameras;
        event.start = start;
        event.duration = end - start;
        event.place = job.place = place;
        event.id = job.id = ++last_id;
        event.options = job.options = ARCHIVE_ENDS_PROTECTION | ARCHIVE_WITH_WATERMARK;
        job.items.clear();
        job.items.emplace_back().asked = event;
        archive_request({event});
    }
    int archive(archive_place place = archive_place::ftp, mask64 cameras = {}) {
        if (job.items.empty()) {
            ask(before[0].record.start_time, before.back().record.end_time, place, cameras);
        }
        for (const user_event& known : user_events_waiting(job.place)) {
            const auto is_it = [&](const archive_item& item) { return item.asked.is_same(known); };
            if (const auto item = std::ranges::find_if(job.items, is_it); item != job.items.end()) {
                item->asked = known; // with what earlier attempts have left
            }
        }
        archive_progress progress;
        return copy_recordings(target, job, progress);
    }
    void write_over_the_oldest() {
        const int32_t oldest = recordings()[0].record.start_time;
        open();
        while (recordings()[0].record.start_time == oldest) {
            record(6);
        }
        close();
    }
    bool waits() const { return !user_events_waiting(job.place).empty(); }
    size_t still_protected() const {
        return size_t(std::ranges::count_if(recordings(), [](const stored_partition& partition) {
            return partition.record.protect > PROTECT_RESERVED;
        }));
    }
    std::string original(size_t partition) const {
        return contents(partition_copy_path(before[partition].place, {}));
    }

    static inline uint32_t last_id = 0;
    std::vector<stored_partition> before;
    archive_job job;
    some_target target;
};

TEST_F(requests, count_as_archived_only_when_all_is_there) {
    target.most = 2;
    for (const int failure : {ARCHIVE_NO_SERVER, ARCHIVE_FULL, ARCHIVE_INCOMPLETE}) {
        target.failure = failure;
        EXPECT_EQ(archive(), failure);
        EXPECT_TRUE(waits());
        EXPECT_EQ(still_protected(), before.size());
        EXPECT_EQ(target.recordings().size(), 2U);
        target.tells_sizes = !target.tells_sizes;
    }
    target.most = INT_MAX;
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_FALSE(waits());
    EXPECT_EQ(still_protected(), 0U);
    EXPECT_EQ(target.recordings().size(), before.size()); // those that were there didn't go again
    for (const auto& [path, file] : target.recordings()) {
        EXPECT_NE(target.log.find("File  " + path + "\r\nWmark "), std::string::npos);
    }
}

TEST_F(requests, that_find_nothing_new_leave_nothing_new) {
    target.most = 2;
    target.failure = ARCHIVE_INCOMPLETE; // the others can't be read
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    const auto files = target.files;
    EXPECT_EQ(files.size(), 4U); // with the list and the log
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    EXPECT_EQ(target.files, files);
    target.most = INT_MAX;
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(target.files.size(), before.size() + 4);
}

TEST_F(requests, find_out_whose_file_has_the_name) {
    target.most = 1;
    EXPECT_EQ(archive(), ARCHIVE_NO_SERVER);
    std::string& other = target.files[target.recordings().begin()->first];
    ASSERT_EQ(other, original(0));
    other = original(1); // as long, on another server
    target.most = INT_MAX;
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    const auto files = target.recordings();
    EXPECT_EQ(files.size(), before.size() + 1);
    EXPECT_TRUE(std::ranges::any_of(files, [&](const auto& file) { return file.second == original(0); }));
}

TEST_F(requests, wait_for_the_log_that_proves_the_copies) {
    target.refuses_log = true;
    EXPECT_EQ(archive(), target.failure);
    EXPECT_TRUE(waits());
    target.refuses_log = false;
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_FALSE(waits());
    EXPECT_EQ(target.recordings().size(), before.size());
    EXPECT_NE(target.log.find("Wmark "), std::string::npos);
}

TEST_F(requests, go_to_a_server_that_claims_to_have_every_file) {
    target.claims_all = true;
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(target.recordings().size(), before.size());
}

TEST_F(requests, need_no_log_drive) {
    fs_set_logname("/logdrive", "/nowhere");
    fs_set_logname("/tempdrive", "/mdd0");
    target.most = 2;
    EXPECT_EQ(archive(), ARCHIVE_NO_SERVER);
    target.most = INT_MAX;
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(target.recordings().size(), before.size()); // nothing twice
    for (const auto& [path, file] : target.recordings()) {
        EXPECT_NE(target.log.find("File  " + path + "\r\nWmark "), std::string::npos);
    }
}

TEST_F(requests, wait_until_the_disc_is_good) {
    target.disc = true;
    target.at_end = [&] {
        EXPECT_TRUE(waits());
        EXPECT_EQ(fs_protect(before[0].record.start_time, INT32_MAX, 0), 0);
        open();
        record(600); // goes round, but not over what is on its way
        close();
        for (const stored_partition& partition : before) {
            partition_record now;
            EXPECT_TRUE(fs_get_partition(partition.place, now) &&
                        now.start_time == partition.record.start_time);
        }
        return ARCHIVE_NOT_VERIFIED;
    };
    EXPECT_EQ(archive(archive_place::disc), ARCHIVE_NOT_VERIFIED);
    EXPECT_TRUE(waits());
    open();
    record(600);
    partition_record now;
    EXPECT_TRUE(fs_get_partition(before[0].place, now) && now.start_time != before[0].record.start_time);
}

TEST_F(requests, get_no_copy_of_what_is_written_over) {
    target.meanwhile = [&] {
        fs_protect(before[0].record.start_time, INT32_MAX, 0);
        hold_partitions({});
        open();
        record(600);
        close();
    };
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    EXPECT_TRUE(target.recordings().empty());
}

TEST_F(requests, say_when_something_was_written_over_before_it_was_copied) {
    for (const int lost : {0, 1}) { // of what is still to be copied
        EXPECT_EQ(fs_protect(before[0].record.start_time, INT32_MAX, 0), 0);
        target.copied = 0;
        target.most = 2;
        EXPECT_EQ(archive(), ARCHIVE_NO_SERVER);
        if (lost) {
            user_events_init(); // as after a restart
        }
        const user_event& asked = job.items[0].asked = user_events_waiting(job.place).at(0);
        open();
        while (recordings()[0].record.start_time < std::stoi(*asked.left.begin()) + lost) {
            record(6);
        }
        close();
        target.most = INT_MAX;
        EXPECT_EQ(archive(), lost ? ARCHIVE_INCOMPLETE : ARCHIVE_DONE);
        EXPECT_FALSE(waits());
        EXPECT_EQ(target.log.find("*** Error") == std::string::npos, !lost);
        job.items.clear();
        before = recordings();
    }
}

TEST_F(requests, say_when_something_was_written_over_before_their_turn) {
    EXPECT_EQ(fs_protect(before[0].record.start_time, INT32_MAX, 0), 0);
    ask(before[0].record.start_time, before.back().record.end_time);
    write_over_the_oldest();
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    EXPECT_FALSE(waits());
    EXPECT_NE(target.log.find("*** Error"), std::string::npos);
}

TEST_F(requests, of_older_versions_are_told_of_truly) {
    const int32_t begin = before[0].record.start_time;
    const struct {
        int32_t archived;
        int32_t next; // when the first recording begins that wasn't copied
        int result;
    } cases[] = {{begin, 0, ARCHIVE_DONE},
                 {begin, begin, ARCHIVE_INCOMPLETE},
                 {0, begin, ARCHIVE_DONE},
                 {0, begin + 1, ARCHIVE_INCOMPLETE}}; // it has gone
    std::string text;
    user_event event;
    event.start = begin;
    for (const auto& [archived, next, result] : cases) {
        event.name = "USER_" + std::to_string(++event.id);
        text += user_event_text(event) + strprintf("archived=%d\r\nnext=%d\r\n", archived, next);
    }
    fs_mktree("/mdd0/dload/x");
    write_whole_file("/mdd0/dload/userevents.ini", text);
    user_events_init();
    for (const user_event& waiting : user_events_waiting(archive_place::ftp)) {
        job.items.assign(1, {});
        job.items[0].asked = waiting;
        archive();
    }
    for (size_t i = 0; i < std::size(cases); ++i) {
        EXPECT_EQ(user_events_result(uint32_t(i + 1)), cases[i].result) << i;
    }
}

TEST_F(requests, say_when_only_what_is_protected_was_still_there) {
    EXPECT_EQ(fs_protect(before[1].record.start_time, INT32_MAX, 0), 0);
    ask(before[0].record.start_time, before.back().record.end_time);
    open();
    record(600);
    close();
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    EXPECT_EQ(user_events_result(job.id), ARCHIVE_INCOMPLETE);
    EXPECT_FALSE(target.recordings().empty());
}

TEST_F(requests, say_when_a_later_one_was_written_over_while_they_were_copied) {
    EXPECT_EQ(fs_protect(before[1].record.start_time, INT32_MAX, 0), 0);
    target.meanwhile = [&] {
        hold_partitions({});
        open();
        while (is_recorded(before[1].place, before[1].record.start_time)) {
            record(6);
        }
        close();
    };
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    target.meanwhile = [] {};
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    EXPECT_FALSE(waits());
}

TEST_F(requests, know_after_a_power_cut_what_was_copied_though_it_has_gone) {
    EXPECT_EQ(fs_protect(before[0].record.start_time, INT32_MAX, 0), 0);
    constexpr const char* FILES[] = {"/mdd0/dload/userevents.ini", "/mdd0/logs/partition.txt"};
    std::string kept[2];
    target.meanwhile = [&] {
        std::ranges::transform(FILES, kept, [](const char* file) { return contents(file); });
    };
    target.most = 3;
    EXPECT_EQ(archive(), ARCHIVE_NO_SERVER);
    for (int i = 0; i < 2; ++i) { // as they were when the third one was sent
        write_whole_file(FILES[i], kept[i]);
    }
    user_events_init();
    write_over_the_oldest();
    target.most = INT_MAX;
    target.meanwhile = [] {};
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(target.recordings().size(), before.size() + 1); // the third one twice
}

TEST_F(requests, tell_of_a_stretch_that_is_gone_though_the_others_are_copied) {
    EXPECT_EQ(fs_protect(before[0].record.start_time, INT32_MAX, 0), 0);
    job.id = ++last_id;
    for (const stored_partition& partition : {before[0], before.back()}) {
        user_event event;
        event.name = "USER_" + std::to_string(partition.place.file);
        event.start = partition.record.start_time;
        event.id = job.id;
        job.items.emplace_back().asked = event;
        user_events_add({event}, recordings_of);
    }
    write_over_the_oldest();
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    EXPECT_EQ(target.recordings().size(), 1U);
    EXPECT_EQ(user_events_result(job.id), ARCHIVE_INCOMPLETE);
}

TEST_F(requests, lack_what_one_stretch_has_lost_though_the_others_follow_later) {
    EXPECT_EQ(fs_protect(before[0].record.start_time, INT32_MAX, 0), 0);
    job.id = ++last_id;
    for (const size_t first : {0, 2}) {
        user_event event;
        event.name = "USER_" + std::to_string(first);
        event.start = before[first].record.start_time;
        event.duration = before[first + 1].record.start_time - event.start;
        event.id = job.id;
        job.items.emplace_back().asked = event;
        user_events_add({event}, recordings_of);
    }
    write_over_the_oldest();
    target.most = 1;
    EXPECT_EQ(archive(), ARCHIVE_NO_SERVER);
    ASSERT_EQ(user_events_waiting(job.place).size(), 1U);
    job.items.erase(job.items.begin());
    target.most = INT_MAX;
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
}

TEST_F(requests, begin_with_the_key_picture_that_their_first_one_needs) {
    open();
    const auto write = [&](uint32_t format) {
        const pic_struct header = picture_header(4, clock += 200, 40'000, format);
        ASSERT_EQ(fs_write_pic(control, header, picture_data(header)), WRITE_STORED);
    };
    write(PIC_MODE_H264_I);
    const int32_t begun = recordings().back().record.start_time;
    while (recordings().back().record.start_time == begun) {
        write(PIC_MODE_H264_P);
        ASSERT_EQ(fs_flush_write(control), 0);
    }
    write(PIC_MODE_H264_I); // too late for the second's first picture
    close();
    const int32_t second = recordings().back().record.start_time;
    ask(second, second + 1);
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(target.recordings().size(), 2U);
}

TEST_F(requests, of_the_whole_disk_lose_what_comes_last_first) {
    EXPECT_EQ(fs_protect(before[0].record.start_time, INT32_MAX, 0), 0);
    open();
    record(600);
    close();
    before = recordings();
    const std::string first = original(0);
    bool was_recorded = false;
    target.meanwhile = [&] {
        if (!std::exchange(was_recorded, true)) {
            open();
            record(30);
            close();
        }
    };
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
    const auto files = target.recordings();
    EXPECT_TRUE(std::ranges::any_of(files, [&](const auto& file) { return file.second == first; }));
    EXPECT_GE(files.size(), before.size() / 2);
}

// The place on its disk of a sector in a picture of camera 2
int64_t sector_of_camera_2(const std::string& path) {
    file_address address = {};
    EXPECT_EQ(descriptor(path, sys::open_read).control(FILE_GET_ADDRESS, &address), 0);
    partition_reader partition;
    EXPECT_EQ(partition.open(path), 0);
    index_info info;
    for (int i = 0; partition.get_index_info(i, info) && info.camera != 2; ++i) {
    }
    return address.start + int64_t(whole_sectors(info.offset)) + 10 * SECTOR_SIZE;
}

TEST_F(requests, get_what_a_damaged_sector_leaves_and_tell_that_some_is_missing) {
    const std::shared_ptr<memory_disk> disk = disks[0].disk;
    const int64_t sector = sector_of_camera_2(fs_partition_path(before[1].place));
    for (const mask64 cameras : {mask64(), mask64::only(2)}) {
        job.items.clear();
        const std::string copy = partition_copy_path(before[1].place, cameras);
        const std::string sound = contents(copy);
        disk->unreadable = {sector};
        EXPECT_EQ(archive(archive_place::ftp, cameras), ARCHIVE_INCOMPLETE);
        EXPECT_FALSE(waits());
        EXPECT_EQ(user_events_result(job.id), ARCHIVE_INCOMPLETE);
        EXPECT_EQ(still_protected(), before.size());
        const std::string damaged = contents(copy);
        const size_t begin = size_t(std::ranges::mismatch(damaged, sound).in1 - damaged.begin());
        ASSERT_LT(begin, damaged.size());
        EXPECT_TRUE(damaged.substr(begin + 41'000) == sound.substr(begin + 41'000)); // behind that picture
        disk->unreadable.clear();

        const descriptor file(copy, sys::open_read);
        disk->broken = sys::eio; // all of it: nothing is there that would be worth a copy
        char byte;
        EXPECT_EQ(file.read(int64_t(begin), &byte, 1), -1);
        disk->broken = 0;
    }
}

TEST_F(requests, of_one_camera_leave_the_others_protected) {
    EXPECT_EQ(archive(archive_place::ftp, mask64::only(2)), ARCHIVE_DONE);
    EXPECT_FALSE(waits());
    EXPECT_EQ(still_protected(), before.size());
    const auto files = target.recordings();
    ASSERT_EQ(files.size(), before.size());
    for (const stored_partition& partition : before) {
        const std::string chosen = contents(partition_copy_path(partition.place, mask64::only(2)));
        EXPECT_TRUE(std::ranges::any_of(files, [&](const auto& file) { return file.second == chosen; }));
    }
}

TEST_F(requests, end_the_protection_of_each_stretch_that_is_there) {
    record_on(std::make_shared<memory_disk>(4 * MIB), MIB, domain_number::secondary);
    write_control* const second = fs_open_write(domain_number::secondary, true);
    for (const int64_t time : {START, clock}) { // reaches over all the others
        ASSERT_EQ(write_picture(second, 4, time), WRITE_STORED);
    }
    fs_close_write(second);
    for (const size_t partition : {size_t(0), before.size() - 1}) {
        user_event event;
        event.name = "USER_" + std::to_string(partition);
        event.start = before[partition].record.start_time + 1;
        event.id = job.id = last_id + 1;
        event.options = ARCHIVE_ENDS_PROTECTION;
        job.items.emplace_back().asked = event;
        user_events_add({event}, recordings_of);
    }
    target.most = 2; // the first one's, and that of the second domain
    EXPECT_EQ(archive(), ARCHIVE_NO_SERVER);
    EXPECT_EQ(still_protected(), before.size() - 1);
    target.most = INT_MAX;
    std::erase_if(job.items, [](const archive_item& item) { return item.asked.name == "USER_0"; });
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(still_protected(), before.size() - 2);
}

TEST_F(requests, copy_the_partition_of_several_alarms_once) {
    archive_item& alarm = job.items.emplace_back();
    alarm.event = 1;
    alarm.asked.start = before[0].record.start_time + 1;
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(archive(), ARCHIVE_DONE);
        EXPECT_EQ(target.recordings().size(), 1U);
        EXPECT_NE(target.log.find("File  video/"), std::string::npos);
    }
    target.files.clear(); // somebody has taken it away
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(target.recordings().size(), 1U);
    job.items.clear();
    EXPECT_EQ(archive(), ARCHIVE_DONE); // a person's stretch has a folder of its own
    EXPECT_EQ(target.recordings().size(), 1 + before.size());
}

TEST_F(archiving, both_domains_go_on_where_the_last_archive_ended) {
    for (const domain_number domain : {domain_number::primary, domain_number::secondary}) {
        record_on(std::make_shared<memory_disk>(16 * MIB), MIB, domain);
    }
    partition_copies_init();
    cont_last_video = 0;
    open();
    write_control* const second = fs_open_write(domain_number::secondary, true);
    ASSERT_EQ(write_picture(second, 1, clock), WRITE_STORED);
    ASSERT_EQ(fs_flush_write(second), 0);
    record(90);
    close();
    EXPECT_TRUE(next_continuous().empty()); // they would be behind the one that is still written
    fs_close_write(second);

    some_target target;
    for (target.most = 1; !next_continuous().empty(); target.most = INT_MAX) { // the server goes away once
        archive_job job;
        job.items = next_continuous();
        archive_progress progress;
        copy_recordings(target, job, progress);
    }
    EXPECT_EQ(target.recordings().size(), recordings().size());

    open(); // and goes on in the newest one
    record(1);
    const int32_t begin = recordings().back().record.start_time;
    next_continuous();
    EXPECT_LT(cont_last_video, begin);
}

TEST_F(archiving, nothing_that_begins_in_one_second_is_left_behind) {
    for (const domain_number domain : {domain_number::primary, domain_number::secondary}) {
        record_on(std::make_shared<memory_disk>(16 * MIB), MIB, domain);
    }
    cont_last_video = 0;
    open();
    while (recordings().size() < 8) { // as many as go at once
        record(1);
        ASSERT_EQ(fs_flush_write(control), 0);
    }
    write_control* const second = fs_open_write(domain_number::secondary, true);
    ASSERT_EQ(write_picture(second, 1, recordings().back().record.start_time * int64_t(1000)), WRITE_STORED);
    fs_close_write(second);
    record(60);
    close();
    const std::vector<archive_item> first = next_continuous();
    ASSERT_FALSE(first.empty());
    cont_last_video = first.back().asked.start;
    EXPECT_EQ(first.size() + next_continuous().size(), recordings().size());
}

TEST_F(archiving, events_wait_for_a_while_until_their_partition_is_full) {
    kernel::make_time_movable();
    record_on(std::make_shared<memory_disk>(16 * MIB));
    open();
    ftp_timed = ARCHIVE_ALWAYS;
    cont_force_seconds = 600;
    archive_item event;
    event.asked.start = int32_t(timerfn_clock() / 1000);
    event.asked.duration = 10; // the first picture may come in the next second
    const auto write = [&] {
        ASSERT_EQ(write_picture(control, 1, timerfn_clock()), WRITE_STORED);
        ASSERT_EQ(fs_flush_write(control), 0);
    };
    for (int pictures = 0; pictures < 20; ++pictures, time_pass(30s)) {
        write();
        EXPECT_FALSE(is_ready(event)) << pictures;
    }
    ftp_timed = ARCHIVE_DAILY; // which closes one a day
    EXPECT_TRUE(is_ready(event));
    ftp_timed = ARCHIVE_ALWAYS;
    time_pass(5s);
    write();
    EXPECT_TRUE(is_ready(event));
    cont_force_seconds = 0;
    EXPECT_FALSE(is_ready(event));
    time_pass(65s); // without a picture
    EXPECT_TRUE(is_ready(event));
}

TEST_F(requests, of_all_recordings_go_on_where_the_last_ended) {
    open();
    record(200);
    close();
    const size_t all = recordings().size();
    cont_last_video = 0;
    for (target.most = 3; target.recordings().size() < all;
         target.most = INT_MAX) { // the server goes away once
        job.items = next_continuous();
        ASSERT_FALSE(job.items.empty());
        EXPECT_EQ(job.items[0].partition, recordings()[target.recordings().size()].place);
        archive();
    }
    EXPECT_TRUE(next_continuous().empty());
    EXPECT_EQ(target.recordings().size(), all);
    cont_last_video = int32_t(clock / 1000) + 1'000'000; // as a wrong clock leaves it
    open();
    record(30);
    close();
    EXPECT_FALSE(next_continuous().empty());
    timerfn_set_clock(START - 86'400'000); // all recordings are still to come
    cont_last_video = recordings().back().record.start_time;
    EXPECT_TRUE(next_continuous().empty());
}

TEST_F(requests, of_all_recordings_make_up_for_a_disk_that_was_away) {
    cont_last_video = 0;
    EXPECT_FALSE(next_continuous().empty());
    take_away(disks[0]);
    EXPECT_TRUE(next_continuous().empty());
    cont_last_video = before.back().record.start_time; // what others hold was copied meanwhile
    bring_back(disks[0]);
    EXPECT_FALSE(next_continuous().empty());
}

// The first disk was away for a while, in which the second one took what came.
class requests_on_two_disks : public requests {
  protected:
    void SetUp() override {
        kernel::make_time_movable();
        time_pass(1h); // the unit runs longer than it records
        requests::SetUp();
        EXPECT_EQ(fs_protect(before[0].record.start_time, INT32_MAX, 0), 0);
        take_away(disks[0]);
        record_on(std::make_shared<memory_disk>(12 * MIB));
        open();
        record(60);
        close();
        on_second = recordings();
        bring_back(disks[0]);
        before = recordings();
        ASSERT_GT(before.size(), on_second.size());
    }
    std::vector<stored_partition> on_second;
};

TEST_F(requests_on_two_disks, wait_for_the_one_that_is_away) {
    for (const bool loses_some : {false, true}) {
        target.files.clear();
        ask(before[0].record.start_time, before.back().record.end_time);
        take_away(disks[0]);
        EXPECT_EQ(archive(), ARCHIVE_DISK_AWAY);
        EXPECT_TRUE(waits());
        EXPECT_EQ(target.recordings().size(), on_second.size());
        EXPECT_NE(target.log.find("*** Error"), std::string::npos);
        bring_back(disks[0]);
        if (loses_some) {
            write_over_the_oldest();
        }
        EXPECT_EQ(archive(), loses_some ? ARCHIVE_INCOMPLETE : ARCHIVE_DONE);
        EXPECT_FALSE(waits());
        EXPECT_EQ(target.log.find("*** Error") == std::string::npos, !loses_some);
        EXPECT_GE(target.recordings().size(), before.size() - loses_some);
    }
}

TEST_F(requests_on_two_disks, wait_for_what_is_known_to_be_on_the_other) {
    ask(on_second[0].record.start_time - 1, before.back().record.end_time);
    take_away(disks[0]); // with the last second of its last recording
    EXPECT_EQ(archive(), ARCHIVE_DISK_AWAY);
    bring_back(disks[0]);
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(target.recordings().size(), on_second.size() + 1);
}

TEST_F(requests_on_two_disks, lack_what_is_given_up_while_the_other_is_copied) {
    ask(before[0].record.start_time, before.back().record.end_time);
    take_away(disks[0]);
    target.meanwhile = [&] { user_event_goes_on(job.items[0].asked, {user_event::LOST}); };
    EXPECT_EQ(archive(), ARCHIVE_DISK_AWAY);
    bring_back(disks[0]); // or it would still count as away
    target.meanwhile = [] {};
    EXPECT_EQ(archive(), ARCHIVE_INCOMPLETE);
}

TEST_F(requests_on_two_disks, wait_only_for_what_may_be_on_the_other) {
    const int32_t begin = before[0].record.start_time;
    const int32_t change = on_second[0].record.start_time;
    const int32_t end = before.back().record.end_time;
    constexpr int32_t DAY = 86400;
    const struct {
        size_t away;
        int32_t from;
        int result;
    } cases[] = {
        {0, begin, ARCHIVE_DISK_AWAY},
        {0, change - 1, ARCHIVE_DONE}, // the other one has all of its time
        {0, change, ARCHIVE_DONE},     // it had gone before
        {1, begin, ARCHIVE_DISK_AWAY},
        {2, begin, ARCHIVE_DONE}, // it records nothing in this run, but may have recorded before
        {2, begin - DAY, ARCHIVE_DISK_AWAY},
    };
    record_on(std::make_shared<memory_disk>(12 * MIB));
    time_pass(200s);
    for (const auto& [away, from, result] : cases) {
        take_away(disks[away]);
        ask(from, end + 100); // longer than anything was recorded
        EXPECT_EQ(archive(), result) << away << " " << from;
        user_events_drop(job.id);
        bring_back(disks[away]);
    }
}

TEST_F(requests_on_two_disks, find_their_copies_when_the_disks_have_other_numbers) {
    target.most = int(before.size()) - 1;
    EXPECT_EQ(archive(), ARCHIVE_NO_SERVER);
    std::string known = contents("/mdd0/logs/partition.txt");
    for (size_t line = 0; line < known.size(); line = known.find('\n', line) + 1) {
        known[line] = known[line] == '0' ? '1' : '0';
    }
    write_whole_file("/mdd0/logs/partition.txt", known);
    target.most = INT_MAX;
    EXPECT_EQ(archive(), ARCHIVE_DONE);
    EXPECT_EQ(target.recordings().size(), before.size());
}

TEST(automatic_archives, have_their_times) {
    constexpr int64_t DAY = 86400;
    constexpr int64_t MIDNIGHT = 19'000 * DAY;
    const auto is_due = [](int64_t time, int64_t last = 0) {
        timerfn_set_clock(time * 1000);
        return events_are_due(last);
    };
    ftp_timed = ARCHIVE_DAILY;
    ftp_schedule = 3600;
    EXPECT_FALSE(is_due(MIDNIGHT + 3599));
    EXPECT_TRUE(is_due(MIDNIGHT + 3600));
    EXPECT_FALSE(is_due(MIDNIGHT + DAY - 1));
    EXPECT_FALSE(is_due(MIDNIGHT + DAY));
    EXPECT_TRUE(is_due(MIDNIGHT + DAY + 7200));
    schedule_was_set(); // as at a start
    EXPECT_FALSE(is_due(MIDNIGHT + DAY + 7200));
    schedule_begins();
    EXPECT_TRUE(is_due(MIDNIGHT + DAY + 7200)); // the unit was off at the time
    ftp_timed = ARCHIVE_POLLED;
    ftp_poll = 900;
    EXPECT_FALSE(is_due(MIDNIGHT + 900, MIDNIGHT));
    EXPECT_TRUE(is_due(MIDNIGHT + 901, MIDNIGHT));
    EXPECT_TRUE(is_due(MIDNIGHT, MIDNIGHT + DAY)); // the clock was set back
    ftp_timed = 3;
    EXPECT_FALSE(is_due(MIDNIGHT + 3 * DAY));
}

TEST(user_events, are_read_as_people_write_them) {
    const auto events =
        read_user_events("[Gate]\r\nstart_time=1300000000\r\nduration=60\r\ncameras=0x5,0x0\r\n"
                         "event_title_directory=Monday\r\n"
                         "[out]\nstart_time=1300000000\nduration=1\nevent_title_directory=../x\n"
                         "[backwards]\nstart_time=1300000000\nduration=4294967290\n",
                         archive_place::drive);
    ASSERT_EQ(events.size(), 1U);
    EXPECT_EQ(events[0].folder, "Monday");
    EXPECT_EQ(events[0].cameras, mask64(5, 0));
    EXPECT_EQ(events[0].place, archive_place::drive);
    const auto again = read_user_events(user_event_text(events[0]), archive_place::ftp);
    ASSERT_EQ(again.size(), 1U);
    EXPECT_TRUE(again[0].is_same(events[0]));
}

} // namespace
