#pragma once

// Any page that somebody opens can have his browser post lines or records to a port of ours. It can't hide
// that this is HTTP: whatever takes them looks for that sign in all that comes, and then takes nothing more.

#include <string>
#include <string_view>

class browser_sign {
  public:
    bool seen_in(std::string_view received); // what follows the last piece of the same connection

  private:
    std::string latest;
    bool in_first_line = true;
};
