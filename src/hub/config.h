#pragma once

// What this unit is. startup/ fills the record before anything else starts; afterwards it is only read. What
// a product may lack has a number or a flag here.

#include "base/mask64.h"

#include <cstdint>
#include <string>

struct product_config {
    std::string product_name;     // "HXR2"
    std::string version;          // of this program
    std::string boot_version;     // of the boot loader
    std::string prompt = "> ";    // of the console; safe mode adds its reason
    std::string application;      // default application name
    std::string factory_password; // default engineering password

    int cameras = 4;
    int ethernet_ports = 1;
    uint32_t serial_ports = 0x1FF; // bit n: COM n + 1
    int debug_port_index = 1;      // the serial port of safe mode, counted from 0

    bool recorder = true; // false: camera
    bool ram_disk = true;
    bool unicode = true;
    bool text_search = true;      // stores the texts of tills and other devices
    bool text_conditions = false; // alarms by text also look at numbers
    bool text_frames = false;     // texts of all channels come through one pipe, in frames
    bool master_form_file = true;

    int contacts = 0;          // alarm inputs
    mask64 end_of_line;        // those wired with end-of-line resistors, which tell a cut wire
    int relays = 0;            // alarm outputs
    bool system_board = false; // whose microcontroller has further ones
    int baxnet_port = 0;       // the serial port of the keyboards that hear of alarms; 0: none
    mask64 audio_inputs;       // channels of sound (pictures/audiochannels.h); the first is the network's
    mask64 audio_outputs;
    bool telemetry = true; // moves cameras
    bool scripts = true;   // runs its owner's programs
    bool display = false;  // has a monitor of its own
    bool event_database = true;

    std::string default_settings; // of a new unit, where they differ from the variables' own: lines of a form

    int drive_wait_ms = 5000; // at most: the wait ends when every drive has been dealt with
};

extern product_config config;

// 0 in normal operation, else why the unit runs in safe mode.
enum safe_mode_reason : int32_t {
    SAFE_MODE_OFF = 0,
    SAFE_MODE_REBOOT_COUNT = 1,
    SAFE_MODE_DISK_ERROR = 2,
    SAFE_MODE_NO_CODECS = 3,
    SAFE_MODE_USER = 4,
    SAFE_MODE_BOOT_LINK = 5,
    SAFE_MODE_INIT = 6,
    SAFE_MODE_CODEC_FAIL = 7,
    SAFE_MODE_CODEC_INCOMPATIBLE = 8,
    SAFE_MODE_USER_UPGRADE = 9,
    SAFE_MODE_APP_LOAD_FAILED = 11,
};
int32_t safe_mode();
void safe_mode_set(int32_t reason); // the console prompt shows it
const char* safe_mode_text(int32_t reason);
std::string console_prompt();

// 1 to 10: 10 means up. Null only reads; a new state is told to the listeners. Returns the previous state.
int32_t system_up_state_update(const int32_t* state);
inline int32_t system_up_state() {
    return system_up_state_update(nullptr);
}
