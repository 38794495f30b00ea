#include "commands/console.h"
#include "board/socketpairs.h"
#include "commands/vt100.h"
#include "hub/config.h"
#include "hub/login.h"
#include "hub/sysvar.h"
#include "hub/tool.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/eventlog.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

namespace {

sv_text<20> secret("hush");
std::atomic<int32_t> level = 4;
bool accounts = false;

// What an operator at a terminal sees who types the text. The last line has to end the session.
struct conversation {
    std::string typed;
    std::string seen;
    void (*run)(conversation&);
};

void run_session(conversation&) {
    tn_session session;
    session.service = tn_service::serial;
    process_telnet_requests(session);
}

void talk(uintptr_t argument, uintptr_t) {
    auto& self = *reinterpret_cast<conversation*>(argument);
    char* text = nullptr;
    size_t size = 0;
    FILE* input = fmemopen(self.typed.data(), self.typed.size(), "r");
    FILE* output = open_memstream(&text, &size);
    OS_THREAD_STDIN_SET(input);
    OS_THREAD_STDOUT_SET(output);
    self.run(self);
    std::fclose(output);
    std::fclose(input);
    self.seen.assign(text, size);
    std::free(text);
    OS_THREAD_AWAIT_DELETION();
}

std::string talk(const std::string& typed, void (*run)(conversation&) = run_session) {
    conversation talked{typed, "", run};
    OS_THREAD thread;
    OS_THREAD_CREATE(&thread, "operator", talk, uintptr_t(&talked), 0, 65536, 10);
    OS_THREAD_DELETE_WAIT(&thread);
    return talked.seen;
}

bool contains(const std::string& text, const std::string& part) {
    return text.find(part) != std::string::npos;
}

std::string user_lines() {
    char buffer[8192];
    std::string text;
    logger_pipe* log = logger_attach(LOG_USER);
    while (const size_t length = logger_read_nowait(log, buffer, sizeof buffer)) {
        text.append(buffer, length);
    }
    logger_detach(log);
    return text;
}

struct console : testing::Test {
    static void SetUpTestSuite() {
        logger_init("/tool/nil");
        user_log_categories = ~0u;
        config.product_name = "TEST";
        create_sysvar(SV_SYSTEM, {"c_secret", secret, SV_NO_ECHO});
        create_sysvar(SV_SYSTEM, {"c_level", level});
        static constexpr login_provider provider = {
            [](login_kind) { return accounts ? login_state::asks : login_state::open; },
            [](login_kind, const char* user) { return std::strcmp(user, "ann") == 0; },
            [](login_kind, const char* user, const char* password, int) {
                return std::strcmp(user, "ann") == 0 && std::strcmp(password, "pw123") == 0;
            },
            [](const login_attempt&) {},
        };
        login_set_provider(provider);
        console_init();
    }
};

TEST_F(console, answers_lines) {
    struct {
        const char* typed;
        const char* seen;
    } const cases[] = {
        {"MASK 1,2,3,7", "Input 1,2,3,7, output 1-3,7\r\n"},
        {"maskx\b 5", "Input 5, output 5\r\n"},
        {"nonsense", "===> nonsense\r\n"},
        {"alarm gate on", "set alarm gate on\r\n\n"},
        {"alarm gate", "set alarm - no action specified\r\n\n"},
        {"HELP ME", "===> HELP ME\r\n"},
        {"svars c_level", "c_level = 4\r\n"},
        {"svars C_LEVEL 7", "C_LEVEL = 7\r\n"},
        {"svars c_level x", "can't be set"},
        {"svars -v c_level -n 4", "c_level = 4\r\n"},
        {"svars c_secret", "c_secret = Non-Echo variable\r\n"},
        {"svars -q", "svars: illegal option -- q\r\n"},
    };
    for (const auto& row : cases) {
        const std::string seen = talk(std::string(row.typed) + "\r\nquit\r\n");
        EXPECT_TRUE(contains(seen, row.seen)) << row.typed << " gave " << seen;
    }
}

TEST_F(console, keeps_126_characters_of_a_line) {
    const std::string seen = talk(std::string(140, 'x') + "\nquit\n");
    EXPECT_TRUE(contains(seen, "===> " + std::string(126, 'x') + "\r\n"));
}

TEST_F(console, keeps_secrets_out_of_the_user_log) {
    const std::string seen =
        talk("svars c_secret geheim\npassword geheim\n\033M\\password\\geheim\nsvars -A\nquit\n");
    EXPECT_EQ(secret.get(), "geheim");
    EXPECT_FALSE(contains(seen.substr(seen.find("password geheim") + 20), "= geheim"));
    EXPECT_TRUE(contains(seen, "c_secret"));
    EXPECT_TRUE(contains(user_lines(), "svars c_secret"));
    EXPECT_TRUE(contains(user_lines(), "<esc>M\\PASSWORD"));
    EXPECT_FALSE(contains(user_lines(), "geheim")) << user_lines();
}

TEST_F(console, asks_for_a_known_user) {
    accounts = true;
    const std::string in = talk("ann\npw123\nmask 2\nquit\n");
    EXPECT_TRUE(contains(in, "Username: ann\r\nPassword: *****\r\n This engineering server"));
    EXPECT_TRUE(contains(in, "output 2"));
    const std::string out = talk("ann\nwrong\nann\nwrong\nann\nwrong\nann\nmask 2\n");
    EXPECT_FALSE(contains(out, "output"));
    accounts = false;
}

TEST_F(console, refuses_a_web_request) {
    for (const std::string& path : {std::string("/"), "/" + std::string(200, 'a')}) { // longer than a line
        EXPECT_FALSE(contains(talk("POST " + path + "\nmask 2\n"), "output")) << path;
        EXPECT_FALSE(contains(talk("SVARS " + path + " HTTP/1.1\nmask 2\n"), "output")) << path;
    }
    EXPECT_TRUE(contains(talk("help\r\nhelp HTTP/1.1\r\nmask 2\r\nquit\r\n"), "output")); // somebody typed it
}

// A drive that sleeps: meanwhile the client sends the rest
struct slow_drive : tool_device {
    static inline int client = -1;
    static inline std::string stored;

