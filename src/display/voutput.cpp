#include "display/voutput.h"

#include "alarms/alarmoutputs.h"
#include "base/number.h"
#include "base/text.h"
#include "board/hostfile.h"
#include "board/screen.h"
#include "display/connectionstring.h"
#include "display/displaycommands.h"
#include "display/hdmi.h"
#include "display/monitor.h"
#include "display/monitorrecorder.h"
#include "display/osd.h"
#include "display/sources.h"
#include "display/statuspictures.h"
#include "display/voutconfig.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "net/url.h"
#include "net/urllogin.h"
#include "os/log.h"
#include "os/task.h"
#include "os/thread.h"
#include "os/timerfn.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr size_t LONGEST_CONNECTION = 1024;
constexpr size_t LONGEST_PASSWORD = 32;
constexpr auto COLLECT = 100ms; // changes that come together are one
constexpr int NOTHING_DELAY = 1000;
constexpr const char* HIDDEN = "********"; // in place of a password
constexpr const char* COMMAND = "zq_display_pic.cgi?";

int monitors = 0;
sv_text_list* connections = nullptr;
sv_text_list* passwords = nullptr; // of the connections that name one
sv_text_list* commands = nullptr;
sv_array<int32_t, MAX_MONITORS> layouts;
sv_mask followed; // the cameras that the first monitor shows until somebody has arranged it

std::atomic<bool> settings_read = false; // until then passwords and connections come in any order

// Everybody may read a connection, so that its password is kept apart. Asterisks mean the one that is known,
// but for nobody else than before.
std::string without_password(int index, const std::string& text) {
    const std::optional<named_login> login = connection_login(text);
    const std::string before = connections->get(index);
    const std::optional<named_login> known = connection_login(before);
    const bool is_same = known && login && known->host == login->host && known->user == login->user;
    if (login && login->password != HIDDEN) {
        passwords->set(login->password, index);
    } else if (!is_same && settings_read) {
        passwords->set("", index);
    }
    if (!login) {
        return text;
    }
    return std::string(text).replace(size_t(login->password.data() - text.data()), login->password.size(),
                                     HIDDEN);
}

std::string_view host_of(const segment_source& source) {
    return std::string_view(source.url).substr(0, source.url.find('/'));
}

// The smallest that holds so many cameras, or else the largest
int32_t layout_for(int cameras) {
    const auto wanted = size_t(cameras);
    int32_t best = 0;
    size_t before = 0;
    for (int32_t at = 0; const vout_layout* layout = voutconfig_get_layout(0, at); ++at) {
        const size_t size = layout->segments.size();
        if (at == 0 || (before < wanted ? size > before : size >= wanted && size < before)) {
            best = at;
            before = size;
        }
    }
    return best;
}

// Of all places that a layout may have
std::vector<std::string> connections_for(mask64 cameras) {
    std::vector<std::string> made;
    for (const int camera : cameras) {
        made.push_back("localhost/imgtext.cgi?cam=" + std::to_string(camera));
    }
    made.resize(MAX_LAYOUT_SEGMENTS);
    return made;
}

// What shows nothing any more may still wait for the name of its unit, and nobody else waits for that.
void end_alone(std::unique_ptr<picture_source> source) {
    const auto ended = std::make_shared<std::unique_ptr<picture_source>>(std::move(source));
    zqthread_create("voutend", [ended] { ended->reset(); });
}

class video_outputs {
  public:
    void start() {
        settings_read = true;
        follow_cameras();
        for (int index = 0; index < monitors * MAX_SEGMENTS; ++index) {
            take_connection(index);
        }
        task.start("voutput", [this] { return update(); });
        task.run_soon();
    }

    void connection_changed(int index) {
        take_connection(index);
        update_later();
    }

    void command_changed(int monitor) {
        for (int segment = 0; segment < MAX_SEGMENTS; ++segment) {
            take_connection(monitor * MAX_SEGMENTS + segment);
        }
        update_later();
    }

    void update_later() { task.run_after(COLLECT); }
    void update_soon() { task.run_soon(); }

    void check_watched() {
        if (is_watched() != running) {
            task.run_soon();
        }
    }

