#include "board/program.h"

#include "../patience.h"

#include <csignal>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <thread>
#include <unistd.h>

namespace {

std::string all_output(host_program& program) {
    std::string text;
    char buffer[256];
    for (ssize_t size; (size = program.read(buffer, sizeof buffer, 60'000)) > 0;) {
        text.append(buffer, size_t(size));
    }
    return text;
}

TEST(Program, GetsItsInputAndNothingElseOfTheUnit) {
    int ends[2];
    ASSERT_EQ(pipe(ends), 0); // inherited by whoever doesn't take care
    ASSERT_EQ(write(ends[1], "seen", 4), 4);
    close(ends[1]);
    signal(SIGPIPE, SIG_IGN);
    host_program program;
    std::string problem;
    ASSERT_TRUE(
        program.start({{"sh", "-c", "cat; ls /proc/$$/fd | wc -w; echo $WORD; kill -PIPE $$; echo no"},
                       {"WORD=given"},
                       ends[0],
                       true},
                      problem))
        << problem;
    EXPECT_EQ(all_output(program), "seen3\ngiven\n");
    EXPECT_TRUE(becomes_true([&] { return !program.runs(); }));
    close(ends[0]);
}

TEST(Program, OutlivesTheThreadThatStartedItButNotItsOwner) {
    pid_t process = 0;
    {
        host_program program;
        std::thread([&] {
            std::string problem;
            program.start({{"sh", "-c", "trap '' TERM; echo $$; while :; do sleep 1; done"}, {}, -1, true},
                          problem);
        }).join();
        char text[32] = "";
        ASSERT_GT(program.read(text, sizeof text - 1, 60'000), 0);
        process = atoi(text);
        EXPECT_TRUE(program.runs());
        EXPECT_EQ(program.read(text, sizeof text, 0), -1);
        program.end(100);
        EXPECT_FALSE(program.runs());
    }
    EXPECT_NE(kill(process, 0), 0);
}

TEST(Program, ThatIsMissingIsTold) {
    host_program program;
    std::string problem;
    EXPECT_FALSE(program.start({{"/no/such"}, {}, -1, false}, problem));
    EXPECT_EQ(problem, "/no/such: No such file or directory");
    EXPECT_FALSE(program.runs());
}

} // namespace
