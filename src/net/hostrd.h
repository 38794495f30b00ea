#pragma once

// The line reader of all text configuration files.

#include <cstddef>
#include <cstdio>

// Reads up to and including a line feed and terminates the text. Returns the number of characters taken: 0 at
// the end of the file, length for a line that was cut to length - 1 characters.
int hostrd_read_line(FILE* stream, char* buffer, int length);
