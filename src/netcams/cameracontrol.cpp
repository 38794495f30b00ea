#include "netcams/cameracontrol.h"

#include "base/escape.h"
#include "base/files.h"
#include "base/number.h"
#include "base/text.h"
#include "board/options.h"
#include "board/sockets.h"
#include "net/socket.h"
#include "net/url.h"
#include "net/urllogin.h"
#include "netcams/cameratypes.h"
#include "netcams/netcams.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/thread.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <mutex>

namespace {

constexpr size_t MOST_WAITING = 20;
constexpr const char* PIPE = "/tool/spipe/udptlm";

// What is to be asked of one camera, one after the other on a thread of its own
class request_queue {
  public:
    explicit request_queue(int camera) {
        zqthread_create("ipcamout" + std::to_string(camera), [this] { run(); });
    }

    void add(std::function<void()> work, int kind) {
        std::lock_guard guard(lock);
        if (waiting.size() >= MOST_WAITING) {
            waiting.pop_front(); // the newest says how the camera shall be
        }
        waiting.push_back({std::move(work), kind});
        changed.notify_all();
    }

    void forget(uint64_t kinds) {
        std::lock_guard guard(lock);
        std::erase_if(waiting, [=](const request& one) { return kinds >> one.kind & 1; });
    }

    void wait_until_done(os_clock::time_point end) {
        std::unique_lock guard(lock);
        os_wait_until(changed, guard, end, [this] { return waiting.empty() && !busy; });
    }

  private:
    struct request {
        std::function<void()> work;
        int kind;
    };

    void run() {
        std::unique_lock guard(lock);
        for (;;) {
            changed.wait(guard, [this] { return !waiting.empty(); });
            const request next = std::move(waiting.front());
            waiting.pop_front();
            busy = true;
            guard.unlock();
            next.work();
            guard.lock();
            busy = false;
            changed.notify_all();
        }
    }

    std::mutex lock;
    std::condition_variable changed;
    std::deque<request> waiting;
    bool busy = false;
};

std::mutex queues_lock;
std::array<request_queue*, MAX_CAMERAS> queues{}; // each from its first request on
std::array<std::atomic<bool>, MAX_CAMERAS> silent;

bool is_camera(int camera) {
    return camera_number(camera).is_valid();
}

request_queue* queue_of(int camera) {
    std::lock_guard guard(queues_lock);
    return is_camera(camera) ? queues[size_t(camera - 1)] : nullptr;
}

// An input of the unit may be fed by a camera on the network, whose address has its log-in: it serves pages
// at the usual port.
std::string host_behind_input(int camera) {
    const auto fed = options.cameras.find(camera);
    if (fed == options.cameras.end() || address_scheme(fed->second).empty()) {
        return "";
    }
    const std::string place(address_host(fed->second));
    const size_t at = place.rfind('@');
    const std::string name = place.substr(at == place.npos ? 0 : at + 1);
    const std::string host = name.substr(0, name.find(':'));
    if (at != place.npos) {
        const size_t colon = std::min(place.find(':'), at);
        const std::string password = colon < at ? place.substr(colon + 1, at - colon - 1) : "";
        url_profile_add({"camera" + std::to_string(camera), host, http_url_decode(place.substr(0, colon)),
                         http_url_decode(password)});
    }
    return host;
}

std::string web_host_of(int camera) {
    const std::string host =
        get_cam_mode(camera) == CAMERA_NETWORK ? netcam_host(camera) : host_behind_input(camera);
    if (host.empty()) {
        log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", camera);
    }
    return host;
}

// Of at most that many bytes. It is read in any case: some cameras give up when nobody waits for it.
bool read_answer(int handle, std::string& answer, size_t most) {
    constexpr std::string_view LENGTH = "Content-Length:";
    char line[1024];
    ssize_t size;
    while ((size = url_recv_until(handle, line, '\n', sizeof line)) > 2) {
        const std::string_view text(line, size_t(size));
        if (str_nicmp(text, LENGTH, LENGTH.size()) == 0) { // the camera may keep the connection
            most = std::min(most, leading_number<size_t>(text.substr(LENGTH.size())).value_or(most));
        }
    }
    answer.resize(most);
    const ssize_t got = size > 0 && most > 0 ? url_read(handle, answer.data(), most) : 0;
    answer.resize(size_t(std::max<ssize_t>(got, 0)));
    return size > 0;
}

int ask(const std::string& host, const std::string& request, std::string& answer, size_t most) {
    const int handle = url_new();
    if (handle < 0) {
        return -1;
    }
    const bool answered = open_url(handle, host, request.substr(request.starts_with('/'))) == 0 &&
                          read_answer(handle, answer, most);
    close_url(handle);
    return answered ? int(answer.size()) : -1;
}

int datagrams = -1; // the socket for all of them

// Who has the camera: itself, or the other unit
std::string host_of(int camera) {
    const std::string host =
        get_cam_mode(camera) == CAMERA_REMOTE ? camera_source_host(camera) : netcam_host(camera);
    return host.substr(0, host.find(':'));
}

void send_line(std::string_view line) {
    const std::optional<int> camera = take_number(line);
    const bool has_port = camera && line.starts_with(',');
    line.remove_prefix(has_port);
    const std::optional<uint16_t> port = has_port ? take_number<uint16_t>(line) : std::nullopt;
    if (!port || *port == 0 || !line.starts_with(',')) {
        log_printf(LOG_DEBUG, "IPCAM: ERROR Bad data format in telemetry pipe\n");
        return;
    }
    line.remove_prefix(1);
    const std::string host = host_of(*camera);
    ip_endpoint to{0, *port};
    if (host.empty() || net_resolve(host.c_str(), to.address) != resolve_status::found) {
        log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", *camera);
        return;
    }
    socket_send_to(datagrams, line.data(), line.size(), to);
}

void read_pipe() {
    datagrams = socket_udp(0);
    const int pipe = sys::open(PIPE, sys::open_read);
    std::string text;
    char piece[1024];
    for (ssize_t size; (size = sys::read(pipe, piece, sizeof piece)) > 0;) {
        text.append(piece, size_t(size));
        for (size_t end; (end = text.find_first_of("\r\n")) != text.npos; text.erase(0, end + 1)) {
            if (end > 0) {
                send_line(std::string_view(text).substr(0, end));
            }
        }
        if (text.size() > sizeof piece) {
            text.clear(); // no line is so long
        }
    }
    log_printf(LOG_ERROR, "IPCAM: failed to open pipe %s for udp telemetry\n", PIPE);
}

} // namespace

