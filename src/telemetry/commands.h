#pragma once

// What people at the console do with cameras that move, and to find out why one doesn't

void telemetry_commands_init();
