#pragma once

// Fields of the boot and calibration records (unit/records.h) as variables, for pages, forms and the console.

void record_vars_init();
