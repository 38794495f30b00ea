#pragma once

// The channels of sound: which there are, what they are called, which are recorded, and to which cameras they
// belong. A channel has a physical number, from 0: 0 is the network's, 1 the unit's first own one. Sets of
// channels are a mask64, where channel n is member n + 1, as in the header of a block. People count an input
// or output of a kind by its logical number, from 0. The last channels, one for each camera, are the sound
// of cameras elsewhere: what comes with the pictures of other units, and network cameras' microphones.

#include "base/cameranumber.h"
#include "base/mask64.h"
#include "os/notice.h"

#include <string>

inline constexpr int AUDIO_CHANNELS = 36;

enum class audio_direction { output, input };
enum class audio_place { server, local }; // fed by the network, or a microphone and loudspeaker of this unit

void audio_channels_init();  // registers the variables "aud_..." of this module
void audio_channels_start(); // once the settings are read: joins cameras and channels

// A camera on the network that may have a microphone, by the address of its sound; "none" when it hasn't
void audio_connect_camera(camera_number camera, const std::string& address);

// The physical channel, or -1.
int audio_map_channel(audio_place place, int logical, audio_direction direction);

int audio_channel_of(camera_number camera);     // whose sound belongs to its pictures, or -1
bool audio_may_come_from(camera_number camera); // a microphone is connected, or another unit brings it
mask64 audio_channels_of(mask64 cameras);       // for whoever may see these cameras
mask64 audio_channels_from_mask(mask64 local);  // of logical inputs, as requests and settings name them

mask64 audio_heard_channels(); // that microphones bring, and not only other units

// What a client hears who asks for these inputs, or for none in particular, beside these cameras
mask64 audio_channels_for(mask64 local, mask64 cameras, mask64 allowed_cameras);

// The same of recordings. They also have what came from the network, as the input behind the last local one.
// It belongs to no camera: whoever may see them all hears it.
mask64 audio_replayed_for(mask64 local, mask64 cameras, mask64 allowed_cameras);

// "aud_rec_mask": the unit's own inputs by their logical numbers, and cameras elsewhere by their channels.
// The network's with "aud_rec_rx"
mask64 audio_recorded_channels();
void audio_record_network(bool also); // while a recorded monitor brings it
extern notice<> audio_recording_changed;