void camera_control_start() {
    zqthread_create("TLM_UDP", read_pipe);
}

int ipcam_queue_tcp_out(int camera, const std::string& request, int kind) {
    return ipcam_queue_work(
        camera, [=] { ipcam_tcp_out_response(camera, request); }, kind);
}

int ipcam_queue_work(int camera, std::function<void()> work, int kind) {
    if (!is_camera(camera) || web_host_of(camera).empty()) {
        return -1;
    }
    std::lock_guard guard(queues_lock);
    request_queue*& queue = queues[size_t(camera - 1)];
    queue = queue ? queue : new request_queue(camera);
    queue->add(std::move(work), kind);
    return 0;
}

void ipcam_forget_waiting(int camera, uint64_t kinds) {
    if (request_queue* queue = queue_of(camera)) {
        queue->forget(kinds);
    }
}

void ipcam_wait_until_sent(std::chrono::milliseconds longest) {
    const auto end = os_clock::now() + longest;
    for (int camera = 1; camera <= MAX_CAMERAS; ++camera) {
        if (request_queue* queue = queue_of(camera)) {
            queue->wait_until_done(end);
        }
    }
}

int ipcam_tcp_out_response(int camera, const std::string& request, std::string* answer, size_t most) {
    const std::string host = web_host_of(camera);
    if (host.empty()) {
        return -1;
    }
    std::string unwanted;
    const int result = ask(host, request, answer ? *answer : unwanted, most);
    silent[size_t(camera - 1)] = result < 0;
    return result;
}

bool ipcam_answers(int camera) {
    return !is_camera(camera) || !silent[size_t(camera - 1)];
}

int ipcam_udp_telemetry_send(int camera, int port, const std::string& text) {
    const std::string line = std::to_string(camera) + "," + std::to_string(port) + "," + text + "\n";
    const int pipe = sys::open(PIPE, sys::open_write);
    const bool sent = pipe >= 0 && sys::write(pipe, line.data(), line.size()) == ssize_t(line.size());
    if (pipe < 0) {
        log_printf(LOG_DEBUG, "IPCAM: Cannot open the telemetry output pipe\n");
    } else {
        sys::close(pipe);
    }
    return sent ? 0 : -1;
}
