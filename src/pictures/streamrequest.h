#pragma once

// What a consumer asks of a camera's stream. The record travels between units as it stands.

#include <cstdint>

// Stream numbers 0 to 5 are the transmission profiles, 6 and 7 the record profiles.
enum stream_number : uint32_t {
    STREAM_HI = 0,
    STREAM_MED = 1,
    STREAM_LO = 2,
    STREAM_HI_MPEG = 3,
    STREAM_MED_MPEG = 4,
    STREAM_LO_MPEG = 5,
    STREAM_RECORD = 6,
    STREAM_RECORD_ALARM = 7,
    STREAM_FOR_UNITS = 8, // to 16: what another unit asked for and no profile has
    STREAM_CONFIGURATION = 23,
    STREAM_DISPLAY = 25,
};
inline constexpr int STREAM_COUNT = 26;

// Others are only watched.
constexpr bool stream_is_recorded(uint32_t number) {
    return number == STREAM_RECORD || number == STREAM_RECORD_ALARM;
}

enum stream_state : uint32_t { STREAM_CLOSE = 0, STREAM_OPEN = 1, STREAM_CHANGE = 2, STREAM_DUMMY = 3 };
inline constexpr uint32_t STREAM_RESEND = 0x8000; // in state: the request has to be sent again

enum stream_flag : uint32_t {
    STREAM_RESTART = 4, // begin with a key picture
    STREAM_AUDIO = 8,
    STREAM_UDP = 0x4000,
    STREAM_REFRESH_ALL = 0x8000, // the upper half counts the requests of a camera and stream
};

struct stream_request_record {
    uint32_t stream;
    uint32_t server_camera; // as this unit shows it, from 1
    uint32_t source_camera; // as its source knows it, from 1
    uint32_t state;
    uint32_t parameters[2];
    uint32_t compression; // 0 JPEG, 1 or 3 MPEG-4, 4 H.264
    uint32_t resolution;  // resolution code
    uint32_t target;      // JPEG: bytes of a picture; else bits a second
    uint32_t factor;      // JPEG: 0 chosen by the target
    uint32_t key_interval;
    uint32_t flags;
    uint32_t quality; // 0 HI, 1 MED, 2 LO
    uint32_t spare[5];
    uint32_t interval; // shortest time between two pictures in ms, 0 for every picture
};
static_assert(sizeof(stream_request_record) == 76);

int get_stream_class(int stream); // 1 pictures for consumers, 2 the rest, 0 for a number that isn't one
int get_stream_index(int stream); // in the tables of each camera, or -1

// Queues the request for the layer that talks to cameras and other units. 0 or -1.
int img_stream_request(const stream_request_record& request);
