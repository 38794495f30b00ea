#include "commands/session.h"

#include "base/errors.h"
#include "base/ip4.h"
#include "base/text.h"
#include "commands/builtin.h"
#include "commands/filecommands.h"
#include "commands/mci.h"
#include "commands/upload.h"
#include "hub/config.h"
#include "hub/login.h"
#include "net/socket.h"
#include "os/log.h"
#include "os/os.h"
#include "unit/eventlog.h"
#include "unit/records.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>
#include <optional>
#include <thread>
#include <utility>

namespace {

constexpr int LONGEST_LINE = 126;
constexpr auto LONGEST_IDLE_TIME = std::chrono::minutes(15);
constexpr int POLL_MS = 500;
constexpr int LONGEST_PAUSE_MS = 3000; // in an upload
constexpr int BACKSPACE = 8;
constexpr int DELETE = 127;
constexpr int CONTROL_D = 4;
constexpr int ESCAPE = 27;

constexpr const char* WELCOME = " This engineering server will execute engineering and cofiguration\r\n"
                                "  commands\r\n\n"
                                " There are limited line editing capabilities. If the command is not\r\n"
                                "  recognised, the server will echo what you type. The command parser\r\n"
                                "  will also respond to MCI commands.\r\n\n"
                                " To exit type 'quit' or control D\r\n"
                                " Type 'help' to list the Telnet commands\r\n"
                                " Type '?' to list the disk commands\r\n"
                                " Type 'EscM\\help' to list the MCI commands\r\n"
                                "\r\n"
                                " \r\n";

thread_local console_session* current_session = nullptr;

// The serial line, which nobody can hang up
std::mutex line_lock;
std::optional<std::string> line_user; // who is in by his account, or "" while there is none
std::atomic<bool> line_user_must_go = false;

void note_on_line(const std::optional<std::string>& user) {
    std::lock_guard guard(line_lock);
    line_user = user;
    line_user_must_go = false;
}

void account_has_changed(const std::string& realm, const std::string& user) {
    std::lock_guard guard(line_lock);
    line_user_must_go = line_user_must_go || (equal_without_case(realm, "Serial") && line_user == user);
}

login_kind kind_of(tn_service service) {
    return service == tn_service::telnet || service == tn_service::ssh ? login_kind::telnet
                                                                       : login_kind::serial;
}

bool printable(int character) {
    return character >= 32 && character < DELETE;
}

// Whoever has sent all waits for the answer. A client that has ended refuses what it is sent, so that the
// next byte finds nobody: it may have sent only a part.
bool still_listens(int socket) {
    constexpr auto TO_REFUSE = std::chrono::milliseconds(500);
    if (socket_send(socket, "\r", 1) >= 0) {
        std::this_thread::sleep_for(TO_REFUSE);
    }
    return socket_send(socket, "\r", 1) >= 0;
}

void serve_telnet(int socket) {
    if (!console_is_open()) {
        log_printf(LOG_ERROR, "TN_CMD: telnet access is switched off\n");
        return;
    }
    tn_session session;
    session.handle = socket;
    session.service = tn_service::telnet;
    if (ip_endpoint peer; socket_peer(socket, peer)) {
        str_ncopy(session.peer, ip4_text(peer.address).c_str(), sizeof session.peer - 1);
    }
    process_telnet_requests(session);
}

} // namespace

console_session::console_session(tn_session& record, bool has_terminal)
    : session(record), echoes(has_terminal), outer(current_session) {
    current_session = this;
    telnet.socket = session.handle;
    telnet.silent = session.service == tn_service::ssh;
}

console_session::~console_session() {
    current_session = outer;
}

console_session* console_session::current() {
    return current_session;
}

// Input

int console_session::receive(int timeout_ms) {
    FILE* input = OS_THREAD_STDIN_GET();
    if (session.handle >= 0) {
        if (!socket_readable(session.handle, timeout_ms)) {
            return NOTHING_YET;
        }
        const int character = std::fgetc(input);
        return character == EOF ? AT_END : character;
    }
    // A terminal line answers at once, and its end only means that nothing has been typed yet.
    int pause = 1;
    for (int waited = 0;; waited += pause * OS_MS_PER_TICK()) {
        const int character = std::fgetc(input);
        if (character != EOF) {
            return character;
        }
        std::clearerr(input);
        if (waited >= timeout_ms) {
            return NOTHING_YET;
        }
        OS_THREAD_SLEEP(pause);
        pause = std::min(pause + 1, 5);
    }
}

int console_session::next(int timeout_ms) {
    if (session.service == tn_service::serial && line_user_must_go) {
        return AT_END;
    }
    if (put_back != NOTHING_YET) {
        return std::exchange(put_back, NOTHING_YET);
    }
    const int character = receive(timeout_ms);
    if (character != TELNET_IAC || session.handle < 0 || telnet.silent) {
        return character;
    }
    const int command = receive(timeout_ms);
    if (command == TELNET_SB) {
        t_server_suboption(telnet);
        return NOTHING_YET;
    }
    if (command >= TELNET_WILL && command <= TELNET_DONT) {
        const int option = receive(timeout_ms);
        if (option >= 0) {
            t_server_receive_option(telnet, command, option);
        }
        return option == AT_END ? AT_END : NOTHING_YET;
    }
    return command;
}

