#pragma once

void gps_test_register(); // the self-test of the receiver's sentences, for the console's AUTOTEST
