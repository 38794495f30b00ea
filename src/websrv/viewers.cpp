#include "websrv/viewers.h"

#include "net/socket.h"

#include <algorithm>
#include <map>
#include <utility>

viewer_room& picture_viewers = *new viewer_room(MOST_VIEWERS);

// Ends the latest ones of whoever has most, while that is more than the newcomer would have. False when it
// gives too little: then nobody is ended.
bool viewer_room::make_room(const web_client& newcomer, size_t size) {
    const auto owner = [](const viewer& each) { return std::pair(each.address, each.user); };
    std::map<std::pair<uint32_t, std::string>, size_t> taken;
    size_t all = size;
    for (const viewer& each : viewers) {
        taken[owner(each)] += each.size;
        all += each.size;
    }
    const size_t wanted = taken[{newcomer.address, newcomer.user}] + size;
    std::vector<viewer> staying = viewers;
    std::vector<int> ended;
    while (all > places) {
        const auto most = std::ranges::max_element(taken, {}, [](const auto& entry) { return entry.second; });
        if (wanted >= most->second) {
            return false;
        }
        const auto last = std::find_if(staying.rbegin(), staying.rend(),
                                       [&](const viewer& each) { return owner(each) == most->first; });
        all -= last->size;
        most->second -= last->size;
        ended.push_back(last->socket);
        staying.erase(std::next(last).base());
    }
    std::ranges::for_each(ended, socket_shutdown);
    viewers = std::move(staying);
    return true;
}

viewer_place::viewer_place(const web_answer& to, viewer_room& room, size_t size)
    : room(room), socket(to.socket) {
    const web_client& client = to.client();
    std::lock_guard guard(room.lock);
    taken = room.make_room(client, size);
    if (taken) {
        room.viewers.push_back({socket, client.address, client.user, size});
    }
}

viewer_place::~viewer_place() {
    std::lock_guard guard(room.lock);
    std::erase_if(room.viewers, [this](const viewer_room::viewer& each) { return each.socket == socket; });
}
