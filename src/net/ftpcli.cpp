#include "net/ftpcli.h"

#include "base/errors.h"
#include "base/number.h"
#include "base/text.h"
#include "board/sockets.h"
#include "board/waits.h"
#include "hub/command.h"
#include "net/ftp.h"
#include "net/socket.h"
#include "os/log.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <vector>

namespace {

using steady = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr size_t LONGEST_REPLY = 8192;
constexpr size_t BUFFER_SIZE = 65536;
constexpr int64_t LONGEST_LISTING = 8 << 20;
constexpr milliseconds GREETING_TIME(10000);
constexpr int LOOK_MS = 500; // at what the peer has taken
constexpr uint16_t USUAL_PORT = 21;
constexpr int NO_REPLY = -1;
constexpr int BAD_ARGUMENT = 501;

// Reply codes
constexpr int ANY = 100;
constexpr int FINAL = 200;
constexpr int READY = 220;
constexpr int PASSIVE = 227;
constexpr int LOGGED_IN = 230;
constexpr int NEEDS_PASSWORD = 331;
constexpr int REFUSED = 400;
constexpr int NO_WAY = 425; // for the data

int code_of(std::string_view line) {
    const bool begins_so =
        line.size() >= 3 && line[0] >= '1' && line[0] <= '9' && str_is_digits(line.substr(0, 3));
    return begins_so ? (line[0] - '0') * 100 + (line[1] - '0') * 10 + line[2] - '0' : 0;
}

// A reply of several lines begins with its code and "-", and ends with a line that has the code alone.
int read_response(ftpcli_conn& conn, steady::time_point end) {
    int several = 0;
    while (true) {
        const auto left = std::chrono::ceil<milliseconds>(end - steady::now()).count();
        if (ftp_get_line(conn.socket, conn.reply, LONGEST_REPLY, int(std::max<int64_t>(left, 0))) < 0) {
            return NO_REPLY;
        }
        const int code = code_of(conn.reply);
        if (ftp_idebug >= 2) {
            log_printf(LOG_DEBUG, "FTPCLI: response = %d, cc->buffer[] = '%s'\n", code, conn.reply.c_str());
        }
        const bool goes_on = conn.reply.size() > 3 && conn.reply[3] == '-';
        if (code != 0 && !goes_on && (several == 0 || code == several)) {
            return code;
        }
        several = several == 0 && goes_on ? code : several;
    }
}

void hang_up(ftpcli_conn& conn) {
    socket_close(conn.socket);
    conn.socket = -1;
}

// What a server says too late would pass for its answer to the next command.
int wait_response(ftpcli_conn& conn, int threshold) {
    const auto end = steady::now() + conn.reply_time;
    int code = 0;
    while (code >= 0 && code < threshold) {
        code = read_response(conn, end);
    }
    if (code < 0) {
        hang_up(conn);
    }
    return code;
}

// The first reply that is not below the threshold
int process_command(ftpcli_conn& conn, const char* command, const std::string& argument, int threshold) {
    if (conn.socket < 0) {
        log_printf(LOG_DEBUG, "FTPCLI: process_command called on an invalid socket\n");
        return NO_REPLY;
    }
    if (std::ranges::any_of(argument, is_control)) { // it would be a command of its own
        return BAD_ARGUMENT;
    }
    char unread[LONGEST_REPLY];
    socket_receive(conn.socket, unread, sizeof unread, 0);
    const std::string line = command + (argument.empty() ? "" : " " + argument) + "\r\n";
    return ftp_put_line(conn.socket, line) == 0 ? wait_response(conn, threshold) : NO_REPLY;
}

int simple_command(ftpcli_conn& conn, const char* command, const std::string& argument) {
    const int code = process_command(conn, command, argument, FINAL);
    return code < 0 ? int(FTPCLI_LOST) : code >= REFUSED ? int(FTPCLI_REFUSED) : 0;
}

int give_up(ftpcli_conn& conn, int result) {
    log_printf(LOG_DEBUG, "FTPCLI: login failed (%d)\n", result);
    hang_up(conn);
    return result;
}

int wait_for_greeting(ftpcli_conn& conn) {
    const auto end = steady::now() + GREETING_TIME;
    int code;
    do {
        code = read_response(conn, end);
    } while (code >= 0 && code != READY && code != LOGGED_IN && code < REFUSED);
    return code;
}

// How a peer takes what it is sent. Only what it has confirmed counts, since the host keeps up to megabytes
// for it: a slow line needs minutes for them.
class pace {
  public:
    pace(int socket, milliseconds buffer_time)
        : socket(socket), buffer_time(buffer_time), left(host_socket_unconfirmed(socket)) {}

