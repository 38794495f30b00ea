#include "drivers/systemboard.h"

#include "hub/sysvar.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/task.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>

using namespace std::chrono_literals;

namespace {

enum subsystem : uint8_t { LONG_WORK = 3, WATCHDOG = 4, SITE = 8 };
enum site_command : uint8_t { READ_DIALLER = 2, SET_DIALLER = 4, SET_AUXILIARY = 6 };

std::mutex requests; // one at a time

std::mutex lock;
std::condition_variable changed;
bool acknowledged = false;
bool answered = false;
std::vector<uint8_t> answer;
uint32_t inputs = 0;
uint32_t told_inputs = 0;

struct output_request {
    uint8_t command, output, on;
};
std::deque<output_request>& outputs = *new std::deque<output_request>;
soon_task& output_task = *new soon_task;

std::atomic<int32_t> watchdog_timeout;

bool wait_for(bool& event, std::chrono::milliseconds longest) {
    std::unique_lock guard(lock);
    return os_wait_for(changed, guard, longest, [&event] { return event; });
}

bool send(const system_board_packet& packet) {
    {
        std::lock_guard guard(lock);
        acknowledged = false;
    }
    system_board_take(packet);
    if (wait_for(acknowledged, 1s)) {
        return true;
    }
    log_printf(LOG_DEBUG, "E2IP_DRV: ERROR: timeout waiting for ACK, OS status %d\n", -1);
    return false;
}

bool send_all(const std::vector<system_board_packet>& packets) {
    for (const system_board_packet& packet : packets) {
        if (!send(packet)) {
            log_printf(LOG_DEBUG, "E2IP_DRV: ERROR: timeout on %s packet\n",
                       &packet == &packets.front() ? "first" : "continuation");
            return false;
        }
    }
    return true;
}

soon_task::duration send_outputs() {
    for (;;) {
        std::unique_lock guard(lock);
        if (outputs.empty()) {
            return soon_task::DONE;
        }
        const output_request next = outputs.front();
        outputs.pop_front();
        guard.unlock();
        const uint8_t data[] = {next.output, next.on};
        std::vector<uint8_t> response;
        e2ip_request(SITE, next.command, data, response, 12);
    }
}

int set_output(site_command command, int output, bool on) {
    std::lock_guard guard(lock);
    outputs.push_back({command, uint8_t(output), on});
    output_task.run_soon();
    return 0;
}

void set_watchdog() {
    constexpr int HUNDREDTHS = 12'000;
    log_printf(LOG_DEBUG, "E3SP_DRV: system watchdog set: %d secs\n", int(watchdog_timeout));
    const uint8_t data[] = {HUNDREDTHS >> 8, HUNDREDTHS & 0xFF, SYSTEM_BOARD_GUARD[0], SYSTEM_BOARD_GUARD[1]};
    std::vector<uint8_t> response;
    e2ip_request(WATCHDOG, 0, data, response, 12);
}

uint32_t bit_of(int input) {
    return input >= 0 && input < 32 ? 1U << input : 0;
}

} // namespace

void system_board_start() {
    system_board_fit({.acknowledged =
                          [] {
                              std::lock_guard guard(lock);
                              acknowledged = true;
                              changed.notify_all();
                          },
                      .answered =
                          [](const std::vector<uint8_t>& response) {
                              std::lock_guard guard(lock);
                              answer = response;
                              answered = true;
                              changed.notify_all();
                          },
                      .inputs =
                          [](uint32_t now) {
                              std::lock_guard guard(lock);
                              inputs = now;
                          }});
    output_task.start("E3SP", send_outputs);
    create_sysvars<SV_SYSTEM>({{"watchdog_timeout", watchdog_timeout, SV_MAY_WAIT, set_watchdog}});
}

// The first packet carries the subsystem, the command and four bytes of data, each further one six.
std::vector<system_board_packet> e2ip_packets(uint8_t subsystem, uint8_t command,
                                              std::span<const uint8_t> data) {
    constexpr size_t CARRIED = 6;
    std::vector<uint8_t> content = {subsystem, command};
    content.insert(content.end(), data.begin(), data.end());
    const size_t count = (content.size() + CARRIED - 1) / CARRIED;
    content.resize(count * CARRIED);
    std::vector<system_board_packet> packets(count);
    for (size_t index = 0; index < count; ++index) {
        const size_t following = count - 1 - index;
        packets[index][0] = uint8_t((index == 0 ? 0x80 : 0) | (following >> 8 & 0x1F));
        packets[index][1] = uint8_t(following);
        std::copy_n(&content[index * CARRIED], CARRIED, &packets[index][2]);
    }
    return packets;
}

int e2ip_request(uint8_t subsystem, uint8_t command, std::span<const uint8_t> data,
                 std::vector<uint8_t>& response, size_t maximum) {
    std::lock_guard one_at_a_time(requests);
    {
        std::lock_guard guard(lock);
        answered = false;
    }
    if (!send_all(e2ip_packets(subsystem, command, data))) {
        return -1;
    }
    if (!wait_for(answered, subsystem == LONG_WORK ? 10s : 1s)) {
        log_printf(LOG_DEBUG,
                   "E2IP_DRV: ERROR: timeout waiting for response event, OS status %d, (subsys = %d, command "
                   "= %d)\n",
                   -1, subsystem, command);
        return -1;
    }
    std::lock_guard guard(lock);
    response = answer;
    if (response.size() >= 4 && response[0] == 1 && response[1] == 0x81) {
        log_printf(LOG_DEBUG, "E2IP_DRV: Unknown command (0x%02X,0x%02X), (0x%02X,0x%02X)\n", subsystem,
                   command, response[2], response[3]);
        return -1;
    }
    if (response.size() > maximum) {
        log_printf(LOG_DEBUG, "E2IP_DRV: WARNING: oversize response %d bytes, max = %dtruncating\n",
                   int(response.size()), int(maximum));
        response.resize(maximum);
    }
    return 0;
}

int e3sp_get_input(int input) {
    std::lock_guard guard(lock);
    return (inputs & bit_of(input)) != 0;
}

int e3sp_input_changed(int input) {
    std::lock_guard guard(lock);
    const uint32_t differs = (inputs ^ told_inputs) & bit_of(input);
    told_inputs ^= differs;
    return differs != 0;
}

int e3sp_read_stu_input(int input) {
    constexpr int UNREADABLE = 255;
    std::vector<uint8_t> response;
    const bool is_read = input >= 0 && input <= 7 && e2ip_request(SITE, READ_DIALLER, {}, response, 12) == 0;
    return is_read && response.size() > 2 ? response[2] >> input & 1 : UNREADABLE;
}

int e3sp_set_stu_output(int output, bool on) {
    return set_output(SET_DIALLER, output, on);
}

int e3sp_set_aux_output(int output, bool on) {
    return set_output(SET_AUXILIARY, output, on);
}
