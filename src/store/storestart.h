#pragma once

// The start of the recording store, and what it does by itself while the unit runs.

#include "store/store.h"

#include <cstdint>
#include <string>

void store_init(); // registers settings, commands and web functions

// Called once, by the recorder, before anything is written: finds the recordings that are there and begins to
// look after the drives. The path is that of a video configuration of old, for units without allocated
// drives.
int fs_init_realms(const std::string& configuration);
bool fs_initialised();

// False while a drive that records is away, or what it holds is still looked for after a power cut: more
// recordings may come back.
bool fs_has_all_drives();
int32_t fs_away_until(); // nothing newer may come back; 0 while all is there

void fs_look_for_realms(); // soon, after settings or drives have changed

// Both domains record the same cameras, so that one of them may go without a realm that keeps failing.
bool fs_set_failsafe_mode();

// All cameras belong to a domain as long as no file says otherwise.
bool fs_domain_has_camera(domain_index domain, int camera); // from 1
