#pragma once

// Texts and the settings of motion detection of other units' cameras go to where their pictures are made.

void remote_settings_start();
void remote_settings_send_again(); // a unit has come back, perhaps with others
