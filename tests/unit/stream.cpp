#include "streams/stream.h"
#include "base/files.h"
#include "fs/fileapi.h"
#include "fs/mounts.h"

#include <gtest/gtest.h>
#include <string>

namespace {

constexpr int AGAIN = -11, TOO_LONG = -322, BROKEN_PIPE = -304;

int write(stream_record* stream, const std::string& text) {
    return stream_write(stream, {{reinterpret_cast<const uint8_t*>(text.data()), text.size()}});
}

struct both_ends {
    explicit both_ends(const char* path, size_t size = 1 << 20)
        : writer(stream_open(path, STREAM_WRITE, size, &error)),
          reader(stream_open(path, STREAM_READ, size, &error)) {}
    ~both_ends() {
        stream_close(writer, STREAM_WRITE);
        stream_close(reader, STREAM_READ);
    }
    int error = 0;
    stream_record* writer;
    stream_record* reader;
};

} // namespace

TEST(Stream, TakesWholeMessagesUntilItIsFull) {
    both_ends ends("/local/small", 100); // becomes 512
    EXPECT_EQ(TOO_LONG, write(ends.writer, std::string(493, 'x')));
    EXPECT_EQ(467, write(ends.writer, std::string(467, 'x')));
    EXPECT_EQ(AGAIN, write(ends.writer, std::string(10, 'y')));
    char buffer[600];
    EXPECT_EQ(400, stream_read(ends.reader, buffer, 400)); // the rest of the message is gone
    EXPECT_EQ(AGAIN, stream_read(ends.reader, buffer, sizeof buffer));

    EXPECT_EQ(10, write(ends.writer, std::string(10, 'y')));
    stream_answer answer{};
    stream_ioctl(ends.writer, STREAM_WRITE, STREAM_GET_LEVEL, &answer);
    EXPECT_EQ(28u, answer.value);
    stream_ioctl(ends.reader, STREAM_READ, STREAM_GET_LEVEL, &answer);
    EXPECT_EQ(10u, answer.value);
    answer.value = 1001;
    stream_ioctl(ends.reader, STREAM_READ, STREAM_SET_SIZE, &answer);
    stream_ioctl(ends.reader, STREAM_READ, STREAM_GET_SIZE, &answer);
    EXPECT_EQ(1000u, answer.value);
    EXPECT_EQ(AGAIN, stream_read(ends.reader, buffer, sizeof buffer)); // a new size begins empty
}

// Whoever reads as long as something waits would never end.
TEST(Stream, HoldsNothingOfAPeerThatHasGone) {
    both_ends ends("/local/peer");
    EXPECT_EQ(4, write(ends.writer, "lost"));
    stream_set_connected(*ends.reader, false);
    stream_answer answer{};
    stream_ioctl(ends.reader, STREAM_READ, STREAM_GET_LEVEL, &answer);
    EXPECT_EQ(0u, answer.value);
    EXPECT_EQ(BROKEN_PIPE, write(ends.writer, "late"));
    stream_set_connected(*ends.reader, true);
    EXPECT_EQ(3, write(ends.writer, "new"));
    char buffer[8] = {};
    EXPECT_EQ(3, stream_read(ends.reader, buffer, sizeof buffer));
    EXPECT_STREQ("new", buffer);
}

TEST(Stream, NamesIgnoreCaseAndNeedASlotOrHost) {
    int error = 0;
    stream_record* first = stream_open("/SLOT2/image", STREAM_WRITE, 512, &error);
    EXPECT_EQ(BROKEN_PIPE, write(first, "nobody reads"));
    stream_record* second = stream_open("/slot2/IMAGE", STREAM_READ, 512, &error);
    EXPECT_EQ(first, second);
    EXPECT_EQ(2, first->slot);
    stream_close(first, STREAM_WRITE);
    EXPECT_EQ(0, stream_close(second, STREAM_READ));
    EXPECT_EQ(sys::ebadf, stream_close(second, STREAM_READ));
    EXPECT_EQ(nullptr, stream_open("/slot2", STREAM_READ, 512, &error));
    EXPECT_EQ(122, error);
}

TEST(Stream, IsAFileForPrograms) {
    fs_init();
    streams_init();
    const int writer = sys::open("/stream/local/test", sys::open_write);
    const int reader = sys::open("/stream/local/test", sys::open_read);
    ASSERT_GE(writer, 0);
    ASSERT_GE(reader, 0);
    EXPECT_EQ(5, sys::write(writer, "hello", 5));
    EXPECT_EQ(5, sys::write(writer, "world", 5));
    char buffer[100];
    EXPECT_EQ(5, sys::read(reader, buffer, sizeof buffer));
    EXPECT_EQ("hello", std::string(buffer, 5));
    EXPECT_EQ(-1, sys::write(reader, "no", 2));
    EXPECT_EQ(sys::eacces, sys::error());
    sys::close(writer);
    sys::close(reader);
    EXPECT_LT(sys::open("/stream/ip/nowhere", sys::open_read), 0);
    EXPECT_EQ(sys::enodev, sys::error());
}
