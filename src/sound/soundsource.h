#pragma once

// Brings the sound of the unit's own inputs and of network cameras into the distribution, each only while
// somebody wants it.

#include "pictures/audioblock.h"

struct sound_form {
    uint32_t type = AUDIO_PCM_8000; // of the samples
    bool as_adpcm = true;           // they become ADPCM of the same rate
    bool operator==(const sound_form&) const = default;
};

void sound_source_start();
sound_form sound_source_form();              // of the blocks
void sound_source_set_form(sound_form form); // from now on
