#pragma once

// Preparing drives for video over the web. It ends recording until the unit is restarted, which whoever asked
// for it does; if nobody has within an hour, the unit does it itself.

void maintenance_init(); // registers vidcfg.cgi and vidcfg_create.cgi
void recording_ends();
