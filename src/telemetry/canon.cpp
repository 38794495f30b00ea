// Canon-IP: a session with the camera, opened for the first movement and closed after the last one

#include "base/format.h"
#include "netcams/cameracontrol.h"
#include "os/log.h"
#include "telemetry/drivers.h"

#include <algorithm>
#include <array>
#include <utility>

namespace {

struct camera_speeds {
    int pan = 400;
    int tilt = 400;
    int zoom = 1;
    bool operator==(const camera_speeds&) const = default;
};
std::array<camera_speeds, MAX_CAMERAS> speeds;

// What the camera was told. Each place where one is asked has a thread of its own.
struct camera_session {
    std::string id;
    camera_speeds speed;
    uint32_t motion = 0; // also what it may have heard without an answer
};
thread_local camera_session session;

constexpr uint32_t TURNING = TLM_PAN | TLM_TILT;

// One operation, with all that the camera does since: work that waited before it may have been left out
class camera_work {
  public:
    camera_work(const tlm_cam_t& camera, tlm_op operation)
        : operation(operation), motion(camera.motion & ~TLM_IRIS), speed(speeds[camera.number.index()]) {}

    bool operator()() {
        const bool changes_speed = operation >= tlm_op::tilt_speed && operation <= tlm_op::zoom_speed;
        gone = missed = false;
        if (std::exchange(was_said, true)) {
            session.motion = TURNING | TLM_ZOOM | TLM_FOCUS; // it may have done anything since
        }
        if (!session.id.empty() && (changes_speed || speed != session.speed) && request(speed_request())) {
            session.speed = speed;
        }
        if (motion != 0 && came_too_late()) {
            return true;
        }
        if (operation == tlm_op::stop_all) {
            operate(TURNING, "&p=stop");
            operate(TLM_ZOOM, "&z=stop");
            operate(TLM_FOCUS, "&f=stop");
        } else {
            turn();
            move_lens(TLM_FOCUS, tlm_op::focus_stop, "&f=stop",
                      motion & TLM_FOCUS_NEAR ? "&f=near" : "&f=far");
            move_lens(TLM_ZOOM, tlm_op::zoom_stop, "&z=stop", motion & TLM_ZOOM_IN ? "&z=tele" : "&z=wide");
        }
        if (operation == tlm_op::zoom_stop) {
            request("OperateCameraEx&m=one_shot");
        }
        if (motion == 0 && !missed) {
            close();
        }
        return !missed;
    }

  private:
    std::string ask(const std::string& command) {
        constexpr size_t LONGEST = 128;
        std::string answer;
        const ipcam_reaction reaction = ipcam_tcp_out_response("-wvhttp-01-/" + command, answer, LONGEST);
        answered = reaction == ipcam_reaction::obeys;
        gone |= reaction >= ipcam_reaction::is_slow;
        return answer;
    }

    std::string ask_in_session(const std::string& command) {
        const size_t end = command.find_first_of("?&");
        const std::string more = end == command.npos ? "" : "&" + command.substr(end + 1);
        return ask(command.substr(0, end) + "?connection_id=" + session.id + more);
    }

    std::string speed_request() const {
        return strprintf("SetPTZSpeed?mode=direction&pan=%d&tilt=%d&zoom=%d", speed.pan, speed.tilt,
                         speed.zoom);
    }

    bool open() {
        constexpr std::string_view KEY = "connection_id=";
        session.id.clear();
        std::string answer = ask("OpenCameraServer");
        if (!answer.starts_with(KEY)) {
            return fail(1, answer);
        }
        session.id = answer.substr(KEY.size(), answer.find_first_of(" \t\r\n") - KEY.size());
        session.speed = speed;
        if (!ask_in_session("Priority?priority=10").starts_with("priority=10") &&
            !is_good(answer = ask_in_session("Priority?priority=0"))) {
            return fail(2, answer);
        }
        if (!(answer = ask_in_session("GetCameraControl")).starts_with("OK.")) {
            return fail(3, answer);
        }
        return is_good(answer = ask_in_session(speed_request())) &&
                       is_good(answer = ask_in_session("OperateCameraEx?mode=manual"))
                   ? true
                   : fail(4, answer);
    }

