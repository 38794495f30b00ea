#pragma once

// Threads that share the work for several cameras. What belongs to one camera is done in its order.

#include "os/thread.h"

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

class replay_crew {
  public:
    explicit replay_crew(int threads);
    ~replay_crew(); // once all is done

    void run(int camera, std::function<void()> work);

  private:
    struct worker {
        std::mutex lock;
        std::condition_variable changed;
        std::deque<std::function<void()>> waiting; // an empty one ends it
        joined_thread thread;
        bool runs = false; // else whoever has work does it

        void add(std::function<void()> work);
        void run();
    };
    std::deque<worker> workers;
};
