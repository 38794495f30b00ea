#pragma once

// What the unit runs, what it shows to its owner, and what it does for him: whoever writes there can soon do
// all that he can. And what it has seen, which is worth something only while nobody can change it.

#include <string>

bool belongs_to_owner(const std::string& canonical_path); // or leads there

// True for the drive of accounts and settings while it has only the room left that their changes need:
// whoever fills it could no longer be sent away. And for the one that keeps alarms when the first one fails.
bool has_no_room_for_others(const std::string& canonical_path);
