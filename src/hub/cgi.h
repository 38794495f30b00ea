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

// A page of another site may show a picture, but it may neither change settings nor read them as a script.
enum class cgi_effect { changes, reads }; // reads: other sites' pages may call it

struct cgi_row {
    const char* name;
    cgi_handler handler;
    const char* const* argument_names;
    const char* const* argument_defaults;
    cgi_effect effect;
};

// Both lists end with a null pointer and are not copied. 0, sys::einval, or sys::enospc when the table is
// full.
int web_cgi_register(const char* name, cgi_handler handler, const char* const* argument_names,
                     const char* const* argument_defaults, cgi_effect effect = cgi_effect::changes);

// Null when there is none. A name that begins with "zq_" also finds the row without it.
const cgi_row* web_cgi_find(std::string_view name);

// Writes all of it or fails; a peer that takes nothing for 30 seconds has left.
ssize_t zq_write(int socket, const void* data, size_t size);
ssize_t zq_write(int socket, std::string_view text);
int zq_printf(int socket, const char* format, ...) __attribute__((format(printf, 2, 3)));
ssize_t zq_read(int socket, void* buffer, size_t size);
bool zq_is_connected(int socket);

// The status line and headers of a plain answer: status 200, 304, 400, 401, 403, 404, 501 or 503. A length
// below 0 isn't sent: the answer then ends with the connection.
void web_send_header(int socket, int status, const char* content_type, int64_t length = -1);

// A complete answer without content of its own, such as 404.
void http_send_response_code(int socket, int status);

// What a handler may ask about the request that its thread serves.
struct web_request_facts {
    const char* user = "";      // who has logged in for it; empty without a login
    bool expects_header = true; // false when the answer goes into a page that has begun
    bool has_version = true;    // the request names its HTTP version
    uint64_t live_cameras = ~0ull;
    uint64_t replay_cameras = ~0ull;
};
const web_request_facts& web_current_request();
