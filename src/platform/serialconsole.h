#pragma once

void serial_commands_init(); // SERIAL joins a console session to a serial port, MDM_LIGHTS shows its lines
