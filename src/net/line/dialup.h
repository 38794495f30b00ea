#pragma once

// Lines that connection profiles describe, dialled or dialled into: the links "ppp0" to "ppp2", each on a
// serial port, which the settings call "PPP_Link1" to "PPP_Link3". The profile "ETHER" is the network that is
// always there. Calls return 0, or -1 after they have logged why.

#include "os/notice.h"

#include <cstdint>
#include <functional>
#include <string>

void dialup_init(); // modems, settings and the commands DIAL and HANGUP

// Links, for the start of the network. From net_ppp_start() on a link's task sets up its modem, answers and
// dials. The device is "/tool/com2", the modem a code of net/line/modems.h, "DIRECT" for a cable, or empty
// for any that answers. Who dials in is given the remote address, and the unit's name of that moment.
int net_ppp_add(const std::string& link, const std::string& device, int baud, const std::string& modem);
int net_ppp_addrs_set(const std::string& link, uint32_t local, uint32_t remote);
int net_ppp_start(const std::string& link, std::function<std::string()> unit_name);

extern notice<const std::string&, bool> line_changed; // its link, and whether it is connected now

int net_ppp_ready(const std::string& link); // 1 while it is connected, 0 when not, -1 without such a link
std::string net_ppp_connected();            // the first link that is; empty: none
void net_ppp_route_add(const std::string& link); // to the network behind the profile in use, once connected

// "ETHER", or the profile in use on a link that is connected
std::string net_active_profile_get(const std::string& name);

bool net_is_ether(const std::string& profile); // its name begins so, whatever the case

int net_ppp_dial(const std::string& profile); // 0 once connected, -1 when that failed
int net_ppp_hangup(const std::string& link);
int net_ppp_hangup_profile(const std::string& profile);

// For scripts: one more command for the link's modem when it is set up again. That happens at once, but for a
// link that is connected and not to be hung up.
int net_mdm_control(const std::string& link, const std::string& command, bool hang_up);
