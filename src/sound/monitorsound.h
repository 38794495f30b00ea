#pragma once

// What is heard beside the first monitor: the sound that other units and recordings send with their pictures,
// and that of the first of the unit's own cameras that it shows live. And whom the unit speaks to:
// "audio_out_ip".

void monitor_sound_init();
