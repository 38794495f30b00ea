#pragma once

// What two units say to each other, little-endian. Commands go over a connection each; pictures over one that
// lasts, or as datagrams.

#include "pictures/streamrequest.h"

#include <array>
#include <chrono>
#include <cstdint>

inline constexpr uint16_t PEER_COMMAND_PORT = 50002;
inline constexpr uint16_t PEER_PICTURE_PORT = 50000;
inline constexpr uint16_t PEER_DATAGRAM_PORT = 39000; // pictures, to the unit that asked for them
inline constexpr uint16_t PEER_RESEND_PORT = 39001;   // what it has got, and what is missing

// A line that is broken for 10 s costs no picture. TCP tries again ever later, so that nothing may come for
// more than twice that time.
inline constexpr std::chrono::seconds PEER_PATIENCE(22);

using mac_address = std::array<uint8_t, 6>;

struct peer_command {
    uint32_t type;
    uint32_t size; // of what follows
    uint32_t magic;
};
inline constexpr uint32_t PEER_MAGIC = 0xFAB1;
inline constexpr uint32_t PEER_LONGEST_COMMAND = 1024;

enum peer_command_type : uint32_t {
    IP_STREAMS_STREAM_REQ = 0,
    IP_STREAMS_TEXT_IN_IMAGE = 1,
    IP_STREAMS_CAPABILITY_REQ = 2,
    IP_STREAMS_SETUP_ACTIVITY = 4,
    IP_STREAMS_SETUP_VMD = 5,
    IP_STREAMS_KEEP_ALIVE = 6,
    IP_STREAMS_UDP_RESEND = 7,
};

struct peer_sender { // at the end of every command
    mac_address mac;
    uint8_t filling[2];
};

struct peer_stream_request {
    stream_request_record request; // its server camera is the asking unit's own number
    peer_sender sender;
};
static_assert(sizeof(peer_stream_request) == 84);

struct peer_capability_request {
    uint32_t camera;
    peer_sender sender;
};
static_assert(sizeof(peer_capability_request) == 12);

struct peer_activity_setup {
    uint32_t camera;
    uint32_t enable;
    uint32_t sensitivity;
    std::array<uint16_t, 16> mask;
    peer_sender sender;
};
static_assert(sizeof(peer_activity_setup) == 52);

struct peer_motion_setup {
    uint32_t camera;
    uint32_t enable;
    uint32_t own_camera; // of the asking unit
    std::array<uint32_t, 128> zones;
    peer_sender sender;
};
static_assert(sizeof(peer_motion_setup) == 532);

struct peer_text { // then the text, a zero and the sender
    uint8_t other[10];
    uint16_t channel; // the camera from 0
    uint16_t length;  // of the text
    uint16_t filling;
};
static_assert(sizeof(peer_text) == 16);

struct peer_resend { // as one datagram
    peer_command head;
    uint32_t source;   // of the pictures
    uint32_t position; // in the stream, its lower 24 bits
    int32_t length;    // to send again; or one of those below
    peer_sender sender;
};
static_assert(sizeof(peer_resend) == 32);
inline constexpr int32_t RESEND_NOTHING = 0; // all before the position has come
inline constexpr int32_t RESEND_NEVER = -1;  // nobody receives it any more

// What was found in a picture: behind a picture's header, which names the camera
struct peer_motion {
    uint32_t triggered; // zones
    uint32_t mean, variance, references;
    uint32_t no_picture;
    uint32_t reserved;
};
static_assert(sizeof(peer_motion) == 24);

struct peer_activity {
    uint32_t seen;
    uint32_t no_picture;
    std::array<uint16_t, 16> cells;
};
static_assert(sizeof(peer_activity) == 40);

using peer_text_reply = std::array<char, 512>;   // a text and zeros; empty when the command was refused
inline constexpr char REFUSED_CIRCLE[] = "\0\1"; // an empty one, too: the camera is one of the unit that asks
