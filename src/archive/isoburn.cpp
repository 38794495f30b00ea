/*
 * Writes an image to a blank CD or DVD in a single pass. The tree is given its block positions
 * first, then the drive is opened and the disc checked; nothing is written until the checks and
 * the drive's settings have succeeded. A CD begins with a cue sheet and a gap, a DVD with a
 * reservation, and then the parts of the volume pass through one disc_stream that gathers them
 * into large writes. The first error is handed on as an ISO code and the writing after it is
 * skipped, but the drive's cache is still synchronised.
 */
#include "archive/isoimage.h"

#include "archive/disccommands.h"
#include "archive/isotree.h"
#include "archive/isovolume.h"
#include "base/errors.h"
#include "base/files.h"
#include "base/path.h"
#include "os/clock.h"
#include "os/log.h"
#include "os/timerfn.h"
#include "unit/unitclock.h"

#include <algorithm>
#include <chrono>
#include <cstring>

namespace {

constexpr size_t BUFFER = 65536; // written at once
constexpr uint16_t DVD_PLUS_RW = 0x1A;
constexpr uint16_t DVD_PLUS_R = 0x1B;
constexpr uint16_t DVD_PLUS_R_DL = 0x2B;

// Takes the negative error of a drive call. Zero is the one success. A positive number ends in the
// default as well, so a count of bytes has to be sorted out before it gets here, as flush and
// begin_cd do.
int code_of_error(int64_t result) {
    switch (-result) {
    case 0:
        return ISO_OK;
    case sys::eagain:
        return ISO_TIMEOUT;
    case sys::ebadformat:
        return ISO_MEDIUM_FAULT;
    case sys::enomedium:
    case sys::emediachanged:
    case sys::emediarequest:
        return ISO_NO_DISC;
    case sys::eacces:
        return ISO_PROTECTED;
    default:
        return ISO_DRIVE_ERROR;
    }
}

// Blocks on their way to the drive, in order and without a gap. After a failure it takes no more.
class disc_stream {
  public:
    // Both are kept as references, so the drive and the callback have to outlive the stream.
    disc_stream(const open_device& drive, const iso_written& told) : drive(drive), told(told) {}

    int write(const std::vector<uint8_t>& whole_blocks) {
        // What commit returns isn't needed here: a failed flush also sets result, and that ends
        // the loop.
        for (size_t done = 0; done < whole_blocks.size() && result == ISO_OK;) {
            const size_t size = std::min(room(), whole_blocks.size() - done);
            std::memcpy(place(), &whole_blocks[done], size);
            done += size;
            commit(size);
        }
        return result;
    }
    // With room and commit this lets a caller fill the buffer directly, without a copy in between.
    // It may put in no more than room() bytes, and they count once commit is told. Room is above
    // zero between calls, because the commit that fills the buffer also empties it.
    uint8_t* place() { return &buffer[filled]; }
    size_t room() const { return buffer.size() - filled; }
    int commit(size_t size) {
        filled += size;
        return filled == buffer.size() ? flush() : result;
    }
    int flush();

  private:
    void wait_for_room();

