/*
 * Gathers packets from the link into requests, answers each once its last packet is in, and lets a
 * command show the state or set the inputs. One lock guards that state, but the callbacks in user
 * run without it, so they may call back in here. system_board_fit has to come before the first
 * packet, as calling an empty std::function throws.
 */
#include "board/chips/systemboard.h"

#include "base/number.h"
#include "board/control.h"

#include <algorithm>
#include <mutex>
#include <string>

namespace {

constexpr uint8_t FIRST_PACKET = 0x80;

system_board_user user;
std::mutex lock;
uint32_t inputs = 0;
uint8_t dialler_inputs = 0;
uint32_t dialler_outputs = 0;
uint32_t auxiliary_outputs = 0;
int watchdog = 0; // hundredths of a second
std::vector<uint8_t> request;

// A number from 32 up gives no bit, so nothing changes; a shift that far would be undefined.
void put(uint32_t& outputs, uint8_t number, uint8_t on) {
    const uint32_t bit = number < 32 ? 1U << number : 0;
    outputs = on ? outputs | bit : outputs & ~bit;
}

// Reads up to asked[5], which is there because system_board_take appends six bytes before it
// calls.
std::vector<uint8_t> answer_to(const std::vector<uint8_t>& asked) {
    const uint8_t subsystem = asked[0], command = asked[1];
    if (subsystem == 4 && command == 0) {
        const bool is_guarded =
            std::equal(std::begin(SYSTEM_BOARD_GUARD), std::end(SYSTEM_BOARD_GUARD), &asked[4]);
        // High byte first: 0B B8 is 3000, thus 30 seconds. Without the guard bytes the old time
        // stays and the answer is 0, 0.
        watchdog = is_guarded ? asked[2] << 8 | asked[3] : watchdog;
        return {uint8_t(is_guarded ? 4 : 0), is_guarded};
    }
    if (subsystem == 8 && command == 2) {
        return {subsystem, command, dialler_inputs};
    }
    if (subsystem == 8 && (command == 4 || command == 6)) {
        put(command == 4 ? dialler_outputs : auxiliary_outputs, asked[2], asked[3]);
        return {subsystem, command};
    }
    return {1, 0x81, subsystem, command}; // unknown
}

std::string system_board_command(const std::vector<std::string>& words) {
    const auto value = words.size() == 3 ? whole_number<uint32_t>(words[2], 16) : std::nullopt;
    std::unique_lock guard(lock);
    if (words.size() == 1) {
        return "inputs " + std::to_string(inputs) + ", dialler " + std::to_string(dialler_outputs) +
               ", auxiliary " + std::to_string(auxiliary_outputs) + ", watchdog " + std::to_string(watchdog);
    }
    if (!value || (words[1] != "inputs" && words[1] != "dialler")) {
        return "";
    }
    if (words[1] == "dialler") {
        dialler_inputs = uint8_t(*value);
        return "ok";
    }
    inputs = *value;
    guard.unlock();
    user.inputs(*value);
    return "ok";
}

} // namespace

void system_board_fit(system_board_user driver) {
    user = std::move(driver);
    control_add("systemboard [inputs|dialler HEX]", system_board_command);
}

void system_board_take(const system_board_packet& packet) {
    std::unique_lock guard(lock);
    if (packet[0] & FIRST_PACKET) {
        request.clear();
    }
    request.insert(request.end(), packet.begin() + 2, packet.end());
    // 13 bits, of which only zero or not matters here: 80 01 opens a request and 00 00 completes
    // it, with 12 bytes gathered.
    const int following = (packet[0] & 0x1F) << 8 | packet[1];
    const std::vector<uint8_t> answer = following == 0 ? answer_to(request) : std::vector<uint8_t>();
    guard.unlock();
    user.acknowledged();
    if (following == 0) {
        user.answered(answer);
    }
}
