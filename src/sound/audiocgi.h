#pragma once

// "audio.cgi?channel=0&length=8000": so many next samples of a sound input of the unit, as a WAV file.

void audio_cgi_init();
