#pragma once

// Follows the vehicle along a route of gps/routes.h, and adds up how far it has gone. Zones that it enters,
// and that it has left its route or is back, are told by text message and in the event database.

void route_tracking_init();  // settings
void route_tracking_start(); // once they are read

double gps_distance_since_report(); // minutes of arc
