#include "net/url.h"

#include "base/errors.h"
#include "base/loginanswer.h"
#include "base/number.h"
#include "base/text.h"
#include "board/sockets.h"
#include "net/socket.h"
#include "net/urllogin.h"
#include "os/log.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>
#include <vector>

namespace {

using steady = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr size_t HANDLES = 100;
constexpr size_t BUFFER_SIZE = 65536;
constexpr size_t LONGEST_LINE = 32768;
constexpr int CONNECT_MS = 2000;
constexpr int TICK_MS = 10;
constexpr milliseconds LOOK(250); // how soon somebody who waits notices that he shall stop
constexpr int HTTP_UNAUTHORISED = 401;

struct http_answer {
    int status = 0;
    std::string line;
    std::string challenge; // the first that can be answered
    std::string location;
};

class url_connection {
  public:
    ~url_connection() { close(); }

    bool connect(const std::string& host, uint16_t port, int timeout); // port 0: the usual one
    bool ask(const std::string& request, http_answer& answer);
    void close() { socket_close(socket.exchange(-1)); }

    ssize_t receive(void* to, size_t size);
    bool fill(size_t kept = 0); // the buffer, behind that many bytes that stay
    std::string_view waiting() const { return {buffer.data() + next, end - next}; }
    void take(size_t count) { next += count; }
    ssize_t find_pair(uint8_t first, uint8_t second, uint8_t* copy, size_t max);

    std::atomic<int> socket = -1;
    std::atomic<int> timeout_ms = URL_TIMEOUT_MS; // of one receive; below 0: none
    std::atomic<bool> aborted = false;
    std::atomic<int> status = 0;                             // of the server's last answer
    std::atomic<bool> is_late = false;                       // none came, but it keeps the connection
    std::string location;                                    // where it has sent the client
    steady::time_point deadline = steady::time_point::max(); // of several receives together

  private:
    bool read_line(std::string& line);

    std::vector<char> buffer = std::vector<char>(BUFFER_SIZE);
    size_t next = 0;
    size_t end = 0;
    int last = -1; // the byte before the next one, for pairs that come in two pieces
};

std::mutex lock;
std::array<std::shared_ptr<url_connection>, HANDLES> connections;
bool initialised = false;

// Stays usable for its caller, even if somebody else closes the handle.
std::shared_ptr<url_connection> connection(int handle) {
    std::lock_guard guard(lock);
    const std::shared_ptr<url_connection> found =
        handle >= 0 && size_t(handle) < HANDLES ? connections[size_t(handle)] : nullptr;
    if (!found) {
        log_printf(LOG_DEBUG, "URL: Bad handle (%d)\n", handle);
        sys::set_error(sys::ebadf);
    }
    return found;
}

bool resolve(const std::string& host, uint32_t& address) {
    switch (net_resolve(host.c_str(), address)) {
    case resolve_status::found:
        return true;
    case resolve_status::unknown_name:
        log_printf(LOG_DEBUG, "URL: Host %s not known\r\n", host.c_str());
        return false;
    default:
        log_printf(LOG_DEBUG, "URL: Couldn't resolve %s. Bad destination address\r\n", host.c_str());
        return false;
    }
}

bool url_connection::connect(const std::string& host, uint16_t port, int timeout) {
    close();
    next = end = 0;
    last = -1;
    timeout_ms = timeout;
    ip_endpoint to = {0, port};
    if (!resolve(host, to.address)) {
        return false;
    }
    socket = port != 0 ? socket_connect_named(to, CONNECT_MS) : socket_connect({to.address, 80}, CONNECT_MS);
    if (socket < 0) {
        log_printf(LOG_DEBUG, "URL: connection failed to %s (%s)\n", host.c_str(),
                   sys::error_text(sys::error()));
    }
    return socket >= 0;
}

// At least one byte
ssize_t url_connection::receive(void* to, size_t size) {
    const auto longest = milliseconds(timeout_ms);
    const auto until = longest.count() < 0 ? deadline : std::min(deadline, steady::now() + longest);
    while (!aborted && steady::now() < deadline) { // also while data never stops
        const auto left = std::chrono::ceil<milliseconds>(until - steady::now());
        const ssize_t got =
            socket_receive(socket, to, size, int(std::clamp(left, milliseconds(0), LOOK).count()));
        if (got > 0) {
            return got;
        }
        if (got == 0) {
            return sys::fail(sys::eeof);
        }
        if (sys::error() != sys::eagain || steady::now() >= until) {
            return -1;
        }
    }
    return sys::fail(sys::etimedout);
}

bool url_connection::fill(size_t kept) {
    std::memmove(buffer.data(), buffer.data() + end - kept, kept);
    next = 0;
    end = kept;
    const ssize_t got = receive(buffer.data() + end, buffer.size() - end);
    end += got > 0 ? size_t(got) : 0;
    return got > 0;
}

// Byte by byte, since what follows is the caller's.
bool url_connection::read_line(std::string& line) {
    line.clear();
    char c;
    while (line.size() < LONGEST_LINE && receive(&c, 1) == 1) {
        if (c == '\n') {
            str_strip_right_set(line, "\r");
            return true;
        }
        line += c;
    }
    return false;
}

// The whole head has to come within the time-out.
bool url_connection::ask(const std::string& request, http_answer& answer) {
    constexpr std::string_view ASKS = "WWW-Authenticate:", SENDS_ON = "Location:";
    deadline = steady::now() + milliseconds(timeout_ms);
    answer = {};
    const bool answered = socket_send(socket, request.data(), request.size(), timeout_ms) >= 0 &&
                          read_line(answer.line) &&
                          std::sscanf(answer.line.c_str(), "HTTP/%*d.%*d %d", &answer.status) == 1;
    is_late = !answered && steady::now() >= deadline;
    if (!answered) {
        socket_abandon(socket.exchange(-1));
    }
    std::string line;
    const bool has_more = answer.status == HTTP_UNAUTHORISED || answer.status / 100 == 3;
    while (has_more && answer.location.empty() && read_line(line) && !line.empty()) {
        const std::string_view value = str_trimmed(std::string_view(line).substr(line.find(':') + 1));
        if (str_nicmp(line, ASKS, ASKS.size()) == 0) {
            login_choose(answer.challenge, value);
        } else if (str_nicmp(line, SENDS_ON, SENDS_ON.size()) == 0) {
            answer.location = value;
        }
    }
    deadline = steady::time_point::max();
    return answered;
}

// The number of bytes up to the pair's end. Without a copy there is no limit.
ssize_t url_connection::find_pair(uint8_t first, uint8_t second, uint8_t* copy, size_t max) {
    size_t count = 0;
    while (count < max) {
        if (waiting().empty() && !fill()) {
            return -1;
        }
        const std::string_view data = waiting().substr(0, max - count);
        size_t used = 0;
        bool found = false;
        while (used < data.size() && !found) {
            const uint8_t byte = uint8_t(data[used++]);
            found = last == first && byte == second;
            last = found ? -1 : byte;
        }
        if (copy) {
            std::memcpy(copy + count, data.data(), used);
        }
        take(used);
        count += used;
        if (found) {
            return ssize_t(count);
        }
    }
    return -2;
}

bool send_byte(int socket) {
    if (host_socket_no_delay(socket, true) != 0) {
        log_printf(LOG_DEBUG, "URL: error setting TCP_NODELAY\n");
    }
    return socket_send(socket, "", 1) == 1;
}

} // namespace

