#include "board/dhcpclient.h"

#include "board/hostfile.h"
#include "board/options.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <string_view>
#include <sys/stat.h>

using namespace std::string_literals;

namespace {

constexpr const char* PROGRAM = "/usr/sbin/udhcpc";
constexpr size_t LONGEST_NEWS = 65536;

// Each text ends with a zero, and an empty one ends the news.
constexpr const char* TELL = "#!/bin/sh\nprintf 'event=%s\\0' \"$1\"\nenv -0\nprintf '\\0'\n";

constexpr std::string_view BEGIN = "event=";

} // namespace

std::string dhcp_news::option(const std::string& name) const {
    const auto found = options.find(name);
    return found == options.end() ? "" : found->second;
}

bool dhcp_client::start(const std::string& interface, const std::string& host_name, std::string& problem) {
    const std::string script = options.data + "/dhcp-event";
    if (!host_replace(script, TELL) || chmod(script.c_str(), 0700) != 0) {
        problem = host_problem();
        return false;
    }
    received.clear();
    program_order order;
    order.words = {PROGRAM, "-f", "-i", interface, "-s", script, "-A", "10"};
    if (!host_name.empty()) {
        order.words.insert(order.words.end(), {"-x", "hostname:" + host_name});
    }
    order.prints = true;
    return program.start(order, problem);
}

void dhcp_client::ask_again() {
    program.signal(SIGUSR1);
}

std::optional<dhcp_news> dhcp_client::take() {
    const size_t end = received.find("\0\0"s);
    if (end == std::string::npos) {
        return std::nullopt;
    }
    const std::string text = received.substr(0, end + 1);
    received.erase(0, end + 2);
    dhcp_news news;
    for (size_t at = text.find(BEGIN); at < text.size();) { // the client's own words may stand before it
        const std::string line = text.c_str() + at;
        const size_t equals = std::min(line.find('='), line.size());
        const std::string value = line.substr(std::min(equals + 1, line.size()));
        (news.event.empty() ? news.event : news.options[line.substr(0, equals)]) = value;
        at += line.size() + 1;
    }
    return news;
}

std::optional<dhcp_news> dhcp_client::next(int timeout_ms) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(timeout_ms);
    for (;;) {
        if (auto news = take()) {
            return news;
        }
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        char buffer[4096];
        const ssize_t size = program.read(buffer, sizeof buffer, int(std::max<int64_t>(left.count(), 0)));
        if (size <= 0 || received.size() > LONGEST_NEWS) {
            received.resize(size > 0 ? 0 : received.size());
            return std::nullopt;
        }
        received.append(buffer, size_t(size));
    }
}
