#pragma once

// Being found by name and by browsing, with multicast DNS: the unit announces its address, its pages and its
// video where its web server listens. Two units of one name get different ones by themselves.

#include <functional>
#include <memory>
#include <string>

void mdns_start();

// Services of others, such as "_http._tcp" in "local.", until the returned handle is gone.
struct mdns_service {
    bool added; // else it has gone
    std::string name;
    std::string type;
    std::string domain;
};
struct mdns_browse;
std::shared_ptr<mdns_browse> mdns_browse_start(const std::string& type, const std::string& domain,
                                               std::function<void(const mdns_service&)> found);
