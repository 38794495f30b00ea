#pragma once

void housekeeping_start(); // once the unit is up
