#pragma once

// An FTP client. One task at a time uses a connection; every wait has an end.

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <sys/types.h>

struct ftpcli_conn {
    int socket = -1;
    uint16_t port = 21; // of the server
    std::string reply;  // the last line that it sent

    // After a file has come: whether that was all of it.
    bool has_sent_all() const { return reply.starts_with('2'); }

    // Without a reply in time the connection ends.
    std::chrono::milliseconds reply_time = std::chrono::seconds(30);

    // For 64 KiB of a file: a peer that takes or sends a byte now and then would keep us for ever.
    std::chrono::milliseconds buffer_time = std::chrono::minutes(5);
};

// 0; -1 without a connection or greeting, -2 when the server refused the user, -3 when it refused the
// password.
int ftpcli_connect(ftpcli_conn& conn, uint32_t address, const std::string& user, const std::string& password);
int ftpcli_quit(ftpcli_conn& conn);

// What programs of the unit's owner get to see, too: hence one number for two things.
enum ftpcli_failure : int { FTPCLI_REFUSED = -1, FTPCLI_LOST = -3 };
enum ftpcli_transfer_failure : int {
    FTPCLI_TRANSFER_REFUSED = -3,
    FTPCLI_UNREADABLE = -5, // the file here
    FTPCLI_TOO_SLOW = -8,
};

// 0; -1 when the server refused it, -3 when the connection has failed.
int ftpcli_delete(ftpcli_conn& conn, const std::string& path);
int ftpcli_rmdir(ftpcli_conn& conn, const std::string& path);
int ftpcli_mkdir(ftpcli_conn& conn, const std::string& path);
int ftpcli_cwd(ftpcli_conn& conn, const std::string& path);
int ftpcli_mktree(ftpcli_conn& conn, const std::string& path);   // goes there, through folders that it makes
int ftpcli_type(ftpcli_conn& conn, const std::string& letter);   // "I": files as they are
int64_t ftpcli_size(ftpcli_conn& conn, const std::string& path); // of a file; or below 0, as above
int ftpcli_pwd(ftpcli_conn& conn, std::string& folder);          // in quotes, as the server says it

// Puts a file onto the server or gets one. The function fills the buffer, with 0 bytes at the file's end, or
// takes the data; below 0 it has failed. Returns the number of bytes, or -1 when the connection has failed,
// -3 when the server refused the command, -4 without a data connection, -5 when the file could not be read,
// -6 when the server refused the file or the data could not be taken, -7 when no more data could be sent or
// came, -8 when that was too slow.
using ftpcli_data = std::function<ssize_t(char* buffer, size_t size)>;
int64_t ftpcli_xfer(ftpcli_conn& conn, const std::string& path, bool store, const ftpcli_data& function);

// 0, or one of the codes above.
int ftpcli_dir(ftpcli_conn& conn, bool names_only, const std::string& path,
               const std::function<void(const std::string& line)>& take_line);
