#include "net/interfaces.h"

#include "os/log.h"

#include <mutex>

notice<const std::string&> interface_up("interface up");
notice<const std::string&> interface_down("interface down");

namespace {

std::mutex& lock = *new std::mutex;
std::vector<std::string>& connected = *new std::vector<std::string>; // in the order in which they came

} // namespace

void net_went_up(const std::string& interface) {
    log_printf(LOG_DEBUG, "NETMGR: %s went UP\n", interface.c_str());
    {
        std::lock_guard guard(lock);
        std::erase(connected, interface);
        connected.push_back(interface);
    }
    interface_up.tell(interface);
}

void net_went_down(const std::string& interface) {
    log_printf(LOG_DEBUG, "NETMGR: %s went DOWN\n", interface.c_str());
    {
        std::lock_guard guard(lock);
        std::erase(connected, interface);
    }
    interface_down.tell(interface);
}

void net_connect_handler_add(notice<const std::string&>::listener handler,
                             const std::source_location& where) {
    interface_up.listen(handler, where);
    std::unique_lock guard(lock);
    const std::vector<std::string> present = connected;
    guard.unlock();
    for (const std::string& interface : present) {
        handler(interface);
    }
}