bool url_split_host(const std::string& text, std::string& host, uint16_t& port) {
    const size_t colon = text.find(':');
    host = text.substr(0, colon);
    port = colon == text.npos ? 0 : whole_number<uint16_t>(text.substr(colon + 1)).value_or(0);
    return !host.empty() && (port != 0 || colon == text.npos);
}

int url_init() {
    const size_t count = url_profiles_read("/appdrive/etc/URLPROFILES");
    log_printf(LOG_DEBUG, "URL: %zu profiles\n", count);
    std::lock_guard guard(lock);
    initialised = true;
    return 1;
}

int url_new() {
    std::lock_guard guard(lock);
    if (!initialised) {
        log_printf(LOG_DEBUG, "URL: url_new() called before initialised\n");
        return -1;
    }
    const auto place = std::ranges::find_if(connections, [](const auto& one) { return !one; });
    if (place == connections.end()) {
        return sys::fail(sys::emfile);
    }
    *place = std::make_shared<url_connection>();
    return int(place - connections.begin());
}

int open_url(int handle, const std::string& host, const std::string& path, int timeout_ms,
             const std::string& user) {
    const std::shared_ptr<url_connection> url = connection(handle);
    std::string name;
    uint16_t port;
    if (!url || !url_split_host(host, name, port) || std::ranges::any_of(path, is_control)) {
        return -1;
    }
    url->aborted = false;
    url->is_late = false;
    const std::string request = "GET /" + path + " HTTP/1.0\r\n";
    std::string login = url_login_again(host, user, "/" + path);
    http_answer answer;
    for (size_t refused = 0;; ++refused) {
        url->status = 0; // a refusal no longer counts when the log-in doesn't reach the server
        if (!url->connect(name, port, timeout_ms)) {
            return -1;
        }
        url->ask(request + (login.empty() ? "" : "Authorization: " + login + "\r\n") + "\r\n", answer);
        url->status = answer.status;
        url->location = answer.location;
        if (answer.status == 200 || answer.status == 204) {
            return 0;
        }
        url->close();
        if (answer.status != HTTP_UNAUTHORISED ||
            !url_login(host, user, refused, answer.challenge, "/" + path, login)) {
            break;
        }
    }
    log_printf(LOG_DEBUG, "URL: Unhandled response code (%d, %s)\n", answer.status, answer.line.c_str());
    return -1;
}

