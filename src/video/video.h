#pragma once

void video_init(); // decoders, capture and encoder sessions; the codec processor runs already
