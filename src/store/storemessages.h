#pragma once

void store_messages_init(); // of the line protocol: CLEARVIDEO
