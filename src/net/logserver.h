#pragma once

// The services that only send: the debug log (5201) and the changes of system variables (5202). Once the
// console has accounts they serve this machine and the unit that was let in.

void logserver_init();
