#pragma once

// The commands that every unit's console has.

void system_commands_init();   // HELP, VERSION, RESET, MASK ...
void variable_commands_init(); // SVARS, PARSEFORM, WRITEFORM
void speed_commands_init();    // FSREAD, NETREAD, TAP, BUCKET, PARROT
void port_commands_init();     // SERIAL
void ftp_command_init();       // FTP
