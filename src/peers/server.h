#pragma once

// Other units' commands to this one, and the connection over which the pictures go to them.

void peer_server_init(); // before the services start
