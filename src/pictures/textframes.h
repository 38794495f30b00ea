#pragma once

// Texts of all channels in one stream. A frame is FF 14 40, the length of what follows in two bytes (the
// lower first), the channel, an alarm request, the text, and the exclusive or of all bytes before.

#include <cstdint>
#include <functional>
#include <string>

struct text_frame {
    int channel;
    bool alarm;
    std::string text; // lines; the last one has its end too
};

class text_frames {
  public:
    // The next byte of the stream. True when it completes a sound frame; others are dropped.
    bool take(uint8_t byte, text_frame& frame);

  private:
    bool finish(text_frame& frame);

    std::string gathered; // of the frame that has begun
};
