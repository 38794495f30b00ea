#include "bus/busmaster.h"

#include "alarms/alarmio.h"
#include "bus/buscommands.h"
#include "bus/busdevices.h"
#include "bus/buskeyboard.h"
#include "bus/busservices.h"
#include "bus/busstation.h"
#include "commands/mci.h"
#include "fs/fileapi.h"
#include "hub/sysvar.h"
#include "memory_disk.h"
#include "os/thread.h"
#include "serial_peer.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <thread>

namespace {

using bytes = std::vector<uint8_t>;

// The words without their marks
bytes words(const bus_message& message) {
    bytes plain;
    const bytes frame = bus_frame(message);
    for (size_t i = 0; i < frame.size(); ++i) {
        if (frame[i] == 0xFF) {
            i += frame[i + 1] == 0 ? 2 : 1;
        }
        plain.push_back(frame[i]);
    }
    return plain;
}

std::optional<bus_message> read_frame(const bytes& frame) {
    bus_frame_reader reader;
    std::optional<bus_message> message;
    for (const uint8_t byte : frame) {
        const auto read = reader.take(byte);
        message = read ? read : message;
    }
    return message;
}

TEST(BusFrame, has_these_bytes) {
    EXPECT_EQ(words({0x86, 0x10, 0, 0x61, 0, {}}), bytes({0x86, 0x10, 0, 0x61, 0, 0x09, 0x3A}));
    EXPECT_EQ(words({0x82, 0x10, 0, 0xA0, 0x80, {8}}), bytes({0x82, 0x10, 0, 0xA0, 0x80, 8, 0x46, 0x3A}));
    EXPECT_EQ(bus_frame({0x41, 0x10, 0, 0xFF, 0, {0x3A}}),
              bytes({0xFF, 0, 0x41, 0x10, 0, 0xFF, 0xFF, 0, 0x3A, 0x76, 0xFF, 0, 0x3A}));
}

TEST(BusFrame, is_read_whole_or_not_at_all) {
    const bus_message message = {0x47, 0x61, 1, 0x10, 2, {0x3A, 0xFF, 0, 0xFF}};
    bytes frame = bus_frame(message);
    const auto read = read_frame(frame);
    ASSERT_TRUE(read);
    EXPECT_EQ(read->data, message.data);
    EXPECT_EQ(read->destination_part, 2);

    bytes twice = {1, 2, 0xFF, 0, 0x3A, 0xFF, 0, 0x47, 9}; // noise, and a frame that is cut short
    twice.insert(twice.end(), frame.begin(), frame.end());
    EXPECT_TRUE(read_frame(twice));
    frame[4] ^= 1;
    EXPECT_FALSE(read_frame(frame));
    EXPECT_TRUE(read_frame(bus_frame({7, 1, 0, 16, 0, bytes(255)})));
    EXPECT_FALSE(read_frame(bus_frame({7, 1, 0, 16, 0, bytes(256)})));
    EXPECT_FALSE(read_frame({0xFF, 0, 7, 1, 0xFF, 0, 0x3A}));
}

// Everything that hangs on the bus beside the unit.
class bus_world {
  public:
    struct device {
        bytes status;
        bytes inputs = {}; // as it reports them
    };

    explicit bus_world(std::map<int, device> present) : devices(std::move(present)), line(BUS_PORT) {
        servant = std::thread([this] { serve(); });
    }
    ~bus_world() {
        ended = true;
        servant.join();
    }

    void send(const bus_message& message) {
        const bytes frame = bus_frame(message);
        line.write({frame.begin(), frame.end()});
    }

    // So it tells now, and whenever it is asked.
    void change_inputs(uint8_t address, uint8_t inputs) {
        {
            std::lock_guard guard(lock);
            devices.at(address).inputs = {inputs};
        }
        send({BUS_REQACK | BUS_INPUT_CHANGE, address, 0, 16, 0, {inputs}});
    }

    void unplug(int address) {
        std::lock_guard guard(lock);
        devices.erase(address);
    }

    int count(uint8_t opcode, int destination) {
        std::lock_guard guard(lock);
        return int(std::ranges::count_if(received, [&](const bus_message& message) {
            return message.opcode == opcode && message.destination == destination;
        }));
    }

