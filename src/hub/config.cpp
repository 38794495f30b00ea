#include "hub/config.h"

#include "hub/sysvar.h"

#include <atomic>
#include <mutex>

product_config config;

namespace {

std::atomic<int32_t> safe_mode_word = SAFE_MODE_OFF;
std::atomic<int32_t> up_state = 1;

constexpr const char* safe_mode_texts[] = {
    "",     "Reboot count", "Disk Error",         "No codecs",    "User", "Boot link",
    "Init", "Codec fail",   "Codec incompatible", "User upgrade", "",     "App load failed",
};

} // namespace

int32_t safe_mode() {
    return safe_mode_word;
}

void safe_mode_set(int32_t reason) {
    safe_mode_word = reason;
}

const char* safe_mode_text(int32_t reason) {
    return reason >= 0 && size_t(reason) < std::size(safe_mode_texts) ? safe_mode_texts[reason] : "";
}

std::string console_prompt() {
    const int32_t reason = safe_mode();
    if (reason == SAFE_MODE_OFF) {
        return config.prompt;
    }
    return config.prompt.substr(0, config.prompt.find('>')) + " (SAFE MODE " + safe_mode_text(reason) +
           ") > ";
}

int32_t system_up_state_update(const int32_t* state) {
    if (!state) {
        return up_state;
    }
    const int32_t previous = up_state.exchange(*state);
    sysvar_changed("system_up_state");
    return previous;
}
