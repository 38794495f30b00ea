#pragma once

// Sockets in the data folder, for programs of this machine alone.

// The descriptor that listens, or -1 with errno. Whoever may write the file may connect.
int local_socket_listen(const char* name, int mode);

int local_socket_accept(int listener); // waits for the next connection
