#include "logs/eventring.h"

#include "../data_folder.h"
#include "../files.h"
#include "base/bytes.h"
#include "fs/fileapi.h"
#include "memory_disk.h"
#include "os/timerfn.h"
#include "unit/records.h"

#include <optional>
#include <set>
#include <thread>

namespace {

constexpr const char* PATH = "/hdd0/dbase/alarm.dbf";
constexpr int64_t START = 1300000000;
constexpr int64_t FIRST_ID = 0x4D2C2D5000000001; // of that time and the address below

event_stamp at(int64_t seconds) {
    return event_stamp_of(seconds * 1000, 0, 0);
}

event_entry entry_of(int number) {
    event_entry entry = {};
    set_field(entry.text, "event " + std::to_string(number));
    entry.camera = uint32_t(number % 16 + 1);
    entry.status = EVENT_CLOSED;
    return entry;
}

class event_database : public DataFolder {
  protected:
    event_database() {
        open_memories();
        records_load();
        cal_data_edit([](cal_data& record) { std::copy_n("\x00\x10\x20\x30\x40\x50", 6, record.eth0_mac); });
        mci_save_now();
        disk = mount_memory_disk(24 << 20, "/hdd0");
        timerfn_set_clock(START * 1000);
    }
    ~event_database() override {
        opened.reset();
        sys::umount("/hdd0");
    }

    static int64_t add(event_ring& ring, int number) {
        const int64_t id = ring.add(at(START + number));
        EXPECT_TRUE(ring.update(id, entry_of(number), false));
        return id;
    }

    event_ring& start() { // again, when it had started
        opened.emplace();
        EXPECT_TRUE(opened->open(PATH, 0) && opened->save());
        return *opened;
    }

    void put_file(const std::string& bytes) {
        opened.reset();
        fs_mktree(PATH);
        ASSERT_TRUE(write_whole_file(PATH, bytes));
    }

    // The events of the file from the oldest on, by the last words of their texts
    std::string reopened() { return listed(start()); }
    static std::string listed(const event_ring& ring) {
        std::string texts;
        int64_t last = 0;
        ring.visit([&](const event_record& event) {
            EXPECT_GT(event.id, last);
            last = event.id;
            const std::string text = field_text(event.entry.text);
            texts += (texts.empty() ? "" : " ") + text.substr(text.rfind(' ') + 1);
            return true;
        });
        return texts;
    }

