#pragma once

// Sends the cameras that somebody wants as RTP to their multicast groups, and listens there for the reports
// of those who receive them.

void multicast_start();
