#pragma once

// Texts that wait until somebody has taken them, in a file on the data drive for the case of a restart, or on
// the unit's own flash when that drive is full or fails. A task writes it: whoever reports something doesn't
// wait for a drive.

#include "os/task.h"

#include <functional>
#include <mutex>
#include <string>
#include <vector>

class unsent_texts {
  public:
    using texts = std::vector<std::string>;
    struct owner {
        std::function<texts()> waiting;             // now, in their order
        std::function<void(const texts&)> add_left; // by the last run: they come before all others
        std::function<void()> forget;               // a new owner of the unit has nothing to do with them
    };

    void start(const std::string& name, owner whose);
    void changed() { task.run_soon(); }

  private:
    soon_task::duration keep();
    bool load();
    bool save(const std::string& now);
    void forget();

    std::string path;
    std::string spare; // while it is there, it counts
    owner of;
    std::mutex file; // for these
    std::string kept;
    bool loaded = false;
    bool uses_spare = false;
    soon_task task;
};
