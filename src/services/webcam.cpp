#include "services/webcam.h"

#include "base/errors.h"
#include "base/files.h"
#include "base/format.h"
#include "base/ip4.h"
#include "base/text.h"
#include "hub/sysvar.h"
#include "net/ftpcli.h"
#include "net/netmgr.h"
#include "net/ping.h"
#include "net/socket.h"
#include "net/url.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/os.h"
#include "os/task.h"
#include "recording/stills.h"
#include "unit/eventlog.h"

#include <algorithm>
#include <chrono>
#include <string>
#include <utility>
#include <vector>

namespace {

using namespace std::chrono_literals;
using duration = soon_task::duration;

constexpr auto NETWORK_PAUSE = 1s;
constexpr auto NAME_PAUSE = 10s;
constexpr auto PING_PAUSE = 30s;
constexpr auto SETTING_PAUSE = 60s;

constexpr uint16_t FTP_PORT = 21;

constexpr int ENABLED = 1;
constexpr int KEEPS_CONNECTION = 1; // in webcam_options
constexpr int ALL_EACH_TIME = 2;

std::atomic<int32_t> enable;
sv_mask cameras;
std::atomic<int32_t> interval;
std::atomic<int32_t> resolution;
std::atomic<int32_t> options;
std::atomic<int32_t> no_ping;
sv_text<128> server;
sv_text<32> user;
sv_text<32> password;
sv_text<132> server_drive;
sv_text<132> folder;
sv_text<32> file_base;
sv_text<128> state_text;

const char* resolution_text() {
    return resolution == 0 ? "LO" : resolution == 1 ? "MED" : "HI";
}

class picture_upload {
  public:
    void start();
    void settings_changed();

  private:
    duration cycle();
    duration locate(); // 0 once the server is known
    bool connect();
    bool go_to_folder();
    bool upload(int camera);
    void disconnect();
    duration failed(const std::string& reason, duration pause);
    void tell(const std::string& state, bool good);
    void show(const std::string& state);

