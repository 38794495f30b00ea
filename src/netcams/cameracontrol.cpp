#include "netcams/cameracontrol.h"

#include "base/files.h"
#include "base/format.h"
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
#include <atomic>
#include <condition_variable>
#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

using namespace std::chrono_literals;

namespace {

constexpr int MOST_WAITING = 20;
constexpr auto AGAIN = 500ms;           // after a request that failed; each time a quarter more,
constexpr auto SELDOM = 10s;            // up to this
constexpr auto LONGEST = 2min;          // for a camera that answers, but never as it should
constexpr auto LOGIN_RETRY = 1min;      // some lock out whoever is refused again and again
constexpr int ANSWERS_WITHIN_MS = 3000; // else the next request would come too late to stop it
constexpr size_t UNWANTED = 0;          // the answer: what counts is that there was one
constexpr const char* PIPE = "/tool/spipe/udptlm";

// Where a camera is asked
struct control_place {
    url_profile server;
    int number = 0; // of the camera there
    bool operator==(const control_place&) const = default;
};

// What is to be asked at one place, one after the other on a thread of its own
class request_queue {
  public:
    request_queue(camera_number camera, const control_place& place) : camera(camera), place(place) {}

    const camera_number camera;
    const control_place place;
    std::atomic<bool> is_left = false;                            // what begins is asked elsewhere by now
    std::atomic<ipcam_reaction> reaction = ipcam_reaction::obeys; // to the last request

    void add(const std::function<bool()>& work, int matter, bool ends_movement) {
        const auto is_older = [=](const request& one) { return one.matter == matter; };
        std::lock_guard guard(lock);
        std::erase_if(waiting, [&](const request& one) { return is_older(one) && one.was_said; });
        // Of what wasn't sent yet the latest stays: a camera stops before it goes to a position.
        if (std::ranges::count_if(waiting, is_older) > (matter == 0 ? MOST_WAITING - 1 : 1)) {
            waiting.erase(std::ranges::find_if(waiting, is_older));
        }
        const auto now = os_clock::now();
        waiting.push_back({work, matter, ends_movement, now, now + LONGEST, AGAIN});
        changed.notify_all();
    }

    void leave() {
        std::lock_guard guard(lock);
        is_left = true;
        changed.notify_all();
    }

    // Until the place is left, and what turns there has heard its stops
    void run() {
        std::unique_lock guard(lock);
        for (;;) {
            changed.wait(guard, [this] { return is_left || !waiting.empty(); });
            if (waiting.empty()) {
                return;
            }
            const auto due = std::ranges::min_element(waiting, {}, &request::due)->due;
            if (!os_wait_until(changed, guard, due, [this] { return find_due() != waiting.end(); })) {
                continue;
            }
            const auto next = find_due();
            request taken = std::move(*next);
            waiting.erase(next);
            matter_under_way = taken.matter;
            busy = true;
            guard.unlock();
            const bool done = attempt(taken);
            guard.lock();
            busy = false;
            finish(std::move(taken), done);
            changed.notify_all();
        }
    }

    // For the work under way
    bool has_newer() {
        std::lock_guard guard(lock);
        return !is_newest(matter_under_way);
    }
    void note(int status, ipcam_reaction to_it) {
        refuses_login = status == 401;
        reaction = to_it;
    }

    void wait_until_done(os_clock::time_point end) {
        std::unique_lock guard(lock);
        os_wait_until(changed, guard, end, [this] { return waiting.empty() && !busy; });
    }

  private:
    struct request {
        std::function<bool()> work;
        int matter;
        bool ends_movement;
        os_clock::time_point due;
        os_clock::time_point expires;
        os_clock::duration pause;
        bool was_said = false;
    };

    // What may leave the camera turning
    struct subject {
        std::optional<request> missed_stop; // it is needed if the camera refuses what came instead, too
        bool was_late = false;              // it may do what it was late for after what comes next
    };

    bool attempt(const request& taken) {
        if (is_left && taken.matter != 0 && !taken.ends_movement) {
            reaction = ipcam_reaction::refuses; // so that a missed stop which it replaced is said
            return true;
        }
        return taken.work();
    }

    std::deque<request>::iterator find_due() {
        const auto now = os_clock::now();
        return std::ranges::find_if(waiting, [=](const request& one) { return one.due <= now; });
    }

    bool is_newest(int matter) const {
        return std::ranges::find(waiting, matter, &request::matter) == waiting.end();
    }

