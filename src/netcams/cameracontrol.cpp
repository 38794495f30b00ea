#include "netcams/cameracontrol.h"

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
#include <list>
#include <mutex>
#include <optional>
#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr int MOST_WAITING = 20;
constexpr auto AGAIN = 500ms;           // after a request that failed; each time a quarter more,
constexpr auto SELDOM = 10s;            // up to this
constexpr auto LONGEST = 2min;          // for a camera that answers, but never as it should
constexpr auto RARELY = 1min;           // some lock out whoever is refused again and again
constexpr int ANSWERS_WITHIN_MS = 3000; // else the next request would come too late to stop it
constexpr size_t UNWANTED = 0;          // the answer: what counts is that there was one
constexpr const char* PIPE = "/tool/spipe/udptlm";

std::array<std::atomic<ipcam_reaction>, MAX_CAMERAS> reactions;

url_profile server_of(camera_number camera); // without a host: there is no such camera

// What is to be asked of one camera, one after the other on a thread of its own
class request_queue {
  public:
    explicit request_queue(camera_number camera) : camera(camera) {
        zqthread_create("ipcamout" + std::to_string(camera.number()), [this] { run(); });
    }

    void add(const std::function<bool()>& work, int matter, bool ends_movement) {
        std::lock_guard guard(lock);
        leave_places(server_of(camera));
        put(work, subject_of(matter), ends_movement);
        for (subject& one : subjects) {
            if (ends_movement && one.was_left && one.matter == matter && !std::exchange(one.is_told, true)) {
                put(work, one, ends_movement);
            }
        }
        changed.notify_all();
    }

    bool has_newer() {
        std::lock_guard guard(lock);
        return !is_newest(*under_way);
    }

    // For the work under way, which asks at this place
    const url_profile& place() const { return asked; }
    void note(int status, ipcam_reaction to_it) {
        refuses_login = status == 401;
        reaction = to_it;
    }

    void wait_until_done(os_clock::time_point end) {
        std::unique_lock guard(lock);
        os_wait_until(changed, guard, end, [this] { return waiting.empty() && !busy; });
    }

  private:
    struct subject;
    struct request {
        std::function<bool()> work;
        subject* about;
        bool ends_movement;
        os_clock::time_point due;
        os_clock::time_point expires;
        os_clock::duration pause;
        bool was_said = false;
    };

    // A matter at one place, with what may leave the camera turning there
    struct subject {
        int matter;
        std::optional<request> missed_stop{};  // it is needed if the camera refuses what came instead, too
        bool was_late = false;                 // it may do what it was late for after what comes next
        std::optional<url_profile> turns_at{}; // with its log-in
        int number = 0;                        // of the camera there
        bool was_left = false;                 // the settings name another place by now
        bool is_told = false;                  // to stop there since
    };

    subject& subject_of(int matter) {
        const auto known = std::ranges::find_if(
            subjects, [=](const subject& one) { return one.matter == matter && !one.was_left; });
        return known != subjects.end() ? *known : subjects.emplace_back(matter);
    }

    // What turns there hears its stop, whatever is wanted at the new place.
    void leave_places(const url_profile& now) {
        const int number = get_camera_source(camera).number;
        for (subject& one : subjects) {
            if (!one.was_left && one.turns_at && (one.turns_at->host != now.host || one.number != number)) {
                one.was_left = true;
                std::erase_if(waiting,
                              [&](const request& each) { return each.about == &one && !each.ends_movement; });
            }
        }
    }

    void put(const std::function<bool()>& work, subject& about, bool ends_movement) {
        const auto is_older = [&](const request& one) { return one.about == &about; };
        std::erase_if(waiting, [&](const request& one) { return is_older(one) && one.was_said; });
        // Of what wasn't sent yet the latest stays: a camera stops before it goes to a position.
        if (std::ranges::count_if(waiting, is_older) > (about.matter == 0 ? MOST_WAITING - 1 : 1)) {
            waiting.erase(std::ranges::find_if(waiting, is_older));
        }
        const auto now = os_clock::now();
        waiting.push_back({work, &about, ends_movement, now, now + LONGEST, AGAIN});
    }

    std::deque<request>::iterator find_due() {
        const auto now = os_clock::now();
        return std::ranges::find_if(waiting, [=](const request& one) { return one.due <= now; });
    }

