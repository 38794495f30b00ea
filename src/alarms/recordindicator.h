#pragma once

// Whether the unit is recording: from the first stored picture until 3 seconds after the last. It is the
// variable record_indicator.

void record_indicator_init();
bool record_indicated();