    // A segment shows something else for a while: what the last one of several wants.
    void lend(int segment, const shown_meanwhile* borrower, const segment_source& source) {
        std::lock_guard guard(lock);
        borrowers[size_t(segment)].push_back({borrower, source});
        update_soon();
    }
    void take_back(int segment, const shown_meanwhile* borrower) {
        std::lock_guard guard(lock);
        std::erase_if(borrowers[size_t(segment)],
                      [borrower](const auto& each) { return each.first == borrower; });
        update_soon();
    }

    bool knows_unit(std::string_view address) {
        std::lock_guard guard(lock);
        return std::ranges::any_of(sources, [address](const segment_source& source) {
            return equal_without_case(host_of(source), address);
        });
    }

    // For whoever needs pictures without a viewer
    void hold() {
        ++holders;
        update_soon();
    }
    void let_go() {
        --holders;
        update_soon();
    }

  private:
    bool is_watched() const { return screen_is_plugged() || vout_record_mask != 0 || holders > 0; }

    void take_connection(int index) {
        const int monitor = index / MAX_SEGMENTS, segment = index % MAX_SEGMENTS;
        const auto connection =
            dissect_connection(connections->get(index), commands->get(monitor), monitor, segment);
        const segment_source source = connection.value_or(segment_source());
        if (!connection) {
            log_printf(LOG_DEBUG, "VOUTPUT2: failed to dissect connection string for  (%d/%d)\n", monitor,
                       segment);
        }
        url_profile_set({"connections[" + std::to_string(index) + "]", std::string(host_of(source)),
                         source.user, passwords->get(index)});
        std::lock_guard guard(lock);
        sources[size_t(index)] = source;
    }

    // Until somebody has arranged the monitor himself, it shows the cameras that there are.
    void follow_cameras() {
        const mask64 before = followed.get(), now = safe_get_live_cam_mask();
        bool is_arranged = layouts[0] != layout_for(before.count());
        for (int place = 0; const std::string& connection : connections_for(before)) {
            is_arranged |= connections->get(place++) != connection;
        }
        if (is_arranged || now == before) {
            return;
        }
        for (int place = 0; const std::string& connection : connections_for(now)) {
            set_sysvar(("connections[" + std::to_string(place++) + "]").c_str(), connection.c_str());
        }
        set_sysvar("layouts[0]", std::to_string(layout_for(now.count())).c_str());
        set_sysvar("followed_cameras[0]", std::to_string(now.low).c_str());
        set_sysvar("followed_cameras[1]", std::to_string(now.high).c_str());
    }

    soon_task::duration update() {
        follow_cameras();
        running = is_watched();
        const showing now = what_to_show();
        std::vector<source_request> wanted;
        for (size_t segment = 0; segment < now.sources.size(); ++segment) {
            if (now.sources[segment].type != SOURCE_NONE) {
                add(wanted, now.sources[segment], segment);
            }
        }
        leave_segments(wanted);
        if (now.layout != shown_layout) {
            shown_layout = now.layout;
            monitor_set_layout(now.layout);
        }
        for (size_t segment = 0; segment < now.sources.size(); ++segment) {
            if (now.sources[segment].type == SOURCE_NONE) {
                display_jfif(int(segment), "notconn.jpg", NOTHING_DELAY);
            }
        }
        for (const source_request& each : wanted) {
            connect(each);
        }
        tell_live_camera(now.sources);
        return soon_task::DONE;
    }

    void tell_live_camera(const std::vector<segment_source>& shown) {
        const auto first = std::ranges::find(shown, SOURCE_LOCAL_LIVE, &segment_source::type);
        const camera_number camera(first == shown.end() ? 0 : first->camera);
        if (std::exchange(live_camera, camera) != camera) {
            monitor_live_camera.tell(camera);
        }
    }

    struct showing {
        const vout_layout* layout = nullptr;
        std::vector<segment_source> sources; // of its segments
    };

    showing what_to_show() {
        if (!running) {
            return {};
        }
        const mask64 alarmed = alarm_wishes(camera_wish::on_spot_monitor) & safe_get_live_cam_mask();
        if (!alarmed.empty()) {
            return show_cameras(alarmed);
        }
        const vout_layout* layout = voutconfig_get_layout(0, layouts[0]);
        std::lock_guard guard(lock);
        showing now{layout,
                    {sources.begin(), sources.begin() + ptrdiff_t(layout ? layout->segments.size() : 0)}};
        for (size_t segment = 0; segment < now.sources.size(); ++segment) {
            if (!borrowers[segment].empty()) {
                now.sources[segment] = borrowers[segment].back().second;
            }
        }
        return now;
    }

