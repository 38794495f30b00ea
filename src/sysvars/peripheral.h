#pragma once

// Variables of units behind this one, such as domes. The variables of a group show one selected unit at a
// time; each unit's settings are kept in a form file of its own.

#include "hub/sysvarlist.h"

// Asks a unit for one variable; the reply is "name=value". 0, else an error.
using peripheral_reader = int (*)(int unit, const char* name, std::string& reply);
void peripheral_group_add(int group, peripheral_reader read);

// Units count from 0. 0, or -1 when there are neither settings nor defaults.
int load_peripheral_settings(int group, int unit); // the group's variables now show this unit
int write_peripheral_sfm(int group, int unit);
int restore_peripheral_defaults(int group, int unit);

void peripherals_changed(const std::vector<sysvar*>& changes); // the notifying task tells
