#pragma once

// The thread "WDOG_SVC", which renews the watchdog as long as threads get their turn.
void wdog_service_start();
