#include "board/media/jpegcheck.h"

#include <csetjmp>
#include <cstdio>

#include <jerror.h>
#include <jpeglib.h>

namespace {

struct reader_state : jpeg_error_mgr {
    std::jmp_buf jump;
    bool is_cut = false;
};

void give_up(j_common_ptr codec) {
    std::longjmp(static_cast<reader_state*>(codec->err)->jump, 1);
}

void take_warning(j_common_ptr codec, int) {
    auto* state = static_cast<reader_state*>(codec->err);
    state->is_cut |= state->msg_code == JWRN_HIT_MARKER;
}

void read_all(jpeg_decompress_struct& codec, reader_state& state, std::span<const uint8_t> jpeg) {
    if (setjmp(state.jump) == 0) {
        jpeg_mem_src(&codec, jpeg.data(), jpeg.size());
        jpeg_read_header(&codec, TRUE);
        jpeg_read_coefficients(&codec);
    }
}

} // namespace

bool jpeg_is_cut(std::span<const uint8_t> jpeg) {
    jpeg_decompress_struct codec;
    reader_state state;
    codec.err = jpeg_std_error(&state);
    state.error_exit = give_up;
    state.emit_message = take_warning;
    jpeg_create_decompress(&codec);
    read_all(codec, state, jpeg);
    jpeg_destroy_decompress(&codec);
    return state.is_cut;
}
