#pragma once

// drv_alloc.cgi: lists the drives, and gives them a use or takes it back.
//
// A change ends recording (system_up_state 0) until whoever asked for it restarts the unit. If nobody does
// within an hour, it restarts itself.

void drv_alloc_cgi_init();
