#include "board/screen.h"

#include "board/control.h"
#include "board/kernel.h"
#include "board/localsocket.h"
#include "board/options.h"
#include "board/viewerguard.h"

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <poll.h>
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
constexpr int PATIENCE_MS = 120000; // with a viewer that doesn't read: its network may come back

enum plug_state { PLUG_AUTO, PLUG_IN, PLUG_OUT };

screen_events& events = *new screen_events;
std::function<void(bool)>& cable = *new std::function<void(bool)>;
std::string& desktop_name = *new std::string;
std::vector<uint32_t>& pixels = *new std::vector<uint32_t>;
rfbScreenInfo* server = nullptr;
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

// The changes of the last moment together, if the viewer wants any
void send_changes(rfbClientRec* viewer) {
    LOCK(viewer->updateMutex);
    const bool wanted = !sraRgnEmpty(viewer->requestedRegion) && FB_UPDATE_PENDING(viewer);
    UNLOCK(viewer->updateMutex);
    if (!wanted) {
        return;
    }
    std::this_thread::sleep_for(COLLECT);
    LOCK(viewer->updateMutex);
    const sraRegionPtr changed = sraRgnCreateRgn(viewer->modifiedRegion);
    UNLOCK(viewer->updateMutex);
    rfbSendFramebufferUpdate(viewer, changed);
    sraRgnDestroy(changed);
}

// In place of the library's two threads for each viewer: there a viewer who changes the format of his pixels
// while they are being sent has them written behind their memory.
void serve(rfbClientRec* viewer) {
    while (viewer->sock >= 0) {
        pollfd entry{viewer->sock, POLLIN, 0};
        if (poll(&entry, 1, 0) > 0) { // all of them, before one answer
            rfbProcessClientMessage(viewer);
        } else {
            send_changes(viewer);
            poll(&entry, 1, int(COLLECT.count()));
        }
    }
    rfbClientConnectionGone(viewer);
}

// The library forgets a listener that isn't its own, and it aborts where it gets a high descriptor.
[[noreturn]] void accept_viewers(int listener) {
    constexpr int HIGHEST = FD_SETSIZE - 100; // it opens more for each viewer
    for (;;) {
        const int connection = viewer_guard(local_socket_accept(listener), server->width, server->height);
        if (connection < 0 || connection > HIGHEST) {
            log_line("No room for a viewer: too many other connections\n");
            close(connection);
            continue;
        }
        if (rfbClientRec* const viewer = rfbNewClient(server, connection)) {
            if (!kernel::thread_start("viewer", [viewer] { serve(viewer); })) {
                rfbClientConnectionGone(viewer);
            }
        }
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
    server->frameBuffer = reinterpret_cast<char*>(pixels.data());
    server->serverFormat.redShift = 16;
    server->serverFormat.greenShift = 8;
    server->serverFormat.blueShift = 0;
    server->desktopName = desktop_name.c_str();
    server->port = server->ipv6port = 0; // a web page could look through a port
    server->alwaysShared = TRUE;
    server->cursor = nullptr;
    server->maxClientWait = PATIENCE_MS;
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
    for (int line = 0; line < area.height; ++line) {
        std::memcpy(&pixels[size_t(area.y + line) * width + size_t(area.x)], from + ptrdiff_t(line) * pitch,
                    size_t(area.width) * sizeof *from);
    }
    rfbMarkRectAsModified(server, area.x, area.y, area.x + area.width, area.y + area.height);
}