    static showing show_cameras(mask64 cameras) {
        showing now{voutconfig_get_layout(0, layout_for(cameras.count())), {}};
        now.sources.resize(now.layout ? now.layout->segments.size() : 0);
        auto segment = now.sources.begin();
        for (const int camera : cameras) {
            if (segment != now.sources.end()) {
                *segment++ = {SOURCE_LOCAL_LIVE, "", camera, ""};
            }
        }
        return now;
    }

    // Before others begin there: what came late would stay in their place.
    void leave_segments(const std::vector<source_request>& wanted) {
        const auto next_of = [&wanted](const source_request& request) {
            return std::ranges::find_if(
                wanted, [&request](const source_request& each) { return each.is_same_source(request); });
        };
        uint32_t left = 0;
        for (auto& [request, source] : connected) {
            const auto next = next_of(request);
            camera_segments kept{};
            if (next != wanted.end()) {
                std::ranges::transform(request.segments, next->segments, kept.begin(), std::bit_and());
            }
            source->set_segments(kept);
            left |= all_segments(request.segments) & ~all_segments(kept);
            if (next == wanted.end()) {
                end_alone(std::move(source));
            }
        }
        std::erase_if(connected, [](const auto& each) { return each.second == nullptr; });
        forget_jfif(left);
    }

    // Segments that show the same ask once, together for all their cameras. Those of this unit come alone.
    static void add(std::vector<source_request>& plans, const segment_source& source, size_t segment) {
        const uint32_t camera = mask64::only(source.camera).low;
        const bool is_live = source.type == SOURCE_LOCAL_LIVE;
        auto found = std::ranges::find_if(plans, [&](const source_request& plan) {
            return plan.type == source.type && plan.url == source.url && plan.user == source.user &&
                   (plan.cameras == 0) == (camera == 0) && (!is_live || plan.cameras == camera);
        });
        if (found == plans.end()) {
            found = plans.insert(found, {source.type, source.url, source.user});
        }
        found->mode = is_live ? get_cam_mode(camera_number(source.camera)) : 0;
        found->cameras |= camera;
        found->segments[size_t(source.camera)] |= 1u << segment;
    }

    void connect(const source_request& plan) {
        const auto found = std::ranges::find_if(
            connected, [&](const auto& each) { return each.first.is_same_source(plan); });
        if (found != connected.end()) {
            found->first.segments = plan.segments;
            found->second->set_segments(plan.segments);
            return;
        }
        connected.emplace_back(plan, make_source(plan));
    }

    static std::unique_ptr<picture_source> make_source(const source_request& request) {
        switch (request.type) {
        case SOURCE_LOCAL_LIVE:
            return make_live_source(request);
        case SOURCE_LOCAL_REPLAY:
            return make_recordings_source(request);
        default:
            return make_unit_source(request);
        }
    }

    std::mutex lock;
    std::array<segment_source, size_t(MAX_MONITORS) * MAX_SEGMENTS> sources;
    std::array<std::vector<std::pair<const shown_meanwhile*, segment_source>>, MAX_SEGMENTS> borrowers;
    soon_task task;
    std::atomic<bool> running = false;
    std::atomic<int> holders = 0;

    // Of the task alone
    std::vector<std::pair<source_request, std::unique_ptr<picture_source>>> connected;
    const vout_layout* shown_layout = nullptr;
    camera_number live_camera;
};

video_outputs& outputs = *new video_outputs;

bool is_layout(const std::string& number) {
    return voutconfig_get_layout(0, leading_number(number).value_or(-1)) != nullptr;
}

constexpr int UNITS = 50; // that somebody may name
sv_text<128, UNITS>& unit_addresses = *new sv_text<128, UNITS>;

// What pages and scripts keep here for themselves: other units, how they are grouped, what shows what
void create_page_variables() {
    constexpr int GROUPS = 20;
    static sv_text<40, UNITS> high, low, users, unit_passwords, names;
    static sv_text<40, GROUPS> group_names;
    static sv_text<20> pages_address;
    static sv_array<int32_t, UNITS> cameras;
    static sv_array<int32_t, GROUPS * 10> units_of_groups;
    static sv_array<int32_t, 168> displays;
    static std::atomic<int32_t> timeout, enabled;
    create_sysvars<SV_VIDOUT>({
        {"server_ip_str", unit_addresses},
        {"server_hi_str", high},
        {"server_lo_str", low},
        {"server_usr", users},
        {"server_pwd", unit_passwords, SV_NO_ECHO},
        {"server_str", names},
        {"system_str", group_names},
        {"mbpages_ip_str", pages_address},
        {"server_cams", cameras},
        {"system_servers", units_of_groups},
        {"camera_displays", displays},
        {"nsegments", sv_get([] { return 0u; })},
        {"decoder_timeout", timeout, 1000},
        {"vout_enable_mask", enabled, -1, SV_NO_STORE},
    });
}

} // namespace

