#pragma once

// The codec processor as its users see it: start-up, and one function for each of its services. Pictures are
// never copied into a call: arguments are addresses in memory that the processor reaches.

#include "board/media/codec_calls.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>

int cw5631_dsp_start(); // 0 when both cores run and speak the right version
uint32_t dsp_get_version();

// The calls of one session that the processor still works on, also long after their caller has given up.
// Until there are none, the session and all that its calls touch are the processor's.
class codec_calls {
  public:
    // For a call: keeps these things until its end.
    template <class... Things> std::shared_ptr<const void> keep(Things... things) {
        ++*count;
        return {count.get(), [count = count, ... things = std::move(things)](const void*) { --*count; }};
    }

    bool any() const { return *count > 0; }

  private:
    std::shared_ptr<std::atomic<int>> count = std::make_shared<std::atomic<int>>(0);
};

uint32_t visualGetContext();

// What a call's records and buffers live in is kept by the owner until the processor has answered.
int visualEncoderOpen(uint32_t context, codec_encoder_settings* settings, std::shared_ptr<const void> owner);
int visualEncoderEncode(uint32_t session, const codec_image* image, codec_picture* picture,
                        std::shared_ptr<const void> owner);
int visualEncoderClose(uint32_t session, uint32_t context);

int visualDecoderOpen(uint32_t context, codec_decoder_settings* settings, std::shared_ptr<const void> owner);
int visualDecoderDecode(uint32_t session, const void* data, uint32_t size, codec_image* image,
                        uint32_t capacity, std::shared_ptr<const void> owner); // JPEG: a whole file
int visualDecoderClose(uint32_t session, uint32_t context);
int visualDecoderSelect(uint32_t session, uint32_t context); // begins anew with a key picture

int scaleImage(const codec_image* to, const codec_image* from, uint32_t context, uint32_t flags,
               std::shared_ptr<const void> owner);
