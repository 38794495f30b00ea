#pragma once

// When blocks of sound were heard that follow one another without gaps. A busy machine notices a block late,
// but none before it was heard: the earliest ones of the last seconds tell.

#include <cstdint>

class block_time {
  public:
    // When a block began, all in microseconds. "latest": if its last sample were heard just now
    int64_t next(int64_t latest, int64_t length);

  private:
    void begin_at(int64_t when);

    int64_t time = 0; // at which the next one begins
    int64_t least_delay = INT64_MAX;
    int blocks = 0; // of which that is the least
};
