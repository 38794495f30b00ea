/*
 * Turns key events into 32-bit words that programs read from a keyboard device. plugged makes the
 * device for the first keyboard of a slot and counts the ones that share it; removed takes it away
 * with the last. keyboard_key finds the device of a slot and hands it the event, which key queues
 * for read. The table of slots has one lock and each device another; where both are held, the
 * table's is taken first.
 */
#include "disks/keyboards.h"

#include "base/errors.h"
#include "board/chips/keyboards.h"
#include "disks/device.h"
#include "os/clock.h"
#include "os/log.h"

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <mutex>
#include <utility>

namespace {

// When this many words wait, the oldest makes room for the newest.
constexpr size_t MOST_UNREAD = 128;

struct keyboard_information { // where disks have their drive_information
    uint32_t vendor;
    uint32_t product;
    char maker[9];
    char name[17];
    char revision[5];
    char further[37];
};
// Both answer IOC_GET_DRIVEINFO, so a caller's buffer for one must hold the other.
static_assert(sizeof(keyboard_information) == sizeof(drive_information));

struct held_key {
    int code;
    uint32_t bit;
};
constexpr held_key modifiers[] = {{29, KEY_LEFT_CONTROL}, {42, KEY_LEFT_SHIFT},    {54, KEY_RIGHT_SHIFT},
                                  {56, KEY_LEFT_ALT},     {97, KEY_RIGHT_CONTROL}, {100, KEY_RIGHT_ALT}};
constexpr int REPORTED_ONCE[] = {125, 126}; // the two beside the space bar, which repeat on some keyboards

class keyboard_device : public device_driver {
  public:
    keyboard_device(int slot, keyboard_identity what) : number(slot), identity(std::move(what)) {}

    int open() override {
        std::lock_guard guard(lock);
        if (is_gone) {
            return sys::enodev;
        }
        // A program sees only keys from after its opening. Modifiers in held are kept, so a Shift
        // that is already down still counts.
        unread.clear();
        log_printf(LOG_DEBUG, "USB_KBD: Keyboard %d opened for use\n", number);
        is_open = true;
        keyboard_set_lights(number, lights = 0);
        return 0;
    }

    int close() override {
        std::lock_guard guard(lock);
        log_printf(LOG_DEBUG, "USB_KBD: usb_kbd_close, keyboard %d\n", number);
        // From here on key queues nothing, but it goes on tracking the modifiers.
        is_open = false;
        return 0;
    }

    // Waits for the first key; the others are those that are there.
    int64_t read(int64_t, void* buffer, size_t size, int timeout_ms) override {
        // Whole words only: a buffer of 10 bytes takes 2, and one under 4 bytes is refused.
        const size_t most = size / sizeof(uint32_t);
        if (most == 0) {
            return -sys::einval;
        }
        std::unique_lock guard(lock);
        const auto is_over = [this] { return is_gone || !unread.empty(); };
        // A negative timeout waits without limit. One that runs out leaves the queue empty, which
        // ends in EAGAIN below.
        if (timeout_ms < 0) {
            changed.wait(guard, is_over);
        } else {
            os_wait_for(changed, guard, std::chrono::milliseconds(timeout_ms), is_over);
        }
        // Checked before the queue, so words still unread are lost once the keyboard has gone.
        if (is_gone) {
            return -sys::enodev;
        }
        size_t count = 0;
        for (; count < most && !unread.empty(); ++count, unread.pop_front()) {
            std::memcpy(static_cast<uint8_t*>(buffer) + count * sizeof(uint32_t), &unread.front(),
                        sizeof(uint32_t));
        }
        return count ? int64_t(count * sizeof(uint32_t)) : -int64_t(sys::eagain);
    }

    int64_t write(int64_t, const void* data, size_t size, int) override {
        std::lock_guard guard(lock);
        const size_t count = size / sizeof(uint32_t);
        for (size_t index = 0; index < count; ++index) {
            uint32_t word;
            std::memcpy(&word, static_cast<const uint8_t*>(data) + index * sizeof word, sizeof word);
            const uint32_t light = word & KEY_CODE;
            // Light n is bit n - 1, and KEY_RELEASED switches it on: 0x80000002 sets bit 1,
            // 0x00000002 clears it. Other codes are passed over but still count as written.
            if (light >= 1 && light <= 31) {
                const uint32_t bit = 1U << (light - 1);
                lights = word & KEY_RELEASED ? lights | bit : lights & ~bit;
            }
        }
        if (is_gone) {
            return -sys::enodev;
        }
        return keyboard_set_lights(number, lights) ? int64_t(count * sizeof(uint32_t)) : -int64_t(sys::eio);
    }

