#pragma once

// The recorder: one thread for each record domain takes what is to be recorded (pictures/recordprofiles.h)
// and writes it into the store. Nothing ends it but a stop of the unit: while its domain has no drive, or the
// drive fails, it waits for a better one and says so.

#include "base/mask64.h"
#include "os/notice.h"
#include "pictures/picture.h"
#include "store/store.h"

#include <cstdint>

void recorder_init();  // registers settings, commands and web functions
void recorder_start(); // once the settings are read

bool record_started();            // the primary domain is recording, or could
uint32_t record_active_domains(); // bit 0: the primary domain

void record_set_paused(bool paused);
void record_move_to_next_write_partition(domain_number domain); // returns when that is done

enum record_event : uint32_t { RECORD_FLUSH = 4, RECORD_TEXT = 8 };
uint32_t record_signal_event(uint32_t domains, uint32_t events); // bit 0: the primary domain; those told

// Who asks for alarm recording. Cameras are recorded as alarms as long as one of them wants it.
enum class alarm_source { zones, contacts, motion };
void as_alarm_mask_changed(mask64 cameras, alarm_source source);

// A picture from elsewhere, among those that are recorded: in each domain that is recording.
bool record_add_picture(IMG_STRUCT* img);

// Called on a recorder's thread after something was stored: it must not wait.
extern notice<> picture_recorded;