    void run() {
        std::unique_lock guard(lock);
        for (;;) {
            changed.wait(guard, [this] { return !waiting.empty(); });
            const auto due = std::ranges::min_element(waiting, {}, &request::due)->due;
            if (!os_wait_until(changed, guard, due, [this] { return find_due() != waiting.end(); })) {
                continue;
            }
            const auto next = find_due();
            request taken = std::move(*next);
            waiting.erase(next);
            busy = true;
            under_way = taken.about;
            choose_place(taken);
            guard.unlock();
            const auto begun = os_clock::now();
            const ipcam_reaction before = reactions[camera.index()];
            const bool done = taken.work();
            guard.lock();
            if (taken.about->was_left) { // people want to know how the new one reacts
                reactions[camera.index()] = before;
            }
            busy = false;
            took_long = os_clock::now() - begun > 1s;
            finish(std::move(taken), done);
            changed.notify_all();
        }
    }

    void choose_place(const request& taken) {
        const url_profile now = server_of(camera);
        leave_places(now);
        subject& about = *taken.about;
        asked = about.was_left ? *about.turns_at : now;
        if (about.matter != 0 && !about.was_left && !taken.ends_movement && !asked.host.empty()) {
            about.turns_at = asked;
            about.number = get_camera_source(camera).number;
        }
    }

    bool is_newest(const subject& about) const {
        return std::ranges::find(waiting, &about, &request::about) == waiting.end();
    }

    void finish(request taken, bool done) {
        subject& about = *taken.about;
        if (about.matter == 0) {
            return;
        }
        const bool obeys = done && reaction == ipcam_reaction::obeys;
        about.missed_stop = !obeys && taken.ends_movement ? taken : obeys ? std::nullopt : about.missed_stop;
        about.was_late |= reaction == ipcam_reaction::is_slow;
        if (!is_newest(about)) {
            return;
        }
        if (reaction == ipcam_reaction::refuses && !taken.ends_movement && about.missed_stop) {
            waiting.push_front(*about.missed_stop);
        }
        if (!done) {
            repeat(std::move(taken));
        } else if (obeys && std::exchange(about.was_late, false)) {
            say_again(std::move(taken), SELDOM);
        } else if (obeys && taken.ends_movement) {
            about.turns_at.reset();
        }
        if (about.was_left && taken.ends_movement && is_newest(about)) {
            subjects.remove_if([&](const subject& one) { return &one == &about; });
        }
    }

    void repeat(request failed) {
        const auto now = os_clock::now();
        const std::string host = server_of(camera).host;
        if (reaction == ipcam_reaction::is_silent && !host.empty() && host == asked.host) {
            failed.expires = now + LONGEST; // it may turn until it hears this
        }
        if (now < failed.expires) {
            const auto pause = failed.pause;
            failed.pause = std::min<os_clock::duration>(pause * 5 / 4, SELDOM);
            const bool holds_up = took_long && failed.about->was_left; // the camera that came after it
            say_again(std::move(failed), refuses_login || holds_up ? RARELY : pause);
        }
    }

    void say_again(request said, os_clock::duration pause) {
        said.due = os_clock::now() + pause;
        said.was_said = true;
        waiting.push_back(std::move(said));
    }

    const camera_number camera;
    std::mutex lock;
    std::condition_variable changed;
    std::deque<request> waiting;
    std::list<subject> subjects;
    bool busy = false;

    // Of the work under way, or the last one
    const subject* under_way = nullptr;
    url_profile asked;
    ipcam_reaction reaction = ipcam_reaction::obeys;
    bool refuses_login = false;
    bool took_long = false;
};

std::mutex queues_lock;
std::array<request_queue*, MAX_CAMERAS> queues{}; // each from its first request on

request_queue* queue_of(camera_number camera) {
    std::lock_guard guard(queues_lock);
    return camera.is_valid() ? queues[camera.index()] : nullptr;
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
    const url_profile server{"camera" + std::to_string(camera.number()),
                             std::string(place.substr(0, place.find(':'))), login.user, login.password};
    if (!login.user.empty()) {
        url_profile_set(server);
    }
    return server;
}

