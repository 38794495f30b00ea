#include "netcams/cameracontrol.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/number.h"
#include "board/sockets.h"
#include "net/socket.h"
#include "net/url.h"
#include "netcams/netcams.h"
#include "os/log.h"
#include "os/thread.h"
#include "video/cameras.h"

#include <condition_variable>
#include <deque>
#include <mutex>

namespace {

constexpr size_t MOST_WAITING = 20;
constexpr const char* PIPE = "/tool/spipe/udptlm";

struct camera_request {
    int camera;
    std::string path;
};
std::mutex lock;
std::condition_variable& more = *new std::condition_variable;
std::deque<camera_request>& waiting = *new std::deque<camera_request>;

int datagrams = -1; // the socket for all of them

void send_requests() {
    std::unique_lock guard(lock);
    for (;;) {
        more.wait(guard, [] { return !waiting.empty(); });
        const camera_request next = std::move(waiting.front());
        waiting.pop_front();
        guard.unlock();
        ipcam_tcp_out_response(next.camera, next.path);
        guard.lock();
    }
}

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
    zqthread_create("ipcamout", send_requests);
    zqthread_create("TLM_UDP", read_pipe);
}

int ipcam_queue_tcp_out(int camera, const std::string& request) {
    if (netcam_host(camera).empty()) {
        log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", camera);
        return -1;
    }
    std::lock_guard guard(lock);
    if (waiting.size() >= MOST_WAITING) {
        return sys::fail(sys::eagain);
    }
    waiting.push_back({camera, request});
    more.notify_one();
    return 0;
}

int ipcam_tcp_out_response(int camera, const std::string& request, std::string* answer, size_t most) {
    const std::string host = netcam_host(camera);
    const int handle = host.empty() ? -1 : url_new();
    if (handle < 0) {
        log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", camera);
        return -1;
    }
    int result = open_url(handle, host, request.substr(request.starts_with('/')));
    if (result == 0 && answer) {
        char line[1024];
        ssize_t size;
        while ((size = url_recv_until(handle, line, '\n', sizeof line)) > 2) {
        }
        answer->resize(most);
        const ssize_t got = size > 0 ? url_read(handle, answer->data(), most) : -1;
        answer->resize(size_t(std::max<ssize_t>(got, 0)));
        result = int(answer->size());
    }
    close_url(handle);
    return result;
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
