#include "board/chips/panel.h"

#include "board/control.h"

#include <map>
#include <mutex>

namespace {

std::mutex lock;
std::map<int, std::string> lines;
bool buzzer = false;
bool fault = false;

std::string panel_command(const std::vector<std::string>& words) {
    std::lock_guard guard(lock);
    if (words.size() != 1) {
        return "";
    }
    std::string text;
    for (const auto& [number, line] : lines) {
        text += "line " + std::to_string(number) + ": " + line + "\n";
    }
    return text + "buzzer " + (buzzer ? "on" : "off") + "\nfault " + (fault ? "closed" : "open");
}

} // namespace

void panel_start() {
    control_add("panel", panel_command);
}

void panel_set_line(int line, const std::string& text) {
    std::lock_guard guard(lock);
    if (text.empty()) {
        lines.erase(line);
    } else {
        lines[line] = text;
    }
}

void panel_set_buzzer(bool on) {
    std::lock_guard guard(lock);
    buzzer = on;
}

void panel_set_fault(bool closed) {
    std::lock_guard guard(lock);
    fault = closed;
}