    const open_device& drive;
    const iso_written& told;
    std::vector<uint8_t> buffer = std::vector<uint8_t>(BUFFER);
    size_t filled = 0;
    int64_t next = 0; // byte on the disc
    int result = ISO_OK;
};

// A drive that is full would answer "busy", and both would wait longer than they need to.
void disc_stream::wait_for_room() {
    disc_buffer level;
    // Drives with 128 kB of buffer or less are not waited for. With 2 MB (2097152 bytes) a round
    // sleeps 10 + 9 = 19 ms, and the level is asked for again until more than 64 kB are free. An
    // error ends the wait, and the write that follows shows what is wrong.
    while (drive.ioctl(DISC_BUFFER_LEVEL, &level) >= 0 && level.size > 2 * BUFFER && level.free <= BUFFER) {
        os_sleep_for(std::chrono::milliseconds(10 + level.size / 230400));
    }
}

int disc_stream::flush() {
    if (filled == 0 || result != ISO_OK) {
        // Bytes gathered after a failure are dropped here, so that the buffer doesn't stay full.
        filled = 0;
        return result;
    }
    wait_for_room();
    const int64_t written = drive.write(next, buffer.data(), filled);
    if (written < 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: Error from write_cd is %d\n", int(-written));
        result = code_of_error(written);
    } else if (written != int64_t(filled)) {
        // A short write counts as a failure. Going on would leave a gap, since next moves on by
        // the whole buffer.
        result = ISO_WRITE_ERROR;
    }
    if (told) {
        // The callback gets the size of this one write, not the sum so far.
        told(int64_t(filled));
    }
    next += int64_t(filled);
    filled = 0;
    return result;
}

// Sends exactly node.size bytes, the size for which the layout has room. If the file has grown
// since it was added, the rest is left out; if it has shrunk, the read comes back empty and the
// result is ISO_BAD_FILE. An empty file sends nothing.
int send_file(disc_stream& stream, const iso_node& node) {
    const int file = sys::open(node.source.c_str(), sys::open_read);
    if (file < 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: Error during CD burn - unable to read source file %s\n",
                   node.source.c_str());
        return ISO_BAD_FILE;
    }
    int result = ISO_OK;
    for (int64_t left = node.size; left > 0 && result == ISO_OK;) {
        const auto wanted = size_t(std::min<int64_t>(left, int64_t(stream.room())));
        const ssize_t got = sys::read(file, stream.place(), wanted);
        if (got <= 0) {
            result = ISO_BAD_FILE;
            break;
        }
        left -= got;
        // The last piece is filled up with zeros to a whole block: 5000 bytes take 3 blocks or
        // 6144 bytes, so 1144 are added. They fit behind the data because the buffer holds a whole
        // number of blocks and each part sent before ended on one.
        const size_t padding =
            left == 0 ? size_t(iso_blocks(uint64_t(node.size))) * ISO_BLOCK - node.size : 0;
        std::memset(stream.place() + got, 0, padding);
        result = stream.commit(size_t(got) + padding);
    }
    sys::close(file);
    return result;
}

// The stream knows no block numbers, it just goes on counting. So the order here has to be that in
// which the parts were placed, and each has to send exactly the blocks reserved for it. Once a
// step fails, the later ones are skipped and its code is returned.
int write_volume(iso_image& image, disc_stream& stream) {
    const std::vector<uint8_t> zeros(16 * ISO_BLOCK);
    int result = stream.write(zeros);
    result = result
                 ? result
                 : stream.write(iso_descriptors(image, local_time_text(time_current_secs(), "%Y%m%d%H%M%S")));
    result = result ? result : stream.write(iso_path_table(image, false));
    result = result ? result : stream.write(iso_path_table(image, true));
    for (const iso_node* folder : iso_folders(image)) {
        result = result ? result : stream.write(iso_folder_records(*folder));
    }
    for (const iso_node* file : iso_files(image)) {
        result = result ? result : send_file(stream, *file);
    }
    result = result ? result : stream.write(zeros);
    // Sends the rest, which seldom fills the buffer and would otherwise stay in it.
    return result ? result : stream.flush();
}

// Also fills in disc, on which the later steps rely to tell CD from DVD and one kind of DVD from
// another.
int check_disc(const open_device& drive, uint32_t wanted, media_information& disc) {
    if (const int64_t status = drive.ioctl(IOC_GET_MEDIAINFO, &disc); status < 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: Error on cdrw_check_media (cdstat = %d)\n", int(-status));
        return code_of_error(status);
    }
    if (!(disc.flags & MEDIA_LOADED)) {
        return ISO_NO_DISC;
    }
    if ((disc.loaded != DISC_CD && disc.loaded != DISC_DVD) || disc.block_size != ISO_BLOCK) {
        return ISO_MEDIUM_FAULT;
    }
    // Nothing is added to a disc that holds something already: it has to be blank and not closed.
    if (!(disc.flags & DISC_IS_BLANK) || disc.flags & DISC_CLOSED) {
        return ISO_PROTECTED;
    }
    const auto spare = uint32_t(disc.capacity / ISO_BLOCK);
    if (spare < wanted) {
        log_printf(LOG_DEBUG,
                   "ISO_BURN: No space on disk! (Spare block count %u, Total Blocks Required %u)\n", spare,
                   wanted);
        return ISO_DISC_FULL;
    }
    return ISO_OK;
}

int set_up(const open_device& drive, const media_information& disc) {
    disc_speed speed = {0, 8};
    if (const int code = code_of_error(drive.ioctl(DISC_SPEED, &speed))) {
        log_printf(LOG_DEBUG, "ISO_BURN: Error on set_write_speed (status = %d)\n", code);
        return code;
    }
    log_printf(LOG_DEBUG, "ISO_BURN: set_write_speed, set okay at %dx write speed\n", speed.write);
    // The test for an erasable disc is limited to CDs, so a rewritable DVD gets the same page as a
    // disc that can be written once.
    const bool is_rewritable_cd = disc.loaded == DISC_CD && disc.flags & DISC_ERASABLE;
    write_parameters page = {0x05, 0x32, 0x42, uint8_t(is_rewritable_cd ? 0x46 : 0x06), 8};
    const int code = code_of_error(drive.ioctl(DISC_WRITE_PARAMETERS, &page));
    if (code != ISO_OK) {
        log_printf(LOG_DEBUG, "ISO_BURN: Error on cdrw_set_write_parameters (cdstat = %d)\n", code);
    }
    return code;
}

