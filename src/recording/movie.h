#pragma once

// A stretch of a camera's recording as a film that other programs play. Times without pictures are cut to two
// seconds.

#include "board/media/moviewriter.h"
#include "store/store.h"

#include <cstdint>

struct movie_wish {
    int camera = 1;
    int64_t clock = 0;    // where it begins, in ms since 1970 UTC
    int64_t duration = 0; // ms of pictures
    domain_selector domain = domain_selector::any;
};

bool record_movie(const movie_wish& wish, const movie_writer::output& to); // false without any picture
