#pragma once

void log_cgis_init(); // the web functions that show the unit's logs
