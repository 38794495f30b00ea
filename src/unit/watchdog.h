#pragma once

// The watchdog: a countdown that must be renewed, or the unit restarts with a code that says why. While it is
// enabled it also gives the heartbeat that the program's parent watches.

void wdog_init(); // enabled, with five minutes for the start

void wdog_renew();      // 15 seconds
void wdog_renew_long(); // 15 minutes, for upgrades
void wdog_expire(int reason);

int wdog_enable(); // 1 when it was enabled already
int wdog_disable();

// No heartbeat is expected while this exists: for work that may hold the machine up.
class wdog_paused {
  public:
    wdog_paused() : was_enabled(wdog_disable()) {}
    ~wdog_paused() {
        if (was_enabled) {
            wdog_enable();
        }
    }
    wdog_paused(const wdog_paused&) = delete;
    wdog_paused& operator=(const wdog_paused&) = delete;

  private:
    int was_enabled;
};
