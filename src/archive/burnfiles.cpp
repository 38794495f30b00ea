#include "archive/burnfiles.h"

#include "archive/cdrw.h"
#include "archive/isoimage.h"
#include "os/clock.h"
#include "os/log.h"

#include <chrono>

namespace {

constexpr uint32_t CAPACITY = 665'600; // kB
constexpr const char* TEMP_DRIVE = "/datadrive";

// A drive that spins up knows nothing yet.
bool takes_image(const open_device& drive) {
    disc_media media;
    int status = cdrw_check_media(drive, media);
    if (status != 0 || !media.is_present) {
        os_sleep_for(std::chrono::seconds(1));
        log_printf(LOG_DEBUG, "FILE_OP: cdrw_check_media returned status = %d (count=%d, now trying again)\n",
                   status, 1);
        status = cdrw_check_media(drive, media);
    }
    return status == 0 && media.takes_image();
}

std::string behind_drive(const std::string& target) {
    const size_t colon = target.find(':');
    return colon == target.npos ? target : target.substr(colon + 1);
}

bool burn(const std::string& drive, const std::vector<std::string>& sources,
          const std::vector<std::string>& targets, const std::string& volume) {
    const iso_image_pointer image = iso_image_start(volume, CAPACITY, TEMP_DRIVE);
    for (size_t i = 0; i < sources.size(); ++i) {
        if (iso_image_add_file(image.get(), sources[i], behind_drive(targets[i]), iso_source::copied) !=
            ISO_OK) {
            return false;
        }
    }
    if (const int error = iso_image_burn(image.get(), drive)) {
        log_printf(LOG_DEBUG, "FILE_OP: Error %d burning\n", error);
        return false;
    }
    log_printf(LOG_DEBUG, "FILE_OP: Verifying\n");
    if (iso_image_verify(image.get(), drive) != ISO_OK) {
        log_printf(LOG_DEBUG, "FILE_OP: Error verifying\n");
        return false;
    }
    log_printf(LOG_DEBUG, "FILE_OP: Burn & verify successful\n");
    return true;
}

} // namespace

bool file_op_burn_cd(const std::vector<std::string>& sources, const std::vector<std::string>& targets,
                     const std::string& volume) {
    const size_t colon = targets.empty() ? std::string::npos : targets[0].find(':');
    const std::string name = colon == std::string::npos ? "CD0" : targets[0].substr(0, colon);
    const open_device drive = cdrw_open(name);
    if (!drive || !takes_image(drive)) {
        return false;
    }
    cdrw_lock_media(drive, true);
    const bool burnt = burn(name, sources, targets, volume);
    cdrw_lock_media(drive, false);
    return burnt && cdrw_eject(drive) == 0;
}