    ssize_t read(void*, size_t) override { return 0; }
    ssize_t write(const void* data, size_t size) override {
        if (stored.empty()) {
            socket_send(client, "the rest.", 9);
            host_socket_shutdown(client, false);
            std::this_thread::sleep_for(std::chrono::seconds(4));
        }
        stored.append(static_cast<const char*>(data), size);
        return ssize_t(size);
    }
};

TEST_F(console, a_slow_drive_ends_no_upload) {
    tool_register("slow", [](const char*, uint32_t) -> std::unique_ptr<tool_device> {
        return std::make_unique<slow_drive>();
    });
    talk("app_load tool/slow\n" + std::string(65537, 'x'), [](conversation& self) {
        std::array<int, 2> ends;
        ASSERT_TRUE(host_socket_pair(ends));
        slow_drive::client = ends[0];
        ASSERT_GE(socket_send(ends[0], self.typed.data(), self.typed.size(), 0), 0);
        FILE* const input = socket_stream(ends[1], "r");
        OS_THREAD_STDIN_SET(input);
        tn_session session;
        session.handle = ends[1];
        session.service = tn_service::ssh;
        session.state = TN_LOGGED_IN;
        process_ssh_requests(session, false);
        std::fclose(input);
        socket_close(ends[0]);
        socket_close(ends[1]);
    });
    EXPECT_EQ(slow_drive::stored, std::string(65537, 'x') + "the rest");
}

TEST_F(console, edits_a_line_on_a_terminal) {
    EXPECT_EQ(talk("\nab\bc\n",
                   [](conversation&) {
                       std::string line;
                       vt100_printf(VT100_BOLD | VT100_REVERSE, "%d", 5);
                       vt100_cursor(5, 2);
                       vt100_get_line("? ", line);
                       vt100_puts(line.c_str());
                   }),
              "\033[1m\033[7m5\033[0m\033[2;5H? ab\033[2K\r? ac\r\nac");
}

} // namespace