    soon_task task;
    std::atomic<bool> changed = false;
    uint32_t address = 0; // 0: not known yet
    ftpcli_conn conn;
    int last_camera = 0;
    bool works = true; // as far as the log has heard
};

void picture_upload::start() {
    log_printf(LOG_DEBUG, "WEBCAM: launch WEBCAM download manager\n");
    task.start("WEBCAM", [this] { return cycle(); });
    task.run_soon();
}

void picture_upload::settings_changed() {
    changed = true;
    task.run_soon();
}

void picture_upload::disconnect() {
    ftpcli_quit(conn);
}

void picture_upload::show(const std::string& state) {
    if (state_text.get() != state) {
        state_text.set(state);
        sysvar_changed("webcam_state");
    }
}

// The page shows each state; the log hears when it stops to work, and when it works again.
void picture_upload::tell(const std::string& state, bool good) {
    log_printf(LOG_DEBUG, "WEBCAM: %s\n", state.c_str());
    show(state);
    if (std::exchange(works, good) != good) {
        errlog_printf("Picture upload to %s: %s", server.get().c_str(), good ? "works again" : state.c_str());
    }
}

duration picture_upload::failed(const std::string& reason, duration pause) {
    tell(reason, false);
    disconnect();
    address = 0;
    return pause;
}

duration picture_upload::locate() {
    const std::string typed = server.get();
    if (typed.empty() || typed == "0.0.0.0") {
        return failed("FTP server not specified", SETTING_PAUSE);
    }
    std::string name;
    uint16_t port = 0;
    uint32_t found = 0;
    if (!url_split_host(typed, name, port) || net_resolve(name.c_str(), found) != resolve_status::found) {
        return failed("Couldn't resolve " + typed, NAME_PAUSE);
    }
    conn.port = port ? port : FTP_PORT;
    const int second = OS_TICKS_PER_SECOND();
    const std::string dotted = ip4_text(found);
    if (!no_ping && ping_remote(dotted.c_str(), 4, 0, 2 * second, nullptr, false) == 0) {
        return failed("No echo from " + name, PING_PAUSE);
    }
    log_printf(LOG_DEBUG, "WEBCAM: FTP server located\n");
    address = found;
    return 0s;
}

bool picture_upload::go_to_folder() {
    const std::string drive = server_drive.get();
    const std::string path = folder.get();
    return (drive.empty() || ftpcli_cwd(conn, drive) == 0) &&
           (path.empty() || ftpcli_cwd(conn, path) == 0 || ftpcli_mktree(conn, path) == 0);
}

bool picture_upload::connect() {
    log_printf(LOG_DEBUG, "WEBCAM: Connect to ftp server.\r\n");
    if (const int result = ftpcli_connect(conn, address, user.get(), password.get()); result != 0) {
        tell(result == FTPCLI_NO_SERVER ? "The server doesn't answer" : "The server refuses the log-in",
             false);
        return false;
    }
    if (ftpcli_type(conn, "I") != 0 || !go_to_folder()) {
        tell("The server refuses the folder", false);
        return false;
    }
    return true;
}

bool picture_upload::upload(int camera) {
    const std::string name = file_base.get() + strprintf("%02d.jpg", camera);
    const std::string path = "/datadrive/" + name;
    if (record_alarm_pic(camera, path, resolution_text()) != 0) {
        log_printf(LOG_DEBUG, "WEBCAM: no picture of camera %d\n", camera);
        return true; // the others may have one
    }
    int64_t count = -1;
    const int file = sys::open(path.c_str(), sys::open_read);
    if (file >= 0) {
        count = ftpcli_xfer(conn, name, true,
                            [&](char* buffer, size_t size) { return sys::read(file, buffer, size); });
        sys::close(file);
    }
    sys::unlink(path.c_str());
    log_printf(LOG_DEBUG, "WEBCAM: transferred %s, %lld bytes\n", name.c_str(),
               static_cast<long long>(count));
    return count > 0;
}

// Those of this cycle, from the one after the last on.
std::vector<int> next_cameras(mask64 wanted, int last) {
    std::vector<int> order;
    for (const int camera : wanted) {
        order.push_back(camera);
    }
    std::ranges::rotate(order, std::ranges::upper_bound(order, last));
    if (!(options & ALL_EACH_TIME)) {
        order.resize(1);
    }
    return order;
}

duration picture_upload::cycle() {
    const auto start = os_clock::now();
    if (changed.exchange(false)) {
        disconnect();
        address = 0;
    }
    const mask64 wanted = cameras.get();
    if (!(enable & ENABLED) || wanted.empty()) {
        disconnect();
        works = true;
        show("");
        return soon_task::DONE;
    }
    if (net_device_ready("ethernet") != 1) {
        return NETWORK_PAUSE;
    }
    if (const duration pause = address == 0 ? locate() : 0s; pause > 0s) {
        return pause;
    }
    const duration period = std::chrono::seconds(interval);
    if (!OS_SOCK_IS_CONNECTED(conn.socket)) { // servers end connections that are silent for long
        disconnect();
        if (!connect()) {
            disconnect();
            address = 0;
            return period;
        }
    }
    for (const int camera : next_cameras(wanted, last_camera)) {
        if (!upload(camera)) {
            return failed("The server has not taken a picture", period);
        }
        last_camera = camera;
    }
    tell("Works", true);
    if (!(options & KEEPS_CONNECTION)) {
        disconnect();
    }
    return std::max(std::chrono::duration_cast<duration>(start + period - os_clock::now()), duration(0));
}

// Never destroyed: its task runs until the process ends.
picture_upload& uploader() {
    static picture_upload& instance = *new picture_upload;
    return instance;
}

void settings_changed() {
    uploader().settings_changed();
}

const sv_test is_file_name = {
    [](const std::string& text) { return text.find_first_of("/\\:*?\"<>|") == text.npos; }};

} // namespace

void webcam_init() {
    create_sysvars<SV_NETWORK>({
        {"webcam_enable", enable, 0, settings_changed},
        {"webcam_mask", cameras, settings_changed},
        {"webcam_interval", interval, 10, sv_within(1, 86400), settings_changed},
        {"webcam_resolution", resolution, 2, settings_changed},
        {"webcam_options", options, 0, settings_changed},
        {"webcam_server", server, settings_changed},
        {"webcam_username", user, settings_changed},
        {"webcam_password", password, SV_NO_ECHO, settings_changed},
        {"webcam_srv_drive", server_drive, settings_changed},
        {"webcam_dir", folder, settings_changed},
        {"webcam_file", file_base, is_file_name, settings_changed},
        {"webcam_no_ping", no_ping, 0, settings_changed},
        {"webcam_state", state_text, SV_NO_STORE | SV_READ_ONLY},
    });
}

void webcam_start() {
    uploader().start();
}