std::string url_sent_on_to(int handle) {
    const std::shared_ptr<url_connection> url = connection(handle);
    return url ? url->location : "";
}

int close_url(int handle) {
    const std::shared_ptr<url_connection> url = connection(handle);
    if (!url) {
        return -1;
    }
    url->aborted = true;
    std::lock_guard guard(lock);
    connections[size_t(handle)] = nullptr;
    return 0;
}

ssize_t url_read(int handle, void* buffer, size_t count) {
    const std::shared_ptr<url_connection> url = connection(handle);
    if (!url || count == 0) {
        return -1;
    }
    size_t done = std::min(count, url->waiting().size());
    std::memcpy(buffer, url->waiting().data(), done);
    url->take(done);
    while (done < count) {
        const ssize_t got = url->receive(static_cast<char*>(buffer) + done, count - done);
        if (got <= 0) {
            return done > 0 ? ssize_t(done) : -1;
        }
        done += size_t(got);
    }
    return ssize_t(done);
}

ssize_t url_recv_direct(int handle, void* buffer, size_t size) {
    const std::shared_ptr<url_connection> url = connection(handle);
    return url ? url->receive(buffer, size) : -1;
}

ssize_t url_recv_until(int handle, char* buffer, char terminator, size_t max) {
    const std::shared_ptr<url_connection> url = connection(handle);
    if (!url) {
        return -1;
    }
    size_t count = 0;
    bool found = false;
    while (!found && count < max) {
        if (url->waiting().empty() && !url->fill()) {
            return -1;
        }
        const std::string_view data = url->waiting().substr(0, max - count);
        const size_t place = data.find(terminator);
        found = place != data.npos;
        const size_t used = found ? place + 1 : data.size();
        std::memcpy(buffer + count, data.data(), used);
        url->take(used);
        count += used;
    }
    return ssize_t(count);
}

ssize_t url_recv_until_pair(int handle, void* buffer, uint8_t first, uint8_t second, size_t max) {
    const std::shared_ptr<url_connection> url = connection(handle);
    return url ? url->find_pair(first, second, static_cast<uint8_t*>(buffer), max) : -1;
}

ssize_t url_skip_until_pair(int handle, uint8_t* pair, uint8_t first, uint8_t second) {
    const std::shared_ptr<url_connection> url = connection(handle);
    if (!url) {
        return -1;
    }
    const int longest = url->timeout_ms;
    url->deadline = longest < 0 ? steady::time_point::max() : steady::now() + milliseconds(longest);
    const ssize_t count = url->find_pair(first, second, nullptr, SIZE_MAX);
    url->deadline = steady::time_point::max();
    if (count > 0) {
        pair[0] = first;
        pair[1] = second;
    }
    return count;
}

ssize_t url_recv_until_string(int handle, char* buffer, size_t max, const std::string& string) {
    const std::shared_ptr<url_connection> url = connection(handle);
    if (!url || string.empty() || string.size() >= BUFFER_SIZE) {
        return -1;
    }
    size_t count = 0;
    while (true) {
        const std::string_view data = url->waiting();
        const size_t place = data.find(string);
        const size_t begun = std::min(data.size(), string.size() - 1); // may be the string's beginning
        const size_t before = place != data.npos ? place : data.size() - begun;
        if (count + before + string.size() >= max) {
            return -2;
        }
        const size_t used = before + (place != data.npos ? string.size() : 0);
        std::memcpy(buffer + count, data.data(), used);
        url->take(used);
        count += used;
        if (place != data.npos) {
            return ssize_t(count);
        }
        if (!url->fill(url->waiting().size())) {
            return -1;
        }
    }
}

int url_ioctl(int handle, url_request request, int* value) {
    const std::shared_ptr<url_connection> url = connection(handle);
    if (!url || (!value && (request == URL_TIMEOUT || request == URL_TIME_LEFT || request == URL_SOCKET ||
                            request == URL_NON_BLOCKING || request == URL_ABORTED))) {
        return -1;
    }
    switch (request) {
    case URL_SOCKET:
        *value = url->socket;
        return 0;
    case URL_POKE:
        return send_byte(url->socket);
    case URL_ABORT:
    case URL_CLEAR_ABORT:
        url->aborted = request == URL_ABORT;
        return 0;
    case URL_HAS_PEER:
        return OS_SOCK_IS_CONNECTED(url->socket);
    case URL_NON_BLOCKING:
        url->timeout_ms = *value ? 0 : -1;
        return -1;
    case URL_ABORTED:
        *value = url->aborted;
        return 0;
    case URL_STATUS:
        *value = url->status;
        return 0;
    case URL_IS_LATE:
        *value = url->is_late;
        return 0;
    case URL_TIME_LEFT:
        url->deadline = steady::now() + milliseconds(TICK_MS) * *value;
        return 0;
    default:
        url->timeout_ms = std::clamp(*value, 0, INT32_MAX / TICK_MS) * TICK_MS;
        return 0;
    }
}
