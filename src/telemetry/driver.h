#pragma once

// What a protocol's driver is asked to do, and what it knows of its camera. A driver is one function, which
// only makes messages (telemetry/sender.h): it is called for one camera after the other, and never waits.

#include "base/cameranumber.h"
#include "os/clock.h"

#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>

enum tlm_status : int {
    TLM_SUCCESS = 0,
    TLM_BAD_PARAMETER = -1,
    TLM_CAMERA_BUSY = -2,
    TLM_OFF = -3,
    TLM_QUEUE_FULL = -5,
    TLM_UNSUPPORTED = -6,
    TLM_BAD_CONTEXT = -8,
    TLM_NO_PORT = -10,
    TLM_TIMEOUT = -12,
    TLM_COMMS_FAILURE = -13,
    TLM_UNEXPECTED_ANSWER = -17,
};
const char* tlm_status_text(int status);

enum class tlm_op : uint8_t {
    init, // the camera is bound; the first argument is a mask of the ports that are new to the protocol
    select_monitor,
    aux_control, // number, state
    goto_preset,
    store_preset,
    patrol, // sequence; 0: stop
    zoom_in,
    zoom_out,
    zoom_stop,
    focus_near,
    focus_far,
    focus_stop,
    iris_open,
    iris_close,
    iris_stop,
    pan_left,
    pan_right,
    pan_stop,
    tilt_up,
    tilt_down,
    tilt_stop,
    stop_all,
    send_raw_command, // two words of the protocol's own
    tilt_speed,       // 0 to 15
    pan_speed,
    zoom_speed,
    focus_speed,
    release,
    autopan, // sequence; 0: stop
    clear_preset,
    alarm_state,
    auto_zoom,
    auto_focus,
    auto_iris,
    menu_activate,
    menu_exit,
    menu_item_select,
    patrol_program,
    autopan_program,
    define_zone, // number, stage
};

constexpr bool tlm_is_move(tlm_op operation) {
    return operation >= tlm_op::zoom_in && operation <= tlm_op::stop_all;
}

// How a camera moves
enum tlm_motion : uint32_t {
    TLM_IRIS_OPEN = 0x40,
    TLM_IRIS_CLOSE = 0x80,
    TLM_PAN_LEFT = 0x100,
    TLM_PAN_RIGHT = 0x200,
    TLM_TILT_UP = 0x400,
    TLM_TILT_DOWN = 0x800,
    TLM_FOCUS_NEAR = 0x1000,
    TLM_FOCUS_FAR = 0x2000,
    TLM_ZOOM_IN = 0x4000,
    TLM_ZOOM_OUT = 0x8000,
    TLM_IRIS = TLM_IRIS_OPEN | TLM_IRIS_CLOSE,
    TLM_PAN = TLM_PAN_LEFT | TLM_PAN_RIGHT,
    TLM_TILT = TLM_TILT_UP | TLM_TILT_DOWN,
    TLM_FOCUS = TLM_FOCUS_NEAR | TLM_FOCUS_FAR,
    TLM_ZOOM = TLM_ZOOM_IN | TLM_ZOOM_OUT,
};

struct tlm_cam_t;
using tlm_driver = int (*)(const tlm_cam_t& camera, tlm_op operation, int first, int second);

enum class tlm_link : int { none, coax, rs485, rs232, ip };

// How a protocol calls its cameras: by their numbers, by one less, by the inputs of a matrix, or not at all
enum class tlm_numbering : int { from_1, from_0, inputs, only_one };

inline constexpr int TLM_PROTOCOLS = 39;
struct tlm_protocol_t {
    const char* name;
    tlm_link link;
    const char* tag;   // of the driver's lines in the log
    tlm_driver driver; // null: there is none
    tlm_numbering numbering;
    bool has_menu;
    int default_speed;
    int baud;
    int data_bits;
    int stop_bits;
    int parity; // 0 none, 1 odd, 2 even
};

// Drivers read it. What changes with an operation has changed already when they are called for it, but for
// the running sequences.
struct tlm_cam_t {
    camera_number number{};
    int protocol = 0;
    const tlm_protocol_t* row = nullptr;
    tlm_op operation = tlm_op::init; // for which the driver is called
    int owner = 0;                   // the source that holds the camera; 0: none
    uint32_t motion = 0;             // of tlm_motion
    int pan_speed = 0;
    int tilt_speed = 0;
    int zoom_speed = 15;
    int focus_speed = 15;
    os_clock::time_point last_command{};
    uint32_t aux = 0; // bit n: output n is on
    bool menu_active = false;
    int patrol = 0;
    int autopan = 0;
    int preset = -1; // where the camera was sent last; -1: nowhere, or it has moved since
    int fixed_zoom_speed = 0;
};

// Rows of the protocols that somebody must tell apart
enum tlm_protocol_number : int {
    TLM_PANASONIC_CS600 = 14,
    TLM_PELCO_P = 16,
    TLM_PELCO_D = 17,
    TLM_SENSORMATIC = 21,
    TLM_AD_MATRIX = 28,
    TLM_SONY_LENS = 32,
    TLM_SONY_IP = 36,
    TLM_CANON = 37,
};

extern std::atomic<int32_t> telm_offset; // between the numbers of the cameras and their addresses

int tlm_address(const tlm_cam_t& camera); // as its protocol sends it

int tlm_get_matrix_context(); // the monitor on which a matrix shows its cameras
void tlm_set_matrix_context(int monitor);

std::string tlm_bytes(std::initializer_list<int> values); // each cut to 8 bits
uint8_t tlm_sum(std::string_view bytes);

// For those who keep a camera's movement as bits: what an operation clears and sets in one of its bytes
struct tlm_bits {
    tlm_op operation;
    size_t byte;
    uint8_t clears;
    uint8_t sets;
};
bool tlm_change_bits(std::span<const tlm_bits> rows, tlm_op operation, std::span<uint8_t> bytes);

// What cameras on the network don't know they accept, and do nothing.
int tlm_accept(tlm_op operation, int first, int second);