    // A slow camera needs many seconds for a session. Whoever wanted this movement may have let go meanwhile.
    bool came_too_late() {
        constexpr auto TAP = std::chrono::seconds(2); // which shall move it, too
        const auto begun = os_clock::now();
        gone = session.id.empty() && !open();
        return !gone && os_clock::now() - begun > TAP && ipcam_has_newer_work();
    }

    static bool is_good(const std::string& answer) { return !answer.empty() && !answer.starts_with("---"); }

    bool fail(int step, const std::string& answer) {
        close();
        log_printf(LOG_DEBUG, "TLM_Canon(%d): response '%s'\n", step, answer.c_str());
        return false;
    }

    void close() {
        if (!session.id.empty() && !gone) {
            ask_in_session("CloseCameraServer");
        }
        session.id.clear();
    }

    // A camera that refuses has ended the session: once more in a new one. One that is gone isn't asked for
    // the rest, since each attempt would wait for it.
    bool request(const std::string& command) {
        gone = gone || (session.id.empty() && !open());
        missed |= gone;
        if (gone) {
            return false;
        }
        std::string answer = ask_in_session(command);
        if (answer.starts_with("---") && open()) {
            answer = ask_in_session(command);
        }
        missed |= !answered;
        return answer.starts_with("---") ? fail(5, answer) : answered;
    }

    void operate(uint32_t part, const std::string& what) {
        session.motion |= motion & part;
        if (request("OperateCameraEx" + what)) {
            session.motion = (session.motion & ~part) | (motion & part);
        } else {
            missed |= !(motion & part); // a stop: the camera turns on
        }
    }

    void turn() {
        const bool stops =
            operation == tlm_op::pan_stop || operation == tlm_op::tilt_stop || session.motion & TURNING;
        std::string way = motion & TLM_TILT_UP ? "up" : motion & TLM_TILT_DOWN ? "down" : "";
        if (motion & TLM_PAN) {
            way += way.empty() ? "" : "_";
            way += motion & TLM_PAN_LEFT ? "left" : "right";
        }
        if (!way.empty() || stops) {
            operate(TURNING, "&p=" + (way.empty() ? "stop" : way));
        }
    }

    void move_lens(uint32_t part, tlm_op stop, const char* stop_text, const char* move_text) {
        if (operation == stop || (motion | session.motion) & part) {
            operate(part, motion & part ? move_text : stop_text);
        }
    }

    const tlm_op operation;
    const uint32_t motion;
    const camera_speeds speed;
    bool answered = false; // the last request
    bool gone = false;     // it doesn't answer, or gives no session
    bool missed = false;   // something that it must hear again
    bool was_said = false; // all of this
};

int work(const tlm_cam_t& camera, tlm_op operation) {
    constexpr int ALL = 1;
    return ipcam_queue_work(camera.number, camera_work(camera, operation), ALL, !(camera.motion & ~TLM_IRIS));
}

int set_speed(const tlm_cam_t& camera, tlm_op operation, int& kept, int speed) {
    if (speed < 1) {
        return TLM_SUCCESS;
    }
    kept = speed;
    return work(camera, operation);
}

} // namespace

int canon_driver(const tlm_cam_t& camera, tlm_op operation, int first, int second) {
    camera_speeds& kept = speeds[camera.number.index()];
    switch (operation) {
    case tlm_op::pan_speed:
        return set_speed(camera, operation, kept.pan, first * 400);
    case tlm_op::tilt_speed:
        return set_speed(camera, operation, kept.tilt, first * 400);
    case tlm_op::zoom_speed:
        return first < 1 ? TLM_SUCCESS : set_speed(camera, operation, kept.zoom, std::max(first * 8 / 15, 1));
    case tlm_op::iris_open:
    case tlm_op::iris_close:
    case tlm_op::iris_stop:
        return TLM_SUCCESS;
    default:
        return tlm_is_move(operation) ? work(camera, operation) : tlm_accept(operation, first, second);
    }
}
