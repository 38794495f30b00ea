#pragma once

// Makes a volume durable when it is time, on a thread of its own.

#include "os/os.h"

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>

namespace fat {

class keeper {
  public:
    using time = std::chrono::steady_clock::time_point;
    static constexpr time NEVER = time::max();

    void start(const std::string& name, std::function<time()> pass); // it tells when it wants to run again
    void stop();                                                     // waits for a pass that runs
    void expect(std::chrono::milliseconds delay);                    // a pass after that time at the latest

  private:
    void run();

    std::function<time()> work;
    OS_THREAD thread;
    std::mutex lock;
    std::condition_variable wanted;
    std::atomic<time> next = NEVER;
    bool stopping = false;
};

} // namespace fat
