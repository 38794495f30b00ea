#include "display/voutput.h"

#include "board/hostfile.h"
#include "board/screen.h"
#include "display/connectionstring.h"
#include "display/monitor.h"
#include "display/monitorrecorder.h"
#include "display/sources.h"
#include "display/statuspictures.h"
#include "display/voutconfig.h"
#include "hub/config.h"
#include "hub/sysvar.h"
#include "net/url.h"
#include "os/log.h"
#include "os/task.h"
#include "os/timerfn.h"
#include "video/cameras.h"

#include <algorithm>
#include <array>
#include <memory>
#include <mutex>
#include <vector>

namespace {

using namespace std::chrono_literals;

constexpr size_t LONGEST_CONNECTION = 1024;
constexpr auto COLLECT = 100ms; // changes that come together are one
constexpr int NOTHING_DELAY = 1000;
constexpr const char* COMMAND = "zq_display_pic.cgi?";

int monitors = 0;
sv_text_list* connections = nullptr;
sv_text_list* commands = nullptr;
sv_array<int32_t, MAX_MONITORS> layouts;

class video_outputs {
  public:
    void start() {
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
        if (!connection) {
            log_printf(LOG_DEBUG, "VOUTPUT2: failed to dissect connection string for  (%d/%d)\n", monitor,
                       segment);
        }
        if (connection && connection->login) {
            const source_login& login = *connection->login;
            url_profile_add({login.host, login.host, login.user, login.password});
        }
        std::lock_guard guard(lock);
        sources[size_t(index)] = connection ? connection->source : segment_source();
    }

    soon_task::duration update() {
        running = is_watched();
        const vout_layout* layout = running ? voutconfig_get_layout(0, layouts[0]) : nullptr;
        const std::vector<source_request> wanted = plan(layout);
        for (auto& [now, source] : connected) {
            if (std::ranges::none_of(wanted,
                                     [&](const source_request& each) { return each.is_same_source(now); })) {
                source->stop();
            }
        }
        std::erase_if(connected, [&](const auto& each) {
            return std::ranges::none_of(
                wanted, [&](const source_request& plan) { return plan.is_same_source(each.first); });
        });
        if (layout != shown_layout) {
            shown_layout = layout;
            monitor_set_layout(layout);
        }
        tell_unconnected(layout);
        for (const source_request& each : wanted) {
            connect(each);
        }
        return soon_task::DONE;
    }

    std::vector<source_request> plan(const vout_layout* layout) {
        std::vector<source_request> plans;
        std::lock_guard guard(lock);
        for (size_t segment = 0; layout && segment < layout->segments.size(); ++segment) {
            const segment_source& source = sources[segment];
            if (source.type != SOURCE_NONE) {
                add(plans, source, segment);
            }
        }
        return plans;
    }

    // Segments that show the same ask once, together for all their cameras. Those of this unit come alone.
    static void add(std::vector<source_request>& plans, const segment_source& source, size_t segment) {
        const uint32_t camera = mask64::only(source.camera).low;
        const bool is_live = source.type == SOURCE_LOCAL_LIVE;
        auto found = std::ranges::find_if(plans, [&](const source_request& plan) {
            return plan.type == source.type && plan.url == source.url &&
                   (plan.cameras == 0) == (camera == 0) && (!is_live || plan.cameras == camera);
        });
        if (found == plans.end()) {
            found = plans.insert(found, {source.type, source.url});
        }
        found->mode = is_live ? get_cam_mode(source.camera) : 0;
        found->cameras |= camera;
        found->segments[size_t(source.camera)] |= 1u << segment;
    }

    void connect(const source_request& plan) {
        const auto found = std::ranges::find_if(
            connected, [&](const auto& each) { return each.first.is_same_source(plan); });
        if (found != connected.end()) {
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

    void tell_unconnected(const vout_layout* layout) {
        std::lock_guard guard(lock);
        for (size_t segment = 0; layout && segment < layout->segments.size(); ++segment) {
            if (sources[segment].type == SOURCE_NONE) {
                display_jfif(int(segment), "notconn.jpg", NOTHING_DELAY);
            }
        }
    }

    std::mutex lock;
    std::array<segment_source, size_t(MAX_MONITORS) * MAX_SEGMENTS> sources;
    soon_task task;
    std::atomic<bool> running = false;
    std::atomic<int> holders = 0;

    // Of the task alone
    std::vector<std::pair<source_request, std::unique_ptr<picture_source>>> connected;
    const vout_layout* shown_layout = nullptr;
};

video_outputs& outputs = *new video_outputs;

// The smallest layout of "HD Default" that has room for so many cameras
int32_t layout_for(int cameras) {
    return cameras <= 1 ? 0 : cameras <= 4 ? 1 : cameras <= 9 ? 6 : 3;
}

} // namespace

void init_voutput(int most_monitors) {
    monitors = std::min(most_monitors, MAX_MONITORS);
    if (most_monitors > MAX_MONITORS) {
        log_printf(LOG_DEBUG, "VOUTPUT2: Too many monitors (%d/%d)\n", most_monitors, MAX_MONITORS);
    }
    connections = new sv_text_list(LONGEST_CONNECTION, size_t(monitors) * MAX_SEGMENTS);
    commands = new sv_text_list(LONGEST_CONNECTION, size_t(monitors));
    for (int camera = 1; camera <= std::min(config.cameras, MAX_LAYOUT_SEGMENTS); ++camera) {
        connections->set("localhost/imgtext.cgi?cam=" + std::to_string(camera), camera - 1);
    }
    layouts[0] = layout_for(config.cameras);
    create_sysvars<SV_VIDOUT>({
        {"connections", *connections, SV_MAY_WAIT, [](int index) { outputs.connection_changed(index); }},
        {"commands", *commands, COMMAND, SV_MAY_WAIT, [](int monitor) { outputs.command_changed(monitor); }},
        {"layouts", sv_part(layouts, 0, monitors), sv_within(0, INT32_MAX), [] { outputs.update_later(); }},
        {"vout_record_mask", vout_record_mask, [] { outputs.update_soon(); }},
        {"ncodecs", sv_get([] { return uint32_t(monitors); })},
    });
    monitor_init();
}

void start_voutput() {
    voutconfig_activate();
    std::string problem;
    const screen_events events = {
        .plugged = [] { outputs.update_soon(); },
        .key = [](uint32_t, bool) {},
        .log = [](const std::string& line) { log_printf(LOG_DEBUG, "DISPLAY: %s", line.c_str()); },
    };
    if (!monitor_start(events, problem)) {
        host_say(problem);
        return;
    }
    status_pictures_start();
    outputs.start();
    camera_source_changed.listen([] { outputs.update_later(); });
    timerfn_add_second_hook([](int32_t, uintptr_t) { outputs.check_watched(); }, 0);
}