    void finish(request taken, bool done) {
        if (taken.matter == 0) {
            return;
        }
        subject& about = subjects[taken.matter];
        const bool obeys = done && reaction == ipcam_reaction::obeys;
        about.missed_stop = !obeys && taken.ends_movement ? taken : obeys ? std::nullopt : about.missed_stop;
        about.was_late |= reaction == ipcam_reaction::is_slow;
        if (!is_newest(taken.matter)) {
            return;
        }
        if (reaction == ipcam_reaction::refuses && !taken.ends_movement && about.missed_stop) {
            waiting.push_front(*about.missed_stop);
        }
        if (!done) {
            repeat(std::move(taken));
        } else if (obeys && std::exchange(about.was_late, false)) {
            say_again(std::move(taken), SELDOM);
        }
    }

    void repeat(request failed) {
        const auto now = os_clock::now();
        if (reaction == ipcam_reaction::is_silent && !is_left) {
            failed.expires = now + LONGEST; // it may turn until it hears this
        }
        if (now < failed.expires) {
            const auto pause = failed.pause;
            failed.pause = std::min<os_clock::duration>(pause * 5 / 4, SELDOM);
            say_again(std::move(failed), refuses_login ? LOGIN_RETRY : pause);
        }
    }

    void say_again(request said, os_clock::duration pause) {
        said.due = os_clock::now() + pause;
        said.was_said = true;
        waiting.push_back(std::move(said));
    }

