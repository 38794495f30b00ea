#pragma once

// A point-to-point session on a serial port, whose packets go through an interface of the unit's network.

#include "board/tunnel.h"
#include "net/line/ppp.h"
#include "os/thread.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

class ppp_line {
  public:
    ppp_line() = default;
    ~ppp_line() { stop(); }

    bool start(int port, const std::string& interface, const ppp_settings& settings);
    void stop(); // tells the peer; the interface is gone afterwards

    bool is_up();        // the interface has its addresses
    std::string ended(); // why the session is over; empty while it isn't
    std::string user();  // with whose name the peer has logged in

  private:
    void carry_from_line(int port);
    void carry_to_line(int port);
    void update_interface();

    std::mutex lock; // of the session
    std::optional<ppp_session> session;
    tunnel network;
    std::string interface;
    uint32_t own_address = 0; // as the interface has them
    uint32_t peer_address = 0;
    std::atomic<bool> stopping = false;
    joined_thread from_line;
    joined_thread to_line;
};