int begin_cd(const open_device& drive, uint32_t blocks) {
    std::vector<uint8_t> sheet = iso_cue_sheet(blocks);
    if (const int code = code_of_error(drive.ioctl(DISC_CUE_SHEET, &sheet))) {
        return code;
    }
    const std::vector<uint8_t> gap(ISO_PRE_GAP * ISO_BLOCK);
    // The gap lies before byte 0 and ends just there, where disc_stream begins. That is why its
    // position is negative.
    const int64_t written = drive.write(-int64_t(gap.size()), gap.data(), gap.size());
    return written == int64_t(gap.size()) ? ISO_OK
           : written < 0                  ? code_of_error(written)
                                          : int(ISO_WRITE_ERROR);
}

// The kind of DVD is found in the field named reserved. The three DVD+ kinds get no time stamp,
// any other does.
bool has_time_stamp(const media_information& dvd) {
    return dvd.reserved != DVD_PLUS_RW && dvd.reserved != DVD_PLUS_R && dvd.reserved != DVD_PLUS_R_DL;
}

int begin_dvd(const open_device& drive, const media_information& disc, uint32_t blocks) {
    std::string now = local_time_text(time_current_secs(), "%Y%m%d%H%M%S");
    if (const int code = has_time_stamp(disc) ? code_of_error(drive.ioctl(DISC_STAMP, &now)) : int(ISO_OK)) {
        log_printf(LOG_DEBUG, "ISO_BURN: Error sending DVD timestamp (cdstat = %d)\n", code);
        return code;
    }
    log_printf(LOG_DEBUG, "Reserving %u blocks on DVD\n", blocks);
    // The whole size is announced before the first block, so it has to cover all that write_volume
    // will send.
    return code_of_error(drive.ioctl(DISC_RESERVE, &blocks));
}

// Drives for computers read no DVD+R whose track and session are open.
int close_disc(const open_device& drive, const media_information& disc) {
    // The cache goes first: closing is tried only when the data has reached the disc. If the first
    // closing fails, the second is left out.
    int code = code_of_error(drive.ioctl(IOC_SYNC_CACHE));
    if ((disc.reserved == DVD_PLUS_R || disc.reserved == DVD_PLUS_R_DL) && code == ISO_OK) {
        for (disc_closing closing : {disc_closing{false, 1}, disc_closing{true, 0}}) {
            code = code ? code : code_of_error(drive.ioctl(DISC_CLOSE, &closing));
        }
    }
    return code;
}

int burn(iso_image& image, const std::string& name, const iso_written& written) {
    iso_place_volume(image);
    open_device drive;
    if (drive.open(path_bare_name(name)) != 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: Invalid drivename\n");
        return ISO_DRIVE_ERROR;
    }
    if (drive.ioctl(IOC_CHECK_ALIVE) < 0) {
        log_printf(LOG_DEBUG, "ISO_BURN: Drive is dead\n");
        return ISO_DRIVE_ERROR;
    }
    media_information disc;
    const uint32_t blocks = image.used();
    int result = check_disc(drive, blocks, disc);
    result = result ? result : set_up(drive, disc);
    if (result != ISO_OK) {
        return result;
    }
    // Up to here a failure leaves the disc blank. From the next step on it may be used up.
    const uint64_t start = timerfn_now64();
    result = disc.loaded == DISC_DVD ? begin_dvd(drive, disc, blocks) : begin_cd(drive, blocks);
    disc_stream stream(drive, written);
    result = result ? result : write_volume(image, stream);
    log_printf(LOG_DEBUG, "ISO_BURN: Write process took %d seconds. Now starting cache synchronise\n",
               int((timerfn_now64() - start) / 1000));
    // Done after a failed write too. Its own error is returned only if all before it went well, so
    // that it doesn't hide the cause.
    const int closed = close_disc(drive, disc);
    return result ? result : closed;
}

} // namespace

int iso_image_burn(iso_image* image, const std::string& drive, const iso_written& written) {
    log_printf(LOG_DEBUG, "ISO_BURN: image burn, drive <%s>\n", drive.c_str());
    return image ? burn(*image, drive, written) : int(ISO_BAD_IMAGE);
}
