#pragma once

void store_messages_init(); // of the line protocol: CLEARVIDEO, and FORMFILE and BACKUP for USB drives
