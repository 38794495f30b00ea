#include "video/video.h"

#include "os/log.h"
#include "video/cameras.h"
#include "video/capture.h"
#include "video/dmsd.h"
#include "video/encoder.h"
#include "video/levels.h"

void video_init() {
    if (dmsd_init(0, 0) != 0) {
        log_printf(LOG_DEBUG, "IMG_GRAB: dmsd_init failed\n");
    }
    cameras_init();
    levels_init();
    cgrab_init();
    encoders_init();
}
