#pragma once

// The console command REMOTE_DBG: shows another unit's debug log.

void remote_debug_init();
