#pragma once

// Mails of alarms, with a picture of what was going on. Whoever sends one doesn't wait for it.

#include "reports/mail.h"

#include <chrono>

struct alarm_mail {
    mail_message message;
    int camera = 0;                // whose picture goes with it; 0: none
    std::string resolution{};      // of the picture: "HI", "MED", and small for any other
    std::chrono::seconds delay{0}; // until the camera shows the alarm
};
void alarm_mail_send(alarm_mail mail);

void alarm_mail_start();
