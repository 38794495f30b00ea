#include "websrv/viewers.h"

#include "net/socket.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

namespace {

struct viewer {
    int socket;
    uint32_t address;
};

std::mutex lock;
std::vector<viewer>& viewers = *new std::vector<viewer>; // the latest last

// Ends the latest one of the address that has most, unless the newcomer's has as many.
bool make_room(uint32_t newcomer) {
    std::map<uint32_t, int> count;
    for (const viewer& each : viewers) {
        ++count[each.address];
    }
    const auto most = std::ranges::max_element(count, {}, [](const auto& entry) { return entry.second; });
    if (most == count.end() || count[newcomer] + 1 >= most->second) {
        return false;
    }
    const auto last = std::find_if(viewers.rbegin(), viewers.rend(),
                                   [&](const viewer& each) { return each.address == most->first; });
    socket_shutdown(last->socket);
    viewers.erase(std::next(last).base());
    return true;
}

} // namespace

viewer_place::viewer_place(int connected, uint32_t address) : socket(connected) {
    std::lock_guard guard(lock);
    taken = viewers.size() < MOST_VIEWERS || make_room(address);
    if (taken) {
        viewers.push_back({socket, address});
    }
}

viewer_place::~viewer_place() {
    std::lock_guard guard(lock);
    std::erase_if(viewers, [this](const viewer& each) { return each.socket == socket; });
}
