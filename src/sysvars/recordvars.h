#pragma once

void record_vars_init(); // the variables that show or change fields of the boot and calibration records
