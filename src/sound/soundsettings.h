#pragma once

// How the unit records and plays sound: the variables "aud_record_...", "aud_mic_..." and "aud_play_volume".

void sound_settings_init();
void sound_settings_start(); // once they are read
