#include "net/connection.h"

#include "base/text.h"
#include "net/line/connectionprofiles.h"
#include "net/netmgr.h"

#include <map>
#include <memory>
#include <mutex>

namespace {

// Those who use the line of a profile, by its name
struct shared_line {
    std::mutex lock; // held while the first of them dials
    int users = 0;
};

std::shared_ptr<shared_line> line_of(const std::string& profile) {
    static std::mutex lock;
    static std::map<std::string, std::shared_ptr<shared_line>, less_without_case> lines;
    std::lock_guard guard(lock);
    std::shared_ptr<shared_line>& line = lines[profile];
    if (!line) {
        line = std::make_shared<shared_line>();
    }
    return line;
}

} // namespace

profile_line::profile_line(const std::string& profile) {
    if (net_is_ether(profile)) {
        up = net_device_ready("ethernet") == 1;
        return;
    }
    const std::shared_ptr<shared_line> line = line_of(profile);
    std::lock_guard guard(line->lock);
    if (net_ppp_dial(profile) == 0) { // at once when somebody else uses it
        ++line->users;
        dialled = profile;
        up = true;
    }
}

profile_line::~profile_line() {
    if (dialled.empty()) {
        return;
    }
    const std::shared_ptr<shared_line> line = line_of(dialled);
    std::lock_guard guard(line->lock);
    const connection_profile& profile = *hostrd_find_profile(dialled); // whose port may be in other use now
    if (--line->users == 0 && net_active_profile_get(profile.port) == profile.station) {
        net_ppp_hangup(profile.port);
    }
}
