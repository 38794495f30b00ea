#pragma once

// The boot and calibration records in force, and the pending copies that commands edit. An edit is in force
// and in flash within a second.

#include "os/notice.h"
#include "unit/eeprom.h"

#include <functional>
#include <string>

void records_load(); // at the start, from flash or defaults

boot_data boot_data_in_force();
cal_data cal_data_in_force();
boot_data boot_data_pending();
cal_data cal_data_pending();

// An address in the boot record. Those of the first port are the boot loader's, too.
void boot_address_set(ip4_bytes boot_data::*field, uint32_t address);

bool boot_data_unsaved(); // there are edits that are not in force yet
bool cal_data_unsaved();

void boot_data_edit(const std::function<void(boot_data&)>& change);
void cal_data_edit(const std::function<void(cal_data&)>& change);

int mci_save_init(); // the task that saves
void mci_wake_save_task();
int mci_save_now();            // saves what is pending before it returns; 0, or -1 when flash refused it
int records_factory_default(); // 0, or -1 when flash refused it

// For those who keep something that the boot record says: called when that has its defaults back.
extern notice<> records_defaulted;

void eeprom_print_production_data();
void prceeprm_set_video_standard(unsigned standard);
