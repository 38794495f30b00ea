#pragma once

// What the console does with all recordings at once: CLEARVIDEO forgets them, and COPY_VIDEO, in engineering
// mode, rescues them to another drive.

void video_commands_init();
void forget_all_video(); // ends recording until the unit is restarted