    // Whether the unit has sent such a message; forgotten then.
    bool got(uint8_t opcode, int destination, const bytes& data) {
        std::lock_guard guard(lock);
        const auto found = std::ranges::find_if(received, [&](const bus_message& message) {
            return message.opcode == opcode && message.destination == destination && message.data == data;
        });
        if (found == received.end()) {
            return false;
        }
        received.erase(found);
        return true;
    }
    bool gets(uint8_t opcode, int destination, const bytes& data) {
        return becomes_true([&] { return got(opcode, destination, data); });
    }
    bool gets_for(const bus_message& message, uint8_t opcode, const bytes& data) { // however often it is sent
        return becomes_true([&] {
            send(message);
            return got(opcode, message.source, data);
        });
    }

  private:
    void serve() {
        bus_frame_reader reader;
        while (!ended) {
            for (const char byte : line.read(10)) {
                if (const auto message = reader.take(uint8_t(byte))) {
                    take(*message);
                }
            }
        }
    }

    void take(const bus_message& message) {
        std::lock_guard guard(lock);
        received.push_back(message);
        for (const auto& [address, device] : devices) {
            if (message.destination != 0 && message.destination != address) {
                continue;
            }
            if (message.command() == BUS_REQUEST_STATUS) {
                send({BUS_STATUS_DATA, uint8_t(address), 0, message.source, 0, device.status});
            } else if (message.command() == BUS_REQUEST_IO && !device.inputs.empty()) {
                send({BUS_IO_PACKET, uint8_t(address), 0, message.source, 0, device.inputs});
            }
        }
    }

    std::mutex lock;
    std::map<int, device> devices;
    std::vector<bus_message> received;
    serial_peer line;
    std::atomic<bool> ended = false;
    std::thread servant;
};

bytes io_unit(uint8_t flags) {
    return {flags, 0, 0, 0, 0, 0, 0, 0, 0, 1, 145, 0};
}

class Bus : public testing::Test {
  protected:
    static void SetUpTestSuite() {
        start_serial_lines();
        mci_init();
        cbus_init();
        alarm_io_init();
        use_port(SERIAL_TEXT_IN_IMAGE);
        cbus_start(BUS_IO_UNITS | BUS_KEYBOARDS | BUS_TIME | BUS_PROCEDURES | BUS_MESSAGES);
    }
    static void TearDownTestSuite() { remove_data_folder(); }

    // The port served something else until now.
    static void join() {
        use_port(SERIAL_DISABLED);
        ASSERT_TRUE(becomes_true([] { return bus_own_address() != BUS_NO_ADDRESS; }));
    }
    static void leave() {
        use_port(SERIAL_TEXT_IN_IMAGE);
        ASSERT_TRUE(becomes_true([] { return !serial_port_opened(BUS_PORT); }));
        cbus_set_own_address(BUS_NO_ADDRESS);
    }
    void TearDown() override { leave(); }
    static void use_port(int usage) { ser_set_store_port(BUS_PORT, nullptr, usage); }

