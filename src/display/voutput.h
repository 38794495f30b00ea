#pragma once

// What the monitors show: a layout each, and a source for each of its segments, as the variables "layouts"
// and "connections" tell. Sources run only while somebody watches.

void init_voutput(int monitors); // registers the settings, with a new unit's own cameras on the first monitor
void start_voutput();            // once they are read