    std::mutex lock;
    std::condition_variable changed;
    std::deque<request> waiting;
    std::map<int, subject> subjects; // by their matters
    int matter_under_way = 0;
    bool busy = false;
    bool refuses_login = false;
};

std::mutex queues_lock;
std::vector<std::shared_ptr<request_queue>>& queues = *new std::vector<std::shared_ptr<request_queue>>;
thread_local request_queue* own_queue = nullptr; // of the work under way

std::shared_ptr<request_queue> find_queue(camera_number camera) { // with the lock held
    const auto found = std::ranges::find_if(
        queues, [=](const auto& queue) { return queue->camera == camera && !queue->is_left; });
    return found != queues.end() ? *found : nullptr;
}

std::shared_ptr<request_queue> queue_of(camera_number camera) {
    std::lock_guard guard(queues_lock);
    return find_queue(camera);
}

void serve(const std::shared_ptr<request_queue>& queue) {
    own_queue = queue.get();
    url_profile login = queue->place.server; // which the settings may forget before the camera stands still
    login.name = strprintf("camera control %p", static_cast<void*>(own_queue));
    url_profile_set(login);
    queue->run();
    url_profile_set({login.name, "", "", ""});
    std::lock_guard guard(queues_lock);
    std::erase(queues, queue);
}

// An input of the unit may be fed by a camera on the network, whose address has its log-in: it serves pages
// at the usual port.
url_profile server_behind_input(camera_number camera) {
    const auto fed = options.cameras.find(camera.number());
    if (fed == options.cameras.end() || address_scheme(fed->second).empty()) {
        return {};
    }
    std::string address = fed->second;
    const camera_login login = take_login(address);
    const std::string_view place = address_host(address);
    return {"", std::string(place.substr(0, place.find(':'))), login.user, login.password};
}

// As the settings have it; empty when there is no such camera
control_place place_of(camera_number camera) {
    const url_profile server =
        get_cam_mode(camera) == CAMERA_NETWORK ? netcam_server(camera) : server_behind_input(camera);
    return server.host.empty() ? control_place() : control_place{server, get_camera_source(camera).number};
}

// Of at most that many bytes. It is read in any case: some cameras give up when nobody waits for it. Others
// leave the connection open after it, or never end: the next request, which may be a stop, doesn't wait for
// them.
bool read_answer(int handle, std::string& answer, size_t most) {
    constexpr std::string_view LENGTH = "Content-Length:";
    constexpr size_t LONGEST = 4096;
    int longest = ANSWERS_WITHIN_MS / 10, patience = 30; // ticks
    const bool is_wanted = most != UNWANTED;
    most = is_wanted ? most : LONGEST;
    char line[1024];
    ssize_t size;
    url_ioctl(handle, URL_TIME_LEFT, &longest);
    while ((size = url_recv_until(handle, line, '\n', sizeof line)) > 2) {
        const std::string_view text(line, size_t(size));
        if (str_nicmp(text, LENGTH, LENGTH.size()) == 0) { // the camera may keep the connection
            most = std::min(most, leading_number<size_t>(text.substr(LENGTH.size())).value_or(most));
        }
    }
    if (!is_wanted) {
        url_ioctl(handle, URL_TIME_LEFT, &patience);
    }
    answer.resize(most);
    const ssize_t got = size > 0 && most > 0 ? url_read(handle, answer.data(), most) : 0;
    answer.resize(size_t(std::max<ssize_t>(got, 0)));
    return size > 0;
}

struct camera_answer {
    int status = 0;  // of HTTP; 0: there was none
    int is_late = 0; // else the camera keeps the connection
    std::string text;
};

camera_answer ask(const std::string& host, const std::string& request, size_t most) {
    camera_answer answer;
    const int handle = url_new();
    if (handle < 0) {
        return answer;
    }
    const std::string path = request.substr(request.starts_with('/'));
    const bool opened = open_url(handle, host, path, ANSWERS_WITHIN_MS) == 0;
    url_ioctl(handle, URL_STATUS, &answer.status);
    url_ioctl(handle, URL_IS_LATE, &answer.is_late);
    if (opened && !read_answer(handle, answer.text, most)) {
        answer.status = 0;
    }
    close_url(handle);
    return answer;
}

bool is_good(int status) {
    return status >= 200 && status < 300;
}

// For the work under way
camera_answer ask_camera(const std::string& request, size_t most) {
    camera_answer answer = ask(own_queue->place.server.host, request, most);
    own_queue->note(answer.status, is_good(answer.status) ? ipcam_reaction::obeys
                                   : answer.status != 0   ? ipcam_reaction::refuses
                                   : answer.is_late       ? ipcam_reaction::is_slow
                                                          : ipcam_reaction::is_silent);
    return answer;
}

int datagrams = -1; // the socket for all of them

// Who has the camera: itself, or the other unit
std::string host_of(camera_number camera) {
    const std::string host =
        get_cam_mode(camera) == CAMERA_REMOTE ? camera_source_host(camera) : netcam_server(camera).host;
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
    const std::string host = host_of(camera_number(*camera));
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

int ipcam_queue_tcp_out(camera_number camera, const std::string& request, int matter, bool ends_movement) {
    constexpr int CANT_NOW = 500; // and above. Others will refuse it the next time, too.
    const auto work = [=] {
        const int status = ask_camera(request, UNWANTED).status;
        return is_good(status) || (!ends_movement && status != 0 && status < CANT_NOW);
    };
    return ipcam_queue_work(camera, work, matter, ends_movement);
}

int ipcam_queue_work(camera_number camera, const std::function<bool()>& work, int matter,
                     bool ends_movement) {
    std::lock_guard guard(queues_lock);
    std::shared_ptr<request_queue> queue = find_queue(camera);
    if (!queue) {
        const control_place place = place_of(camera);
        if (place == control_place()) {
            log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", camera.number());
            return -1;
        }
        queue = queues.emplace_back(std::make_shared<request_queue>(camera, place));
        zqthread_create("ipcamout" + std::to_string(camera.number()), [queue] { serve(queue); });
    }
    queue->add(work, matter, ends_movement);
    return 0;
}

int ipcam_number(camera_number camera) {
    const std::shared_ptr<request_queue> queue = queue_of(camera);
    return (queue ? queue->place : place_of(camera)).number;
}

bool ipcam_is_elsewhere(camera_number camera) {
    const std::shared_ptr<request_queue> queue = queue_of(camera);
    return (queue ? queue->place : control_place()) != place_of(camera);
}

void ipcam_leave(camera_number camera) {
    if (const std::shared_ptr<request_queue> queue = queue_of(camera)) {
        queue->leave();
    }
}

void ipcam_wait_until_sent(std::chrono::milliseconds longest) {
    const auto end = os_clock::now() + longest;
    std::unique_lock guard(queues_lock);
    const std::vector<std::shared_ptr<request_queue>> all = queues;
    guard.unlock();
    for (const std::shared_ptr<request_queue>& queue : all) {
        queue->wait_until_done(end);
    }
}

ipcam_reaction ipcam_last_reaction(camera_number camera) {
    const std::shared_ptr<request_queue> queue = queue_of(camera);
    return queue                                 ? queue->reaction.load()
           : place_of(camera) == control_place() ? ipcam_reaction::is_silent
                                                 : ipcam_reaction::obeys;
}

bool ipcam_has_newer_work() {
    return own_queue->has_newer();
}

ipcam_reaction ipcam_tcp_out_response(const std::string& request, std::string& answer, size_t most) {
    answer = ask_camera(request, most).text;
    return own_queue->reaction;
}
