#pragma once

// Engineering (safe) mode ends by itself: the unit restarts after 15 minutes in which nothing asked for more.

#include <string>

void engmode_init(); // nothing in normal operation

int engmode_restart_minutes(const int* minutes); // sets them when given; returns what is left
int engmode_count_down();                        // one minute less
void engmode_pause_restart(bool pause);
bool engmode_restart_paused();

struct loader_version {
    std::string version;
    std::string detail;
};
loader_version engmode_loader_version(); // empty when unknown
