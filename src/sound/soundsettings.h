#pragma once

// How the unit records and plays sound: the variables "aud_record_...", "aud_mic_..." and "aud_play_volume".

#include "hub/sysvar.h"

extern sv_text<256> network_speakers; // "audio_in_ip": units that may speak here, beside those that are known

void sound_settings_init();
void sound_settings_start(); // once they are read
