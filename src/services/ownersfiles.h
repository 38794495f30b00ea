#pragma once

// What the unit runs, what it shows to its owner, and what it does for him: whoever writes there can soon do
// all that he can. And what it has seen, which is worth something only while nobody can change it.

#include <string>

bool belongs_to_owner(const std::string& canonical_path); // or leads there
