#pragma once

// The firmware's process: starts the machine under it, then the unit, and serves until it is told to end.
int run_firmware();
