#pragma once

void event_cgis_init(); // the web functions that list, add and rename events
