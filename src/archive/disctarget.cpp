#include "archive/archivesettings.h"
#include "archive/cdrw.h"
#include "archive/isoimage.h"
#include "archive/job.h"
#include "archive/room.h"

#include "base/format.h"
#include "base/path.h"
#include "board/chips/discbay.h"
#include "os/log.h"

#include <set>

namespace {

constexpr const char* TEMP_DRIVE = "/datadrive";
constexpr uint32_t RESERVE = 512; // kB for the lists that come last

// The files stay where they are until the disc is written: nothing is copied twice.
class disc_image : public archive_target {
  public:
    disc_image(const archive_job& job, archive_progress& progress) : job(job), progress(progress) {}
    ~disc_image() override;

    int open() override;
    int put(archive_source& source, std::string& path, const std::string& tag) override;
    int put_viewer(const std::string& folder) override {
        return iso_image_add_tree(image.get(), folder, "", iso_source::in_place) == 0 ? ARCHIVE_DONE
                                                                                      : ARCHIVE_INCOMPLETE;
    }
    int finish() override;
    bool has(const std::string& path) override { return files.contains(path); }
    void remove(const std::string&) override { is_spoilt = true; }
    std::string heading() const override { return "CD Archive, " + cd_srv_drive.get(); }
    bool is_disc() const override { return true; }

  private:
    int add(archive_source& source, const std::string& path);
    int burn();

    const archive_job& job;
    archive_progress& progress;
    open_device drive;
    iso_image_pointer image;
    std::set<std::string> files;
    bool is_spoilt = false; // holds what was written over meanwhile
};

int disc_image::open() {
    const std::string name = cd_srv_drive.get();
    drive = cdrw_open(name);
    if (!drive) {
        log_printf(LOG_DEBUG, "DOWNLOAD: Invalid CD drive %s\n", name.c_str());
        return ARCHIVE_NO_DRIVE;
    }
    disc_media media;
    if (const int status = cdrw_check_media(drive, media)) {
        log_printf(LOG_DEBUG, "DOWNLOAD: Check media error %d\n", status);
        return ARCHIVE_NO_DRIVE;
    }
    if (!media.takes_image()) {
        log_printf(LOG_DEBUG, "DOWNLOAD: Error - Need blank disk\n");
        return ARCHIVE_NOT_BLANK;
    }
    const std::string volume = strprintf("%.24s(%08u)", archive_system_name().c_str(), job.id % 100'000'000);
    image = iso_image_start(volume, media.blocks * 2, TEMP_DRIVE);
    cdrw_lock_media(drive, true);
    return image ? ARCHIVE_DONE : ARCHIVE_FULL;
}

disc_image::~disc_image() {
    if (image) {
        cdrw_lock_media(drive, false);
    }
}

int disc_image::add(archive_source& source, const std::string& path) {
    if (!source.open() || !source.read_to_end()) {
        return source.is_aborted() ? ARCHIVE_ABORTED : ARCHIVE_INCOMPLETE;
    }
    iso_image_info info;
    iso_image_get_info(image.get(), info);
    const bool is_recording = path.ends_with(".PAR");
    if (is_recording && info.free < source.size() / 1024 + RESERVE) {
        log_printf(LOG_DEBUG, "DOWNLOAD: No more files allowed - remaining space is %u\n", info.free);
        return ARCHIVE_FULL;
    }
    // Lists are written anew by the next archive.
    const iso_source how = is_recording ? iso_source::in_place : iso_source::copied;
    const int error = iso_image_add_file(image.get(), source.path, path, how);
    if (error != ISO_OK) {
        log_printf(LOG_DEBUG, "DOWNLOAD: %s can't be put onto the disc: %s\n", path.c_str(),
                   iso_error_text(error));
    }
    return error == ISO_OK ? ARCHIVE_DONE : error == ISO_IMAGE_FULL ? ARCHIVE_FULL : ARCHIVE_INCOMPLETE;
}

int disc_image::put(archive_source& source, std::string& path, const std::string& tag) {
    path = free_path(path, tag);
    const int result = add(source, path_cat(cd_directory.get(), path));
    if (result == ARCHIVE_DONE) {
        files.insert(path);
    }
    return result;
}

int disc_image::burn() {
    const std::string name = cd_srv_drive.get();
    if (const int error = iso_image_burn(image.get(), name, [&](int64_t bytes) { progress.done += bytes; })) {
        log_printf(LOG_DEBUG, "DOWNLOAD: End of iso burn, error - status %d\n", error);
        return ARCHIVE_NOT_BURNT;
    }
    if (job.options & ARCHIVE_VERIFIED) {
        arch_status[1] = ARCHIVE_VERIFIES;
        sysvar_changed("arch_status");
        if (const int error = iso_image_verify(image.get(), name)) {
            log_printf(LOG_DEBUG, "DOWNLOAD: Error %d verifying\n", error);
            return ARCHIVE_NOT_VERIFIED;
        }
    }
    return ARCHIVE_DONE;
}

int disc_image::finish() {
    if (is_spoilt) {
        return ARCHIVE_INCOMPLETE;
    }
    const int result = burn();
    cdrw_lock_media(drive, false);
    const bool is_image = !disc_bay_folder().empty(); // nobody stands there to put in the next one
    if (job.options & ARCHIVE_EJECTED || (is_image && result == ARCHIVE_DONE)) {
        cdrw_eject(drive);
    }
    return result;
}

} // namespace

std::unique_ptr<archive_target> disc_target(const archive_job& job, archive_progress& progress) {
    return std::make_unique<disc_image>(job, progress);
}

int blank_disc() {
    disc_media media;
    const bool is_there = cdrw_check_media(cdrw_open(cd_srv_drive.get()), media) == 0 && media.takes_image();
    return is_there ? media.change + 1 : 0;
}

medium_room disc_room() {
    disc_media media;
    if (cdrw_check_media(cdrw_open(cd_srv_drive.get()), media) != 0 || !media.is_present) {
        return {};
    }
    medium_room room;
    room.flags = 1U | (media.is_open ? 2U : 0) | (media.is_blank ? 4U : 0) | (media.is_erasable ? 8U : 0) |
                 (media.is_dvd ? 16U : 0);
    room.all = media.blocks * 2;
    room.free = media.takes_image() ? room.all : 0;
    room.for_video = room.free > 2 * RESERVE ? room.free - 2 * RESERVE : 0;
    return room;
}
