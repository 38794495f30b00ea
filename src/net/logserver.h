#pragma once

// The services that only send: the debug log (5201) and the changes of system variables (5202).

void logserver_init();
