#pragma once

// Reads what other units and cameras serve by HTTP. open_url() asks for it and leaves the connection right
// behind the status line: the caller reads headers and data from there, for as long as the peer sends.
//
// A connection belongs to the thread that reads it. Others may only stop it, with URL_ABORT. Reads return -1
// when nothing came within the time-out, the peer has gone, or somebody stopped them.

#include <cstddef>
#include <cstdint>
#include <string>
#include <sys/types.h>

// "example.com:8080" in its two parts. Port 0: none is given. False for any other text.
bool url_split_host(const std::string& text, std::string& host, uint16_t& port);

int url_init(); // reads the accounts in "/appdrive/etc/URLPROFILES"

int url_new(); // a handle from 0 to 99; -1 when all are in use

// The host may end in ":" and a port, the path has no leading "/". A server that asks for a log-in gets its
// account, or that of its host; only that of the user, if one is named. 0, or -1 for whatever else but a good
// answer within the time-out.
inline constexpr int URL_TIMEOUT_MS = 20000;
int open_url(int handle, const std::string& host, const std::string& path, int timeout_ms = URL_TIMEOUT_MS,
             const std::string& user = {});
int close_url(int handle);              // also after open_url() failed
std::string url_sent_on_to(int handle); // after it failed: the address at which the server has this now

ssize_t url_read(int handle, void* buffer, size_t count); // less only when the connection ends meanwhile
ssize_t url_recv_direct(int handle, void* buffer, size_t size); // what has come, at least one byte

// These copy up to and including the end that they look for. The searches for a pair go on where the last one
// stopped, so that a pair may lie across two of them; -2 means that it did not come within the size.
ssize_t url_recv_until(int handle, char* buffer, char terminator, size_t max); // or the first max bytes
ssize_t url_recv_until_pair(int handle, void* buffer, uint8_t first, uint8_t second, size_t max);
ssize_t url_recv_until_string(int handle, char* buffer, size_t max, const std::string& string);

// Gives up when the pair has not come within the time-out, whatever else does.
ssize_t url_skip_until_pair(int handle, uint8_t* pair, uint8_t first, uint8_t second);

enum url_request : int {
    URL_TIMEOUT = 1,      // takes ticks; after open_url() its own one
    URL_SOCKET = 2,       // tells the socket
    URL_POKE = 3,         // sends a byte of 0 at once; 1 when that worked
    URL_ABORT = 4,        // from any thread
    URL_CLEAR_ABORT = 5,  // open_url() does so, too
    URL_HAS_PEER = 6,     // 1 or 0
    URL_NON_BLOCKING = 7, // takes 1: reads return at once, or 0: they wait for ever
    URL_ABORTED = 8,      // tells 1 or 0
    URL_STATUS = 9,       // tells the server's last one, such as 404; 0 when none came
    URL_IS_LATE = 10,     // tells 1 when none came in time from a server that keeps the connection
    URL_TIME_LEFT = 11,   // takes ticks, in which all that is still wanted has to come
};
int url_ioctl(int handle, url_request request, int* value = nullptr);
