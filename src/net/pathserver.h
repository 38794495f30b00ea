#pragma once

// Services that "daemons.ini" adds: what clients send goes to a file, pipe or device, record by record.

#include "net/service.h"
#include "os/notice.h"

#include <string>

// A packet of a service with "picevent": the camera of its channel, from 1, and the packet if it is a text
extern notice<int, std::string> packet_matched;

void path_server(daemon_connection& connection); // checks, converts and passes on records
void xml_server(daemon_connection& connection);  // passes on what it gets, and sends back what answers it
