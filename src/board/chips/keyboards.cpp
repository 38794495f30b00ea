#include "board/chips/keyboards.h"

#include "base/number.h"
#include "board/control.h"
#include "board/kernel.h"
#include "board/options.h"

#include <array>
#include <atomic>
#include <chrono>
#include <fcntl.h>
#include <linux/input.h>
#include <mutex>
#include <sys/ioctl.h>
#include <thread>
#include <unistd.h>

namespace {

constexpr int LIGHTS = 11; // that Linux knows
constexpr std::chrono::seconds NEXT_TRY(1);

keyboard_user user;

struct keyboard {
    std::mutex device_lock; // held while it is written to: once closed, its number may be another file's
    int device = -1;        // of the host
    std::atomic<bool> is_plugged = false;
    std::atomic<uint32_t> lights = 0;
};
std::array<keyboard, KEYBOARD_SLOTS> keyboards;

keyboard_identity identity_of(int device) {
    input_id id{};
    char name[64] = "";
    ioctl(device, EVIOCGID, &id);
    ioctl(device, EVIOCGNAME(sizeof name - 1), name);
    return {id.vendor, id.product, id.version, name};
}

void set_device(keyboard& of, int device) {
    std::lock_guard guard(of.device_lock);
    of.device = device;
}

void read_keys(int number, int device) {
    constexpr int UP = 0, REPEATED = 2;
    input_event event;
    while (read(device, &event, sizeof event) == sizeof event) {
        if (event.type == EV_KEY && event.value != REPEATED) {
            user.key(number, event.code, event.value != UP);
        }
    }
}

// One that is pulled out is waited for.
void serve_host_keyboard(int number, const std::string& path) {
    keyboard& own = keyboards[size_t(number)];
    for (;; std::this_thread::sleep_for(NEXT_TRY)) {
        int device = open(path.c_str(), O_RDWR | O_CLOEXEC);
        device = device < 0 ? open(path.c_str(), O_RDONLY | O_CLOEXEC) : device;
        if (device < 0) {
            continue;
        }
        set_device(own, device);
        own.is_plugged = true;
        user.plugged(number, identity_of(device));
        read_keys(number, device);
        own.is_plugged = false;
        user.removed(number);
        set_device(own, -1);
        close(device);
    }
}

std::string state_of(const keyboard& of) {
    return of.is_plugged ? "plugged, lights " + std::to_string(of.lights) : "removed";
}

std::string keyboard_command(const std::vector<std::string>& words) {
    const int number = words.size() > 1 ? whole_number(words[1]).value_or(-1) : -1;
    if (number < 0 || number >= KEYBOARD_SLOTS) {
        return "";
    }
    keyboard& of = keyboards[size_t(number)];
    if (words.size() == 2) {
        return state_of(of);
    }
    if (words.size() == 3 && words[2] == "insert") {
        if (of.is_plugged.exchange(true)) {
            return "error: one is plugged there";
        }
        user.plugged(number, {.name = "Keyboard"});
        return "ok";
    }
    if (!of.is_plugged) {
        return "error: none is plugged there";
    }
    if (words.size() == 3 && words[2] == "remove") {
        of.is_plugged = false;
        user.removed(number);
        return "ok";
    }
    const int key = words.size() == 5 && words[2] == "key" ? whole_number(words[3]).value_or(0) : 0;
    if (key < 1 || key > 255 || (words[4] != "0" && words[4] != "1")) {
        return "";
    }
    user.key(number, key, words[4] == "1");
    return "ok";
}

} // namespace

void keyboards_start(const keyboard_user& driver) {
    user = driver;
    control_add("keyboard N [insert|remove|key CODE 0|1]", keyboard_command);
    for (const auto& [number, path] : options.keyboards) {
        kernel::thread_start("keyboard" + std::to_string(number),
                             [number, path] { serve_host_keyboard(number, path); });
    }
}

bool keyboard_set_lights(int number, uint32_t lights) {
    keyboard& of = keyboards[size_t(number)];
    of.lights = lights;
    std::lock_guard guard(of.device_lock);
    for (uint16_t light = 0; of.device >= 0 && light < LIGHTS; ++light) {
        input_event event{};
        event.type = EV_LED;
        event.code = light;
        event.value = lights >> light & 1;
        if (write(of.device, &event, sizeof event) != sizeof event) {
            return false;
        }
    }
    return of.is_plugged;
}
