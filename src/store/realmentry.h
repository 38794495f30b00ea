#pragma once

// How realms come into the table and leave it.

#include "store/realms.h"

#include <string>

realm_pointer add_realm(const std::string& path); // disabled until it is loaded; null without room
void remove_realm(const realm_pointer& removed);

// Reads the realm's control files and lets it take part. A realm without them is built. One that can't be
// read stays out, and all that is on it stays there.
bool fs_load_realm(const realm_pointer& loaded);
void disable_realm(const realm_pointer& disabled, store_status reason); // its partitions are forgotten
void retry_realm(const realm_pointer& disabled);                        // soon, not in a while
