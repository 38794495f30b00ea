#pragma once

// Kinds of network cameras: how the address of a picture is made for each. People write them into
// "/appdrive/etc/IP_CAMS.INI".

#include <string>
#include <string_view>
#include <vector>

struct camera_type {
    std::string name;
    std::string jpeg_url;
    std::string mpeg_url;       // the JPEG address when it has none
    std::string init_url;       // asked for once, first
    std::string resolutions[3]; // what it calls high, medium and low
    std::string user;
    std::string password;
    bool has_resolutions = false;
    int native = 0;      // 1: it is a unit like this one; 2: it speaks like one
    bool is_raw = false; // it sends JPEG files without any frame

    bool operator==(const camera_type&) const = default;
};

std::vector<camera_type> read_camera_types(std::string_view text);

struct camera_address {
    std::string host;   // with its port when it isn't the usual one
    int resolution = 0; // 0 high, 1 medium, 2 low
    int number = 1;     // of the camera there
    int rate = 5;       // pictures a second
    int bandwidth = 0;
};

// The text of the file with another log-in for the type at this place in it. People's comments stay.
std::string change_camera_login(std::string_view text, size_t type, const std::string& user,
                                const std::string& password);

// As it stands in the file
std::string camera_type_text(const camera_type& type);

// An address as people write it, "http://10.0.0.7:81/snap.jpg": what comes before "://", what after it, and
// the host with its port.
std::string_view address_scheme(std::string_view address);
std::string_view address_without_scheme(std::string_view address);
std::string_view address_host(std::string_view address);

struct camera_login {
    std::string user;
    std::string password;

    bool operator==(const camera_login&) const = default;
};

// Takes it out of an address, "rtsp://NAME:PASSWORD@10.0.0.7/stream", whose rest stays.
camera_login take_login(std::string& address);

// Puts them in place of "<ip>", "<res>", "<cam>" and the other marks.
std::string expand_camera_url(std::string_view url, const camera_type& type, const camera_address& of);
