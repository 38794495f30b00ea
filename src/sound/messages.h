#pragma once

// Spoken messages and tones: WAV files of the application drive, played one after the other. Alarms have them
// played, people do with "message_radio".

#include <string>

void messages_init();

// The numbers count from 0: "messages/message00.wav". -1: the unit has no such output, or too many wait.
int audio_play_message(int number);
int audio_play_file(const std::string& path, int volume, int output); // volume: 1 to 64; output: logical
