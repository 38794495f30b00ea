#pragma once

// Where the unit is, from a GPS receiver. It is connected to a serial port for general purposes, of several
// to the last at which something is connected, and what it says goes through "/tool/spipe/GPS", into which
// programs may write sentences too. Position and time are shown as variables and in every picture, and
// correct the unit's clock as its settings say. All this only with bit 0 of "features", since the start.

#include "gps/nmea.h"
#include "os/notice.h"

#include <functional>
#include <string>

void gps_init();  // settings
void gps_start(); // once they are read

// Called on the receiver's thread for every fix, about once a second, which must not wait for anything.
extern notice<const gps_fix&> gps_fixed;

gps_fix gps_last_fix(); // zeros without one

std::string gps_zone(); // of the route that is followed (gps/routetracking.h); empty outside all
void gps_set_zone(std::string_view name);

enum gps_status : int {
    GPS_OK,
    GPS_UNKNOWN_STATE,
    GPS_NO_FIX,
    GPS_PORT_CLOSED,
    GPS_NO_DATA,
    GPS_TIMEOUT,
    GPS_DISABLED,
    GPS_BAD_INPUT,
};

// What the receiver said last, for self-tests
struct gps_received {
    gps_gsa_t gsa;
    gps_gga_t gga;
    gps_rmt_t rmt;
    uint32_t errors = 0; // sentences that were refused
};
gps_received gps_last_received();

// Why the clock is set by GPS. Returns whether that is done with.
enum class gps_sync { shutdown, startup, periodic };
bool gps_sync_time(gps_sync reason);