    void add(ssize_t sent) { left += sent; }
    bool has_all() const { return left <= 0; }
    int trouble(); // 0, or the transfer's result

  private:
    const int socket;
    const milliseconds buffer_time;
    int64_t left; // to be confirmed
    int64_t taken = 0;
    steady::time_point heard = steady::now();
    steady::time_point begun = heard;
};

int pace::trouble() {
    const int64_t now_left = host_socket_unconfirmed(socket);
    const auto now = steady::now();
    if (now_left < left) {
        heard = now;
        taken += left - now_left;
    }
    left = now_left;
    if (taken >= int64_t(BUFFER_SIZE)) {
        taken = 0;
        begun = now;
    }
    if (now - begun > buffer_time) {
        return FTPCLI_TOO_SLOW;
    }
    const bool is_over = left < 0 || host_waits_until::are_over();
    return is_over || now - heard > milliseconds(FTP_DATA_MS) ? int(FTPCLI_STUCK) : 0;
}

// One file or listing on its way. The server connects to us, or we to it if it refuses or can't do that, be
// it that a router stands between or that others connect for it.
class transfer {
  public:
    explicit transfer(ftpcli_conn& conn) : conn(conn) {}
    ~transfer() { socket_close(data); }
    transfer(const transfer&) = delete;
    transfer& operator=(const transfer&) = delete;

    int open(const char* command, const std::string& path);
    int64_t send(const ftpcli_data& fill);
    int64_t receive(const ftpcli_data& take);

  private:
    int begin(const char* command, const std::string& path);
    bool connect_passive();
    int hand_over(std::string_view text);
    int wait_until_taken();
    int no_data(int result);
    bool refused_meanwhile();
    void close();
    int outcome(); // the server's last word