int console_session::wait_for_key() {
    for (;;) {
        const int character = next(POLL_MS);
        if (character != NOTHING_YET) {
            last_input = os_clock::now();
            return character;
        }
        if (session.handle >= 0 && os_clock::now() - last_input > LONGEST_IDLE_TIME) {
            log_printf(LOG_DEBUG, "TN_CMD: no data for 900 seconds, closing server\n");
            return AT_END;
        }
    }
}

// Editing

void console_session::echo(int character) {
    const bool ours = telnet.silent
                          ? echoes
                          : session.handle < 0 || telnet.options[TELNET_ECHO] == telnet_agreement::agreed;
    if (printable(character) && ((telnet.echo_mode == 1 && ours) || telnet.echo_mode == 2)) {
        std::fputc(telnet.echo_mode == 2 ? '*' : character, OS_THREAD_STDOUT_GET());
    }
}

void console_session::erase_last() {
    t_server_erase_char(telnet);
    if (session.length > 0) {
        session.line[--session.length] = 0;
    }
    switch (session.state) {
    case TN_USER_NAME:
        console_printf("\rUsername: %s", session.line);
        break;
    case TN_PASSWORD:
        console_printf("\rPassword: %s", std::string(size_t(session.length), '*').c_str());
        break;
    case TN_LOGGED_IN:
        console_printf("\r%s%s", console_prompt().c_str(), session.line);
        break;
    }
    console_printf(" \b"); // wipes the erased character out on a terminal of unknown kind
}

void console_session::take(int character) {
    if (const char byte = char(character); browser.seen_in({&byte, 1})) {
        log_printf(LOG_ERROR, "TN_CMD: a web request from %s is refused\n", session.peer);
        finished = true;
        return;
    }
    echo(character);
    switch (character) {
    case 0:
        break;
    case CONTROL_D:
        finished = true;
        break;
    case BACKSPACE:
    case DELETE:
        erase_last();
        break;
    case '\r':
        drop_line_feed();
        [[fallthrough]];
    case '\n':
        if (session.length > 0) {
            end_line();
        }
        break;
    default:
        if (session.length < LONGEST_LINE) {
            session.line[session.length++] = char(character);
            session.line[session.length] = 0;
        }
    }
    std::fflush(OS_THREAD_STDOUT_GET());
}

// CR LF and CR NUL are one key: a command that reads on, such as an upload, must not find the second byte.
void console_session::drop_line_feed() {
    const int following = next(0);
    if (following != '\n' && following != 0) {
        put_back = following;
    }
}

// Log-in

bool console_session::too_many_attempts() const {
    return passwords > 3 || user_names > 3;
}

void console_session::take_user_name() {
    ++user_names;
    if (login_known(kind_of(session.service), session.line)) {
        passwords = 0;
    }
    str_ncopy(session.user, session.line, sizeof session.user - 1);
    session.state = TN_PASSWORD;
    t_server_set_echo(telnet, 2);
    console_printf("\r\nPassword: ");
}

void console_session::take_password() {
    ++passwords;
    const login_kind kind = kind_of(session.service);
    const bool good = login_check(kind, session.user, session.line, session.handle);
    login_record({kind, session.user, session.line, session.handle, good});
    t_server_set_echo(telnet, 1);
    if (good) {
        session.state = TN_LOGGED_IN;
        if (session.service == tn_service::serial) {
            note_on_line(session.user);
        }
        console_printf("\r\n%s%s", WELCOME, console_prompt().c_str());
        log_event("started");
        return;
    }
    session.state = TN_USER_NAME;
    session.user[0] = 0;
    console_printf("\r\nUsername: ");
}

void console_session::log_event(const char* event) {
    if (user_log_holds_up(session.user)) {
        return; // he can change nothing, but log in again and again
    }
    if (session.peer[0]) {
        user_log(user_log_category::telnet_access, session.user, "telnet session %s from %s", event,
                 session.peer);
    } else {
        user_log(user_log_category::telnet_access, session.user, "terminal session %s", event);
    }
}

// Commands

void console_session::run_line() {
    acting_user = session.user;
    console_printf("\r\n");
    if (equal_without_case(session.line, "QUIT")) {
        finished = true;
        return;
    }
    if (user_log_holds_up(session.user)) {
        console_printf("%s\r\n", HELD_UP);
    } else if (tn_cmd_execute(session.line, session) == 0) {
        // done
    } else if (session.line[0] == ESCAPE) {
        tn_log_line(session, "<esc>", mci_without_secrets(session.line + 1).c_str());
        process_mci_msg(session.line + 1);
    } else if (file_command_run(session) < 0) {
        console_printf("===> %s\r\n", session.line);
    }
    console_printf("%s", console_prompt().c_str());
}

