#pragma once

// Threads that take a function. The thread list shows them by their names, of at most 31 characters; a
// priority is kept and shown there, and nothing depends on it.

#include "os/os.h"

#include <functional>
#include <memory>
#include <string>

inline constexpr int USUAL_PRIORITY = 10;

// A thread that cleans up after itself: for what runs as long as the unit, or ends when it has done its work.
bool zqthread_create(const std::string& name, std::function<void()> body, int priority = USUAL_PRIORITY);

// A thread that its owner waits for. Whatever the function waits for, the owner ends first.
class joined_thread {
  public:
    joined_thread() = default;
    joined_thread(const joined_thread&) = delete;
    joined_thread& operator=(const joined_thread&) = delete;
    ~joined_thread() { join(); }

    bool start(const std::string& name, std::function<void()> body, int priority = USUAL_PRIORITY);
    void join(); // returns when the function has returned; at once without a thread

  private:
    std::unique_ptr<OS_THREAD> record; // while there is a thread
};
