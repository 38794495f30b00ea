#pragma once

// The driver of the HDMI transmitter, an ADV7523 or an AD9889: hears when a monitor is plugged in, reads what
// it can show, and sets format, colours and sound.

void hdmi_start();                 // looks for one
int hdmi_get_state();              // 1 while a monitor is plugged in
int hdmi_set_audio_rate(int rate); // 32000, 44100, 48000 or 96000; else -1, and nothing changes
