#pragma once

// Settings that last: all storable variables in a text file on the application drive, one "name=value" a
// line. The file is rewritten half a second after a change, and a copy is kept beside it.

#include "hub/sysvarlist.h"

// Sets what a form file says. 0, or -2: the name does not end ".sfm", -3: can't be opened, -5: can't be read.
int dfile(const char* path);
int dfile_specific(const char* path, const char* name); // only this variable

void set_default_settings(); // what the default form says

// At the start, once every module has registered. 0, or -1 when there was no form.
int read_sysvars_from_disk();

void schedule_update_svars();          // a rewrite, soon
int write_form_file(const char* path); // 0 or -1

// Takes a form file's place as the saved settings, which the next start reads; nothing changes them until
// then. 0, or -1 and everything stays.
int restore_form_file(const char* path);

// While off, requests are kept. Returns the previous setting.
int enable_disable_master_formfile_writing(int enable);
bool forms_are_kept();    // not in safe mode: what is set there is gone with the next start
void delete_form_files(); // back to the factory settings: nothing is written until the next start

// While a time-zone file rules, the offset and the zone's name don't come from a form.
void forms_lock_time_zone(bool locked);

// What the file holds for the listed variables, without the time line. Texts are as read back by dfile.
std::string form_text(const std::vector<sysvar*>& variables, sv_style style = sv_style::form);

void forms_init(); // starts the writing task
