#pragma once

// Tells listeners of changed variables: first the whole set, then every latest value within a third of a
// second. Each listener has a task of its own, so a slow one delays nobody; one that falls behind gets the
// whole set again. Hidden values are never sent.

#include "hub/sysvarlist.h"

#include <functional>
#include <string_view>
#include <vector>

enum notify_format : int {
    NOTIFY_PLAIN = 0,      // name=value
    NOTIFY_QUOTED = 1,     // the same with all texts in quotes
    NOTIFY_JAVASCRIPT = 2, // name = value;
    NOTIFY_DECLARE = 6,    // var name = value; sent once
};

// Sends the text, and may wait for it. False: the listener has gone.
using notify_writer = std::function<bool(std::string_view text)>;

// Without variables it hears of all. Returns its handle, -1 when 128 are listening.
int attach_notify_stream(const char* name, notify_writer write, std::vector<sysvar*> variables = {},
                         int format = NOTIFY_PLAIN);
bool notify_stream_ended(int handle); // has gone, or has got the one text that it wanted
int detach_notify_stream(int handle); // the writer is not used any more on return

// Runs after each change of the variable, and once at the start, on the notifying task: it must not wait.
void sysvar_watch(const char* name, std::function<void(sysvar& variable)> watcher);

void notify_init(); // starts the notifying task
