#pragma once

// The service for text messages. Who wants to send one writes a line "number,text" into "/tool/pipe/sms_msg";
// it goes to a server in the network or through a GSM modem on a general-purpose port. What comes in by that
// modem may be a command or another unit's report. The position is reported as often as the settings say.

void sms_init();  // its settings; messages are kept from here on
void sms_start(); // and now delivered
