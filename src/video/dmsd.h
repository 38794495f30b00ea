#pragma once

// The front end of whatever produces video: analogue decoders on recorders, sensors in cameras. A driver
// registers one table for the decoder channels that it serves. Decoders count from 0, cameras from 1.

#include <cstdint>

using dmsd_completion = void (*)(uintptr_t argument);
using dmsd_interrupt = void (*)(int decoder);

struct dmsd_format {
    int first_line;
    int lines;
    int first_pixel;
    int pixels;
};

struct dmsd_settling {
    int16_t values[8];
};

// Any slot may be null.
struct dmsd_ops {
    int (*init)(int decoder, int standard) = nullptr; // 0 PAL, 1 NTSC
    int (*video_std)(int decoder, int standard) = nullptr;
    int (*set_contrast)(int camera, int level) = nullptr;
    int (*set_brightness)(int camera, int level) = nullptr;
    int (*set_colour)(int camera, int level) = nullptr;
    int (*set_camera_mode)(int camera, int flag) = nullptr;
    int (*select_input)(int decoder, int input) = nullptr;
    int (*select_input_cb)(int decoder, int input, dmsd_completion done, uintptr_t argument) = nullptr;
    int (*decoder_output_enable)(int decoder, int enable) = nullptr;
    int (*decoder_output_enable_cb)(int decoder, int enable, dmsd_completion done,
                                    uintptr_t argument) = nullptr;
    int (*set_image_format)(int decoder, int input, int standard, const dmsd_format* format) = nullptr;
    int (*set_image_format_cb)(int decoder, int input, int standard, const dmsd_format* format,
                               dmsd_completion done, uintptr_t argument) = nullptr;
    int (*camera_select)(int decoder, int camera, int argument) = nullptr;
    int (*set_comb_filter)(int camera, int one, int on) = nullptr;
    int (*get_cal_default)(int decoder, int index) = nullptr;
    int (*set_cal_value)(int decoder, int input, int index, int value) = nullptr;
    int (*get_cal_value)(int decoder, int input, int index) = nullptr;
    int (*save_cal_values)(int decoder) = nullptr;
    dmsd_interrupt (*int_attach)(int decoder, int type, dmsd_interrupt handler) = nullptr;
    int (*int_control)(int decoder, int type, int enable) = nullptr;
    int (*check_video_present)(int decoder, int input, int fresh) = nullptr;
    int (*get_settling_details)(dmsd_settling* details) = nullptr;
    int (*get_reg)(int decoder, int number) = nullptr;
    int (*set_reg)(int decoder, int number, int value) = nullptr;
    int (*apply_cal_defaults)(int decoder) = nullptr;
    int (*get_max_res)(int decoder, int input, int* width, int* height) = nullptr;
    int (*reserved)() = nullptr;
    void (*unused)() = nullptr;
    uint32_t (*get_chan_mask)() = nullptr;
    int (*set_image_flip)(int camera, int flip) = nullptr;
    int (*set_image_mirror)(int camera, int mirror) = nullptr;
    int (*set_wb_mode)(int camera, int mode) = nullptr;
    int (*set_auto_exp_mode)(int camera, int mode) = nullptr;
    int (*set_auto_exp_target)(int camera, int target) = nullptr;
};

// 0; 22 for a bad decoder, type or table; -1 when four tables are registered
int dmsd_register_driver(int decoder, int type, const dmsd_ops* ops);

int dmsd_init(int decoder, int standard); // the first call lets the board register its drivers
bool dmsd_check_engine_type();            // true: the grab engine doesn't serve these decoders

int dmsd_select_input(int decoder, int input);
int dmsd_decoder_output_enable(int decoder, int enable);
int dmsd_set_image_format(int decoder, int input, int standard, const dmsd_format* format);
int dmsd_camera_select(int decoder, int camera, int argument);
int dmsd_check_video_present(int decoder, int input, int fresh); // 1, or 0 when the signal is lost
int dmsd_get_max_res(int decoder, int input, int* width, int* height);
uint32_t dmsd_get_chan_mask();

int dmsd_set_contrast(int camera, int level);
int dmsd_set_brightness(int camera, int level);
int dmsd_set_colour(int camera, int level);
int dmsd_set_camera_mode(int camera, int flag);
int dmsd_set_comb_filter(int camera, int one, int on);
int dmsd_set_image_flip(int camera, int flip);
int dmsd_set_image_mirror(int camera, int mirror);
int dmsd_set_wb_mode(int camera, int mode);
int dmsd_set_auto_exp_mode(int camera, int mode);
int dmsd_set_auto_exp_target(int camera, int target);