url_profile server_of(camera_number camera) {
    const url_profile server =
        get_cam_mode(camera) == CAMERA_NETWORK ? netcam_server(camera) : server_behind_input(camera);
    if (server.host.empty()) {
        log_printf(LOG_DEBUG, "IPCAM: no active push found for camera %d\n", camera.number());
        reactions[camera.index()] = ipcam_reaction::is_silent;
    }
    return server;
}

// Of at most that many bytes. It is read in any case: some cameras give up when nobody waits for it. Others
// leave the connection open after it: the next request, which may be a stop, doesn't wait for them.
bool read_answer(int handle, std::string& answer, size_t most) {
    constexpr std::string_view LENGTH = "Content-Length:";
    constexpr size_t LONGEST = 4096;
    int patience = 30; // ticks
    const bool is_wanted = most != UNWANTED;
    most = is_wanted ? most : LONGEST;
    char line[1024];
    ssize_t size;
    while ((size = url_recv_until(handle, line, '\n', sizeof line)) > 2) {
        const std::string_view text(line, size_t(size));
        if (str_nicmp(text, LENGTH, LENGTH.size()) == 0) { // the camera may keep the connection
            most = std::min(most, leading_number<size_t>(text.substr(LENGTH.size())).value_or(most));
        }
    }
    if (!is_wanted) {
        url_ioctl(handle, URL_TIMEOUT, &patience);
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

camera_answer ask_camera(camera_number camera, const std::string& request, size_t most) {
    request_queue& queue = *queue_of(camera);
    url_profile place = queue.place();
    const bool was_left = !place.user.empty() && place.host != server_of(camera).host;
    if (was_left) { // nobody else knows its log-in any more
        place.name = "left camera " + std::to_string(camera.number());
        url_profile_set(place);
    }
    camera_answer answer = ask(place.host, request, most);
    if (was_left) {
        url_profile_set({place.name, "", "", ""});
    }
    const ipcam_reaction reaction = is_good(answer.status) ? ipcam_reaction::obeys
                                    : answer.status != 0   ? ipcam_reaction::refuses
                                    : answer.is_late       ? ipcam_reaction::is_slow
                                                           : ipcam_reaction::is_silent;
    queue.note(answer.status, reaction);
    reactions[camera.index()] = reaction;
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

int queue_work(camera_number camera, std::function<bool()> work, int matter, bool ends_movement) {
    const bool may_turn = ends_movement && queue_of(camera); // where it was before
    if (!camera.is_valid() || (server_of(camera).host.empty() && !may_turn)) {
        return -1;
    }
    std::lock_guard guard(queues_lock);
    request_queue*& queue = queues[camera.index()];
    queue = queue ? queue : new request_queue(camera);
    queue->add(std::move(work), matter, ends_movement);
    return 0;
}

} // namespace

void camera_control_start() {
    zqthread_create("TLM_UDP", read_pipe);
}

int ipcam_queue_tcp_out(camera_number camera, const std::string& request, int matter, bool ends_movement) {
    constexpr int CANT_NOW = 500; // and above. Others will refuse it the next time, too.
    const auto work = [=] {
        const int status = ask_camera(camera, request, UNWANTED).status;
        return is_good(status) || (!ends_movement && status != 0 && status < CANT_NOW);
    };
    return queue_work(camera, work, matter, ends_movement);
}

int ipcam_queue_work(camera_number camera, std::function<bool()> work, int matter, bool ends_movement) {
    return queue_work(camera, std::move(work), matter, ends_movement);
}

bool ipcam_has_newer_work(camera_number camera) {
    request_queue* queue = queue_of(camera);
    return queue && queue->has_newer();
}

void ipcam_wait_until_sent(std::chrono::milliseconds longest) {
    const auto end = os_clock::now() + longest;
    for (const camera_number camera : EVERY_CAMERA.cameras()) {
        if (request_queue* queue = queue_of(camera)) {
            queue->wait_until_done(end);
        }
    }
}

int ipcam_tcp_out_response(camera_number camera, const std::string& request, std::string& answer,
                           size_t most) {
    camera_answer given = ask_camera(camera, request, most);
    answer = std::move(given.text);
    return is_good(given.status) ? int(answer.size()) : -1;
}

ipcam_reaction ipcam_last_reaction(camera_number camera) {
    return camera.is_valid() ? reactions[camera.index()].load() : ipcam_reaction::obeys;
}
