#include "video/dmsd.h"

#include "base/errors.h"
#include "os/log.h"
#include "video/hostdecoder.h"

#include <utility>

namespace {

constexpr int DECODERS = 1;

struct driver {
    uint32_t channels = 0;
    const dmsd_ops* ops = nullptr;
};

driver drivers[4];
int decoder_type = -1;

const dmsd_ops* owner_of(int decoder) {
    const uint32_t channel = decoder >= 0 && decoder < 32 ? 1u << decoder : 0;
    for (const driver& entry : drivers) {
        if (entry.channels & channel) {
            return entry.ops;
        }
    }
    return nullptr;
}

// Calls the slot of the driver that owns the decoder. Without an owner the call is logged and fails.
template <class... SLOT, class... ARGUMENTS>
int route(const char* name, int failure, int absent, int decoder, int (*dmsd_ops::*slot)(SLOT...),
          ARGUMENTS... arguments) {
    const dmsd_ops* ops = owner_of(decoder);
    if (!ops) {
        log_printf(LOG_DEBUG, "DMSD_DRV: Error, no DMSD functions installed (%s)\n", name);
        return failure;
    }
    return ops->*slot ? (ops->*slot)(arguments...) : absent;
}

// A camera's setting goes to every driver.
template <class... SLOT, class... ARGUMENTS>
int broadcast(int (*dmsd_ops::*slot)(SLOT...), ARGUMENTS... arguments) {
    int result = 0;
    for (const driver& entry : drivers) {
        if (entry.ops && entry.ops->*slot) {
            result = (entry.ops->*slot)(arguments...);
        }
    }
    return result;
}

void find_drivers() {
    if (decoder_type == -1) {
        board_video_input_setup();
    }
}

} // namespace

int dmsd_register_driver(int decoder, int type, const dmsd_ops* ops) {
    if (decoder < 0 || decoder >= DECODERS || type < 1 || !ops) {
        return sys::einval;
    }
    decoder_type = type;
    for (driver& entry : drivers) {
        if (entry.ops == ops || !entry.ops) {
            entry.ops = ops;
            entry.channels |= 1u << decoder;
            return 0;
        }
    }
    log_printf(LOG_DEBUG, "DMSD_DRV: Exhausted number of driver entries\n");
    return -1;
}

int dmsd_init(int decoder, int standard) {
    find_drivers();
    if (!owner_of(decoder)) {
        log_printf(LOG_DEBUG, "DMSD_DRV: ERROR, no DMSD hardware detected\n");
        return -1;
    }
    return route("dmsd_init", -1, 0, decoder, &dmsd_ops::init, decoder, standard);
}

bool dmsd_check_engine_type() {
    find_drivers();
    return decoder_type == 5 || decoder_type == 6;
}

int dmsd_select_input(int decoder, int input) {
    return route("dmsd_select_input", 0, 0, decoder, &dmsd_ops::select_input, decoder, input);
}

int dmsd_decoder_output_enable(int decoder, int enable) {
    return route("dmsd_decoder_output_enable", 0, 0, decoder, &dmsd_ops::decoder_output_enable, decoder,
                 enable);
}

int dmsd_set_image_format(int decoder, int input, int standard, const dmsd_format* format) {
    return route("dmsd_set_image_format", 0, 0, decoder, &dmsd_ops::set_image_format, decoder, input,
                 standard, format);
}

int dmsd_camera_select(int decoder, int camera, int argument) {
    return route("dmsd_camera_select", 1, 1, decoder, &dmsd_ops::camera_select, decoder, camera, argument);
}

int dmsd_check_video_present(int decoder, int input, int fresh) {
    return route("dmsd_check_video_present", -1, -1, decoder, &dmsd_ops::check_video_present, decoder, input,
                 fresh);
}

int dmsd_get_max_res(int decoder, int input, int* width, int* height) {
    return route("dmsd_get_max_res", -1, -1, decoder, &dmsd_ops::get_max_res, decoder, input, width, height);
}

uint32_t dmsd_get_chan_mask() {
    const dmsd_ops* ops = owner_of(0);
    return ops && ops->get_chan_mask ? ops->get_chan_mask() : 0;
}

int dmsd_set_contrast(int camera, int level) {
    return broadcast(&dmsd_ops::set_contrast, camera, level);
}

int dmsd_set_brightness(int camera, int level) {
    return broadcast(&dmsd_ops::set_brightness, camera, level);
}

int dmsd_set_colour(int camera, int level) {
    return broadcast(&dmsd_ops::set_colour, camera, level);
}

int dmsd_set_camera_mode(int camera, int flag) {
    return broadcast(&dmsd_ops::set_camera_mode, camera, flag);
}

int dmsd_set_comb_filter(int camera, int one, int on) {
    return broadcast(&dmsd_ops::set_comb_filter, camera, one, on);
}

int dmsd_set_image_flip(int camera, int flip) {
    return broadcast(&dmsd_ops::set_image_flip, camera, flip);
}

int dmsd_set_image_mirror(int camera, int mirror) {
    return broadcast(&dmsd_ops::set_image_mirror, camera, mirror);
}

int dmsd_set_wb_mode(int camera, int mode) {
    return broadcast(&dmsd_ops::set_wb_mode, camera, mode);
}

int dmsd_set_auto_exp_mode(int camera, int mode) {
    return broadcast(&dmsd_ops::set_auto_exp_mode, camera, mode);
}

int dmsd_set_auto_exp_target(int camera, int target) {
    return broadcast(&dmsd_ops::set_auto_exp_target, camera, target);
}
