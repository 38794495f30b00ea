#pragma once

// The task that runs BASIC, and the console command ZUVIDO that joins an operator to it. They meet at the
// pipes
// "/tool/pipe/cbas_in" and "/tool/pipe/cbas_out".

void basic_init();  // registers the command and the settings, before these are read
void basic_start(); // with the program SYSTEM.BAS, when the unit has one
