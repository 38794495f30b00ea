#pragma once

// Room for connections that last. When it is short, whoever has most of it makes room for others: the same
// user at the same address.

#include "hub/cgi.h"

#include <mutex>

class viewer_room {
  public:
    explicit viewer_room(size_t places) : places(places) {}

  private:
    friend class viewer_place;
    struct viewer {
        int socket;
        uint32_t address;
        std::string user;
        size_t size;
    };

    bool make_room(const web_client& newcomer, size_t size);

    const size_t places;
    std::mutex lock;
    std::vector<viewer> viewers; // the latest last
};

inline constexpr size_t MOST_VIEWERS = 512;
extern viewer_room& picture_viewers;

class viewer_place {
  public:
    // May end other viewers' connections.
    explicit viewer_place(const web_answer& to, viewer_room& room = picture_viewers, size_t size = 1);
    ~viewer_place(); // before the socket is closed
    viewer_place(const viewer_place&) = delete;
    viewer_place& operator=(const viewer_place&) = delete;

    explicit operator bool() const { return taken; } // false: there is no room for this one

  private:
    viewer_room& room;
    const int socket;
    bool taken = false;
};