    std::shared_ptr<memory_disk> disk;
    std::optional<event_ring> opened;
};

std::string numbers(int first, int last) {
    std::string texts;
    for (int number = first; number <= last; ++number) {
        texts += (texts.empty() ? "" : " ") + std::to_string(number);
    }
    return texts;
}

template <class T> T value_at(const std::string& bytes, size_t place) {
    return load<T>(reinterpret_cast<const uint8_t*>(bytes.data()) + place);
}

void patch(std::string& bytes, size_t place, std::string_view with) {
    bytes.replace(place, with.size(), with);
}

template <class T> void patch_number(std::string& bytes, size_t place, T value) {
    patch(bytes, place, {reinterpret_cast<const char*>(&value), sizeof value});
}

TEST_F(event_database, lays_its_file_out_as_other_units_read_it) {
    event_ring& ring = start();
    const int64_t id = ring.add(event_stamp_of((START + 5) * 1000 + 500, 0, 60));
    event_entry entry = entry_of(2);
    entry.archived = 77;
    ASSERT_TRUE(ring.update(id, entry, false) && ring.save());
    const std::string file = contents(PATH);
    ASSERT_EQ(file.size(), 1024u * 128);

    EXPECT_EQ(value_at<uint32_t>(file, 0), 0xDBF00001);
    EXPECT_STREQ(&file[8], "EVENT DATABASE 001");
    EXPECT_EQ(value_at<int32_t>(file, 40), START);
    EXPECT_EQ(value_at<uint32_t>(file, 60), 2u);    // used
    EXPECT_EQ(value_at<uint32_t>(file, 64), 1024u); // wrap point and its destination
    EXPECT_EQ(value_at<uint32_t>(file, 68), 4u);
    EXPECT_EQ(value_at<int64_t>(file, 72), FIRST_ID);
    EXPECT_EQ(value_at<uint32_t>(file, 88), 512u);
    EXPECT_EQ(value_at<int64_t>(file, 92), FIRST_ID + 1);
    EXPECT_EQ(value_at<uint32_t>(file, 108), 513u);
    EXPECT_EQ(value_at<int64_t>(file, 112), FIRST_ID + 1);
    EXPECT_EQ(value_at<uint32_t>(file, 128), 0xDBF00002);

    const size_t first = 512 * 128;
    EXPECT_EQ(value_at<int64_t>(file, first), FIRST_ID);
    EXPECT_STREQ(&file[first + 32], "Database Init");
    EXPECT_EQ(value_at<uint32_t>(file, first + 92), 8u);
    const size_t second = 513 * 128;
    EXPECT_EQ(value_at<uint32_t>(file, second + 12), 0x078001F4u); // half a second, an hour of summer
    EXPECT_EQ(value_at<int32_t>(file, second + 20), START + 5);
    EXPECT_EQ(value_at<int32_t>(file, second + 24), 3600);
    EXPECT_EQ(value_at<uint32_t>(file, second + 28), 3u);
    EXPECT_EQ(value_at<uint32_t>(file, second + 104), 12u); // closed, archived
    EXPECT_EQ(value_at<int32_t>(file, second + 108), 77);

    ring.reset(at(START + 9));
    ASSERT_TRUE(ring.save());
    const std::string empty = contents(PATH);
    EXPECT_EQ(empty.size(), file.size());
    EXPECT_EQ(value_at<int32_t>(empty, 40), START);
    EXPECT_EQ(value_at<int32_t>(empty, 48), START + 9);
    EXPECT_EQ(value_at<uint32_t>(empty, 56), 1u);
    EXPECT_STREQ(&empty[4 * 128 + 32], "Database Reset");
    EXPECT_EQ(empty.find("Init"), empty.npos);
}

TEST_F(event_database, changes_an_event_as_its_reporters_ask) {
    event_ring& ring = start();
    const int64_t id = ring.add(at(START));
    event_record event;
    const auto status_after = [&](event_entry change) {
        EXPECT_TRUE(ring.update(id, change, false));
        EXPECT_TRUE(ring.find(id, event_search::exact, event));
        return event.entry.status;
    };
    event_entry change = {};
    change.time = 5;
    EXPECT_EQ(status_after(change), EVENT_INITIALISED);
    EXPECT_EQ(event.entry.time, START);
    change = {};
    change.archived = ARCHIVE_WANTED;
    change.status = EVENT_CLOSED;
    EXPECT_EQ(status_after(change), EVENT_CLOSED);
    EXPECT_EQ(status_after({}), EVENT_CLOSED);
    change.archived = START;
    change.status = 0;
    EXPECT_EQ(status_after(change), EVENT_CLOSED | EVENT_ARCHIVED);
    EXPECT_FALSE(ring.update(id + 1, change, false));
}

TEST_F(event_database, finds_events_by_identifier_and_time) {
    event_ring& ring = start();
    ring.reset(at(START)); // the only event until the next lines
    const int64_t first = ring.last_id();
    for (const int second : {10, 20, 5, 30}) { // the clock was set back once
        ring.add(at(START + second));
    }
    using enum event_search;
    const auto place = [&](int64_t id, event_search mode) {
        event_record found;
        return ring.find(id, mode, found) ? int(found.id - first) : -1;
    };
    EXPECT_EQ(place(0, next), 0);
    EXPECT_EQ(place(0, exact), -1);
    EXPECT_EQ(place(first - 1, from), 0);
    EXPECT_EQ(place(first + 2, exact), 2);
    EXPECT_EQ(place(first + 2, next), 3);
    EXPECT_EQ(place(first + 2, from), 2);
    EXPECT_EQ(place(first + 2, previous), 1);
    EXPECT_EQ(place(first, previous), -1);
    EXPECT_EQ(place(first + 4, next), -1);
    EXPECT_EQ(place(first + 99, previous), 4);
    EXPECT_EQ(place(first & 0xFFFFFFFF, exact), 0); // what callers remember in 32 bits
    EXPECT_EQ(place(-1 << 31 | (first & 0x7FFFFFFF), exact), -1);

    const auto second = [&](int64_t key, event_search mode) {
        event_record found;
        return ring.find_by_time(at(START + key), mode, found) ? int(found.created.seconds - START) : -1;
    };
    EXPECT_EQ(second(7, exact), -1);
    EXPECT_EQ(second(10, exact), 10);
    EXPECT_EQ(second(7, next), 10);
    EXPECT_EQ(second(20, next), 30);
    EXPECT_EQ(second(20, from), 20);
    EXPECT_EQ(second(-5, from), 0);
    EXPECT_EQ(second(10, previous), 5);
    EXPECT_EQ(second(99, previous), 30);
    EXPECT_EQ(second(30, next), -1);
}

TEST_F(event_database, grows_and_gives_room_back) {
    event_ring& ring = start();
    for (int i = 1; i <= 5000; ++i) {
        add(ring, i);
        if (i % 100 == 0) {
            ASSERT_TRUE(ring.save());
        }
    }
    EXPECT_EQ(ring.capacity(), 8192 - 4);
    EXPECT_EQ(ring.expire(0, INT32_MAX), 5000); // the latest one stays
    for (int i = 5001; i <= 5010; ++i) {
        add(ring, i);
    }
    EXPECT_EQ(ring.expire(START + 5003, START + 5006), 3);
    ASSERT_TRUE(ring.save());
    EXPECT_EQ(reopened(), "5000 5001 5002 5006 5007 5008 5009 5010");
}

// A disk with little room: the events that are there stay, and the newest ones replace the oldest.
TEST_F(event_database, goes_on_without_room_to_grow) {
    event_ring& ring = start();
    std::string filling(size_t(disk->bytes.size()), 'x');
    while (!write_whole_file("/hdd0/full", filling)) {
        filling.resize(filling.size() - 65536);
    }
    for (int i = 1; i <= 2500; ++i) {
        add(ring, i);
        ASSERT_TRUE(i % 10 || ring.save()) << i;
    }
    EXPECT_EQ(reopened(), numbers(2500 - 1019, 2500));
}

TEST_F(event_database, mends_what_is_damaged) {
    std::string sound;
    std::string before;
    {
        event_ring& ring = start();
        for (int i = 1; i <= 900; ++i) {
            add(ring, i);
            ASSERT_TRUE(i % 10 || ring.save());
            before = i == 890 ? contents(PATH) : before;
        }
        sound = contents(PATH);
    }
    const size_t size = sound.size();
    const size_t slot = value_at<uint32_t>(sound, 108) * 128; // of event 900
    const std::string all = "Init " + numbers(1, 900);
    const struct {
        const char* what;
        std::function<void(std::string&)> damage;
        std::string events;
    } cases[] = {
        {"nothing", [](std::string&) {}, all},
        {"headers of before", [&](std::string& file) { patch(file, 0, before.substr(0, 256)); }, all},
        {"no headers", [](std::string& file) { patch(file, 0, std::string(512, '\0')); }, all},
        {"scribbled headers", [](std::string& file) { patch(file, 40, std::string(200, '\x55')); }, all},
        {"a sector gone", [&](std::string& file) { patch(file, slot - 1152, std::string(128, 'q')); },
         "Init " + numbers(1, 890) + " " + numbers(892, 900)},
        {"cut short", [&](std::string& file) { file.resize(slot - 1000); }, numbers(512, 891)},
        {"an event of another database",
         [&](std::string& file) { patch_number(file, slot + 128, int64_t(0x4FFFFFFF00000001)); }, all},
        {"longer", [&](std::string& file) { file.resize(size + 300, '\x01'); }, all},
    };
    for (const auto& c : cases) {
        std::string file = sound;
        c.damage(file);
        put_file(file);
        EXPECT_EQ(reopened(), c.events) << c.what;
        EXPECT_EQ(reopened(), c.events) << c.what;
    }
    put_file(std::string(70000, 'x'));
    EXPECT_EQ(reopened(), "Init");
    EXPECT_EQ(contents(std::string(PATH) + "_OLD"), std::string(70000, 'x'));
}

// Files of units that moved their events in steps, and were switched off between two of them.
TEST_F(event_database, reads_a_file_left_with_a_gap) {
    const auto record = [](int64_t id, const std::string& text, bool deleted = false) {
        std::string bytes(128, '\0');
        patch_number(bytes, 0, FIRST_ID + id);
        patch_number(bytes, 8, int32_t(START + id));
        patch_number(bytes, 16, uint32_t(deleted));
        patch(bytes, 32, text);
        return bytes;
    };
    const auto place = [](std::string& file, size_t header, int64_t id, uint32_t slot) {
        patch_number(file, header, FIRST_ID + id);
        patch_number(file, header + 8, int32_t(START + id));
        patch_number(file, header + 16, slot);
    };
    std::string file(2048 * 128, '\0');
    patch_number(file, 0, 0xDBF00001);
    patch_number(file, 4, 1);
    patch(file, 8, "EVENT DATABASE 001");
    patch_number(file, 64, 2048);
    patch_number(file, 68, 4);
    patch_number(file, 112, FIRST_ID + 1019);
    patch_number(file, 128, 0xDBF00002);
    patch_number(file, 132, 1);
    std::string grown = file;

    // The ring of 1,024 records began at slot 600; events 300 to 423 have moved to the end of the larger
    // file.
    for (int id = 0; id < 1020; ++id) {
        const int slot = 4 + (596 + id) % 1020;
        patch(grown, size_t(slot) * 128, record(id, id < 300 || id > 423 ? std::to_string(id) : "old"));
        if (id >= 300 && id <= 423) {
            patch(grown, size_t(slot + 1024) * 128, record(id, std::to_string(id)));
        }
    }
    place(grown, 72, 0, 600);
    place(grown, 92, 1019, 599);
    for (const int field : {136, 152}) {
        patch_number(grown, size_t(field), 1); // extending, a gap
    }
    patch_number(grown, 140, 2);
    place(grown, 156, 300, 900 + 1024);
    place(grown, 176, 299, 899);
    put_file(grown);
    EXPECT_EQ(reopened(), numbers(0, 1019));

    // Every other event was deleted; those from 10 on have moved up against each other.
    std::string cleaned = file;
    for (int id = 0; id < 20; ++id) {
        patch(cleaned, size_t(100 + id) * 128, record(id, std::to_string(id), id % 2));
    }
    for (int id = 18, slot = 118; id >= 10; id -= 2, --slot) {
        patch(cleaned, size_t(slot) * 128, record(id, std::to_string(id)));
    }
    patch(cleaned, 119 * 128, record(19, "19"));
    place(cleaned, 72, 0, 100);
    place(cleaned, 92, 19, 119);
    patch_number(cleaned, 148, 1); // cleaning up, a gap
    patch_number(cleaned, 152, 1);
    place(cleaned, 156, 10, 114);
    place(cleaned, 176, 9, 109);
    put_file(cleaned);
    EXPECT_EQ(reopened(), "0 2 4 6 8 10 12 14 16 18 19");
}

TEST_F(event_database, converts_the_older_version) {
    std::string file;
    const auto add_record = [&](int32_t first, int32_t third, const char* text, const char* text2) {
        std::string record(92, '\0');
        patch_number(record, 0, first);
        patch_number(record, 8, third);
        patch(record, 12, text);
        patch(record, 44, text2);
        file += record;
    };
    add_record(7, 3, "INDEX", "INDEX001"); // seven records, the third is the newest
    for (const int number : {5, 6, 7, 1, 2, 3, 4}) {
        add_record(int32_t(START - (number == 5 ? 500 : 100 - number)), 2, std::to_string(number).c_str(),
                   "x");
    }
    put_file(file);
    EXPECT_EQ(reopened(), "1 2 3 4 5 6 7");
    EXPECT_EQ(contents(std::string(PATH) + "_OLD"), file);
    event_record event;
    ASSERT_TRUE(opened->find(0, event_search::next, event));
    EXPECT_EQ(event.entry.camera, 2u);
    EXPECT_EQ(event.created.seconds, START - 99);
}

std::set<int64_t> identifiers(const event_ring& ring) {
    std::set<int64_t> ids;
    ring.visit([&](const event_record& event) { return ids.insert(event.id).second; });
    return ids;
}

// The power goes at any write, also while the file grows or is cleaned up. What was durable is there again.
TEST_F(event_database, survives_any_power_cut) {
    const char* wanted = getenv("POWER_CUT_ROUNDS");
    const int rounds = wanted ? atoi(wanted) : 30;
    disk->remembers = true;
    std::set<int64_t> durable;
    for (int cut = 0; cut < rounds; ++cut) {
        event_ring& ring = start();
        const std::set<int64_t> found = identifiers(ring);
        ASSERT_EQ(int(found.size()), ring.count());
        ASSERT_TRUE(std::ranges::includes(found, durable)) << "after cut " << cut;
        ASSERT_TRUE(ring.save() && ring.sync());
        durable = found;
        disk->cut_power_after(cut * 7 % 61);
        while (!disk->is_cut()) {
            for (int i = 0; i < 60; ++i) {
                add(ring, cut * 60 + i);
            }
            if (cut % 10 == 9) {
                ring.expire(0, int32_t(START + cut * 60));
                ring.clean_up();
                durable.clear();
            }
            ASSERT_TRUE(ring.save() && ring.sync());
            if (!disk->is_cut()) {
                durable = identifiers(ring);
            }
        }
        opened.reset();
        sys::umount("/hdd0");
        disk->bytes = disk->after_power_cut();
        ASSERT_EQ(sys::mount("DT0", "/hdd0", "FAT"), 0);
        sys::sync();
    }
}

TEST_F(event_database, takes_events_from_many_threads_while_it_saves) {
    event_ring& ring = start();
    for (int i = 1; i < 10; ++i) {
        add(ring, i);
    }
    std::atomic<int> busy = 3;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 3; ++thread) {
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 2000; ++i) {
                const int64_t id = add(ring, (thread + 1) * 10000 + i);
                event_record event;
                EXPECT_TRUE(ring.find(id, event_search::exact, event));
            }
            ring.expire(START, START + 10);
            --busy;
        });
    }
    while (busy) {
        ASSERT_TRUE(ring.save() && ring.sync());
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    ASSERT_TRUE(ring.save());
    const std::set<int64_t> ids = identifiers(ring);
    EXPECT_EQ(ids.size(), 6000u);
    EXPECT_EQ(identifiers(start()), ids);
}

TEST_F(event_database, keeps_its_events_while_the_disk_fails) {
    event_ring& ring = start();
    add(ring, 1);
    disk->broken = sys::eio;
    EXPECT_FALSE(ring.save() && ring.sync());
    add(ring, 2);
    EXPECT_FALSE(ring.save() && ring.sync());
    disk->broken = 0;
    EXPECT_TRUE(ring.save() && ring.sync());
    EXPECT_EQ(reopened(), "Init 1 2");
}

} // namespace
