#pragma once

// Locks of modules that the owner's programs may hold for a moment, such as "DBASE" while they read the event
// database's file. They are known by name; obtaining never waits.

#include <cstdint>
#include <string>
#include <vector>

// 0, or -1 when there are 16 already.
int bas_register_semaphore(const char* name, bool (*obtain)(uintptr_t argument),
                           void (*release)(uintptr_t argument), uintptr_t argument);

bool bas_semaphore_exists(const std::string& name);
bool bas_semaphore_obtain(const std::string& name); // false while somebody else has it
void bas_semaphore_release(const std::string& name);
std::vector<std::string> bas_semaphore_names();
