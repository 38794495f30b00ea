#pragma once

// The console over SSH, on port 22: who logs in here finds it as over telnet. Clients may also reach other
// services of the network behind the unit through it ("ssh -L").

void sshd_init();
