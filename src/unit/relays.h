#pragma once

// Relay contacts, from 1: first the unit's own, then those of the alarm I/O board.

#include "hub/sysvar.h"
#include "os/notice.h"

void relays_init();

// 0 is none, below 0 stands for all.
void relay_contact_on(int contact);
void relay_contact_off(int contact);
void relay_contact_put(int contact, bool closed);

extern sv_mask relay_close_mask; // those that are closed
extern notice<> relays_switched; // it must not wait