notice<uint32_t, bool> monitor_key_pressed("key at the monitor");
notice<camera_number> monitor_live_camera("live camera of the monitor");

void init_voutput(int most_monitors) {
    monitors = std::min(most_monitors, MAX_MONITORS);
    if (most_monitors > MAX_MONITORS) {
        log_printf(LOG_DEBUG, "VOUTPUT2: Too many monitors (%d/%d)\n", most_monitors, MAX_MONITORS);
    }
    connections = new sv_text_list(LONGEST_CONNECTION, size_t(monitors) * MAX_SEGMENTS);
    passwords = new sv_text_list(LONGEST_PASSWORD, size_t(monitors) * MAX_SEGMENTS);
    commands = new sv_text_list(LONGEST_CONNECTION, size_t(monitors));
    for (int place = 0; const std::string& connection : connections_for(mask64::first(config.cameras))) {
        connections->set(connection, place++);
    }
    layouts[0] = layout_for(config.cameras);
    followed = mask64::first(config.cameras);
    create_sysvars<SV_VIDOUT>({
        {"connection_passwords", *passwords, SV_NO_ECHO},
        {"connections", *connections, sv_keeps{without_password}, SV_MAY_WAIT,
         [](int index) { outputs.connection_changed(index); }},
        {"commands", *commands, COMMAND, SV_MAY_WAIT, [](int monitor) { outputs.command_changed(monitor); }},
        {"layouts", sv_part(layouts, 0, monitors), sv_test{is_layout}, [] { outputs.update_later(); }},
        {"followed_cameras", followed},
        {"vout_record_mask", vout_record_mask, [] { outputs.update_soon(); }},
        {"ncodecs", sv_get([] { return uint32_t(monitors); })},
        {"monitor_socket", sv_get_text([] { return screen_socket(); }), SV_READ_ONLY | SV_NO_STORE},
    });
    create_page_variables();
    monitor_init();
}

void start_voutput() {
    voutconfig_activate();
    if (!voutconfig_get_layout(0, layouts[0])) { // saved with another mode
        layouts[0] = 0;
    }
    std::string problem;
    const screen_events events = {
        .plugged = [] { outputs.update_soon(); },
        .key = [](uint32_t key, bool down) { monitor_key_pressed.tell(key, down); },
        .log = [](const std::string& line) { log_printf(LOG_DEBUG, "DISPLAY: %s", line.c_str()); },
    };
    if (!monitor_start(events, problem)) {
        host_say(problem);
        return;
    }
    status_pictures_start();
    const vout_size size = monitor_size();
    osd_start(size.width, size.height);
    display_commands_init([](bool wanted) {
        if (wanted) {
            outputs.hold();
        } else {
            outputs.let_go();
        }
    });
    hdmi_start();
    outputs.start();
    camera_source_changed.listen([] { outputs.update_later(); });
    alarm_wishes_changed.listen([](camera_wish) { outputs.update_soon(); });
    timerfn_add_second_hook([](int32_t, uintptr_t) { outputs.check_watched(); }, 0);
}

bool voutput_knows_unit(std::string_view address) {
    for (int unit = 0; unit < UNITS; ++unit) {
        if (!address.empty() && equal_without_case(unit_addresses.get(unit), address)) {
            return true;
        }
    }
    return outputs.knows_unit(address);
}

shown_meanwhile::shown_meanwhile(int segment, const std::string& connection)
    : segment(segment < MAX_SEGMENTS ? segment : -1) {
    const auto shown = this->segment < 0 ? std::nullopt : dissect_connection(connection, "", 0, segment);
    if (shown) {
        outputs.lend(segment, this, *shown);
    }
}

shown_meanwhile::~shown_meanwhile() {
    if (segment >= 0) {
        outputs.take_back(segment, this);
    }
}
