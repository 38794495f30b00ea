#pragma once

// A stretch of a camera's recording as a film that other programs play. Times without pictures are cut to two
// seconds.

#include "board/media/moviewriter.h"
#include "store/store.h"

#include <cstdint>
#include <functional>
#include <string>

struct movie_wish {
    int camera = 1;
    int64_t clock = 0;    // where it begins, in ms since 1970 UTC
    int64_t duration = 0; // ms of pictures
    domain_selector domain = domain_selector::any;
    int sound = 0; // its channel, from 1; 0: none
};

struct movie_receiver { // false: he takes no more
    // With the first picture's local time, in seconds, and the name that the camera had then
    std::function<bool(int64_t local, const std::string& name)> begin;
    movie_writer::output write;
};
bool record_movie(const movie_wish& wish, const movie_receiver& to); // false without any picture
