#pragma once

void bus_commands_init(); // the console's 485 UNITS, STATUS, MON and PA, and the message CBUS_CHECK
