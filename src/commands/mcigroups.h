#pragma once

// The line protocol's commands, by what they are about.

#include "unit/eeprom.h"

#include <optional>
#include <string_view>

void mci_help_init();
void mci_record_commands_init();  // save, default, show
void mci_setting_commands_init(); // texts and numbers of the site and of the factory
void mci_port_commands_init();    // network, dial-up and serial ports
void mci_enquiries_init();
void mci_service_commands_init(); // stop, clock
void mci_test_commands_init();    // production tests

void mci_show_main_help();
void mci_show_set_help();
void mci_show_enquire_help();

// What the drives serve for, by the first three letters: "APPDRIVE"
struct mci_drive_role {
    const char* begins;
    char (boot_data::*name)[8];
};
const mci_drive_role* mci_find_drive_role(std::string_view name); // null: none

// "COM2" or "2"; only the first ones have such a name.
std::optional<int> mci_com_port(std::string_view text, int most_named);

// What the text begins with; behind "0x", as the help screens write masks, it is hexadecimal.
std::optional<int> mci_number(std::string_view text, int base);