    static std::string ask(const std::string& message) {
        mci_reply reply;
        joined_thread task;
        task.start("operator", [&] { reply = mci_ask(message); });
        task.join();
        return reply.text;
    }
};

TEST_F(Bus, reads_inputs_and_drives_outputs_of_its_units) {
    bus_world world({{97, {io_unit(0x20), {0xFD}}}, {160, {io_unit(0x04)}}, {161, {io_unit(0x44)}}});
    join();
    EXPECT_EQ(bus_own_address(), 16);
    ASSERT_TRUE(becomes_true([] { return cbus_get_device(97).reported && cbus_get_device(161).online; }));
    EXPECT_EQ(cbus_read_input(97, 1), 2); // 0 is active
    EXPECT_EQ(cbus_read_input(97, 2), 0);
    EXPECT_EQ(cbus_read_input(98, 1), -1); // nobody knows yet

    cbus_drive_output(160, 3, true);
    EXPECT_TRUE(world.gets(0x82, 160, {8}));
    cbus_drive_output(160, 3, true); // is so already
    cbus_drive_output(160, 0, true);
    EXPECT_TRUE(world.gets(0x82, 160, {9}));
    EXPECT_FALSE(world.got(0x82, 160, {8}));
    cbus_write_outputs(161, 0x1234);
    EXPECT_TRUE(world.gets(0x82, 161, {0x34, 0x12}));

    static std::atomic<bool> told = false;
    input_changed.listen(
        [](int module, int bit, bool on) { told = told || (module == 97 && bit == 2 && !on); });
    cbus_link_output(160, 1, 97, 2, true);
    world.change_inputs(97, 0xF9);
    EXPECT_TRUE(world.gets(0x40, 97, {}));
    EXPECT_TRUE(world.gets(0x82, 160, {0xB}));
    cbus_unlink_output(160, 1);
    cbus_link_output(160, 5, 98, 0, true); // which nobody knows: the output stays as it is
    cbus_drive_output(160, 6, true);
    EXPECT_TRUE(world.gets(0x82, 160, {0x4B}));
    cbus_unlink_output(160, 5);
    EXPECT_NE(cbus_read_input(97, 2), 0);
    EXPECT_EQ(cbus_read_changed(97, 2), 4);
    EXPECT_EQ(cbus_read_changed(97, 2), 0);
    EXPECT_TRUE(told);
    EXPECT_EQ(ask("M\\CBUS_CHECK\\160"), "\033P\\CBUS_CHECK\\I/O unit\\1\r\n");
    EXPECT_EQ(ask("M\\CBUS_CHECK\\55"), "\033P\\CBUS_CHECK\\NONE\r\n");
}

TEST_F(Bus, takes_another_address_when_a_recorder_has_its_own) {
    bytes recorder(36);
    recorder[32] = 39;
    bus_world world({{16, {recorder}}});
    join();
    EXPECT_TRUE(becomes_true([] { // an answer may come too late on a busy machine
        if (bus_own_address() == 17) {
            return true;
        }
        leave();
        join();
        return false;
    }));
    EXPECT_TRUE(becomes_true([] { return cbus_get_device(16).type == 39; }));
    bytes own(36);
    std::ranges::copy(std::string_view("\4NOVQ CBUS 1.0 (001)"), own.begin()); // not the master
    own[32] = 39;
    own[33] = 1;
    EXPECT_TRUE(world.gets_for({BUS_REQACK | BUS_REQUEST_STATUS, 16, 0, 17, 0, {}}, 0x47, own));
}

TEST_F(Bus, answers_what_is_meant_for_it) {
    bus_world world({});
    join();
    world.send({BUS_REQACK | 50, 97, 0, 16, 0, {}});
    EXPECT_TRUE(world.gets(0x41, 97, {3}));                       // unknown
    world.send({BUS_REQACK | BUS_DEVICE_MODE, 97, 0, 18, 0, {}}); // for another
    world.send({BUS_REQACK | 51, 98, 0, 16, 0, {}});
    EXPECT_TRUE(world.gets(0x41, 98, {3}));
    EXPECT_FALSE(world.got(0x40, 97, {}));
    EXPECT_TRUE(
        world.gets_for({BUS_REQACK | BUS_DEVICE_MODE, 97, 0, 0, 0, {}}, 0x40, {})); // the master alone
    for (const bytes& status : {bytes(), bytes{1}, bytes(255, 0xFF)}) {
        world.send({BUS_STATUS_DATA, 99, 0, 16, 0, status});
        world.send({BUS_INPUT_CHANGE, 99, 0, 16, 0, status});
    }
    EXPECT_TRUE(becomes_true([] { return cbus_get_device(99).type == 0xFF; }));
    EXPECT_FALSE(cbus_get_device(99).reported);
}

TEST_F(Bus, an_input_unit_that_has_gone_is_an_alarm) {
    bus_world world({{96, {io_unit(0x20), {0xFF}}}});
    join();
    ASSERT_TRUE(becomes_true([] { return cbus_get_device(96).reported; }));
    EXPECT_EQ(cbus_read_input(96, 5), 0);
    world.unplug(96);
    EXPECT_TRUE(
        becomes_true([] { return time_pass(std::chrono::seconds(2)) && cbus_read_input(96, 5) != 0; }));
    EXPECT_FALSE(cbus_get_device(96).online);
    EXPECT_TRUE( // a few lost answers are no alarm
        becomes_true([&] { return world.count(BUS_REQUEST_STATUS, 96) >= 10; }));
}

TEST_F(Bus, one_keyboard_at_a_time_is_attached) {
    static std::mutex lock;
    static std::vector<uint16_t> keys;
    bus_key_pressed.listen([](uint16_t key) {
        std::lock_guard guard(lock);
        keys.push_back(key);
    });
    bus_world world({});
    join();
    world.send({BUS_ATTACH_REQUEST, 33, 0, 16, 0, {}});
    EXPECT_TRUE(world.gets(BUS_ATTACH_ACCEPT, 33, {}));
    world.send({BUS_ATTACH_REQUEST, 34, 0, 16, 0, {}});
    EXPECT_TRUE(world.gets(BUS_NEGATIVE_ACK, 34, {2}));
    world.send({BUS_WRITE_OUTPUT, 33, 0, 16, 0, {1, 2, 3, 4, 5}});
    world.send({BUS_WRITE_OUTPUT, 34, 0, 16, 0, {7, 7}});
    world.send({BUS_DETACH_REQUEST, 33, 0, 16, 0, {}});
    world.send({BUS_ATTACH_REQUEST, 34, 0, 16, 0, {}});
    EXPECT_TRUE(world.gets(BUS_ATTACH_ACCEPT, 34, {}));
    EXPECT_TRUE(becomes_true([&] {
        std::lock_guard guard(lock);
        return keys == std::vector<uint16_t>{KEYBOARD_ATTACHED, 0x102, 0x304, KEYBOARD_ATTACHED};
    }));
}

TEST_F(Bus, its_log_leaves_room_for_others) {
    constexpr int64_t SIZE = 8 << 20;
    ASSERT_TRUE(mount_memory_disk(SIZE, "/udd0"));
    const auto size_of = [](const char* file) {
        sys::file_status status;
        return sys::stat(file, &status) == 0 ? status.size : 0;
    };
    ASSERT_TRUE(bus_log_begin("/udd0/bus.txt"));
    bus_world world({});
    join();
    EXPECT_TRUE(becomes_true([&] { return size_of("/udd0/bus.txt") > 0; }));
    EXPECT_TRUE(becomes_true([] { return bus_log_end() && bus_log_begin("/udd0/bus.txt"); }));

    ASSERT_TRUE(bus_log_begin("/udd0/more.txt"));
    const int other = sys::open("/udd0/other", sys::open_write | sys::open_create);
    ASSERT_EQ(fs_extend(other, SIZE - SIZE / 10), 0);
    EXPECT_FALSE(bus_log_begin("/udd0/third.txt")); // which ends the other one
    ASSERT_EQ(sys::ftruncate(other, SIZE / 2), 0);
    ASSERT_TRUE(bus_log_begin("/udd0/more.txt"));
    ASSERT_EQ(fs_extend(other, SIZE - SIZE / 10), 0);
    const int64_t before = size_of("/udd0/more.txt");
    world.send({BUS_REQACK | 50, 97, 0, 16, 0, {}});
    EXPECT_TRUE(world.gets(0x41, 97, {3}));
    EXPECT_FALSE(bus_log_end());
    EXPECT_EQ(size_of("/udd0/more.txt"), before);
    sys::close(other);
}

TEST_F(Bus, carries_time_procedures_and_messages) {
    static std::atomic<int> hour = 0, argument = 0;
    bus_utc_time.listen([](const std::tm& time) { hour = time.tm_hour; });
    cbus_register_procedure(BUS_KEYS, 2,
                            [&](uint8_t, const bytes& arguments) { argument = arguments.at(0); });
    ASSERT_TRUE(cbus_mci_claim(2));
    EXPECT_FALSE(cbus_mci_claim(2));
    bus_world world({});
    join();
    world.send({BUS_UTC_TIME, 97, 0, 0, 0, {13, 1, 2, 3, 4, 5, 0, 0, 0}});
    world.send({BUS_REMOTE_PROCEDURE, 97, 0, 16, 0, {BUS_KEYS, 2, 77}});
    world.send({BUS_REMOTE_PROCEDURE, 97, 0, 16, 0, {9}});
    world.send({BUS_MCI, 97, 0, 16, 2, bytes(130, 'x')});
    EXPECT_EQ(cbus_mci_read(2, PATIENCE)->text.size(), 128u);
    EXPECT_EQ(cbus_mci_read(2, PATIENCE)->text, "xx");
    EXPECT_EQ(hour, 13);
    EXPECT_EQ(argument, 77);
}

} // namespace
