#pragma once

// Settings and logs on USB drives and discs, as control rooms ask for them, and tests of the disc writer.

void media_messages_init();
