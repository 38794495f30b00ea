#pragma once

// The video decoder of this machine: one device whose inputs are all the cameras.

void board_video_input_setup(); // registers it
