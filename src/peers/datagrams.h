#pragma once

// Streams that come as datagrams. One thread empties their port, puts each stream into order and asks its
// sender for what is missing.

#include "peers/ordering.h"

#include <memory>

struct datagram_record;

class datagram_source {
  public:
    datagram_source(uint32_t address, datagram_order::sink to); // whose functions run on that thread
    ~datagram_source(); // tells the sender that nobody receives it any more
    datagram_source(const datagram_source&) = delete;
    datagram_source& operator=(const datagram_source&) = delete;

    os_clock::time_point last_sign() const;

  private:
    std::shared_ptr<datagram_record> record;
};
