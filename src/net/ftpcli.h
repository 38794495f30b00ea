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
    uint16_t port = 21;       // of the server
    std::string reply;        // the last line that it sent
    bool server_comes = true; // for the data; else we go there, as the last try has shown

    // After a file has come: whether that was all of it.
    bool has_sent_all() const { return reply.starts_with('2'); }

    // Without a reply in time the connection ends.
    std::chrono::milliseconds reply_time = std::chrono::seconds(30);

    // For 64 KiB of a file: a peer that takes or sends a byte now and then would keep us for ever.
    std::chrono::milliseconds buffer_time = std::chrono::minutes(5);
};

// What went wrong. Programs of the unit's owner see these numbers: hence some have two meanings.
enum ftpcli_login_failure : int {
    FTPCLI_NO_SERVER = -1, // no connection, or no greeting
    FTPCLI_USER_REFUSED = -2,
    FTPCLI_PASSWORD_REFUSED = -3,
};
enum ftpcli_failure : int { FTPCLI_REFUSED = -1, FTPCLI_LOST = -3 }; // lost: the connection has failed
enum ftpcli_transfer_failure : int {
    FTPCLI_TRANSFER_LOST = -1,
    FTPCLI_TRANSFER_REFUSED = -3, // before anything was sent
    FTPCLI_NO_DATA_CONNECTION = -4,
    FTPCLI_UNREADABLE = -5, // the file here
    FTPCLI_NOT_TAKEN = -6,  // by the server, or here
    FTPCLI_STUCK = -7,      // no more data could be sent, or came
    FTPCLI_TOO_SLOW = -8,
};

// To the port as somebody has named it; the usual one is that of the unit itself where this is its machine.
// 0, or a login failure
int ftpcli_connect(ftpcli_conn& conn, uint32_t address, const std::string& user, const std::string& password);
int ftpcli_quit(ftpcli_conn& conn);

// 0, or an ftpcli_failure
int ftpcli_delete(ftpcli_conn& conn, const std::string& path);
int ftpcli_rmdir(ftpcli_conn& conn, const std::string& path);
int ftpcli_mkdir(ftpcli_conn& conn, const std::string& path);
int ftpcli_cwd(ftpcli_conn& conn, const std::string& path);
int ftpcli_mktree(ftpcli_conn& conn, const std::string& path);   // goes there, through folders that it makes
int ftpcli_type(ftpcli_conn& conn, const std::string& letter);   // "I": files as they are
int64_t ftpcli_size(ftpcli_conn& conn, const std::string& path); // of a file; or an ftpcli_failure
int ftpcli_pwd(ftpcli_conn& conn, std::string& folder);          // in quotes, as the server says it

// Puts a file onto the server or gets one. The function fills the buffer, with 0 bytes at the file's end, or
// takes the data; below 0 it has failed. Returns the number of bytes, or an ftpcli_transfer_failure.
using ftpcli_data = std::function<ssize_t(char* buffer, size_t size)>;
int64_t ftpcli_xfer(ftpcli_conn& conn, const std::string& path, bool store, const ftpcli_data& function);

// 0, or an ftpcli_transfer_failure
int ftpcli_dir(ftpcli_conn& conn, bool names_only, const std::string& path,
               const std::function<void(const std::string& line)>& take_line);
