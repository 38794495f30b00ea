#pragma once

// What both sides of FTP need: the lines of the control connection, and a port for a data connection.

#include "net/browsersign.h"
#include "net/socket.h"

#include <atomic>
#include <cstdint>
#include <string>
#include <string_view>

inline constexpr int FTP_DATA_MS = 30000; // how long both sides wait for data, or for their connection

extern std::atomic<uint32_t> ftp_idebug; // from 2 on the log has what servers answer

// Reads a line without its end; backslashes become slashes. One that is longer than allowed is read to its
// end and comes out empty. Returns the length, -1 after the time (below 0: none) or a failure, -2 when the
// peer has closed, or shows to be a browser.
int ftp_get_line(int socket, std::string& line, size_t longest, int timeout_ms,
                 browser_sign* browser = nullptr);
bool ftp_abort_waits(int socket);                    // among the lines that have come
int ftp_put_line(int socket, std::string_view text); // as it is; 0 or -1

// Listens for one data connection of the peer of a control connection. Meanwhile the firewall lets it in.
class ftp_data_port {
  public:
    explicit ftp_data_port(int control);
    ~ftp_data_port();
    ftp_data_port(const ftp_data_port&) = delete;
    ftp_data_port& operator=(const ftp_data_port&) = delete;

    bool is_open() const { return listener >= 0; }
    std::string text() const; // "10,9,0,2,156,64": address and port, as the peer is told

    // The connection, or -1 after FTP_DATA_MS. The peer may come whatever the firewall says of its address,
    // and nobody else.
    int accept() const;

  private:
    int listener;
    ip_endpoint own; // with the port that the peer has to use
    ip_endpoint peer;
    uint16_t opened = 0; // in the firewall
};
