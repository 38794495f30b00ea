#pragma once

// What the command line says about the machine. main() fills it before anything else runs.

#include <cstdint>
#include <map>
#include <string>

struct image_option {
    std::string file;
    int64_t size = 0;   // makes a missing image of this size; 0: it must exist, but for the usual one
    bool usual = false; // nobody named it: it may be missing, and a new disk is made then
};

inline constexpr int SSH_PORT = 22;

struct board_options {
    std::string product = "hxr2";
    std::string data; // absolute
    int port_offset = 8000;
    bool ssh_is_taken = false; // port 22, by the machine's own server when the program started
    std::string bind = "127.0.0.1";
    std::string
        own_network; // the interface outside that leads to it; empty: the unit shows the host's network
    std::map<int, std::string> cameras;     // from 1: "test", "test:WxH", a file, device or address, "none"
    std::map<int, std::string> microphones; // by physical channels, from 0; missing: none
    std::map<int, std::string> loudspeakers;
    std::map<int, image_option> disks; // from 0
    image_option card;                 // an empty file name: none
    std::string plugged;
    std::string writer;                   // the host's disc writer; empty: an emulated one
    std::map<int, std::string> serial;    // from 1: a port of the host in place of a pseudo-terminal
    std::map<int, std::string> keyboards; // from 0: input devices of the host
    bool supervisor = true;
    bool movable_time = false;
    bool restarted = false;  // the firmware runs again: nobody may be there to read a complaint
    bool new_folder = false; // the data folder was missing or empty and is to be prepared
};

extern board_options options;