    int64_t ioctl(uint32_t command, void* argument) override {
        if (command != IOC_GET_DRIVEINFO) {
            return -sys::enotsup;
        }
        auto& information = *static_cast<keyboard_information*>(argument);
        information = {};
        information.vendor = identity.vendor;
        information.product = identity.product;
        // One byte less than the array, so the zero from the clearing above ends the name.
        identity.name.copy(information.name, sizeof information.name - 1);
        return 0;
    }

    void key(int code, bool down) {
        if (code > int(KEY_CODE)) { // further buttons of the host's devices
            return;
        }
        std::lock_guard guard(lock);
        // Modifiers make no word of their own; they only mark the words of other keys. With left
        // Shift down, code 30 gives 0x1001E, and its release 0x8001001E.
        for (const held_key& modifier : modifiers) {
            if (modifier.code == code) {
                held = down ? held | modifier.bit : held & ~modifier.bit;
                return;
            }
        }
        for (size_t index = 0; index < std::size(REPORTED_ONCE); ++index) {
            // The code is compared first, so the exchange touches only this key's state. An event
            // that repeats the known state is dropped.
            if (REPORTED_ONCE[index] == code && std::exchange(is_down[index], down) == down) {
                return;
            }
        }
        // Comes after the tracking above, so that held and is_down stay right while nobody has the
        // device open.
        if (!is_open) {
            return;
        }
        if (unread.size() == MOST_UNREAD) {
            unread.pop_front();
        }
        unread.push_back(uint32_t(code) | held | (down ? 0 : uint32_t(KEY_RELEASED)));
        changed.notify_all();
    }

    // Nobody tells of the keys that were down on a keyboard that has gone.
    void release_held() {
        std::lock_guard guard(lock);
        held = 0;
        is_down = {};
    }

    void remove() {
        std::lock_guard guard(lock);
        is_gone = true;
        // Wakes blocked readers, which then return ENODEV.
        changed.notify_all();
    }

    const int number;
    const keyboard_identity identity;

  private:
    std::mutex lock;
    std::condition_variable changed;
    std::deque<uint32_t> unread;
    uint32_t held = 0;
    uint32_t lights = 0;
    // Goes by the index of REPORTED_ONCE, so the two must have the same length.
    std::array<bool, 2> is_down{};
    bool is_open = false;
    bool is_gone = false;
};

std::mutex lock;
struct slot {
    std::shared_ptr<keyboard_device> device;
    int keyboards = 0; // that are this device
};
// Never freed, so the table outlives the destruction of static objects at exit.
std::array<slot, KEYBOARD_SLOTS>& slots = *new std::array<slot, KEYBOARD_SLOTS>;

std::string name_of(int number) {
    return "KBD" + std::to_string(number);
}

void plugged(int number, const keyboard_identity& what) {
    std::unique_lock guard(lock);
    slot& own = slots[size_t(number)];
    // A further keyboard only raises the count; its identity isn't used.
    if (own.keyboards++ > 0) {
        return;
    }
    // The local pointer is what gets installed, since the slot may change once the lock is
    // released.
    const auto device = own.device = std::make_shared<keyboard_device>(number, what);
    guard.unlock();
    fs_device_install(name_of(number).c_str(), DEVICE_CHARACTER | DEVICE_BUS_USB | DEVICE_CLASS_INPUT,
                      uint16_t(number), device);
    log_printf(LOG_DEBUG, "USB_KBD: Keyboard %d installed (vendor %X, product %X, version %X)\n", number,
               what.vendor, what.product, what.version);
}

void removed(int number) {
    std::unique_lock guard(lock);
    slot& own = slots[size_t(number)];
    // Each call must match an earlier plugged, or the count falls below zero and there is no
    // device to take out.
    if (--own.keyboards > 0) {
        own.device->release_held();
        return;
    }
    // Emptied under the lock, so later key events find no device and the slot can be used anew.
    // The local pointer keeps the device alive until the end.
    const std::shared_ptr<keyboard_device> device = std::exchange(own.device, nullptr);
    guard.unlock();
    log_printf(LOG_DEBUG, "USB_KBD: _usb_unregister_keyboard (vendor %X, product %X, version %X)\n",
               device->identity.vendor, device->identity.product, device->identity.version);
    // Readers are woken before the name leaves the device table.
    device->remove();
    fs_device_remove(name_of(number).c_str());
}

} // namespace

void keyboard_devices_start() {
    keyboards_start({.plugged = plugged, .removed = removed, .key = keyboard_key});
}

// Counts like a keyboard that is plugged in: if the slot is in use, it shares that device and the
// name isn't used.
void keyboard_join(int number, const char* name) {
    plugged(number, {.name = name});
}

// The number must be below KEYBOARD_SLOTS, as the index isn't checked. The copied pointer keeps
// the device alive if removed runs meanwhile.
void keyboard_key(int number, int code, bool down) {
    std::unique_lock guard(lock);
    const std::shared_ptr<keyboard_device> device = slots[size_t(number)].device;
    guard.unlock();
    if (device) {
        device->key(code, down);
    }
}
