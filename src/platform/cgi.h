#pragma once

// The registry of web functions (".cgi", ".frm", ".asf", ".fn"). A handler writes its whole answer, headers
// included, to the connection, always through the zq_ calls: they work over HTTP and HTTPS alike.

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <sys/types.h>

// For a query argv[i] is the value of the i-th declared argument (its default when not given); for a form
// argv holds the raw "name=value" pieces.
using cgi_handler = void (*)(int socket, int argc, const char* const* argv);

// Both lists end with a null pointer and are not copied. 0; 22 for bad arguments, 28 when the table is full.
int web_cgi_register(const char* name, cgi_handler handler, const char* const* argument_names,
                     const char* const* argument_defaults);

// Writes all of it or fails; a peer that takes nothing for 30 seconds has left.
ssize_t zq_write(int socket, const void* data, size_t size);
ssize_t zq_write(int socket, std::string_view text);
int zq_printf(int socket, const char* format, ...) __attribute__((format(printf, 2, 3)));
ssize_t zq_read(int socket, void* buffer, size_t size);
bool zq_is_connected(int socket);

// The status line and headers of a plain answer; length below 0 when it isn't known.
void web_send_header(int socket, int status, const char* content_type, int64_t length);
