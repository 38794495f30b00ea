#pragma once

// System variables: the settings and states that pages, console, forms and scripts read and write as text, by
// name. A module registers its own as rows, each with all that holds for one variable:
//
//     create_sysvars<SV_SERIAL>({
//         {"baudrate", baud_rates, 115200, sv_one_of({9600, 19200, 115200}), line_changed},
//         {"port_type", port_types, sv_within(0, 14).otherwise(0), SV_MAY_WAIT, type_changed},
//         {"port_set", port_set, SV_NO_STORE, [] { apply(port_set); }},
//         {"port_name", port_name, "COM1"},
//         {"set_serial", sv_action(apply_all)},
//         {"uptime", sv_get(seconds_since_start), SV_NO_STORE},
//     });
//
// A row begins with name and storage; the rest stands in any order: the default (without one the storage
// keeps what it holds), limits, flags, and a function that is called after a change. The storage belongs to
// the module: atomic numbers, arrays of them, masks and texts, which several threads may touch.

#include "hub/sysvarrow.h"

enum sv_group : int {
    SV_NONE,
    SV_SYSTEM,
    SV_ALARMS,
    SV_CONFIG,
    SV_DISK,
    SV_IMAGE,
    SV_IPCAM,
    SV_NETWORK,
    SV_PROFILE,
    SV_SMTP,
    SV_TEXT,
    SV_TELEM,
    SV_VIDOUT,
    SV_VIEWERS,
    SV_VMD,
    SV_ZONES,
    SV_AUDIO,
    SV_SERIAL,
    SV_VOUTCONFIG,
    SV_DOME,
    SV_INST,
    SV_DBASE,
    SV_FEATURES,
    SV_CONSOLE,
    SV_UDP_STATUS,
};

struct sysvar;

// A row that can't be, such as a name that is taken, ends the start with a sentence.
sysvar* create_sysvar(int group, const sv_row& row);
template <sv_group GROUP> void create_sysvars(std::initializer_list<sv_row> rows) {
    for (const sv_row& row : rows) {
        create_sysvar(GROUP, row);
    }
}

// Any variable by name ("name" or "name[3]"), as text. 0, or -1 when anything was refused and keeps its
// value.
int set_sysvar(const char* name, const char* text);
int find_sysvar_value(const char* name, std::string& value); // "undefined" and -1 for an unknown name

// What a page may show: asterisks for a value that is never shown, all elements for an array without index.
int echo_ssi_var(const char* name, std::string& value);

// A module that changed its own value tells the listeners and the form files. Callable from anywhere.
void sysvar_changed(sysvar* variable);
void sysvar_changed(const char* name);

// Takes one saved value from the form files before they are all read.
int read_sysvar_from_disk(const char* name);
