#pragma once

// What the power management measures. "sensor NAME [VALUE]" on board.sock shows and changes it.

enum sensor : int {
    SENSOR_SUPPLY,      // mV
    SENSOR_BATTERY,     // mV; 0: there is none
    SENSOR_TEMPERATURE, // of the box, in degrees Celsius
    SENSORS,
};

void sensors_start();
int sensor_read(sensor which);
