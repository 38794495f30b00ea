#pragma once

// Texts that wait until somebody has taken them, in a file on the data drive for the case of a restart.

#include "os/task.h"

#include <functional>
#include <string>
#include <vector>

class unsent_texts {
  public:
    using texts = std::vector<std::string>;

    // Both run on a task: "waiting" gives what waits now, "left" takes what the last run has left.
    void start(const std::string& name, std::function<texts()> waiting,
               std::function<void(const texts&)> left);
    void changed() { task.run_soon(); }

  private:
    soon_task::duration keep();
    bool load();

    std::string path;
    std::function<texts()> waiting;
    std::function<void(const texts&)> left;
    std::string kept;
    bool loaded = false;
    std::atomic<bool> forgotten = false; // a new owner has nothing to do with them
    soon_task task;
};
