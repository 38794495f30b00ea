#pragma once

// The HDMI transmitter behind the video output, at 0x72 on the I2C bus, with the EDID of the monitor that is
// plugged in at 0x7E: that of "monitor.edid" in the data folder, or of a usual one. It pulls line 39 low
// until its driver has heard what happened.

void hdmi_chip_start(); // follows the monitor of board/screen.h
