#include "board/screen.h"

#include "board/control.h"
#include "board/kernel.h"
#include "board/localsocket.h"
#include "board/options.h"
#include "board/viewerguard.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <memory>
#include <mutex>
#include <poll.h>
#include <set>
#include <sys/select.h>
#include <thread>
#include <unistd.h>
#include <vector>

#include <rfb/rfb.h>
extern "C" {
#include <rfb/rfbregion.h>
}

using namespace std::chrono_literals;

namespace {

constexpr const char* SOCKET_NAME = "monitor.sock";
constexpr auto LINGER = 10s; // after the last viewer has left
constexpr auto COLLECT = 10ms;
constexpr size_t MOST_VIEWERS = 32;
constexpr auto SILENCE = 5s; // of a viewer who makes room for another one

enum plug_state { PLUG_AUTO, PLUG_IN, PLUG_OUT };

screen_events& events = *new screen_events;
std::function<void(bool)>& cable = *new std::function<void(bool)>;
std::string& desktop_name = *new std::string;
rfbScreenInfo* server = nullptr; // what all viewers' screens have in common

class viewer_screen;
std::mutex lock; // guards what follows
std::vector<uint32_t>& pixels = *new std::vector<uint32_t>;
std::set<viewer_screen*>& screens = *new std::set<viewer_screen*>;

std::atomic<plug_state> plug = PLUG_AUTO;
std::atomic<int> viewers = 0;
std::atomic<kernel::clock::time_point> last_left{kernel::clock::time_point::min()};

__attribute__((format(printf, 1, 2))) void log_line(const char* format, ...) {
    char line[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    events.log(line);
}

void viewer_left(rfbClientRec*) {
    last_left = kernel::clock::now();
    --viewers;
}

rfbNewClientAction viewer_came(rfbClientRec* viewer) {
    viewer->clientGoneHook = viewer_left;
    ++viewers;
    events.plugged();
    return RFB_CLIENT_ACCEPT;
}

// Each viewer has a screen of his own, which changes only between two pictures that he is sent: he never sees
// two moments in one, and nobody waits for a slow one.
class viewer_screen {
  public:
    explicit viewer_screen(guarded_connection connection) : screen(*server), guarded(std::move(connection)) {
        INIT_MUTEX(screen.cursorMutex); // which can't be copied
        screen.frameBuffer = reinterpret_cast<char*>(own.get());
        viewer = rfbNewClient(&screen, guarded.library);
        std::lock_guard guard(lock);
        screens.insert(this);
    }
    ~viewer_screen() {
        {
            std::lock_guard guard(lock);
            screens.erase(this);
        }
        if (viewer) {
            rfbClientConnectionGone(viewer);
        }
        sraRgnDestroy(changed);
    }
    viewer_screen(const viewer_screen&) = delete;
    viewer_screen& operator=(const viewer_screen&) = delete;

    // In place of the library's two threads for each viewer: there a viewer who changes the format of his
    // pixels while they are being sent has them written behind their memory.
    void serve() {
        while (viewer && viewer->sock >= 0) {
            last_sign = kernel::clock::now();
            pollfd entry{viewer->sock, POLLIN, 0};
            const bool wants_picture = !sraRgnEmpty(viewer->requestedRegion);
            if (poll(&entry, 1, wants_picture ? 0 : -1) > 0) { // all of them, before one answer
                rfbProcessClientMessage(viewer);
            } else {
                send_changes();
                poll(&entry, 1, int(COLLECT.count()));
            }
        }
    }

    // He who has neither asked nor read for the longest time goes, if need be.
    static bool make_room() {
        std::lock_guard guard(lock);
        if (screens.size() < MOST_VIEWERS) {
            return true;
        }
        const auto silent = std::ranges::min_element(
            screens, {}, [](const viewer_screen* screen) { return screen->last_sign.load(); });
        if (kernel::clock::now() - (*silent)->last_sign.load() < SILENCE) {
            return false;
        }
        (*silent)->guarded.end();
        screens.erase(silent);
        return true;
    }

    void mark(sraRegionPtr area) { sraRgnOr(changed, area); } // under the lock

  private:
    // Those of the last moment together
    void send_changes() {
        std::unique_lock guard(lock);
        if (sraRgnEmpty(changed) && !FB_UPDATE_PENDING(viewer)) {
            return;
        }
        guard.unlock();
        std::this_thread::sleep_for(COLLECT);
        guard.lock();
        sraRgnOr(viewer->modifiedRegion, changed);
        for (sraRect area; sraRgnPopRect(changed, &area, 0);) {
            for (int line = area.y1; line < area.y2; ++line) {
                const size_t at = size_t(line) * size_t(screen.width) + size_t(area.x1);
                std::copy_n(&pixels[at], area.x2 - area.x1, &own[at]);
            }
        }
        guard.unlock();
        rfbSendFramebufferUpdate(viewer, viewer->modifiedRegion);
    }

    rfbScreenInfo screen;
    const std::unique_ptr<uint32_t[]> own = std::make_unique_for_overwrite<uint32_t[]>(pixels.size());
    sraRegionPtr changed = sraRgnCreateRect(0, 0, server->width, server->height); // since his last picture
    const guarded_connection guarded;
    rfbClientRec* viewer = nullptr;
    std::atomic<kernel::clock::time_point> last_sign{kernel::clock::now()};
};

// The library forgets a listener that isn't its own, and it aborts where it gets a high descriptor.
[[noreturn]] void accept_viewers(int listener) {
    constexpr int HIGHEST = FD_SETSIZE - 100; // it opens more for each viewer
    for (;;) {
        const int connection = local_socket_accept(listener);
        if (!viewer_screen::make_room()) {
            log_line("No room for a viewer: too many others\n");
            close(connection);
            continue;
        }
        const guarded_connection guarded = viewer_guard(connection, server->width, server->height);
        if (guarded.library < 0 || guarded.library > HIGHEST) {
            log_line("No room for a viewer: too many other connections\n");
            close(guarded.library);
            continue;
        }
        const auto screen = std::make_shared<viewer_screen>(guarded);
        kernel::thread_start("viewer", [screen] { screen->serve(); });
    }
}

std::string steer(const std::vector<std::string>& words) {
    if (words.size() == 1) {
        return std::string(screen_is_plugged() ? "plugged in, " : "not plugged in, ") +
               std::to_string(viewers) + " viewers";
    }
    if (words.size() != 2 || (words[1] != "plug" && words[1] != "unplug" && words[1] != "auto")) {
        return "";
    }
    plug = words[1] == "plug" ? PLUG_IN : words[1] == "unplug" ? PLUG_OUT : PLUG_AUTO;
    events.plugged();
    return "ok";
}

} // namespace

bool screen_start(const std::string& name, int width, int height, screen_events hear, std::string& problem) {
    events = std::move(hear);
    desktop_name = name;
    pixels.assign(size_t(width) * size_t(height), 0);
    rfbLog = rfbErr = log_line;
    const int listener = local_socket_listen(SOCKET_NAME, 0660);
    if (listener < 0) {
        problem = "Can't listen on " + screen_socket() + ": " + strerror(errno) + ".";
        return false;
    }
    server = rfbGetScreen(nullptr, nullptr, width, height, 8, 3, 4);
    server->serverFormat.redShift = 16;
    server->serverFormat.greenShift = 8;
    server->serverFormat.blueShift = 0;
    server->desktopName = desktop_name.c_str();
    server->port = server->ipv6port = 0; // a web page could look through a port
    server->alwaysShared = TRUE;
    server->cursor = nullptr;
    server->maxClientWait = VIEWER_PATIENCE * 1000;
    server->newClientHook = viewer_came;
    server->ptrAddEvent = [](int, int, int, rfbClientRec*) {};
    server->kbdAddEvent = [](rfbBool down, rfbKeySym key, rfbClientRec*) { events.key(key, down); };
    rfbInitServer(server);
    kernel::thread_start("viewers", [=] { accept_viewers(listener); });
    control_add("monitor [plug|unplug|auto]", steer);
    return true;
}

std::string screen_socket() {
    return options.data + "/" + SOCKET_NAME;
}

bool screen_is_plugged() {
    const bool plugged =
        plug == PLUG_IN ||
        (plug == PLUG_AUTO && (viewers > 0 || kernel::clock::now() < last_left.load() + LINGER));
    static std::atomic<bool> before = false;
    if (before.exchange(plugged) != plugged && cable) {
        cable(plugged);
    }
    return plugged;
}

void screen_connect(std::function<void(bool)> connected) {
    cable = std::move(connected);
}

void screen_show(const screen_area& area, const uint32_t* from, int pitch) {
    const auto width = size_t(server->width);
    const sraRegionPtr changed = sraRgnCreateRect(area.x, area.y, area.x + area.width, area.y + area.height);
    {
        std::lock_guard guard(lock);
        for (int line = 0; line < area.height; ++line) {
            std::copy_n(from + ptrdiff_t(line) * pitch, area.width,
                        &pixels[size_t(area.y + line) * width + size_t(area.x)]);
        }
        for (viewer_screen* const screen : screens) {
            screen->mark(changed);
        }
    }
    sraRgnDestroy(changed);
}
