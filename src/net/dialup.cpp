#include "net/dialup.h"

#include "base/text.h"
#include "net/hostrd.h"
#include "net/netmgr.h"

bool net_is_ether(const std::string& profile) {
    return str_nicmp(profile, "ETHER", 5) == 0;
}

int net_ppp_dial(const std::string&) {
    return -1;
}

int net_ppp_hangup_profile(const std::string&) {
    return -1;
}

profile_line::profile_line(const std::string& profile) {
    if (net_is_ether(profile)) {
        up = net_device_ready("ethernet") == 1;
    } else if (net_ppp_dial(profile) == 0) {
        dialled = profile;
        up = true;
    }
}

profile_line::~profile_line() {
    if (!dialled.empty()) {
        net_ppp_hangup_profile(dialled);
    }
}

const connection_profile* hostrd_find_profile(const std::string&) {
    return nullptr;
}
