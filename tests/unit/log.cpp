#include "os/log.h"

#include "../matches.h"
#include "../patience.h"
#include "hub/tool.h"
#include "os/os.h"

#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace {

// A serial line that keeps what it is sent, a few bytes at a time.
std::mutex line_lock;
std::string line_text;

class slow_line : public tool_device {
  public:
    ssize_t read(void*, size_t) override { return 0; }
    ssize_t write(const void* data, size_t size) override {
        std::lock_guard guard(line_lock);
        size = std::min<size_t>(size, 1000);
        line_text.append(static_cast<const char*>(data), size);
        return ssize_t(size);
    }
};

std::string read_until(logger_pipe* pipe, const std::string& last) {
    std::string text;
    while (text.find(last) == std::string::npos) {
        char buffer[100];
        text.append(buffer, logger_read(pipe, buffer, sizeof buffer));
    }
    return text;
}

std::string read_rest(logger_pipe* pipe) {
    std::string text(100000, '\0');
    text.resize(logger_read_nowait(pipe, text.data(), text.size()));
    return text;
}

class logger : public testing::Test {
  public:
    static void SetUpTestSuite() {
        tool_register("slow", [](const char*, uint32_t) -> std::unique_ptr<tool_device> {
            return std::make_unique<slow_line>();
        });
        EXPECT_EQ(logger_attach(LOG_ERROR), nullptr);
        ASSERT_EQ(logger_init("/tool/nil"), 0);
        log_printf(LOG_DEBUG, "first line\n");
    }
};

TEST_F(logger, lines) {
    logger_pipe* pipe = logger_attach(LOG_ERROR | LOG_DEBUG);
    read_rest(pipe);
    log_printf(LOG_DEBUG, "bare\n");
    log_printf(LOG_DEBUG2, "both\r\n");
    log_printf(LOG_USER, "for others\n");
    log_printf(LOG_ERROR, "two\nlines \x01\r%s", "caf\xC3\xA9");
    log_printf(LOG_DEBUG, "%s", "");
    log_printf(LOG_DEBUG, "%s\n", std::string(300, 'x').c_str());
    const std::string text = read_until(pipe, "xxx...\r\n");
    const std::string expected("[0-9]{7,}: ('None' )?bare\r\n[0-9]{7,}: ('None' )?both\r\n"
                               "[0-9]{7,}: ('None' )?two\r\nlines \\.\\.caf\\.\\.\r\n"
                               "[0-9]{7,}: ('None' )?x{187}\\.\\.\\.\r\n");
    EXPECT_TRUE(matches(text, expected)) << text;
    EXPECT_EQ(logger_detach(pipe), 0);
    EXPECT_EQ(logger_detach(pipe), -1);
}

TEST_F(logger, refuses_an_unknown_level) {
    logger_pipe* pipe = logger_attach(LOG_DEBUG);
    read_rest(pipe);
    EXPECT_EQ(log_printf(2, "lost %d\n", 5), 0);
    const std::string text = read_rest(pipe);
    EXPECT_NE(text.find("LOGGER: Bad log level 2 (lost %d\r\n)"), std::string::npos) << text;
    EXPECT_NE(text.find("LOGGER: Status was 0 on message "), std::string::npos) << text;
    logger_detach(pipe);
}

TEST_F(logger, new_reader_gets_the_recent_lines_of_its_levels) {
    log_printf(LOG_ERROR, "an error long ago\n");
    for (int i = 0; i < 8000; i++) {
        log_printf(LOG_DEBUG, "line %d\n", i);
    }
    logger_pipe* all = logger_attach(LOG_ERROR | LOG_DEBUG);
    logger_pipe* errors = logger_attach(LOG_ERROR);
    const std::string recent = read_rest(all);
    EXPECT_LE(recent.size(), 98304u);
    EXPECT_GT(recent.size(), 97500u);
    EXPECT_TRUE(matches(recent.substr(0, recent.find('\n')), "[0-9]{7,}: .*line [0-9]+\r"));
    EXPECT_NE(recent.find("line 7999\r\n"), std::string::npos);
    EXPECT_NE(read_rest(errors).find("an error long ago"), std::string::npos);
    logger_detach(all);
    logger_detach(errors);
}

TEST_F(logger, no_line_is_lost_or_torn_between_threads) {
    constexpr int THREADS = 4;
    constexpr int LINES = 20000;
    logger_pipe* pipe = logger_attach(LOG_DEBUG);
    read_rest(pipe);
    std::vector<std::thread> writers;
    for (int writer = 0; writer < THREADS; writer++) {
        writers.emplace_back([writer] {
            for (int i = 0; i < LINES; i++) {
                log_printf(LOG_DEBUG, "<%d %d>\n", writer, i);
            }
        });
    }
    int next[THREADS] = {};
    std::string text;
    for (int seen = 0; seen < THREADS * LINES;) {
        char buffer[4096];
        text.append(buffer, logger_read(pipe, buffer, sizeof buffer));
        size_t start = 0;
        for (size_t end; (end = text.find('\n', start)) != std::string::npos; start = end + 1, seen++) {
            int writer = -1;
            int number = -1;
            ASSERT_EQ(std::sscanf(text.c_str() + text.find('<', start), "<%d %d>", &writer, &number), 2);
            ASSERT_EQ(number, next[writer]++);
        }
        text.erase(0, start);
    }
    for (std::thread& writer : writers) {
        writer.join();
    }
    logger_detach(pipe);
}

TEST_F(logger, reading_can_be_ended) {
    logger_pipe* pipe = logger_attach(LOG_USER);
    char buffer[256];
    while (logger_read_nowait(pipe, buffer, sizeof buffer) > 0) {
    }
    std::thread reader([pipe] {
        char line[256];
        EXPECT_EQ(logger_read(pipe, line, sizeof line), 0u);
    });
    std::this_thread::sleep_for(std::chrono::milliseconds(10)); // it probably waits by now
    logger_end_reading(pipe);
    reader.join();
    EXPECT_EQ(logger_detach(pipe), 0);
}

TEST_F(logger, output_begins_with_what_was_logged_before_it) {
    for (int i = 0; i < 1000; i++) {
        log_printf(LOG_DEBUG, "early %d\n", i);
    }
    logger_set_output("/tool/slow");
    logger_enable_output(true);
    log_printf(LOG_DEBUG, "last line\n");
    std::string text;
    EXPECT_TRUE(becomes_true([&] {
        std::lock_guard guard(line_lock);
        text = line_text;
        return text.find("last line\r\n") != text.npos;
    }));
    EXPECT_NE(text.find("first line\r\n"), std::string::npos);
    EXPECT_NE(text.find("early 999\r\n"), std::string::npos);
}

} // namespace
