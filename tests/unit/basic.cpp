#include "../patience.h"
#include "base/files.h"
#include "board/chips/clock.h"
#include "hub/command.h"
#include "hub/namedpipe.h"
#include "hub/semaphores.h"
#include "script/awaited.h"
#include "script/basic/interpreter.h"
#include "unit/eventlog.h"

#include <atomic>
#include <future>
#include <gtest/gtest.h>
#include <malloc.h>
#include <mutex>
#include <random>
#include <string>
#include <thread>
#include <utility>

namespace {

// Runs lines as an operator types them, until nothing is left to do.
class session {
  public:
    std::string say(const std::string& lines) {
        printed.clear();
        for (size_t at = 0; at < lines.size();) {
            const size_t end = std::min(lines.find('\n', at), lines.size());
            interpreter.take_line(lines.substr(at, end - at));
            settle();
            at = end + 1;
        }
        return printed;
    }

    void settle() {
        for (int turns = 0; turns < most_turns && interpreter.turn() == os_clock::duration(); turns++) {
        }
    }

    int most_turns = 2000;
    std::string printed;
    basic_interpreter interpreter{[this](std::string_view text) { printed += text; }};
};

void start_pipes() {
    static std::once_flag started;
    std::call_once(started, named_pipes_init);
}

TEST(Basic, PrintsWhatItIsAsked) {
    const std::pair<const char*, const char*> lines[] = {
        {"PRINT 1;2", " 1 2\n"},
        {"PRINT 1,2", " 1            2\n"},
        {"PRINT USING \"###\";5", "005\n"},
        {"PRINT USING \"##.##\";3.14159", " 3.14\n"},
        {"PRINT \"it's\"", "it\"s\n"},
        {"A%=1:B%=2:SWAP A%,B%:PRINT A%;B%", " 2 1\n"},
        {"PRINT 7\\2;7 MOD 4;-2^2;2+3*4;(1=1);NOT 0", " 3 3 -4.000000 14 -1 -1\n"},
        {"PRINT 1.5;12.25;1/3", " 1.500000 12.25000 0.333333\n"},
        {"PRINT LEFT$(\"abc\",2)+MID$(\"abcd\",3)+CHR$(65);LEN(\"xyz\");INSTR(\"hello\",\"l\")",
         "abcdA 3 3\n"},
        {"PRINT TAB(5);\"x\";:PRINT \"y\"", "    xy\n"},
        {"X=2.6:PRINT X", " 3\n"},
        {"WRITE 1,\"a\"", " 1,\"a\"\n"},
        {"PRINT CVI(MKI$(77));HEX$(255);VAL(\"12\");ASC(\"A\")", " 77FF 12 65\n"},
        {"DIM Q(3):Q(2)=7:PRINT INARRAY(Q,7);INARRAY(Q,8)", " 2 -1\n"},
        {"DEF FNA(X)=X*2:PRINT FNA(21)", " 42\n"},
    };
    for (const auto& [line, printed] : lines) {
        session one;
        EXPECT_EQ(one.say(line), printed) << line;
    }
}

TEST(Basic, RunsPrograms) {
    session one;
    EXPECT_EQ(one.say("10 FOR I=1 TO 3:FOR J=3 TO I STEP -1:S=S+1:NEXT J,I\n"
                      "20 PRINT S\n"
                      "30 WHILE N<3:N=N+1:WEND:PRINT N\n"
                      "40 IF N=3 THEN IF S=1 THEN PRINT \"a\" ELSE PRINT \"b\"\n"
                      "50 ON 2 GOSUB 100,200\n"
                      "60 READ A$,B:PRINT A$;B\n"
                      "70 FOR K=5 TO 1:OPEN \"x\" FOR INPUT AS #1:FOR L=1 TO 2:NEXT:PRINT \"never\":NEXT\n"
                      "80 END\n"
                      "100 PRINT \"one\":RETURN\n"
                      "200 PRINT \"two\":RETURN\n"
                      "300 DATA x y, 7\n"
                      "RUN\n"),
              " 6\n 3\nb\ntwo\nx y 7\n");
    EXPECT_NE(one.say("FNCS").find("INARRAY"), std::string::npos);
    EXPECT_EQ(one.say("10\nLIST 20-30"), "20 PRINT S\n30 WHILE N<3:N=N+1:WEND:PRINT N\n");
    EXPECT_EQ(one.say("NEW\n10 INPUT \"name\";N$\n20 PRINT \"hi \";N$\nRUN\nBo"), "name? hi Bo\n");
}

// It would take the recorder along. What is left by GOTO is no fault: many programs do it.
TEST(Basic, no_program_grows_without_end) {
    start_pipes();
    const std::pair<std::string, const char*> programs[] = {
        {"10 ON 1 GOSUB 10", ""},
        {"10 WHILE 1\n20 WHILE 1:ON 1 GOSUB 10", ""},
        {"10 WHILE 1\n20 FOR I=1 TO 2:WHILE 1\n30 GOTO 10", ""},
        {"10 OPEN \"/tool/pipe/fields\" FOR RANDOM AS #1\n20 FIELD #1,4 AS A$\n30 GOTO 20", ""},
        {"10 OPEN \"/tool/pipe/fields\" FOR RANDOM AS #1\n20 DIM A$(2):FIELD #1,4 AS A$(1):ERASE A$:GOTO 20",
         ""},
        {"10 PRINT TAB(90);1:WIDTH 10:PRINT 1,2:OPEN \"/tool/nil\" FOR OUTPUT AS #1\n"
         "20 PRINT #1,TAB(130);1:GOTO 20",
         ""},
        {"10 I=I+1:EVENT 20,15,I:GOTO 10\n20 END", "Failed to find memory"},
        {"10 GOSUB 10", "Failed to find memory"},
    };
    for (const auto& [program, told] : programs) {
        session one;
        one.say(program + "\nRUN");
        EXPECT_EQ(one.printed.find("ERROR") == std::string::npos, *told == 0) << one.printed;
        EXPECT_NE(one.printed.find(told), std::string::npos) << one.printed;
        one.printed.clear();
        const size_t before = mallinfo2().uordblks;
        one.settle();
        EXPECT_LT(mallinfo2().uordblks, before + 10000) << program;
    }
}

// Loops and subroutines that were left by GOTO don't stand in the way.
TEST(Basic, goes_on_behind_loops_that_were_left) {
    session one;
    EXPECT_EQ(one.say("10 WHILE N<3:N=N+1:FOR I=1 TO 9:IF I=N THEN 30\n"
                      "20 NEXT\n"
                      "30 PRINT N;:WEND:PRINT \"done\"\n"
                      "RUN"),
              " 1 2 3done\n");
    // A subroutine that calls itself within its loop has that loop again.
    EXPECT_EQ(
        one.say("NEW\n10 GOSUB 30:PRINT \"done\":END\n30 D=D+1:WHILE D<3:GOSUB 30:WEND:PRINT D;:RETURN\nRUN"),
        " 3 3 3done\n");
}

TEST(Basic, RunsProcessesSideBySide) {
    kernel::make_time_movable();
    session one;
    EXPECT_EQ(one.say("10 START 100:V@=1\n"
                      "20 VARWAIT DONE,5\n"
                      "30 PRINT \"first\";V@;PROCESS\n"
                      "40 END\n"
                      "100 PRINT \"second\";V@;PROCESS:V@=9:DONE=5:END\n"
                      "RUN"),
              "second 0 1\nfirst 1 0\n");
    // A process that waits for a variable which is erased goes on.
    EXPECT_EQ(one.say("NEW\n10 DIM W(3):START 50\n20 VARWAIT W(1),5\n30 PRINT \"on\":END\n50 ERASE W\nRUN"),
              "on\n");
    EXPECT_EQ(one.say("NEW\n10 VAREVENT 100,X:X=7\n20 VARWAIT D,1:END\n100 PRINT \"event\";N@%:D=1\nRUN"),
              "event 7\n");
    EXPECT_EQ(one.say("NEW\n10 VAREVENT 100,X,2:FOR I=1 TO 5:X=I:SLEEP 0:SLEEP 0:NEXT:END\n"
                      "100 PRINT \"event\";N@%:END\nRUN"),
              "event 1\nevent 2\n");
    EXPECT_EQ(one.say("NEW\n10 VAREVENT 100,X,5,7:X=6:SLEEP 0:SLEEP 0:X=7:SLEEP 0:SLEEP 0:END\n"
                      "100 PRINT \"only\";N@%:END\nRUN"),
              "only 7\n");
    EXPECT_EQ(one.say("NEW\n10 VARWAIT D,5,60,50:PRINT \"came\":END\n50 PRINT \"late\":END\nRUN"), "");
    time_pass(std::chrono::minutes(1));
    one.settle();
    EXPECT_EQ(one.printed, "late\n");
}

// While one process waits for a device, the others and whoever types go on.
TEST(Basic, waits_for_a_device_without_the_others) {
    start_pipes();
    for (const std::string device : {"/tool/spipe/scale", "/tool/pipe/scale"}) { // the second one never waits
        session one;
        EXPECT_EQ(one.say("10 OPEN \"" + device +
                          "\" FOR INPUT AS #1:START 100\n"
                          "20 INPUT #1,W:PRINT \"weight\";W:END\n"
                          "100 PRINT \"meanwhile\":END\n"
                          "RUN\nPRINT 1"),
                  "meanwhile\n 1\n");
        const int scale = sys::open("/tool/pipe/scale", sys::open_write);
        sys::write(scale, "42\r\n", 4);
        one.printed.clear();
        EXPECT_TRUE(becomes_true([&] {
            one.settle();
            return !one.printed.empty();
        }));
        EXPECT_EQ(one.printed, "weight 42\n");
        sys::close(scale);
    }
    session one;
    one.say("OPEN \"/tool/spipe/scale\" FOR INPUT AS #1"); // goes away while a thread reads there
}

// So it is with a line of the console, whose failure its process hears of.
TEST(Basic, waits_for_the_console_without_the_others) {
    static std::promise<void> release;
    static std::shared_future<void> released = release.get_future().share();
    tn_cmd_add(
        "LASTS", [](tn_session&) { released.wait(); }, "");
    session one;
    EXPECT_EQ(one.say("10 START 100\n20 EXEC \"LASTS\":PRINT \"after\"\n30 EXEC \"NOTHING\"\n"
                      "100 PRINT \"meanwhile\":END\nRUN\nPRINT 1"),
              "meanwhile\n 1\n");
    release.set_value();
    EXPECT_TRUE(becomes_true([&] {
        one.settle();
        return one.printed.ends_with("ERROR in line 30: Error in operating system command\n");
    })) << one.printed;
    EXPECT_NE(one.printed.find("after\n"), std::string::npos);
}

// It hears whether somebody waits for it: a process that was stopped does no more, and whoever types goes on.
TEST(Basic, ends_what_it_runs_on_the_console_with_its_process) {
    static std::atomic<int> running;
    tn_cmd_add(
        "RUNS",
        [](tn_session&) {
            running++;
            while (program_is_awaited()) {
                std::this_thread::sleep_for(std::chrono::milliseconds(1));
            }
            running--;
        },
        "");
    session one;
    EXPECT_EQ(one.say("EXEC \"RUNS\"\nPRINT 1"), " 1\n");
    one.say("10 FOR I=1 TO 60:START 20:SLEEP 0:SLEEP 0:NEXT:END\n20 EXEC \"RUNS\"\nRUN"); // too many at once
    EXPECT_NE(one.printed.find("ERROR in line 20: Failed to find memory"), std::string::npos) << one.printed;
    one.say("NEW");
    EXPECT_TRUE(becomes_true([] { return running == 1; })) << running;
}

// What belongs to a process, or is held by the program, and nobody else gets meanwhile
TEST(Basic, KeepsOwnersApart) {
    static bool is_held;
    bas_register_semaphore(
        "DBASE", [](uintptr_t) { return !std::exchange(is_held, true); }, [](uintptr_t) { is_held = false; },
        0);
    const std::pair<const char*, const char*> programs[] = {
        // Events end with the process that wants them.
        {"10 START 50:VARWAIT R,1:X=5:SLEEP 0:SLEEP 0:PRINT \"quiet\":END\n"
         "50 VAREVENT 100,X:R=1:END\n"
         "100 PRINT \"event\":END\nRUN",
         "quiet\n"},
        {"10 START 50:VARWAIT G,1:LOCK:B=M:FOR I=1 TO 500:NEXT:PRINT M-B:STOP\n"
         "50 G=1\n"
         "60 M=M+1:GOTO 60\nRUN",
         " 0\n"},
        {"10 START 50:SEMAPHORE S:PRINT \"a\";:SLEEP 0:SLEEP 0:SLEEP 0:PRINT \"b\";:RELEASE S:END\n"
         "50 SLEEP 0:SEMAPHORE S:PRINT \"c\":END\nRUN",
         "abc\n"},
        {"10 START 50:VARWAIT R,1:LOCK:END\n"
         "50 R=1:SLEEP 0:SLEEP 0:PRINT \"goes on\":END\nRUN",
         "goes on\n"},
        {"10 SEMAPHORE DBASE:PRINT \"held\":STOP\nRUN", "held\n"},
    };
    for (const auto& [program, printed] : programs) {
        session one;
        EXPECT_EQ(one.say(program), printed) << program;
        EXPECT_FALSE(is_held);
    }
    session one;
    one.say("PRINT 1/0\nERROR 7");
    EXPECT_EQ(one.say("PRINT ERR"), " 19\n"); // only what went wrong by itself counts
}

TEST(Basic, ChoosesWhatTheEventLogTells) {
    session one;
    one.say("LOGGING 16");
    EXPECT_EQ(errlog_printf("Alarm-Log : contact 1"), 0);
    EXPECT_GT(errlog_printf("Connection-Status : closed"), 0);
    one.say("LOGGING 0");
    EXPECT_EQ(errlog_printf("Connection-Status : closed"), 0);
    EXPECT_GT(errlog_printf("System-Error : always told"), 0);
    one.say("LOGGING &HFFFF");
}

TEST(Basic, TakesNoMoreThanItsShare) {
    const std::pair<std::string, const char*> lines[] = {
        {"PRINT " + std::string(200000, '-') + "1", "nested too deeply"},
        {"10 DIM A@(300000):START 10:SLEEP 100\nRUN", "Failed to find memory"}, // each process has its own
        {"DIM A$(200000)", "Failed to find memory"},
        {"DIM A(500000):ERASE A:DIM B(500000):PRINT \"room\"", "room"},
    };
    for (const auto& [line, told] : lines) {
        session one;
        EXPECT_NE(one.say(line).find(told), std::string::npos) << line.substr(0, 40);
    }
}

TEST(Basic, TellsFaultsWithTheirLine) {
    struct {
        const char* lines;
        const char* text;
        int number;
    } const faults[] = {
        {"10 PRINT 1/0\nRUN", "ERROR in line 10: Divide by zero", BASIC_DIVIDE_BY_ZERO},
        {"PRINT \"a\"+1", "Type mismatch", BASIC_TYPE_MISMATCH},
        {"FROB 1", "Unknown command", BASIC_UNKNOWN_COMMAND},
        {"DIM A(10):A(11)=1", "out of range <0>-<11>", BASIC_OTHER},
        {"OPTION BASE 2", "value for OPTION BASE must be 1 or 0.", BASIC_OTHER},
        {"DIM A(3,4):DIM A(3,5)", "variable <A> parameter <1> cannot be resized", BASIC_OTHER},
        {"DIM A(100000000)", "Failed to find memory", BASIC_NO_MEMORY},
        {"PRINT 2147483647+1", "Overflow", BASIC_OVERFLOW},
        {"PRINT #40,1", "Requested device number is out of range.", BASIC_OTHER},
        {"NEXT", "NEXT without FOR", BASIC_NEXT_WITHOUT_FOR},
        {"GOTO 5", "Line number 5 not found", BASIC_OTHER},
        {"VSIZE 1,5", "in bas_vsize(): number where string was expected for image type", BASIC_OTHER},
        {"VSIZE 1,\"hi\"", "This unit has nothing of the kind", BASIC_OTHER},
        {"PRINT LEFT$(\"a\")", "Not enough parameters (1) to function LEFT$().", BASIC_OTHER},
    };
    for (const auto& [lines, text, number] : faults) {
        session one;
        EXPECT_NE(one.say(lines).find(text), std::string::npos) << lines << one.printed;
        EXPECT_EQ(one.interpreter.last_error, number) << lines;
    }
    session one; // what is mistyped leaves the program alone
    EXPECT_NE(one.say("10 VARWAIT GO,1:PRINT \"still here\"\nRUN\nFROB\nGO=1").find("still here"),
              std::string::npos);
}

TEST(Basic, survives_any_damage) {
    const std::string sample =
        "10 DIM A$(3):FOR I%=1 TO 3:A$(I%)=STR$(I%)+\"x\":NEXT:IF A$(1)<>\"\" THEN GOSUB 30\n"
        "20 PRINT USING \"##.#\";1.5;:ON 1 GOTO 40:END\n30 READ B,C$:WHILE B<9:B=B+1:WEND:RETURN\n"
        "40 DATA 1,\"q\"\n50 LSET A$(1)=MID$(C$,1,B):VAREVENT 20,B:SLEEP 1\nRUN";
    std::minstd_rand random(1);
    for (int round = 0; round < 2000; round++) {
        std::string text = sample;
        for (int changes = 0; changes < 3; changes++) {
            const size_t at = random() % text.size();
            if (random() % 2) {
                text[at] = "():,;\"=<>%$#0 9\n"[random() % 16];
            } else {
                text.erase(at, random() % 9);
            }
        }
        session one;
        one.most_turns = 5; // some run for ever
        one.say(text);
    }
}

} // namespace
