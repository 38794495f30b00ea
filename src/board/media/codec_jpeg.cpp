#include "board/media/codec_encoder.h"
#include "board/media/jpegtables.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

namespace {

// Start of image, frame and scan header: what is written in front of the data when no tables are asked for
constexpr size_t HEADER_SIZE = 2 + 19 + 14;

struct output : jpeg_destination_mgr {
    uint8_t header[HEADER_SIZE];
    uint8_t* data;
    size_t capacity;
    bool begun; // the header is through
    bool full;
};

struct problem : jpeg_error_mgr {
    std::jmp_buf jump;
};

void begin_output(j_compress_ptr codec) {
    auto* to = static_cast<output*>(codec->dest);
    to->next_output_byte = to->header;
    to->free_in_buffer = sizeof to->header;
    to->begun = to->full = false;
}

boolean next_buffer(j_compress_ptr codec) {
    auto* to = static_cast<output*>(codec->dest);
    to->full = to->begun; // the rest of a picture that is too large goes over its beginning
    to->begun = true;
    to->next_output_byte = to->data;
    to->free_in_buffer = to->capacity;
    return TRUE;
}

class jpeg_encoder : public picture_encoder {
  public:
    jpeg_encoder() {
        codec.err = jpeg_std_error(&errors);
        errors.error_exit = [](j_common_ptr failed) {
            std::longjmp(static_cast<problem*>(failed->err)->jump, 1);
        };
        errors.output_message = [](j_common_ptr) {};
        jpeg_create_compress(&codec);
        codec.dest = &to;
        to.init_destination = begin_output;
        to.empty_output_buffer = next_buffer;
        to.term_destination = [](j_compress_ptr) {};
    }
    ~jpeg_encoder() override { jpeg_destroy_compress(&codec); }

    codec_status encode(const frame_view& frame, uint8_t* data, codec_picture& picture) override {
        if (setjmp(errors.jump)) {
            jpeg_abort_compress(&codec);
            return CODEC_FAILED;
        }
        to.data = data;
        to.capacity = picture.capacity;
        picture.factor = std::clamp<uint32_t>(picture.factor, 1, 255);
        prepare(frame, int(picture.factor));
        jpeg_start_compress(&codec, FALSE);
        write_rows(frame);
        jpeg_finish_compress(&codec);
        picture.size = uint32_t(to.capacity - to.free_in_buffer);
        picture.key = 1;
        return to.full ? CODEC_OVERSIZE : CODEC_OK;
    }

  private:
    void prepare(const frame_view& frame, int factor) {
        if (frame.width != int(codec.image_width) || frame.height != int(codec.image_height)) {
            codec.image_width = frame.width;
            codec.image_height = frame.height;
            codec.input_components = 3;
            codec.in_color_space = JCS_YCbCr;
            jpeg_set_defaults(&codec); // luminance sampled 2x2, the standard's Huffman tables
            codec.raw_data_in = TRUE;
            codec.write_JFIF_header = FALSE;
            last_factor = 0;
        }
        if (factor != last_factor) {
            const jpeg_quantisation& tables = jpeg_quantisation_for(factor);
            unsigned natural[2][64];
            for (int position = 0; position < 64; ++position) {
                natural[0][jpeg_zigzag[position]] = tables.luminance[position];
                natural[1][jpeg_zigzag[position]] = tables.chrominance[position];
            }
            jpeg_add_quant_table(&codec, 0, natural[0], 100, TRUE);
            jpeg_add_quant_table(&codec, 1, natural[1], 100, TRUE);
            last_factor = factor;
        }
        jpeg_suppress_tables(&codec, TRUE);
    }

    void write_rows(const frame_view& frame) {
        const frame_plane planes[3] = {frame.plane(0), frame.plane(1), frame.plane(2)};
        for (int y = 0; y < frame.height; y += 16) {
            JSAMPROW rows[3][16];
            for (int row = 0; row < 16; ++row) {
                rows[0][row] = planes[0].data + size_t(y + row) * planes[0].pitch;
            }
            for (int row = 0; row < 8; ++row) {
                rows[1][row] = planes[1].data + size_t(y / 2 + row) * planes[1].pitch;
                rows[2][row] = planes[2].data + size_t(y / 2 + row) * planes[2].pitch;
            }
            JSAMPARRAY image[3] = {rows[0], rows[1], rows[2]};
            jpeg_write_raw_data(&codec, image, 16);
        }
    }

    jpeg_compress_struct codec{};
    problem errors{};
    output to{};
    int last_factor = 0;
};

} // namespace

std::unique_ptr<picture_encoder> make_jpeg_encoder(const codec_encoder_settings&) {
    return std::make_unique<jpeg_encoder>();
}