void console_session::end_line() {
    switch (session.state) {
    case TN_USER_NAME:
        take_user_name();
        break;
    case TN_PASSWORD:
        take_password();
        break;
    default:
        run_line();
        last_input = os_clock::now(); // a command may have taken long
    }
    std::memset(session.line, 0, sizeof session.line);
    session.length = 0;
}

// Uploads

// A telnet client sends each byte 255 twice, a plain sender doesn't. 0 at the end of the connection, -1 when
// it has broken.
int console_session::take_block(console_upload& upload, bool& first_of_two) {
    uint8_t block[16384];
    const ssize_t size = socket_receive(session.handle, block, sizeof block, POLL_MS);
    for (ssize_t i = 0; i < size; ++i) {
        first_of_two = telnet.client_answers && block[i] == TELNET_IAC && !first_of_two;
        if (!first_of_two) {
            upload.take(block[i]);
        }
    }
    return size > 0 || (size < 0 && sys::error() == sys::eagain) ? 1 : int(size);
}

void console_session::receive_upload(const std::string& path) {
    console_upload upload(path);
    console_printf("Waiting for %s (press any char to cancel) ...\r\n", path.c_str());
    std::fflush(OS_THREAD_STDOUT_GET());
    if (put_back >= 0) {
        upload.take(uint8_t(std::exchange(put_back, NOTHING_YET)));
    }
    const os_clock::time_point start = os_clock::now();
    bool first_of_two = false;
    int connection = 1;
    int pause = 0; // only looks in vain count: while a slow drive is written to, more may come
    while (connection > 0 &&
           (upload.size() > 0 ? pause < LONGEST_PAUSE_MS : os_clock::now() - start < LONGEST_IDLE_TIME)) {
        const size_t before = upload.size();
        if (session.handle >= 0) {
            connection = take_block(upload, first_of_two);
        } else if (const int character = next(POLL_MS); character >= 0) {
            upload.take(uint8_t(character));
        } else if (character == AT_END) {
            connection = -1;
        }
        pause = upload.size() > before ? 0 : pause + POLL_MS;
        std::fflush(OS_THREAD_STDOUT_GET());
    }
    if (connection == 0 && !still_listens(session.handle)) {
        connection = -1;
    }
    if (connection >= 0) { // else only a part has come
        upload.finish();
    }
}

// The session

void console_session::greet() {
    if (session.handle >= 0) {
        t_server_send_option(telnet, TELNET_TERMINAL_TYPE, TELNET_DO, false);
    }
    t_server_set_echo(telnet, 1);
    if (session.state == TN_SILENT) {
        return;
    }
    console_printf("Welcome to the %s command line processor\r\n", config.product_name.c_str());
    if (session.state == TN_USER_NAME || session.state == TN_PASSWORD) {
        const login_kind kind = kind_of(session.service);
        login_check(kind, "", "", session.handle); // notes who needs no account yet, before there is one
        if (session.service == tn_service::serial) {
            note_on_line("");
        }
        switch (login_required(kind)) {
        case login_state::asks:
            session.state = TN_USER_NAME;
            console_printf("Username: ");
            return;
        case login_state::unreadable:
            console_printf("The user accounts can't be read: nobody can log in\r\n");
            finished = true;
            return;
        case login_state::open:
            session.state = TN_LOGGED_IN;
            if (const std::string open = login_open_to_all(); !open.empty()) {
                console_printf("OPEN TO EVERYBODY on the network: %s. The page \"Users\" makes accounts.\r\n",
                               open.c_str());
            }
        }
    }
    log_event("started");
    console_printf("%s", console_prompt().c_str());
}

void console_session::run() {
    if (session.service == tn_service::serial) {
        note_on_line({});
    }
    greet();
    std::fflush(OS_THREAD_STDOUT_GET());
    while (!finished && !too_many_attempts()) {
        const int character = wait_for_key();
        if (character == AT_END) {
            break;
        }
        take(character);
    }
    if (session.state == TN_LOGGED_IN) { // the name of anybody else is what he says
        log_event("finished");
    }
}

bool console_is_open() {
    return (boot_data_in_force().access >> 2 & 3) != ACCESS_OFF;
}

void process_telnet_requests(tn_session& session) {
    console_session(session).run();
}

void process_ssh_requests(tn_session& session, bool has_terminal) {
    console_session(session, has_terminal).run();
}

int tn_cmd_getc() {
    if (console_session* running = console_session::current()) {
        return running->wait_for_key();
    }
    return std::fgetc(OS_THREAD_STDIN_GET());
}

bool console_ask(const char* question) {
    console_printf("%s (y/n) ", question);
    std::fflush(OS_THREAD_STDOUT_GET());
    for (;;) {
        const int character = tn_cmd_getc();
        if (character == 'y' || character == 'Y' || character == 'n' || character == 'N' || character < 0) {
            const bool yes = character == 'y' || character == 'Y';
            console_printf("%s\r\n", yes ? "yes" : "no");
            return yes;
        }
    }
}

void console_init() {
    mci_init();
    system_commands_init();
    variable_commands_init();
    speed_commands_init();
    port_commands_init();
    ftp_command_init();
    telnet_set_console(serve_telnet);
    account_changed.listen(account_has_changed);
}