    ftpcli_conn& conn;
    int data = -1;
    std::optional<int> final_reply;
};

int transfer::open(const char* command, const std::string& path) {
    int result = FTPCLI_NO_DATA_CONNECTION;
    for (int ways = 2; ways > 0 && result == FTPCLI_NO_DATA_CONNECTION && conn.socket >= 0; --ways) {
        final_reply.reset();
        result = begin(command, path);
        // A server that can't reach us may also fall silent until we hang up.
        conn.server_comes ^= result == FTPCLI_NO_DATA_CONNECTION || result == FTPCLI_TRANSFER_LOST;
    }
    return result;
}

int transfer::begin(const char* command, const std::string& path) {
    const ftp_data_port port(conn.socket);
    const bool server_comes = conn.server_comes && port.is_open() &&
                              process_command(conn, "PORT", port.text(), FINAL) / 100 == FINAL / 100;
    if (!server_comes && !connect_passive()) {
        log_printf(LOG_DEBUG, "FTPCLI: failed to create data socket\n");
        return FTPCLI_NO_DATA_CONNECTION;
    }
    const int code = process_command(conn, command, path, ANY);
    if (code < 0 || code >= REFUSED) {
        log_printf(LOG_DEBUG, "FTPCLI: command (file %s) returned %d\n", path.c_str(), code);
        return code < 0                         ? FTPCLI_TRANSFER_LOST
               : server_comes && code == NO_WAY ? FTPCLI_NO_DATA_CONNECTION
                                                : FTPCLI_TRANSFER_REFUSED;
    }
    if (code >= FINAL) {
        final_reply = code;
    }
    data = server_comes ? port.accept() : data;
    if (data < 0) {
        outcome();
        return FTPCLI_NO_DATA_CONNECTION;
    }
    return 0;
}

// "227 Entering Passive Mode (10,9,0,2,156,64)": the last two are the port. The address may be one behind a
// router.
bool transfer::connect_passive() {
    ip_endpoint server;
    if (process_command(conn, "PASV", "", FINAL) != PASSIVE || !socket_peer(conn.socket, server)) {
        return false;
    }
    const size_t begin = std::min(conn.reply.find('('), conn.reply.size());
    const std::vector<std::string_view> numbers = str_split(std::string_view(conn.reply).substr(begin), ",");
    if (numbers.size() != 6) {
        return false;
    }
    const int port = leading_number(numbers[4]).value_or(0) * 256 + leading_number(numbers[5]).value_or(0);
    data = port > 0 && port <= 0xFFFF ? socket_connect_named({server.address, uint16_t(port)}) : -1;
    return data >= 0;
}

int64_t transfer::send(const ftpcli_data& fill) {
    std::vector<char> buffer(BUFFER_SIZE);
    int64_t total = 0;
    ssize_t size;
    while ((size = fill(buffer.data(), buffer.size())) > 0) {
        if (refused_meanwhile()) {
            return FTPCLI_NOT_TAKEN;
        }
        if (const int trouble = hand_over({buffer.data(), size_t(size)}); trouble != 0) {
            close();
            return outcome() >= REFUSED && trouble != FTPCLI_TOO_SLOW ? int(FTPCLI_NOT_TAKEN) : trouble;
        }
        total += size;
    }
    const int trouble = size == 0 ? wait_until_taken() : 0;
    close();
    const int code = outcome();
    if (size < 0) {
        return FTPCLI_UNREADABLE;
    }
    if (code >= FINAL && code < REFUSED) {
        return total;
    }
    return trouble == FTPCLI_TOO_SLOW ? FTPCLI_TOO_SLOW : FTPCLI_NOT_TAKEN;
}

int transfer::hand_over(std::string_view text) {
    pace taking(data, conn.buffer_time);
    while (true) {
        const ssize_t sent = host_socket_send(data, {&text, 1});
        if (sent < 0 && host_socket_cause() != socket_cause::again) {
            return FTPCLI_STUCK;
        }
        text.remove_prefix(size_t(std::max<ssize_t>(sent, 0)));
        if (text.empty()) {
            return 0;
        }
        taking.add(std::max<ssize_t>(sent, 0));
        if (const int trouble = taking.trouble(); trouble != 0) {
            return trouble;
        }
        socket_wait(data, SOCKET_WRITE, LOOK_MS);
    }
}

// The time for the server's last word begins when it has the whole file.
int transfer::wait_until_taken() {
    host_socket_shutdown(data, false);
    pace taking(data, conn.buffer_time);
    int trouble = 0;
    while (trouble == 0 && !taking.has_all() && !socket_readable(conn.socket, LOOK_MS)) {
        trouble = taking.trouble();
    }
    return trouble;
}

bool transfer::refused_meanwhile() {
    if (final_reply || !socket_readable(conn.socket, 0)) {
        return false;
    }
    const int code = wait_response(conn, ANY);
    if (code < 0 || code >= FINAL) {
        final_reply = code;
    }
    return code < 0 || code >= REFUSED;
}

int transfer::no_data(int result) {
    console_printf("Timeout waiting for data\r\n");
    log_printf(LOG_DEBUG, "FTPCLI: ftpcli_xfer: timed out waiting for data\n");
    const bool is_refused = refused_meanwhile();
    close();
    outcome();
    return is_refused ? int(FTPCLI_NOT_TAKEN) : result;
}

int64_t transfer::receive(const ftpcli_data& take) {
    std::vector<char> buffer(BUFFER_SIZE);
    int64_t total = 0;
    size_t filled = 0;
    bool more = true;
    auto end = steady::now() + conn.buffer_time;
    while (more) {
        const ssize_t got = socket_receive(data, buffer.data() + filled, buffer.size() - filled, FTP_DATA_MS);
        if (got < 0 && sys::error() == sys::eagain) {
            return no_data(FTPCLI_STUCK);
        }
        if (steady::now() > end) {
            return no_data(FTPCLI_TOO_SLOW);
        }
        more = got > 0;
        filled += more ? size_t(got) : 0;
        if (filled == buffer.size() || (!more && filled > 0)) {
            if (take(buffer.data(), filled) < 0) {
                console_printf("Write to disk failed\r\n");
                close();
                outcome();
                return FTPCLI_NOT_TAKEN;
            }
            total += int64_t(filled);
            filled = 0;
            end = steady::now() + conn.buffer_time;
        }
    }
    close();
    if (const int code = outcome(); code >= REFUSED) {
        log_printf(LOG_DEBUG, "FTPCLI: Got response %d\n", code);
    }
    return total;
}

void transfer::close() {
    socket_close(data);
    data = -1;
}

int transfer::outcome() {
    if (!final_reply) {
        final_reply = wait_response(conn, FINAL);
    }
    return *final_reply;
}

} // namespace

