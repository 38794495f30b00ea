#pragma once

// How the unit is, for monitoring systems: the usual objects of a host and its interfaces, and the unit's own
// about memory, threads, alarms, cameras, disks and recordings. Only who names "snmp_community" gets answers.

void snmp_init();  // the setting, and the console command CPUPROF
void snmp_start(); // the agent
