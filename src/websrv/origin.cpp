#include "websrv/origin.h"

#include "base/ip4.h"
#include "base/text.h"
#include "net/netmgr.h"

#include <algorithm>

namespace {

// Of an address or an origin: "http://unit:8080/page" has "unit:8080"
std::string_view host_of(std::string_view address) {
    const size_t begin = address.find("://");
    return begin == std::string_view::npos
               ? ""
               : address.substr(begin + 3, address.find('/', begin + 3) - begin - 3);
}

bool is_browser(const http_request& request) {
    return request.user_agent.starts_with("Mozilla/");
}

// What the browser says of the page that asks: the unit's, another one, or nothing.
enum class page { own, foreign, untold };

page asking_page(const http_request& request) {
    if (!request.fetch_site.empty() && request.fetch_site != "same-origin" && request.fetch_site != "none") {
        return page::foreign;
    }
    bool told = request.fetch_site == "same-origin";
    for (const std::string* address : {&request.origin, &request.referer}) {
        if (!address->empty() && !equal_without_case(host_of(*address), request.host)) {
            return page::foreign;
        }
        told |= !address->empty();
    }
    return told ? page::own : page::untold;
}

// Nobody outside can have these domains, and so lead the name here.
bool is_private_domain(std::string_view domain) {
    static constexpr std::string_view domains[] = {"", ".local", ".lan", ".home", ".internal", ".home.arpa"};
    return std::ranges::find(domains, domain) != std::end(domains);
}

std::string first_label(std::string_view name) {
    return str_copy_lower(name.substr(0, name.find('.')));
}

} // namespace

const char* foreign_request(const http_request& request, cgi_effect effect) {
    if (effect == cgi_effect::shows) {
        return nullptr;
    }
    const page asking = asking_page(request);
    if (asking == page::foreign) {
        return "A page of another site asks for this. Use the unit's own pages.";
    }
    // Only an address that somebody has opened himself asks for a page without saying from where. He may have
    // it from a mail.
    const bool is_page =
        request.fetch_site == "none" || request.accept.find("text/html") != std::string::npos;
    const bool opened = effect == cgi_effect::reads && is_page;
    if (asking == page::untold && is_browser(request) && !opened) {
        return "The browser doesn't say which page asks for this. Use the unit's own pages.";
    }
    return nullptr;
}

bool asked_by_own_name(const http_request& request) {
    const std::string_view host = request.host;
    const std::string name = str_copy_lower(host.substr(0, host.rfind(':')));
    const std::string label = first_label(name);
    return host.empty() || host.starts_with('[') || ip4_address(name) || name == "localhost" ||
           ((label == first_label(net_host_name_get()) || label == first_label(net_system_name_get())) &&
            is_private_domain(std::string_view(name).substr(label.size())));
}
