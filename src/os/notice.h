#pragma once

// One way to tell whoever wants to know:
//
//     extern notice<int, bool> camera_signal;                  // in the header of the module that tells
//     notice<int, bool> camera_signal("camera signal");        // in its source
//     camera_signal.tell(camera, true);
//     camera_signal.listen([](int camera, bool signal) {...}); // anywhere above it
//
// Listeners are called one after the other, without any lock, on the thread of whoever tells.

#include <functional>
#include <memory>
#include <mutex>
#include <source_location>
#include <string>
#include <utility>
#include <vector>

// What all notices have in common, for the console's list of who hears what
class notice_base {
  public:
    explicit notice_base(const char* what);
    notice_base(const notice_base&) = delete;
    notice_base& operator=(const notice_base&) = delete;

    const char* const name;
    std::vector<std::string> listener_names() const; // the modules, such as "alarms/zones"
    static std::vector<const notice_base*> all();

  protected:
    void note_listener(const std::source_location& where);

    mutable std::mutex lock;

  private:
    std::vector<std::string> names;
    const notice_base* next;
};

template <class... What> class notice : public notice_base {
  public:
    using listener = std::function<void(What...)>;
    using notice_base::notice_base;

    void listen(listener added, const std::source_location& where = std::source_location::current()) {
        std::lock_guard guard(lock);
        auto longer = std::make_shared<std::vector<listener>>(*listeners);
        longer->push_back(std::move(added));
        listeners = std::move(longer);
        note_listener(where);
    }

    void tell(const What&... what) const {
        std::unique_lock guard(lock);
        const std::shared_ptr<const std::vector<listener>> told = listeners;
        guard.unlock();
        for (const listener& each : *told) {
            each(what...);
        }
    }

  private:
    std::shared_ptr<const std::vector<listener>> listeners = std::make_shared<std::vector<listener>>();
};
