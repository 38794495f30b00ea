#include "telemetry/telemetrycgi.h"

#include "base/format.h"
#include "base/ip4.h"
#include "hub/cgi.h"
#include "hub/userlog.h"
#include "netcams/cameracontrol.h"
#include "os/task.h"
#include "telemetry/manager.h"
#include "telemetry/protocols.h"
#include "telemetry/sender.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <list>
#include <mutex>

using namespace std::chrono_literals;

namespace {

constexpr auto PATIENCE = 1500ms;
constexpr size_t MOST_PAGES = 1000;
constexpr auto NEVER = os_clock::time_point::max();

// Two guards behind one address are two sources.
struct page {
    std::string name;
    int source = 0;
    int64_t step = -1;
    camera_number moved{};
    os_clock::time_point ends = NEVER; // the movement, unless he asks for it again
};

std::mutex lock;                               // for the pages: their requests are served one after the other
std::list<page>& pages = *new std::list<page>; // the latest is the first
soon_task& watch = *new soon_task;

page& find_page(const std::string& name) {
    constexpr int FIRST = 257, LAST = 1 << 22; // above the clients of the pipe
    static int next = FIRST;
    const auto known = std::ranges::find(pages, name, &page::name);
    if (known != pages.end()) {
        pages.splice(pages.begin(), pages, known);
        return pages.front();
    }
    if (pages.size() >= MOST_PAGES) {
        const auto oldest = std::ranges::find(pages.rbegin(), pages.rend(), NEVER, &page::ends);
        if (oldest != pages.rend()) { // all others have a camera to stop yet
            pages.erase(std::next(oldest).base());
        }
    }
    pages.push_front({name, tlm_client(next)});
    next = next < LAST ? next + 1 : FIRST;
    return pages.front();
}

constexpr uint32_t ALL_AXES = TLM_STOP_PAN | TLM_STOP_TILT | TLM_STOP_ZOOM | TLM_STOP_FOCUS;

soon_task::duration end_movements() {
    std::lock_guard guard(lock);
    const auto now = os_clock::now();
    auto next = NEVER;
    for (page& one : pages) {
        if (one.ends <= now) {
            one.ends = NEVER;
            if (tlm_get_camera_state(one.moved).owner == one.source) {
                motion_control(one.moved, one.source, ALL_AXES);
            }
        }
        next = std::min(next, one.ends);
    }
    return next == NEVER ? soon_task::DONE : std::chrono::ceil<std::chrono::milliseconds>(next - now);
}

struct axis {
    int kind;
    int tlm_cam_t::*speed;
    uint32_t stop;
    uint32_t forwards;
    uint32_t backwards;
};
constexpr std::array<axis, 4> axes = {{
    {TLM_PAN_SPEED, &tlm_cam_t::pan_speed, TLM_STOP_PAN, TLM_PAN_RIGHT, TLM_PAN_LEFT},
    {TLM_TILT_SPEED, &tlm_cam_t::tilt_speed, TLM_STOP_TILT, TLM_TILT_UP, TLM_TILT_DOWN},
    {TLM_ZOOM_SPEED, &tlm_cam_t::zoom_speed, TLM_STOP_ZOOM, TLM_ZOOM_IN, TLM_ZOOM_OUT},
    {TLM_FOCUS_SPEED, &tlm_cam_t::focus_speed, TLM_STOP_FOCUS, TLM_FOCUS_FAR, TLM_FOCUS_NEAR},
}};
using movement = std::array<int, axes.size()>;

// First the speeds, then one command for all that starts and stops
int move(page& from, camera_number camera, const movement& wanted) {
    const bool moves = std::ranges::any_of(wanted, [](int speed) { return speed != 0; });
    const tlm_cam_t before = tlm_get_camera_state(camera);
    if (!moves && (before.owner != from.source || before.motion == 0)) {
        return TLM_SUCCESS; // what moves there is somebody else's, and who moves nothing holds no camera
    }
    if (const int refused = motion_control(camera, from.source, 0); refused != TLM_SUCCESS) {
        return refused;
    }
    from.moved = camera;
    from.ends = moves ? os_clock::now() + PATIENCE : NEVER;
    watch.run_within(moves ? PATIENCE : 0ms);

    const tlm_cam_t now = tlm_get_camera_state(camera);
    uint32_t mask = 0;
    for (size_t i = 0; i < axes.size(); ++i) {
        const axis& of = axes[i];
        const int speed = std::abs(wanted[i]);
        const uint32_t way = wanted[i] > 0 ? of.forwards : wanted[i] < 0 ? of.backwards : 0;
        const uint32_t running = now.motion & (of.forwards | of.backwards);
        if (speed != 0 && (way != running || now.*of.speed != speed)) {
            tlm_speed_control(camera, from.source, of.kind, speed);
        }
        mask |= running != 0 && running != way ? of.stop : 0;
        mask |= way != running ? way : 0;
    }
    return mask != 0 ? motion_control(camera, from.source, mask) : TLM_SUCCESS;
}

constexpr web_argument asked[] = {{"cam"},   {"page"},   {"step"},  {"pan"},   {"tilt"}, {"zoom"},
                                  {"focus"}, {"preset"}, {"store"}, {"clear"}, {"menu"}};
using question = web_query<asked>;

int use_menu(const page& from, camera_number camera, std::string_view wish) {
    constexpr std::pair<std::string_view, tlm_op> wishes[] = {
        {"open", tlm_op::menu_activate}, {"close", tlm_op::menu_exit}, {"select", tlm_op::menu_item_select}};
    const auto known = std::ranges::find(wishes, wish, &std::pair<std::string_view, tlm_op>::first);
    return known == std::end(wishes) ? int(TLM_BAD_PARAMETER)
                                     : tlm_operate(camera, from.source, known->second);
}

int act(const web_client& client, const question& ask, camera_number camera) {
    const std::string user = client.user.empty() ? ip4_text(client.address) : client.user;
    std::unique_lock guard(lock);
    page& from = find_page(client.user + "/" + ip4_text(client.address) + "/" + ask["page"].substr(0, 32));
    const int64_t step = ask.number("step");
    if (step <= from.step) {
        return TLM_SUCCESS; // a newer request has overtaken it
    }
    from.step = step;
    const bool stood = tlm_get_camera_state(camera).motion == 0;
    const auto speed = [&](question::name name) { return int(ask.number(name, -15, 15)); };
    int result = move(from, camera, {speed("pan"), speed("tilt"), speed("zoom"), speed("focus")});
    const auto use_preset = [&](question::name name, int action) {
        if (ask.given(name) && result == TLM_SUCCESS) {
            result = tlm_preset(camera, from.source, int(ask.number(name, -1, 9999)), action);
        }
        return ask.given(name);
    };
    const bool to_preset = use_preset("preset", TLM_GO_TO);
    const bool stores = use_preset("store", TLM_STORE), clears = use_preset("clear", TLM_CLEAR);
    if (ask.given("menu") && result == TLM_SUCCESS) {
        result = use_menu(from, camera, ask["menu"]);
    }
    const bool begins = stood && tlm_get_camera_state(camera).motion != 0;
    guard.unlock();
    if (result == TLM_SUCCESS && (begins || to_preset || stores || clears)) {
        user_log(user_log_category::telemetry, client.user.c_str(), "camera %d telemetry changed by %s",
                 camera.number(), user.c_str());
    }
    return result;
}

int status_of(ipcam_reaction reaction) {
    return reaction == ipcam_reaction::obeys     ? TLM_SUCCESS
           : reaction == ipcam_reaction::refuses ? TLM_UNEXPECTED_ANSWER
                                                 : TLM_TIMEOUT;
}

bool may_do(const web_client& client, const question& ask, camera_number camera) {
    const tlm_positions known = tlm_positions_of(tlm_get_camera_state(camera).protocol);
    const int64_t preset = ask.number("preset");
    const bool is_position =
        (preset >= known.first && preset <= known.last) || preset == tlm_home_preset(camera);
    const bool changes = ask.given("store") || ask.given("clear") || ask.given("menu");
    return client.live_cameras.has(camera.number()) &&
           (client.sees_all || (!changes && (is_position || !ask.given("preset"))));
}

int telemetry(web_answer& to, const question& ask) {
    const camera_number camera(int(ask.number("cam", 0, MAX_CAMERAS + 1)));
    if (!camera.is_valid()) {
        return to.text("There is no such camera.", 404);
    }
    if (!may_do(to.client(), ask, camera)) {
        return 403;
    }
    int result = ask.given("step") ? act(to.client(), ask, camera) : int(TLM_SUCCESS);
    const tlm_cam_t now = tlm_get_camera_state(camera);
    if (result == TLM_SUCCESS) {
        result = now.row->link == tlm_link::ip ? status_of(ipcam_last_reaction(camera))
                                               : tlm_line_status(now.protocol);
    }
    const tlm_positions positions = tlm_positions_of(now.protocol);
    return to.json(strprintf("{\"status\":\"%s\",\"protocol\":%d,\"preset\":%d,\"home\":%d,\"motion_off\":%s,"
                             "\"positions\":[%d,%d],\"menu\":\"%s\",\"may_store\":%s}",
                             tlm_status_text(now.row->driver ? result : int(TLM_OFF)), now.protocol,
                             now.preset, tlm_home_preset(camera),
                             tlm_is_vmd_inhibited(camera) ? "true" : "false", positions.first, positions.last,
                             !now.row->has_menu ? ""
                             : now.menu_active  ? "open"
                                                : "closed",
                             to.client().sees_all ? "true" : "false"));
}

} // namespace

void telemetry_cgi_init() {
    watch.start("TLM_PAGES", end_movements);
    web_cgi_register("telemetry.cgi", telemetry, cgi_effect::changes, cgi_mark::harmless);
}
