#pragma once

// How the unit records and plays sound: the variables "aud_record_...", "aud_mic_..." and "aud_play_volume".

#include <cstdint>

bool is_network_speaker(uint32_t address); // named as one that may speak here ("audio_in_ip")

void sound_settings_init();
void sound_settings_start(); // once they are read
