#pragma once

// One queue of pictures from a set of cameras, for consumers with a thread of their own: recorder, multicast,
// monitors. Event bits wake them; the consumer's own events share the same group.

#include "base/mask64.h"
#include "pictures/picture.h"

#include <cstdint>

enum seqcam_event : uint32_t { SEQCAM_PICTURE = 1 };

struct seqcam_settings {
    mask64 cameras;
    int profile = 0;        // transmission profile
    bool recording = false; // in place of a profile: what is to be recorded, see recordprofiles.h
    int buffqueue_size = 40;
};

struct seqcam;

seqcam* seqcam_init(const seqcam_settings& settings); // null when there is no queue for it
void seqcam_destroy(seqcam* stream);                  // what is left in its queue is released

void seqcam_set_cameras(seqcam* stream, mask64 cameras);
int seqcam_queue(const seqcam* stream); // others may write pictures into it too

// The oldest picture, to be released by the caller; overrun tells that pictures were lost before it. 0, or -1
// when none is there.
int seqcam_read(seqcam* stream, IMG_STRUCT** picture, bool* overrun = nullptr);
uint32_t seqcam_lost(const seqcam* stream); // pictures, since the start

// The next picture of one camera, to be released by the caller; null when none comes within 10 seconds.
IMG_STRUCT* seqcam_take_one(int camera, int profile);

int seqcam_wait_event(seqcam* stream, uint32_t bits, uint32_t* found, int ticks); // takes the bits it finds
void seqcam_set_event(seqcam* stream, uint32_t bits);

void seqcam_flush_camera(seqcam* stream, int camera); // drops what waits of this camera, from 1