int ftpcli_connect(ftpcli_conn& conn, uint32_t address, const std::string& user,
                   const std::string& password) {
    const ip_endpoint server = {address, conn.port};
    conn.socket = conn.port == USUAL_PORT ? socket_connect(server) : socket_connect_named(server);
    if (conn.socket < 0) {
        log_printf(LOG_DEBUG, "FTPCLI: connection failed (%d/%s)\n", sys::error(),
                   sys::error_text(sys::error()));
        return FTPCLI_NO_SERVER;
    }
    int code = wait_for_greeting(conn);
    if (code < 0 || code >= REFUSED) {
        return give_up(conn, code < 0 ? FTPCLI_NO_SERVER : FTPCLI_USER_REFUSED);
    }
    if (code == READY) {
        code = process_command(conn, "USER", user, FINAL);
        if (code != LOGGED_IN && code != NEEDS_PASSWORD) {
            return give_up(conn, FTPCLI_USER_REFUSED);
        }
    }
    if (code == NEEDS_PASSWORD && process_command(conn, "PASS", password, FINAL) != LOGGED_IN) {
        return give_up(conn, FTPCLI_PASSWORD_REFUSED);
    }
    return 0;
}

int ftpcli_quit(ftpcli_conn& conn) {
    if (conn.socket >= 0) {
        process_command(conn, "QUIT", "", FINAL);
        hang_up(conn);
    }
    return 0;
}

int ftpcli_delete(ftpcli_conn& conn, const std::string& path) {
    return simple_command(conn, "DELE", path);
}

int ftpcli_rmdir(ftpcli_conn& conn, const std::string& path) {
    return simple_command(conn, "RMD", path);
}

int ftpcli_mkdir(ftpcli_conn& conn, const std::string& path) {
    return simple_command(conn, "MKD", path);
}

int ftpcli_cwd(ftpcli_conn& conn, const std::string& path) {
    return simple_command(conn, "CWD", path);
}

// Parts of the path may be there already, and then the server refuses to make them.
int ftpcli_mktree(ftpcli_conn& conn, const std::string& path) {
    for (const std::string_view part : str_split(path, "\\/")) {
        const std::string folder(part);
        if (folder.empty() || ftpcli_cwd(conn, folder) == 0) {
            continue;
        }
        ftpcli_mkdir(conn, folder);
        if (const int result = ftpcli_cwd(conn, folder); result != 0) {
            log_printf(LOG_DEBUG, "FTPCLI: make directory %s failed\n", folder.c_str());
            return result;
        }
    }
    return 0;
}

int ftpcli_type(ftpcli_conn& conn, const std::string& letter) {
    return simple_command(conn, "TYPE", letter);
}

int64_t ftpcli_size(ftpcli_conn& conn, const std::string& path) {
    const int result = simple_command(conn, "SIZE", path);
    const std::string_view reply = conn.reply; // "213 1024", or what a bad server says
    return result ? result
                  : leading_number<int64_t>(reply.substr(std::min<size_t>(4, reply.size()))).value_or(-1);
}

int ftpcli_pwd(ftpcli_conn& conn, std::string& folder) {
    const int result = simple_command(conn, "PWD", "");
    if (result == 0) {
        folder = conn.reply.substr(std::min<size_t>(4, conn.reply.size()));
    }
    return result;
}

int64_t ftpcli_xfer(ftpcli_conn& conn, const std::string& path, bool store, const ftpcli_data& function) {
    transfer file(conn);
    if (const int result = file.open(store ? "STOR" : "RETR", path); result != 0) {
        return result;
    }
    return store ? file.send(function) : file.receive(function);
}

int ftpcli_dir(ftpcli_conn& conn, bool names_only, const std::string& path,
               const std::function<void(const std::string& line)>& take_line) {
    transfer listing(conn);
    if (const int result = listing.open(names_only ? "NLST" : "LIST", path); result != 0) {
        return result;
    }
    std::string text;
    int64_t length = 0;
    const auto take_whole_lines = [&] {
        size_t start = 0;
        for (size_t end; (end = text.find('\n', start)) != text.npos; start = end + 1) {
            std::string line = text.substr(start, end - start);
            if (str_strip_right_set(line, "\r") > 0) {
                take_line(line);
            }
        }
        text.erase(0, start);
    };
    const int64_t result = listing.receive([&](const char* data, size_t size) {
        text.append(data, size);
        std::ranges::replace(text, '\\', '/');
        take_whole_lines();
        length += int64_t(size);
        return text.size() < LONGEST_REPLY && length < LONGEST_LISTING ? ssize_t(size) : -1;
    });
    text += '\n';
    take_whole_lines();
    return int(std::min<int64_t>(result, 0));
}
